#pragma once

#include <chrono>
#include <initializer_list>

namespace plat {

using Milliseconds = std::chrono::milliseconds;
inline constexpr Milliseconds forever = Milliseconds::max();

// A signal that threads can wait for.
class Event {
public:
    enum class Reset { manual, automatic }; // an automatic event is reset when it wakes one thread

    explicit Event(Reset reset = Reset::manual)
        : m_reset(reset)
    {
    }
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;

    void set();
    void reset();
    bool isSet() const;
    bool wait(Milliseconds timeout = forever); // returns false on timeout

private:
    friend std::optional<std::size_t> waitAny(std::initializer_list<Event*>, Milliseconds);

    const Reset m_reset;
    bool m_isSet = false;
};

// Waits until one of the events is set and returns its index (the lowest if several are set), or nothing on timeout.
// WorkerThread and TaskQueue provide events for the end of a thread and for pending tasks.
std::optional<std::size_t> waitAny(std::initializer_list<Event*> events, Milliseconds timeout = forever);

std::uint32_t currentThreadId();

} // namespace plat
