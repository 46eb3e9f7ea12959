#pragma once

#include "query/base/QEDriver.h"

// Values as databases write them, the same in every locale.

inline constexpr std::uint32_t QELongestText = 65535 * 2; // in bytes: 65534 units and the end mark

// Reads "-12.50", also with an exponent. Returns nothing if the text is no number or has too many digits before the
// point. Excess digits after the point are rounded.
std::optional<plat::Decimal> QEReadDecimal(std::string_view text);
std::optional<plat::Decimal> QEDecimalOf(double); // the shortest one that reads as this number
std::optional<double> QEReadNumber(std::string_view text); // nothing unless it is finite
std::string QEWriteDecimal(const plat::Decimal&);
std::string QEWriteNumber(double); // the shortest digits that read as this number, without an exponent if it has few
// The engine keeps numbers in hundredths as doubles, so what it hands over may lie a little beside the decimal that was
// meant: 0.35000000000000003. Nothing for a number that isn't near such a one.
std::optional<double> QEToShortDecimal(double);
inline constexpr double QEFirstInexact = 0x1p53 / 100; // from which on it takes neighbouring whole numbers for the same

// Reads "2024-01-31 13:05:59.25": a date, a time or both. The result has the parts that the type has; a date without a
// time means midnight. Returns nothing if the text lacks the needed part.
std::optional<QEMoment> QEReadMoment(std::string_view text, QEType);
std::string QEWriteMoment(const QEMoment&); // whole seconds

// Returns the type in which a column is read when the database declares one type and the reader wants another or none:
// numbers as declared, so that they stay exact, everything else as wanted. Blocks use the storage of QEStorageOf,
// except for texts, which a driver may keep in its own encoding.
QEType QETypeToRead(QEType declared, QEType wanted);
QEStorage QEStorageOf(QEType);

// The only value of a column in blocks of one row.
class QECell {
public:
    template <typename T>
    void put(const T& value)
    {
        static_assert(sizeof(T) <= sizeof m_value && std::is_trivially_copyable_v<T>);
        new (m_value) T(value);
        m_isNull = false;
    }
    void putLarge(double number) // in a column of decimals
    {
        put(plat::Decimal());
        m_largeNumber = number;
    }
    void clear()
    {
        m_isNull = true;
        m_largeNumber = 0;
    }
    // Valid while the cell isn't moved.
    QEBlockColumn asColumn(QEStorage storage) const { return {storage, m_value, &m_isNull, &m_largeNumber}; }

private:
    alignas(8) std::byte m_value[16];
    double m_largeNumber = 0;
    std::uint8_t m_isNull = true;
};

// Converts a text to a number or a moment of the given type if it has one of the forms above. Other values are returned
// unchanged.
plat::Variant QEReadText(plat::Variant, QEType);

// A parameter's value in the form in which it is bound.
class QEPlainValue {
public:
    using Content = std::variant<std::monostate, std::int64_t, double, plat::Decimal, QEMoment, std::u16string_view,
        std::span<const std::byte>>;

    // Fails with DISP_E_TYPEMISMATCH or DISP_E_OVERFLOW if the value can't be converted to its type.
    static QEResult<QEPlainValue> read(const QEBoundValue&);

    const Content& getContent() const { return m_content; }

private:
    plat::Variant m_value; // owns texts and bytes
    Content m_content;
};
