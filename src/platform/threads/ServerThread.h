#pragma once

#include "platform/threads/TaskQueue.h"
#include "platform/threads/WorkerThread.h"

namespace plat {

// A thread that runs the calls of all others, one after another. Code that only bears one thread, such as a library
// loaded at run time, lives on one of its own.
class ServerThread {
public:
    // The thread runs `begin` before its first call and `end` after its last one. Null when the system has no thread
    // left.
    static std::unique_ptr<ServerThread> start(
        std::function<void()> begin = [] {}, std::function<void()> end = [] {});
    ~ServerThread(); // The running call ends; the callers of the others are told that theirs won't run.

    bool isCurrent() const { return TaskQueue::ofThisThread() == m_queue; }
    bool call(const std::function<void()>& work) { return m_queue->call(work); } // see TaskQueue

private:
    ServerThread() = default;

    Event m_quit;
    std::shared_ptr<TaskQueue> m_queue;
    std::unique_ptr<WorkerThread> m_thread;
};

} // namespace plat
