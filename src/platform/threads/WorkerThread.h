#pragma once

#include "platform/threads/Event.h"

#include <functional>
#include <memory>
#include <thread>

namespace plat {

// A thread that somebody owns and can wait for.
class WorkerThread {
public:
    // Null when the system has no thread left. An entry that throws ends its thread with exit code 1.
    static std::unique_ptr<WorkerThread> start(std::function<int()> entry);
    ~WorkerThread(); // waits for its end

    Event& ended() { return m_ended; }
    int exitCode() const { return m_exitCode; } // valid once it has ended

private:
    WorkerThread() = default;

    Event m_ended;
    int m_exitCode = 0;
    std::thread m_thread;
};

} // namespace plat
