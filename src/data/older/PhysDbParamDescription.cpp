/*
 * Reads a parameter of an older report and converts its value for the query engine. Reading takes
 * the name, the descriptor and the value in this order; the descriptor's size tells which fields
 * it has, and what it lacks comes from the SQL type, a marker in the value or a default. The value
 * is kept as raw bytes until convertValue interprets them by the table of SQL types.
 */
#include "data/older/PhysDbParamDescription.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

namespace {

// These are ODBC's type codes, which are read from the file as they stand, so the numbers must not
// change.
enum class SQLType : std::int16_t {
    bit = -7,
    tinyInt = -6,
    bigInt = -5,
    longVarChar = -1,
    character = 1,
    numeric = 2,
    decimal = 3,
    integer = 4,
    smallInt = 5,
    floating = 6,
    real = 7,
    doublePrecision = 8,
    date = 9,
    time = 10,
    timestamp = 11,
    varChar = 12,
};

struct SQLTypeRow {
    SQLType type;
    RDValueType valueType;
    std::size_t size; // 0: a text
};
// The size is the least number of bytes a value needs. Dates and times consist of two-byte words:
// 3 words make 6 bytes, and a timestamp's 6 words make 12.
constexpr SQLTypeRow sqlTypes[] = {
    {SQLType::bit, RDValueType::boolean, 1},
    {SQLType::tinyInt, RDValueType::number, 1},
    {SQLType::bigInt, RDValueType::string, 0},
    {SQLType::longVarChar, RDValueType::string, 0},
    {SQLType::character, RDValueType::string, 0},
    {SQLType::numeric, RDValueType::number, 0},
    {SQLType::decimal, RDValueType::number, 0},
    {SQLType::integer, RDValueType::number, 4},
    {SQLType::smallInt, RDValueType::number, 2},
    {SQLType::floating, RDValueType::number, 8},
    {SQLType::real, RDValueType::number, 4},
    {SQLType::doublePrecision, RDValueType::number, 8},
    {SQLType::date, RDValueType::date, 6},
    {SQLType::time, RDValueType::time, 6},
    {SQLType::timestamp, RDValueType::dateTime, 12},
    {SQLType::varChar, RDValueType::string, 0},
};

SQLTypeRow describeSQLType(std::int16_t code)
{
    auto row = std::ranges::find(sqlTypes, SQLType {code}, &SQLTypeRow::type);
    // No value has SIZE_MAX bytes, so convertValue returns nothing for an unknown type.
    return row != std::end(sqlTypes) ? *row : SQLTypeRow {SQLType {code}, RDValueType::sameAsInput, SIZE_MAX};
}

// The descriptor grew with the versions. These are the offsets of its fields, at some of which an older one ends.
constexpr std::size_t valueLengthOffset = 8;
constexpr std::size_t valueTypeOffset = 10;
constexpr std::size_t allowsNullOffset = 12;
constexpr std::size_t isNullOffset = 16;
constexpr std::size_t kindsOffset = 20;
// The eight kinds before it take 16 bytes, 20 to 35. The flag is a word, which brings the full
// size to 38.
constexpr std::size_t promptFlagOffset = 36;
constexpr std::size_t fullDescriptorSize = 38;
using ValueKinds = std::array<std::uint16_t, 8>;
// Used where the descriptor has no kinds: the parameter then takes one discrete value, neither
// several nor a range.
constexpr ValueKinds singleValueKinds {0, 1, 0, 0, 0, 1, 0, 0};

PreQERecord cutTo(PreQERecord value, std::size_t length)
{
    value.bytes.resize(std::min(length, value.bytes.size()));
    return value;
}

bool isNullMarker(const PreQERecord& value)
{
    constexpr std::u16string_view marker = u"VXWNull";
    return value.bytes.size() == marker.size() + 1 && value.getText().equalsNoCase(marker);
}

KTResult<PreQERecord> readCountedBytes(PreQERecordReader& reader)
{
    const std::uint16_t length = TRY(reader.findWord(PreQETag::valueLength));
    return cutTo(TRY(reader.find(PreQETag::valueBytes, 1)), length);
}

KTCode readParameterValues(PreQERecordReader& reader, std::vector<PhysDbParamValue>& values)
{
    for (std::uint16_t count = TRY(reader.findWord(PreQETag::valueCount)); count > 0; --count) {
        const bool isRange = TRY(reader.findWord(PreQETag::valueIsRange)) != 0;
        // The bounds are read for a single value too, since they stand between the flag and the
        // first value, but they are kept only for a range.
        auto bounds = TRY(reader.find(PreQETag::valueBounds, 1)).get<std::uint8_t>(0);
        PhysDbParamValue& value = values.emplace_back(PhysDbParamValue {TRY(readCountedBytes(reader))});
        if (isRange) {
            value.end = TRY(readCountedBytes(reader));
            value.bounds = bounds;
        }
    }
    return success;
}

double readSQLNumber(SQLType type, const PreQERecord& value)
{
    // The caller must have checked that the value is long enough for its type. The byte of a
    // tinyInt is read without a sign, so 0xFF is 255; numeric and decimal are stored as text.
    switch (type) {
    case SQLType::bit:
    case SQLType::tinyInt:
        return value.get<std::uint8_t>(0);
    case SQLType::smallInt:
        return value.get<std::int16_t>(0);
    case SQLType::integer:
        return value.get<std::int32_t>(0);
    case SQLType::real:
        return value.get<float>(0);
    case SQLType::floating:
    case SQLType::doublePrecision:
        return value.get<double>(0);
    default:
        return StrToFloat(value.getText());
    }
}

} // namespace

KTResult<PhysDbParamDescription> PhysDbParamDescription::read(PreQERecordReader& reader)
{
    PhysDbParamDescription parameter;
    parameter.name = TRY(reader.find(PreQETag::parameterName, 1)).getText();
    const PreQERecord descriptor = TRY(reader.find(PreQETag::parameterDescriptor));
    const std::size_t size = descriptor.bytes.size();
    PreQERecord value =
        cutTo(TRY(reader.find(PreQETag::parameterValue, 1)), descriptor.get<std::uint16_t>(valueLengthOffset));
    // A descriptor may have 10, 16 or 20 bytes, or at least 38. Any other size would end within
    // the known fields and is refused.
    if (size < fullDescriptorSize && size != valueTypeOffset && size != isNullOffset && size != kindsOffset)
        return KTRStoreError(codes::memoryFull);

    parameter.sqlType = descriptor.get<std::int16_t>(0);
    parameter.hasOldestForm = size == valueTypeOffset;
    parameter.valueType = parameter.hasOldestForm
        ? static_cast<std::uint16_t>(describeSQLType(parameter.sqlType).valueType)
        : descriptor.get<std::uint16_t>(valueTypeOffset);
    parameter.allowsNull =
        parameter.hasOldestForm ? isNullMarker(value) : descriptor.get<std::uint32_t>(allowsNullOffset) != 0;
    // A descriptor of 16 bytes tells whether null is allowed but not whether the value is null, so
    // the marker decides. A parameter that doesn't allow null is not treated as null.
    parameter.isNull = parameter.allowsNull
        && (size > isNullOffset ? descriptor.get<std::uint32_t>(isNullOffset) != 0 : isNullMarker(value));

    if (size >= fullDescriptorSize)
        parameter.promptFlag = descriptor.get<std::uint16_t>(promptFlagOffset) != 0;

    const ValueKinds kinds = size > kindsOffset ? descriptor.get<ValueKinds>(kindsOffset) : singleValueKinds;
    parameter.allowsMultipleValues = kinds[0] != 0;
    parameter.allowsDiscreteValues = kinds[1] != 0;
    parameter.allowsRangeValues = kinds[2] != 0;
    // Only zero or not zero counts, so {0, 3, 0, 0, 0, 7, 0, 0} is still the single kind. For
    // other kinds the values follow in records of their own, and the value read above is dropped.
    if (!std::ranges::equal(kinds, singleValueKinds, [](auto a, auto b) { return (a != 0) == (b != 0); }))
        TRY(readParameterValues(reader, parameter.values));
    else if (!parameter.isNull)
        parameter.values.push_back({std::move(value)});
    return parameter;
}

RDValueType PhysDbParamDescription::getConvertedType() const
{
    const RDValueType type = describeSQLType(sqlType).valueType;
    // Must agree with convertValue, which turns a boolean into a number.
    return type == RDValueType::boolean ? RDValueType::number : type;
}

RDValueBytes PhysDbParamDescription::convertValue() const
{
    constexpr double hundredths = 100;
    const SQLTypeRow row = describeSQLType(sqlType);
    // A null has no values, and a list can't be given as one, so both yield nothing. A text needs
    // at least one byte, a date 6.
    if (values.size() != 1 || values.front().start.bytes.size() < std::max<std::size_t>(row.size, 1))
        return {};
    const PreQERecord& value = values.front().start;
    auto date = [&] { return YearMonthDayToDate(value.getWord(0), value.getWord(1), value.getWord(2)); };
    auto timeAt = [&](std::size_t word) {
        return HourMinuteSecondToTime(value.getWord(word), value.getWord(word + 1), value.getWord(word + 2));
    };
    switch (row.valueType) {
    case RDValueType::string:
        return textToValueBytes(value.getText());
    case RDValueType::date:
        return toValueBytes(date());
    case RDValueType::time:
        return toValueBytes(timeAt(0));
    case RDValueType::dateTime:
        // Words 0 to 2 hold year, month and day, and words 3 to 5 hour, minute and second.
        return toValueBytes(std::array<std::int32_t, 2> {date(), timeAt(3)});
    default:
        // Numbers are passed on in hundredths: 12.5 becomes 1250, and a set bit becomes 100.
        return toValueBytes(readSQLNumber(row.type, value) * hundredths);
    }
}
