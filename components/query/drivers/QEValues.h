#pragma once

#include "query/base/QEDriver.h"

// Values as databases write them, the same in every locale.

inline constexpr std::uint32_t QELongestText = 65535 * 2; // in bytes: 65534 units and the end mark

// Reads "-12.50", also with an exponent. Returns nothing if the text is no number or has too many digits before the
// point. Excess digits after the point are rounded.
std::optional<plat::Decimal> QEReadDecimal(std::string_view text);
std::optional<plat::Decimal> QEDecimalOf(double); // the shortest one that reads as this number
std::optional<double> QEReadNumber(std::string_view text); // nothing unless it is finite
std::optional<bool> QEReadFlag(std::string_view text); // "true", "t", "yes" and "y", and their opposites, in any case
std::string QEWriteDecimal(const plat::Decimal&);
std::string QEWriteNumber(double); // the shortest digits that read as this number, without an exponent if it has few
// The engine keeps numbers in hundredths as doubles, so what it hands over may lie a little beside the decimal that was
// meant: 0.35000000000000003. Nothing for a number that isn't near such a one.
std::optional<double> QEToShortDecimal(double);
inline constexpr double QEFirstInexact = 0x1p53 / 100; // from which on it takes neighbouring whole numbers for the same

// Reads "2024-01-31 13:05:59.25" or "2024-01-31 1:05 PM": a date, a time or both. The result has the parts that the
// type has; a date without a time means midnight. Returns nothing if the text lacks the needed part.
std::optional<QEMoment> QEReadMoment(std::string_view text, QEType);
std::string QEWriteMoment(const QEMoment&); // whole seconds

// Returns the type in which a column is read when the database declares one type and the reader wants another or none:
// numbers as declared, so that they stay exact, everything else as wanted. Blocks use the storage of QEStorageOf,
// except for texts, which a driver may keep in its own encoding.
QEType QETypeToRead(QEType declared, QEType wanted);
QEStorage QEStorageOf(QEType);

// The values of a block's column, for drivers that get them one by one.
class QECells {
public:
    static std::size_t getMemorySize(std::size_t rowCount) // for each column; a multiple of 8
    {
        return rowCount * (widestValue + sizeof(double)) + (rowCount + 7) / 8 * 8;
    }
    QECells(std::byte* memory, std::size_t rowCount)
        : m_values(memory)
        , m_largeNumbers(reinterpret_cast<double*>(memory + rowCount * widestValue))
        , m_nulls(reinterpret_cast<std::uint8_t*>(m_largeNumbers + rowCount))
    {
    }

    void clear(std::size_t row) const
    {
        m_nulls[row] = true;
        m_largeNumbers[row] = 0;
    }
    template <typename T>
    void put(std::size_t row, const T& value) const
    {
        static_assert(sizeof(T) <= widestValue && std::is_trivially_copyable_v<T>);
        new (m_values + row * sizeof(T)) T(value);
        m_nulls[row] = false;
    }
    void putLarge(std::size_t row, double number) const // in a column of decimals
    {
        put(row, plat::Decimal());
        m_largeNumbers[row] = number;
    }
    QEBlockColumn asColumn(QEStorage storage) const { return {storage, m_values, m_nulls, m_largeNumbers}; }

private:
    static constexpr std::size_t widestValue = 16;

    std::byte* m_values;
    double* m_largeNumbers;
    std::uint8_t* m_nulls;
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
