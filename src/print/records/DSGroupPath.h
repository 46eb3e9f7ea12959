#pragma once

inline constexpr std::uint16_t maxGroupLevels = 25;

// Names one group by its position among its siblings at each level, counted from 0 in the order of the report.
// Levels count from 1; a path without levels names the whole report.
class DSGroupPath {
public:
    DSGroupPath() = default;
    explicit DSGroupPath(std::span<const std::uint32_t> numbers)
    {
        setNLevels(numbers.size());
        std::ranges::copy(numbers.first(m_levelCount), m_numbers.begin());
    }

    std::uint16_t getNLevels() const { return m_levelCount; }
    void setNLevels(std::size_t count) // the numbers are kept
    {
        m_levelCount = static_cast<std::uint16_t>(std::min<std::size_t>(count, maxGroupLevels));
    }
    std::span<const std::uint32_t> getNumbers() const { return std::span(m_numbers).first(m_levelCount); }

    std::uint32_t getAt(std::size_t level) const
    {
        return level >= 1 && level <= m_levelCount ? m_numbers[level - 1] : 0;
    }
    void setAt(std::size_t level, std::uint32_t number) // also beyond the number of levels
    {
        if (level >= 1 && level <= maxGroupLevels)
            m_numbers[level - 1] = number;
    }

    bool operator==(const DSGroupPath& other) const { return std::ranges::equal(getNumbers(), other.getNumbers()); }

private:
    std::uint16_t m_levelCount = 0;
    std::array<std::uint32_t, maxGroupLevels> m_numbers {};
};
