#pragma once

#include "platform/threads/Event.h"

#include <deque>
#include <functional>
#include <memory>
#include <mutex>

namespace plat {

// What other threads ask a thread to do. The tasks run in the order of their arrival whenever the thread pumps, as
// long operations do, and while it waits for another thread. A task may call anything, also what pumps again.
class TaskQueue {
public:
    static const std::shared_ptr<TaskQueue>& ofThisThread();

    // Whoever posts doesn't wait and learns nothing of the outcome, not even of an exception.
    void post(std::function<void()> task);

    // Runs the work on the queue's thread and waits for its end, while the tasks of the calling thread go on. Called
    // on that very thread it runs at once. What it throws is thrown here. False when the thread ended before its turn.
    bool call(const std::function<void()>& work);

    Event& tasksWaiting() { return m_tasksWaiting; }
    bool runOne(); // on the queue's own thread; false when no task waits
    void close(); // Drops what waits and all that comes later, and lets the callers go. The thread's end does it too.

private:
    struct Call;
    struct Task {
        std::function<void()> work;
        Call* call = nullptr;
    };

    bool add(Task); // false when the queue is closed

    std::mutex m_lock; // guards what follows
    std::deque<Task> m_tasks;
    bool m_isClosed = false;
    Event m_tasksWaiting;
};

// Handles one waiting task, or one event of the host, of the calling thread. False when there was none.
bool pumpOne();
void pumpAll();

// Waits for the event while the tasks of the calling thread go on. False when the time is over.
bool waitDispatching(Event&, Milliseconds timeout = forever);

// A host with an event loop of its own gives a function that handles one of its events on the calling thread and
// answers whether there was one. Null takes it away.
using HostPump = bool (*)() noexcept;
void setHostPump(HostPump);

} // namespace plat
