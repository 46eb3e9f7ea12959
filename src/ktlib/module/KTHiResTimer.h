#pragma once

#include <chrono>
#include <cstdint>

// Measures in whole milliseconds.
class KTHiResTimer {
public:
    void start() { m_start = std::chrono::steady_clock::now(); }
    std::uint32_t stop() const // since the start
    {
        auto elapsed = std::chrono::steady_clock::now() - m_start;
        return static_cast<std::uint32_t>(std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
    }

private:
    std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
};
