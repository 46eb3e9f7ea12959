#pragma once

#include "platform/files/FileIdentity.h"

#include <chrono>

namespace plat {

// While it exists, it limits what reloading linked files may take altogether. That happens when a report is opened,
// which can't be cancelled, and a small report can have any number of links. Those that come too late keep what they
// have.
class LinkUpdate {
public:
    LinkUpdate()
        : m_outer(std::exchange(current, this))
    {
    }
    ~LinkUpdate() { current = m_outer; }
    LinkUpdate(const LinkUpdate&) = delete;
    LinkUpdate& operator=(const LinkUpdate&) = delete;

    static LinkUpdate* getCurrent() { return current; } // of this thread, or null

    const std::chrono::steady_clock::time_point end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    std::uint64_t bytesLeft = 1 << 30;
    std::vector<FileIdentity> refused; // files that hold nothing of use

    bool isOver() const { return std::chrono::steady_clock::now() > end; }

private:
    static inline thread_local LinkUpdate* current = nullptr;

    LinkUpdate* const m_outer;
};

} // namespace plat
