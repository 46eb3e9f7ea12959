#pragma once

#include <chrono>

// A stopwatch that measures whole milliseconds.
class KTHiResTimer {
public:
    void start() { m_start = std::chrono::steady_clock::now(); }
    std::uint32_t stop() const // returns the time since start()
    {
        auto elapsed = std::chrono::steady_clock::now() - m_start;
        return static_cast<std::uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
    }

private:
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};
