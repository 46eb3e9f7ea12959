#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <vector>

namespace plat {

using Milliseconds = std::chrono::milliseconds;
inline constexpr Milliseconds forever = Milliseconds::max();

// Something that threads wait for.
class Event {
public:
    enum class Reset { manual, automatic }; // automatic: the one thread that it wakes takes the signal with it

    explicit Event(Reset reset = Reset::manual)
        : m_reset(reset)
    {
    }
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    void set();
    void reset();
    bool isSet() const;
    bool wait(Milliseconds timeout = forever); // false when the time is over

private:
    struct Waiter;
    friend std::optional<std::size_t> waitAny(std::initializer_list<Event*>, Milliseconds);

    const Reset m_reset;
    bool m_isSet = false;
    std::vector<Waiter*> m_waiters;
};

// Waits until one of the events is set and answers its index, the lowest one when there are several; none when the
// time is over. The end of a thread is an event too, and so are its waiting tasks: see WorkerThread and TaskQueue.
std::optional<std::size_t> waitAny(std::initializer_list<Event*> events, Milliseconds timeout = forever);

std::uint32_t currentThreadId();

} // namespace plat
