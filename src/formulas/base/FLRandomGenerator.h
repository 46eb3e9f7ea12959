#pragma once

// Park and Miller's minimal standard generator with a shuffle table. The same seed gives the same sequence.
class FLRandomGenerator {
public:
    void seed(double number); // and draws once
    double next(); // seeds itself from the clock if seed() wasn't called
    double value() const; // the last number again, from 0 to below 1

private:
    static std::int32_t step(std::int32_t);

    std::int32_t m_last = 0; // 0: not seeded yet
    std::int32_t m_state = 0;
    std::array<std::int32_t, 32> m_table {};
};
