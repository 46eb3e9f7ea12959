#pragma once

#include "query/base/QEDriver.h"

#include <optional>
#include <string>
#include <string_view>
#include <variant>

// Values as databases write them, the same in every locale.

// "-12.50", also with an exponent. Nothing for what is no number or has too many digits before the point; those after
// it are rounded where a decimal has no room for them.
std::optional<plat::Decimal> QEReadDecimal(std::string_view text);
std::optional<plat::Decimal> QEDecimalOf(double); // the shortest one that reads as this number
std::string QEWriteDecimal(const plat::Decimal&);

// "2024-01-31 13:05:59.25": a date, a time or both. The answer has the parts that the type has; a date without a time
// is its midnight. Nothing when the text has no such part.
std::optional<QEMoment> QEReadMoment(std::string_view text, QEType);
std::string QEWriteMoment(const QEMoment&); // whole seconds

// As what a column is read whose reader wants one type, or none in particular, while the database declares another:
// numbers as they are declared, so that they stay exact, everything else as it is wanted. The storage in blocks is that
// of QEStorageOf, but for texts, which drivers may have in a form of their own.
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
    void clear() { m_isNull = true; }
    QEBlockColumn asColumn(QEStorage storage) const { return {storage, m_value, &m_isNull}; } // while it stays in place

private:
    alignas(8) std::byte m_value[16];
    std::uint8_t m_isNull = true;
};

// A text that stands for a number or a moment of the type becomes one, when it reads as above. Everything else stays.
plat::Variant QEReadText(plat::Variant, QEType);

// A parameter's value in the form in which it is bound.
class QEPlainValue {
public:
    using Content = std::variant<std::monostate, std::int64_t, double, plat::Decimal, QEMoment, std::u16string_view,
        std::span<const std::byte>>;

    // DISP_E_TYPEMISMATCH or DISP_E_OVERFLOW when the value can't stand for one of its type.
    static QEResult<QEPlainValue> read(const QEBoundValue&);

    const Content& getContent() const { return m_content; }

private:
    plat::Variant m_value; // owns texts and bytes
    Content m_content;
};
