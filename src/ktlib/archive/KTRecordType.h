#pragma once

enum class RecordType : std::uint16_t; // the numbering of report files; see RecordType.h

template <typename T>
concept KTRecordEnumeration = std::is_enum_v<T> && std::is_same_v<std::underlying_type_t<T>, std::uint16_t>;

// The type of a stored record. Each numbering is an enumeration of 16 bits, whose values convert to this class. A bare
// number doesn't.
class KTRecordType {
public:
    constexpr KTRecordType() = default; // no type
    template <KTRecordEnumeration Enum>
    constexpr KTRecordType(Enum type)
        : m_number(static_cast<std::uint16_t>(type))
    {
    }

    template <KTRecordEnumeration Enum>
    constexpr Enum as() const
    {
        return static_cast<Enum>(m_number);
    }
    constexpr explicit operator bool() const { return m_number != 0; }
    friend constexpr bool operator==(KTRecordType, KTRecordType) = default;

private:
    std::uint16_t m_number = 0;
};
