#pragma once

// The result of an operation: 0 for success, otherwise the number of a message. The names are in messages/.
class [[nodiscard]] KTCode {
public:
    constexpr KTCode() = default; // success
    explicit constexpr KTCode(std::uint32_t value)
        : m_value(value)
    {
    }

    constexpr std::uint32_t value() const { return m_value; }
    constexpr bool failed() const { return m_value != 0; }
    constexpr bool succeeded() const { return m_value == 0; }
    constexpr bool operator==(const KTCode&) const = default;

    // TRY uses these two.
    constexpr KTCode code() const { return *this; }
    constexpr void take() const { }

private:
    std::uint32_t m_value = 0;
};

inline constexpr KTCode success {};
