#pragma once

#include "platform/threads/Event.h"

#include <deque>

namespace plat {

// The tasks that other threads have given to a thread. They run in order of arrival whenever the thread pumps (handles
// its pending work), as long operations do, and while it waits for another thread. A task may call anything, including
// code that pumps again.
class TaskQueue {
public:
    static const std::shared_ptr<TaskQueue>& ofThisThread();

    void post(std::function<void()> task); // without waiting; its outcome is discarded

    // Runs the work on the queue's thread and waits for it, handling the calling thread's tasks meanwhile. On the
    // queue's own thread the work runs immediately. Its exceptions are rethrown here. Returns false if the thread ended
    // before running it.
    bool call(const std::function<void()>& work);

    Event& tasksWaiting() { return m_tasksWaiting; }
    bool runOne(); // only on the queue's own thread; returns false if no task is pending
    void close(); // Drops pending and future tasks and wakes their callers. Also called when the thread ends.

private:
    struct Call;
    struct Task {
        std::function<void()> work;
        Call* call = nullptr;
    };

    bool add(Task); // false when the queue is closed

    std::mutex m_lock; // guards the members below
    std::deque<Task> m_tasks;
    bool m_isClosed = false;
    Event m_tasksWaiting;
};

// Handles one pending task or host event of the calling thread. Returns false if there was none.
bool pumpOne();
void pumpAll();

// Waits for the event, handling the calling thread's tasks meanwhile. Returns false on timeout.
bool waitDispatching(Event&, Milliseconds timeout = forever);

// A host with its own event loop supplies a function that handles one event on the calling thread and returns whether
// there was one. Passing null removes it.
using HostPump = bool (*)() noexcept;
void setHostPump(HostPump);

} // namespace plat
