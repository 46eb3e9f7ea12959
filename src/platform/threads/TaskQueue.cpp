/*
 * Hands work to another thread and, for a call, brings its outcome back. The caller keeps the
 * outcome on its stack and queues a pointer to it; the queue's thread fills it in and sets its
 * event, or close() sets the event alone. While it waits, the caller runs its own tasks, so two
 * threads can call each other without deadlock.
 */
#include "platform/threads/TaskQueue.h"

#include <exception>

namespace plat {

static std::atomic<HostPump> hostPump;

// A call lives on the stack of the waiting thread.
struct TaskQueue::Call {
    Event done;
    bool hasRun = false;
    std::exception_ptr exception;
};

const std::shared_ptr<TaskQueue>& TaskQueue::ofThisThread()
{
    // Others may hold the queue after its thread has ended. Once closed, it refuses their calls,
    // which would otherwise wait forever.
    struct Owner {
        std::shared_ptr<TaskQueue> queue = std::make_shared<TaskQueue>();
        ~Owner() { queue->close(); }
    };
    static thread_local const Owner owner;
    return owner.queue;
}

bool TaskQueue::add(Task task)
{
    const std::lock_guard lock(m_lock);
    if (m_isClosed)
        return false;
    m_tasks.push_back(std::move(task));
    m_tasksWaiting.set();
    return true;
}

void TaskQueue::post(std::function<void()> task) { add({std::move(task)}); }

bool TaskQueue::call(const std::function<void()>& work)
{
    // This also creates the caller's own queue before anything is queued, so waitDispatching()
    // can't fail for lack of memory while the other thread holds a pointer to this stack.
    if (ofThisThread().get() == this) {
        work();
        return true;
    }
    Call call;
    if (!add({std::ref(work), &call}))
        return false;
    waitDispatching(call.done);
    if (call.exception)
        std::rethrow_exception(call.exception);
    return call.hasRun;
}

bool TaskQueue::runOne()
{
    Task task;
    {
        const std::lock_guard lock(m_lock);
        if (m_tasks.empty())
            return false;
        task = std::move(m_tasks.front());
        m_tasks.pop_front();
        if (m_tasks.empty())
            m_tasksWaiting.reset();
    }

    std::exception_ptr exception;
    try {
        task.work();
    } catch (...) {
        exception = std::current_exception();
    }
    if (task.call) {
        task.call->hasRun = true;
        task.call->exception = std::move(exception);
        // Comes last, since the caller may then return and its Call is gone.
        task.call->done.set();
    }
    return true;
}

// Needs no memory, as a thread that ends can't report a failure.
void TaskQueue::close()
{
    while (true) {
        Task dropped; // destroyed without the lock, since it may hold anything
        const std::lock_guard lock(m_lock);
        m_isClosed = true;
        m_tasksWaiting.reset();
        if (m_tasks.empty())
            return;
        dropped = std::move(m_tasks.front());
        m_tasks.pop_front();
        if (dropped.call)
            dropped.call->done.set();
    }
}

bool pumpOne()
{
    if (TaskQueue::ofThisThread()->runOne())
        return true;
    HostPump pump = hostPump;
    return pump && pump();
}

void pumpAll()
{
    while (pumpOne()) { }
}

bool waitDispatching(Event& event, Milliseconds timeout)
{
    using Clock = std::chrono::steady_clock;
    constexpr Milliseconds hostPollTime(20); // the events of a host don't wake us

    // Adding `forever` to the present time would overflow.
    const auto end = timeout == forever ? Clock::time_point::max() : Clock::now() + timeout;
    TaskQueue& queue = *TaskQueue::ofThisThread();
    for (;;) {
        Milliseconds left = forever;
        // Rounded up, so 0.4 ms left waits 1 ms instead of ending early.
        if (timeout != forever)
            left = std::max(std::chrono::ceil<Milliseconds>(end - Clock::now()), Milliseconds::zero());
        Milliseconds step = left;
        // After a host event the wait only polls, so the next one follows at once. Without one, 50
        // ms left gives a step of 20.
        if (HostPump pump = hostPump)
            step = pump() ? Milliseconds::zero() : std::min(left, hostPollTime);

        auto ready = waitAny({&event, &queue.tasksWaiting()}, step);
        if (ready == 0)
            return true;
        if (ready == 1)
            queue.runOne();
        // `left` dates from before the wait, so even a zero timeout checks the event once.
        if (left == Milliseconds::zero())
            return false;
    }
}

void setHostPump(HostPump pump) { hostPump = pump; }

} // namespace plat
