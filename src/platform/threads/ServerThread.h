#pragma once

#include "platform/threads/TaskQueue.h"
#include "platform/threads/WorkerThread.h"

namespace plat {

// A thread that runs calls from other threads one at a time. It serves code that must stay on a single thread, such as
// a library loaded at run time.
class ServerThread {
public:
    // The thread runs `begin` before its first call and `end` after its last one. Returns null if no thread can be
    // created.
    static std::unique_ptr<ServerThread> start(
        std::function<void()> begin = [] {}, std::function<void()> end = [] {});
    ~ServerThread(); // Finishes the running call. Calls that are still queued return false.

    bool isCurrent() const { return TaskQueue::ofThisThread() == m_queue; }
    bool call(const std::function<void()>& work) { return m_queue->call(work); } // see TaskQueue

private:
    ServerThread() = default;

    Event m_quit;
    std::shared_ptr<TaskQueue> m_queue;
    std::unique_ptr<WorkerThread> m_thread;
};

} // namespace plat
