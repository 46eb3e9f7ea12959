#include "platform/threads/Event.h"

#include <condition_variable>

#include <pthread.h>
#include <unistd.h>

namespace plat {

// A thread that waits for several events needs a consistent view of them, so all events share one lock. It is held only
// briefly.
static constinit std::mutex eventLock;

struct Event::Waiter {
    explicit Waiter(std::initializer_list<Event*> events)
        : m_events(events)
    {
        for (Event* event : events)
            event->m_waiters.push_back(this);
    }
    ~Waiter()
    {
        for (Event* event : m_events)
            std::erase(event->m_waiters, this);
    }

    std::condition_variable wake;

private:
    std::initializer_list<Event*> m_events;
};

void Event::set()
{
    const std::lock_guard lock(eventLock);
    m_isSet = true;
    for (Waiter* waiter : m_waiters)
        waiter->wake.notify_one();
}

void Event::reset()
{
    const std::lock_guard lock(eventLock);
    m_isSet = false;
}

bool Event::isSet() const
{
    const std::lock_guard lock(eventLock);
    return m_isSet;
}

bool Event::wait(Milliseconds timeout) { return waitAny({this}, timeout).has_value(); }

std::optional<std::size_t> waitAny(std::initializer_list<Event*> events, Milliseconds timeout)
{
    std::optional<std::size_t> ready;
    auto findReady = [&] {
        auto found = std::ranges::find_if(events, &Event::m_isSet);
        if (found == events.end())
            return false;
        if ((*found)->m_reset == Event::Reset::automatic)
            (*found)->m_isSet = false;
        ready = static_cast<std::size_t>(found - events.begin());
        return true;
    };

    std::unique_lock lock(eventLock);
    if (findReady() || timeout <= Milliseconds::zero())
        return ready;
    Event::Waiter waiter(events);
    if (timeout == forever)
        waiter.wake.wait(lock, findReady);
    else
        waiter.wake.wait_for(lock, timeout, findReady);
    return ready;
}

static thread_local std::uint32_t ownThreadId = 0;

// Asking the system each time would be a good part of a small query.
std::uint32_t currentThreadId()
{
    [[maybe_unused]] static const int isForgottenByChild = pthread_atfork(nullptr, nullptr, [] { ownThreadId = 0; });
    if (ownThreadId == 0)
        ownThreadId = static_cast<std::uint32_t>(gettid());
    return ownThreadId;
}

} // namespace plat
