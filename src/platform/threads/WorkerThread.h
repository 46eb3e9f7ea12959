#pragma once

#include "platform/threads/Event.h"

#include <thread>

namespace plat {

// A thread with an owner, which can wait for it to end.
class WorkerThread {
public:
    // Returns null if no thread can be created. If the entry function throws, the exit code is 1.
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
