/*
 * Copies, converts and compares field values that are passed as untyped addresses, with the type
 * given beside them deciding how the bytes are read. Numeric types meet in hundredths held as
 * double, which is how conversion and comparison handle mixed widths. toOrderedNumber and
 * fromOrderedNumber are a pair that must change together, since one undoes the packing of the
 * other. Nulls are handled in the copying, converting and comparing functions, while the ordered
 * numbers need a value that is present.
 */
#include "reportdef/fieldmgr/values/DSDataValue.h"

#include "ktlib/base/KTText.h"
#include "ktlib/calendar/KTPeriods.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

namespace {

// A date-time is ordered as date * dateTimeFactor + time + 1, which a double holds exactly.
constexpr std::int32_t dateTimeFactor = 1 << 17;

// Copies the bytes out, so the address needs no alignment. The index counts in units of T: index 1
// of a date-time is the time behind its date.
template <typename T>
T read(const void* value, std::size_t index = 0)
{
    T result;
    std::memcpy(&result, static_cast<const std::byte*>(value) + index * sizeof(T), sizeof result);
    return result;
}

template <typename T>
void write(RDValueBytes& bytes, const T& value)
{
    bytes.resize(sizeof value);
    std::memcpy(bytes.data(), &value, sizeof value);
}

template <typename T>
T toInteger(double number)
{
    using Limits = std::numeric_limits<T>;
    // NaN is tested first because clamp would let it through, and converting it to an integer is
    // undefined. Other numbers saturate and then lose their fraction: for 8 signed bits 300 gives
    // 127, and 2.9 gives 2.
    return std::isnan(number) ? T {} : static_cast<T>(std::clamp<double>(number, Limits::min(), Limits::max()));
}

template <typename T>
int compare(T a, T b)
{
    // Subtracting the values could overflow; subtracting the two flags gives just -1, 0 or 1. A
    // NaN on either side gives 0.
    return (a > b) - (a < b);
}

} // namespace

std::size_t getValueLength(RDValueType type, const void* value)
{
    if (!value)
        return 0;
    // A text is measured up to its terminating 0, so "ab" takes 6 bytes.
    return isTextType(type) ? (textOfValue(value).size() + 1) * sizeof(char16_t) : getFixedValueSize(type);
}

RDValueBytes copyValue(RDValueType type, const void* value)
{
    auto* bytes = static_cast<const std::byte*>(value);
    return {bytes, bytes + getValueLength(type, value)};
}

std::optional<RDValueBytes> convertValue(RDValueType from, const void* value, RDValueType to, KTTime time)
{
    const bool isWidened = isNumericType(from) && isNumericType(to) && !isIntegerType(to);
    const bool getsTime = from == RDValueType::date && to == RDValueType::dateTime;
    const bool losesTime = from == RDValueType::dateTime && to == RDValueType::date;
    // What is a Boolean in one database is a number in another one.
    const bool becomesNumber = from == RDValueType::boolean && isNumericType(to) && !isIntegerType(to);
    const bool becomesFlag = isNumericType(from) && to == RDValueType::boolean;
    // The types are checked before the value, so an unsupported pair gives nothing even for a
    // null. Integer targets are refused unless the type stays the same, as a number might not fit
    // them.
    if (from != to && !isWidened && !becomesNumber && !becomesFlag && !getsTime && !losesTime
        && !(isTextType(from) && isTextType(to)))
        return {};
    if (value && isWidened)
        return toValueBytes(valueToDouble(from, value));
    // Numbers are in hundredths, so a set flag becomes 100.0, which means 1.
    if (value && becomesNumber)
        return toValueBytes(read<std::int16_t>(value) != 0 ? 100.0 : 0.0);
    if (value && becomesFlag)
        return toValueBytes(std::int16_t {valueToDouble(from, value) != 0});
    if (value && getsTime)
        return toValueBytes(std::array {read<KTDate>(value), time});
    // The length is measured by the target type, so a date-time that becomes a date is cut to its
    // first 4 bytes. A null arrives here too and gives empty bytes.
    return copyValue(to, value); // The bytes of a date-time begin with its date.
}

KTRef<FLDataValue> makeDataValue(FLField& field, const void* value)
{
    return value ? new DSCachedDataValue(field, copyValue(field.getValueType(), value)) : nullptr;
}

const void* getDefaultFieldValue(RDValueType type)
{
    // Eight zero bytes, aligned for the widest reader, serve at once as the number 0, a cleared
    // flag and an empty text.
    alignas(double) static constexpr std::int32_t zero[] = {0, 0};
    static constexpr std::int32_t noMoment[] = {noDate, noTime};
    if (isDateOrTimeType(type))
        return noMoment;
    return isNumericType(type) || type == RDValueType::boolean || isTextType(type) ? zero : nullptr;
}

int compareBooleans(std::int16_t a, std::int16_t b, DSBooleanCondition condition)
{
    const bool isA = a >= 1;
    const bool isB = b >= 1;
    switch (condition) {
    case DSBooleanCondition::anyChange:
        break;
    case DSBooleanCondition::toYes:
        // The negated flag is -1 or 0. From 0 to 1 this gives -1 and a new group begins; from 1 to
        // 0 it gives 0.
        return -(!isA && isB);
    case DSBooleanCondition::toNo:
        return -(isA && !isB);
    case DSBooleanCondition::everyYes:
        // Looks just at the earlier value, so a group ends after each yes, whatever follows. The
        // nextIs conditions look just at the later one, so a group begins with it.
        return -isA;
    case DSBooleanCondition::everyNo:
        return -!isA;
    case DSBooleanCondition::nextIsYes:
        return -isB;
    case DSBooleanCondition::nextIsNo:
        return -!isB;
    }
    return compare(a, b);
}

std::uint32_t getFinestCondition(RDValueType type)
{
    return type == RDValueType::dateTime ? static_cast<std::uint32_t>(DateTimePeriodKind::second) : 0;
}

int compareValues(const void* a, const void* b, RDValueType type, std::uint32_t condition, KTCase letterCase)
{
    // Must come before the reads below, which need an address. A null against a value gives -1,
    // and two nulls give 0.
    if (!a || !b)
        return compare(a != nullptr, b != nullptr);
    if (isNumericType(type))
        return compare(valueToDouble(type, a), valueToDouble(type, b));
    if (isTextType(type))
        return (letterCase == KTCase::exact ? StrCmp : StrCmpI)(textOfValue(a), textOfValue(b), 0);
    if (type == RDValueType::boolean)
        return compareBooleans(read<std::int16_t>(a), read<std::int16_t>(b), DSBooleanCondition {condition});
    if (type == RDValueType::date)
        return CompareDatePeriods(read<KTDate>(a), read<KTDate>(b), static_cast<DatePeriodKind>(condition));
    if (type == RDValueType::time)
        return CompareTimePeriods(read<KTTime>(a), read<KTTime>(b), static_cast<TimePeriodKind>(condition));
    if (type == RDValueType::dateTime) {
        return CompareDateTimePeriods(read<KTDate>(a), read<KTTime>(a, 1), read<KTDate>(b), read<KTTime>(b, 1),
            static_cast<DateTimePeriodKind>(condition));
    }
    // Types without an order, such as pictures, compare equal whenever both values are present.
    return 0;
}

double toOrderedNumber(RDValueType type, const void* value)
{
    if (type == RDValueType::number || type == RDValueType::currency)
        return read<double>(value);
    if (type == RDValueType::boolean)
        return read<std::int16_t>(value);
    if (type == RDValueType::date || type == RDValueType::time)
        return read<std::int32_t>(value);
    if (type == RDValueType::dateTime) {
        // The upper limit keeps time + 1 at 131071 or less, below the factor of 131072, so a time
        // can't spill into the next date. Date 2 with time 5 gives 2 * 131072 + 6 = 262150.
        const KTTime time = std::clamp<KTTime>(read<KTTime>(value, 1), noTime, dateTimeFactor - 2);
        return static_cast<double>(read<KTDate>(value)) * dateTimeFactor + (time + 1);
    }
    return valueToDouble(type, value);
}

void fromOrderedNumber(RDValueType type, double number, RDValueBytes& value)
{
    switch (type) {
    case RDValueType::int8s:
        // Dividing by 100 undoes the hundredths of valueToDouble: 250 gives 2, as the fraction is
        // dropped.
        return write(value, toInteger<std::int8_t>(number / 100));
    case RDValueType::int8u:
        return write(value, toInteger<std::uint8_t>(number / 100));
    case RDValueType::int16s:
        return write(value, toInteger<std::int16_t>(number / 100));
    case RDValueType::int16u:
        return write(value, toInteger<std::uint16_t>(number / 100));
    case RDValueType::int32s:
        return write(value, toInteger<std::int32_t>(number / 100));
    case RDValueType::int32u:
        return write(value, toInteger<std::uint32_t>(number / 100));
    case RDValueType::boolean:
        return write(value, toInteger<std::int16_t>(number));
    case RDValueType::date:
    case RDValueType::time:
        return write(value, toInteger<std::int32_t>(number));
    case RDValueType::dateTime: {
        // Rounding down, not towards zero, restores negative dates. Date -1 with time 5 is stored
        // as -131066; floor gives -1 again, and the remainder 6 less 1 is the time 5.
        const double date = std::floor(number / dateTimeFactor);
        return write(
            value, std::array {toInteger<KTDate>(date), toInteger<KTTime>(number - date * dateTimeFactor - 1)});
    }
    default:
        return write(value, number);
    }
}

// A formula result of 300 means code 3. NaN gives 0, and results beyond 32 bits end at the nearest
// limit.
std::int32_t toGroupCode(double hundredths) { return toInteger<std::int32_t>(hundredths / 100); }
