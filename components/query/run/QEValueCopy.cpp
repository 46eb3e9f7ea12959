#include "query/run/QEValueCopy.h"

#include "ktlib/base/KTNumber.h"
#include "platform/files/Text.h"
#include "query/sql/QESQLWriter.h"

#include <unicode/ustring.h>

template <typename T>
static bool put(const QEBinding& binding, const T& value)
{
    if (binding.size < sizeof value)
        return false;
    std::memcpy(binding.place, &value, sizeof value);
    return true;
}

// --- Numbers

// The mantissa as a number; the scale says by which power of ten it is to be divided.
static double mantissaOf(const plat::Decimal& decimal)
{
    const double value = static_cast<double>(decimal.high) * 0x1p64 + static_cast<double>(decimal.low);
    return decimal.sign ? -value : value;
}

// Both parts of the quotient are exact for all that a double can hold exactly, so its value is the nearest one.
static double scaled(const plat::Decimal& decimal, int power)
{
    static constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14,
        1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22, 1e23, 1e24, 1e25, 1e26, 1e27, 1e28};
    const int places = decimal.scale - power;
    return places < 0 ? mantissaOf(decimal) * powers[-places] : mantissaOf(decimal) / powers[places];
}

// 0.57 times 100 is 56.99999999999999, so the product is rounded to 15 digits if the number has no more. Others, such
// as two thirds, would add up to wrong totals. Most amounts have two decimals at most, and for those the nearest whole
// number is the result.
static double toHundredths(double number)
{
    const double product = number * 100;
    if (!(std::abs(product) < 1e15))
        return product;
    auto whole = static_cast<double>(static_cast<std::int64_t>(product + std::copysign(0.5, product)));
    if (whole / 100 == number)
        return whole;
    constexpr double noise = 1.5 * std::numeric_limits<double>::epsilon(); // of two factors and their product
    const double rounded = NormalizeNumber(product);
    return std::abs(rounded - product) <= std::abs(product) * noise ? rounded : product;
}

template <QEStorage storage>
static double getNumber(const QEBlockColumn& column, std::size_t row, bool inHundredths)
{
    if constexpr (storage == QEStorage::integer)
        return static_cast<double>(column.at<std::int64_t>(row)) * (inHundredths ? 100.0 : 1.0);
    else if constexpr (storage == QEStorage::real)
        return inHundredths ? toHundredths(column.at<double>(row)) : column.at<double>(row);
    else if (column.isLarge(row)) [[unlikely]]
        return column.largeNumbers[row] * (inHundredths ? 100.0 : 1.0);
    else
        return scaled(column.at<plat::Decimal>(row), inHundredths ? 2 : 0);
}

template <QEStorage storage>
static bool copyHundredths(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    return put(binding, getNumber<storage>(column, row, true));
}

template <QEStorage storage>
static bool copyFlag(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    return put<std::int16_t>(binding, getNumber<storage>(column, row, false) != 0);
}

template <QEStorage storage, typename Integer>
static bool copyInteger(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    std::int64_t value = 0;
    if constexpr (storage == QEStorage::integer) {
        value = column.at<std::int64_t>(row);
    } else {
        const double number = roundeven(getNumber<storage>(column, row, false));
        if (!(std::abs(number) < 0x1p63))
            return false;
        value = static_cast<std::int64_t>(number);
    }
    return std::in_range<Integer>(value) && put(binding, static_cast<Integer>(value));
}

template <QEStorage storage>
static QEValueCopy chooseNumber(QEType type)
{
    switch (type) {
    case QEType::int8:
        return copyInteger<storage, std::int8_t>;
    case QEType::uint8:
        return copyInteger<storage, std::uint8_t>;
    case QEType::int16:
        return copyInteger<storage, std::int16_t>;
    case QEType::uint16:
        return copyInteger<storage, std::uint16_t>;
    case QEType::int32:
        return copyInteger<storage, std::int32_t>;
    case QEType::uint32:
        return copyInteger<storage, std::uint32_t>;
    case QEType::number:
    case QEType::currency:
        return copyHundredths<storage>;
    case QEType::boolean:
        return copyFlag<storage>;
    default:
        return nullptr;
    }
}

// --- Dates and times

static bool copyDate(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    const KTDate date = column.at<QEMoment>(row).date;
    return date != noDate && put(binding, date);
}

static bool copyTime(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    const KTTime time = column.at<QEMoment>(row).time;
    return time != noTime && put(binding, time);
}

static bool copyDateTime(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    const QEMoment& moment = column.at<QEMoment>(row);
    return moment.date != noDate && put(binding, std::array {moment.date, std::max(moment.time, 0)});
}

static QEValueCopy chooseMoment(QEType type)
{
    return type == QEType::date    ? copyDate
        : type == QEType::time     ? copyTime
        : type == QEType::dateTime ? copyDateTime
                                   : nullptr;
}

// --- Texts

// The number of characters that fit before the terminator.
static std::size_t roomIn(const QEBinding& binding) { return binding.size / sizeof(char16_t) - 1; }

// A text that was cut keeps no half of a character.
static bool endText(char16_t* text, std::size_t length, bool isCut)
{
    if (isCut && length > 0 && plat::isHighSurrogate(text[length - 1]))
        --length;
    text[length] = u'\0';
    return true;
}

static bool copyText(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    if (binding.size < sizeof(char16_t))
        return false;
    const std::u16string_view text = column.at<std::u16string_view>(row);
    const std::size_t length = std::min(text.size(), roomIn(binding));
    auto* place = static_cast<char16_t*>(binding.place);
    std::copy_n(text.data(), length, place);
    return endText(place, length, length < text.size());
}

static bool copyUtf8(const QEBlockColumn& column, std::size_t row, const QEBinding& binding)
{
    if (binding.size < sizeof(char16_t))
        return false;
    const std::string_view text = column.at<std::string_view>(row);
    const std::size_t room = roomIn(binding);
    auto* place = static_cast<char16_t*>(binding.place);

    // Most texts are plain, and a loop without an early exit can be vectorized.
    const std::size_t length = std::min(text.size(), room);
    unsigned char all = 0;
    for (std::size_t i = 0; i < length; ++i) {
        auto byte = static_cast<unsigned char>(text[i]);
        all |= byte;
        place[i] = byte;
    }
    if (all < 0x80)
        return endText(place, length, false);

    std::int32_t needed = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strFromUTF8WithSub(place, static_cast<std::int32_t>(room), &needed, text.data(),
        static_cast<std::int32_t>(text.size()), 0xFFFD, nullptr, &status);
    auto size = static_cast<std::size_t>(needed);
    return endText(place, std::min(size, room), size > room);
}

// ---

QEValueCopy QEChooseCopy(QEStorage storage, QEType type)
{
    switch (storage) {
    case QEStorage::integer:
        return chooseNumber<QEStorage::integer>(type);
    case QEStorage::real:
        return chooseNumber<QEStorage::real>(type);
    case QEStorage::decimal:
        return chooseNumber<QEStorage::decimal>(type);
    case QEStorage::moment:
        return chooseMoment(type);
    case QEStorage::text:
        return type == QEType::string ? copyText : nullptr;
    case QEStorage::utf8:
        return type == QEType::string ? copyUtf8 : nullptr;
    case QEStorage::bytes:
        break;
    }
    return nullptr;
}

KTString QETextOf(const QEBlockColumn& column, std::size_t row)
{
    switch (column.storage) {
    case QEStorage::integer:
        return QETextOf(QEPlainValue::Content(column.at<std::int64_t>(row)));
    case QEStorage::real:
        return QETextOf(QEPlainValue::Content(column.at<double>(row)));
    case QEStorage::decimal:
        if (column.isLarge(row))
            return QETextOf(QEPlainValue::Content(column.largeNumbers[row]));
        return QETextOf(QEPlainValue::Content(column.at<plat::Decimal>(row)));
    case QEStorage::moment:
        return QETextOf(QEPlainValue::Content(column.at<QEMoment>(row)));
    case QEStorage::text:
        return column.at<std::u16string_view>(row);
    case QEStorage::utf8:
        return KTString::fromUtf8(column.at<std::string_view>(row));
    case QEStorage::bytes:
        return QETextOf(QEPlainValue::Content(column.at<std::span<const std::byte>>(row)));
    }
    return {};
}
