#include "platform/threads/Event.h"

#include <condition_variable>

#include <pthread.h>
#include <unistd.h>

namespace plat {

// A thread that waits for several events needs a consistent view of them, so all events share one lock. It is held only
// briefly.
static constinit std::mutex eventLock;

// A thread that waits. Its place in the list is on its stack, so that destructors can wait when memory has run out.
class Waiter {
public:
    explicit Waiter(std::initializer_list<Event*> events)
        : m_events(events)
        , m_next(std::exchange(first, this))
    {
    }
    Waiter(const Waiter&) = delete;
    ~Waiter()
    {
        Waiter** place = &first;
        while (*place != this)
            place = &(*place)->m_next;
        *place = m_next;
    }

    static void wakeAll(Event* event)
    {
        for (Waiter* waiter = first; waiter; waiter = waiter->m_next) {
            if (std::ranges::count(waiter->m_events, event) > 0)
                waiter->wake.notify_one();
        }
    }

    std::condition_variable wake;

private:
    static inline constinit Waiter* first = nullptr;

    const std::initializer_list<Event*> m_events;
    Waiter* m_next;
};

void Event::set()
{
    const std::lock_guard lock(eventLock);
    m_isSet = true;
    Waiter::wakeAll(this);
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
    Waiter waiter(events);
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
