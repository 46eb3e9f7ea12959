#include "formulas/base/FLRandomGenerator.h"

#include <chrono>

static constexpr std::int32_t modulus = 2147483647;

std::int32_t FLRandomGenerator::step(std::int32_t state)
{
    return static_cast<std::int32_t>(std::int64_t {16807} * state % modulus);
}

double FLRandomGenerator::value() const { return std::min(m_last * (1.0 / modulus), 0.99999988); }

void FLRandomGenerator::seed(double number)
{
    number = std::fabs(number);
    m_state = number >= 1 && number < modulus ? static_cast<std::int32_t>(number) : 1;
    for (int i = 0; i < 8; ++i)
        m_state = step(m_state);
    for (std::size_t i = m_table.size(); i-- > 0;)
        m_table[i] = m_state = step(m_state);
    m_last = m_state;
    next();
}

double FLRandomGenerator::next()
{
    if (m_last == 0) {
        auto now = std::chrono::system_clock::now().time_since_epoch();
        auto seconds = std::chrono::duration_cast<std::chrono::seconds>(now).count();
        seed(step(static_cast<std::int32_t>(seconds % modulus)));
    }
    m_state = step(m_state);
    const std::size_t place = static_cast<std::size_t>(m_last) / (std::size_t {modulus} / m_table.size() + 1);
    m_last = std::exchange(m_table[place], m_state);
    return value();
}
