/*
 * Holds one constant or field value for highlighting, and converts, compares, writes and stores
 * it. create() reads raw field data into a formula value, and the other methods work on that. Its
 * kind and m_isInteger together give the type, and numbers are kept in hundredths whether they are
 * integers or not. Values of different kinds have to go through convertTo() before they are
 * compared. A value is stored in a record chosen by its type, and load() rebuilds the kind from
 * the type of that record.
 */
#include "reportdef/format/HighlightingValue.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/format/RDRecordSearch.h"
#include "reportdef/report/RDRecordFields.h"
#include "values/PFValueText.h"

// --- Types

template <typename T>
static T read(const void* data, T fallback)
{
    // Copying the bytes works at any address, also where a T isn't aligned. Without data the
    // fallback is returned, which is how create() makes default values.
    if (data)
        std::memcpy(&fallback, data, sizeof fallback);
    return fallback;
}

template <typename T>
static FLFormulaValue readInteger(const void* data)
{
    // Integers are scaled to the hundredths that the other numbers have: 7 becomes 700. Even the
    // largest 32-bit integer times 100 is exact in a double.
    return FLFormulaValue::ofNumber(static_cast<double>(read<T>(data, 0)) * 100);
}

static FLFormulaValue readValue(RDValueType type, const void* data)
{
    switch (type) {
    case RDValueType::int8s:
        return readInteger<std::int8_t>(data);
    case RDValueType::int8u:
        return readInteger<std::uint8_t>(data);
    case RDValueType::int16s:
        return readInteger<std::int16_t>(data);
    case RDValueType::int16u:
        return readInteger<std::uint16_t>(data);
    case RDValueType::int32s:
        return readInteger<std::int32_t>(data);
    case RDValueType::int32u:
        return readInteger<std::uint32_t>(data);
    case RDValueType::number:
        // Numbers and amounts come in hundredths already and are taken as they are.
        return FLFormulaValue::ofNumber(read(data, 0.0));
    case RDValueType::currency:
        return FLFormulaValue::ofNumber(read(data, 0.0), FLValueKind::currency);
    case RDValueType::boolean:
        // Fields have a boolean as 16 bits, and anything but 0 is true. write() uses the same size
        // on the way back.
        return FLFormulaValue::ofBoolean(read<std::int16_t>(data, 0) != 0);
    case RDValueType::date:
        return FLFormulaValue::ofDate(read(data, noDate));
    case RDValueType::time:
        return FLFormulaValue::ofTime(read<KTTime>(data, 0));
    case RDValueType::dateTime: {
        // The date and the time lie one after the other, as two 32-bit integers.
        auto [date, time] = read(data, std::array<std::int32_t, 2> {noDate, 0});
        return FLFormulaValue::ofDateTime(date, time);
    }
    case RDValueType::string:
        // The text comes without a length, so it has to end with a 0.
        return FLFormulaValue::ofString(static_cast<const char16_t*>(data));
    default:
        return {};
    }
}

// Returns nothing for types that highlighting cannot compare. An int16s of 12 becomes 1200 with
// m_isInteger set.
std::optional<HighlightingValue> HighlightingValue::create(RDValueType type, const void* data)
{
    HighlightingValue value;
    value.m_value = readValue(type, data);
    value.m_isInteger = isIntegerType(type);
    return value.m_value.kind == FLValueKind::none ? std::nullopt : std::optional(std::move(value));
}

// Integer types of each size and sign come back as int32s, so the type may differ from the one
// given to create(): an int8u value reports int32s.
RDValueType HighlightingValue::getValueType() const
{
    switch (m_value.kind) {
    case FLValueKind::number:
        return m_isInteger ? RDValueType::int32s : RDValueType::number;
    case FLValueKind::currency:
        return RDValueType::currency;
    case FLValueKind::boolean:
        return RDValueType::boolean;
    case FLValueKind::date:
        return RDValueType::date;
    case FLValueKind::time:
        return RDValueType::time;
    case FLValueKind::dateTime:
        return RDValueType::dateTime;
    case FLValueKind::string:
        return RDValueType::string;
    default:
        return RDValueType::none;
    }
}

static bool isMomentWithDate(RDValueType type) { return type == RDValueType::date || type == RDValueType::dateTime; }

// Tells whether convertTo() can succeed. Numeric types go into each other, and so do dates with
// and without a time, but a time alone doesn't become a dateTime.
bool HighlightingValue::isOfType(RDValueType type) const
{
    const RDValueType own = getValueType();
    return type == own || (isNumericType(type) && isNumericType(own))
        || (isMomentWithDate(type) && isMomentWithDate(own));
}

// Returns false and changes nothing if the types don't fit.
bool HighlightingValue::convertTo(RDValueType type)
{
    if (type == getValueType())
        return true;
    if (!isOfType(type))
        return false;
    // Only the labels change, not the amount: 250 stays 250 as a currency or an integer type, so
    // comparisons still see 2.5.
    if (isNumericType(type)) {
        m_value.kind = type == RDValueType::currency ? FLValueKind::currency : FLValueKind::number;
        m_isInteger = isIntegerType(type);
    } else {
        // A date loses its time for good: converted to date and back, a dateTime has the time 0.
        m_value = type == RDValueType::date ? FLFormulaValue::ofDate(m_value.date)
                                            : FLFormulaValue::ofDateTime(m_value.date, 0);
    }
    return true;
}

// --- Comparing

static bool holds(FLFormulaValue a, FLCompareOp op, FLFormulaValue b, bool caseSensitive) // texts get shorter
{
    bool result = false;
    // Values that cannot be compared give false, just as a comparison that doesn't hold. The
    // parameters are copies, so the members keep their whole texts.
    return FLFormulaValue::compare(a, op, b, result, caseSensitive) && result;
}

bool HighlightingValue::isEqual(const HighlightingValue& other, bool caseSensitive) const
{
    // An amount and a number of the same size are not equal until one is converted. isLess() has
    // no such test of its own.
    return m_value.kind == other.m_value.kind && holds(m_value, FLCompareOp::equal, other.m_value, caseSensitive);
}

bool HighlightingValue::isLess(const HighlightingValue& other, bool caseSensitive) const
{
    return holds(m_value, FLCompareOp::less, other.m_value, caseSensitive);
}

// --- Texts

// Writes a value that isn't a text, by a function that takes values as fields have them.
template <typename Write>
static KTString write(const FLFormulaValue& value, RDValueType type, Write writeValue)
{
    // The function reads through an untyped pointer, so the C++ type of the data has to be the one
    // that readValue() reads for that type. A value that cannot be written gives an empty text.
    auto call = [&](RDValueType writtenType, auto data) { return writeValue(writtenType, &data).value_or(KTString()); };
    switch (type) {
    case RDValueType::int32s: {
        // 1200 is written as 12. An int32u of 3,000,000,000 doesn't fit, so it is scaled back to
        // hundredths and written as a number. The same happens to the lowest int32s, whose
        // absolute value is one above the limit.
        const double whole = std::trunc(value.number / 100);
        const bool fits = std::abs(whole) <= INT32_MAX; // else the number says the same, with a point
        return fits ? call(type, static_cast<std::int32_t>(whole)) : call(RDValueType::number, whole * 100);
    }
    case RDValueType::number:
    case RDValueType::currency:
        return call(type, value.number);
    case RDValueType::boolean:
        return call(type, static_cast<std::int16_t>(value.boolean));
    case RDValueType::date:
        return call(type, value.date);
    case RDValueType::time:
        return call(type, value.time);
    case RDValueType::dateTime:
        return call(type, std::array {value.date, value.time});
    default:
        return {};
    }
}

KTString HighlightingValue::getDisplayText() const
{
    // A text is returned unquoted and unchanged, so the result is empty for an empty text.
    if (m_value.kind == FLValueKind::string)
        return m_value.text;
    return write(m_value, getValueType(),
        [](RDValueType type, const void* data) { return valueToDisplayText(type, data, {.showsAllDecimals = true}); });
}

// Texts become quoted literals, or sums of literals if they have line breaks.
KTString HighlightingValue::getFormulaText() const
{
    if (m_value.kind == FLValueKind::string)
        return textToFormulaText(m_value.text);
    // Amounts are written as numbers, and read back as such.
    const RDValueType type = m_value.kind == FLValueKind::currency ? RDValueType::number : getValueType();
    return write(m_value, type, [](RDValueType writtenType, const void* data) {
        return valueToFormulaText(writtenType, data, PFLiteralStyle::vortane);
    });
}

// Turns A, a line feed and B into "A"+chr(10)+"B", and a"b into "a""b".
KTString textToFormulaText(KTString text)
{
    // Quotes are doubled first, since the replacements below add quotes that must stay single. The
    // pair of carriage return and line feed comes before the single characters, or it would be
    // split with an empty literal in between.
    text.replace(u"\"", u"\"\"");
    text.replace(u"\r\n", u"\"+chr(13)+chr(10)+\"");
    text.replace(u"\r", u"\"+chr(13)+\"");
    text.replace(u"\n", u"\"+chr(10)+\"");
    return u"\"" + text.string() + u"\"";
}

// --- Storage

struct HighlightingValue::Row {
    RDValueType type;
    KTRecordLayout layout;

    // The fields lie one level deeper than stored() reaches, inside m_value, so the address is
    // worked out from the object here.
    template <auto member> // of the formula value
    static constexpr KTRecordField field(const char* name)
    {
        return {name, &storedKind<KTMemberType<member>, KTMemberType<member>>,
            [](void* object) -> void* { return &(static_cast<HighlightingValue*>(object)->m_value.*member); }};
    }
};

// This inner record has no fields. It opens the record of each type, before the value's own
// fields.
static KTRecordLayout beginLayout() { return {.type = RecordType::highlightingValue, .level = 4}; }

// The arrays are static because the layouts refer to them after this function returns. The order
// of the fields is the order in the records.
std::span<const HighlightingValue::Row> HighlightingValue::getRows()
{
    using Value = FLFormulaValue;
    static constexpr KTRecordField begin = innerRecord<&beginLayout>("value");
    static constexpr KTRecordField text[] = {begin, Row::field<&Value::text>("text")};
    static constexpr KTRecordField amount[] = {begin, Row::field<&Value::number>("number")};
    // This record serves integers and other numbers alike, and isInteger tells them apart.
    static constexpr KTRecordField number[] = {
        begin, stored<&HighlightingValue::m_isInteger>("isInteger"), Row::field<&Value::number>("number")};
    static constexpr KTRecordField date[] = {begin, Row::field<&Value::date>("date")};
    static constexpr KTRecordField dateTime[] = {
        begin, Row::field<&Value::date>("date"), Row::field<&Value::time>("time")};
    static constexpr KTRecordField time[] = {begin, Row::field<&Value::time>("time")};
    static constexpr KTRecordField flag[] = {begin, Row::field<&Value::boolean>("flag")};

    constexpr auto record = [](RecordType type, std::span<const KTRecordField> fields) {
        return KTRecordLayout {.type = type, .level = 4, .fields = fields};
    };
    static constexpr Row rows[] = {
        {RDValueType::string, record(RecordType::highlightingString, text)},
        {RDValueType::currency, record(RecordType::highlightingCurrency, amount)},
        {RDValueType::int32s, record(RecordType::highlightingNumber, number)},
        {RDValueType::date, record(RecordType::highlightingDate, date)},
        {RDValueType::dateTime, record(RecordType::highlightingDateTime, dateTime)},
        {RDValueType::time, record(RecordType::highlightingTime, time)},
        {RDValueType::boolean, record(RecordType::highlightingBoolean, flag)},
    };
    return rows;
}

KTCode HighlightingValue::store(KTRecordArchive& archive) const
{
    // There is no row for number, so it shares the one of int32s. An empty value finds no row and
    // gives an error.
    const RDValueType type = getValueType() == RDValueType::number ? RDValueType::int32s : getValueType();
    for (const Row& row : getRows()) {
        if (row.type == type)
            return storeRecord(archive, row.layout, this);
    }
    return KTRStoreError(codes::notSupported);
}

KTCode HighlightingValue::load(KTRecordArchive& archive)
{
    // Records of other types are passed over, and a type accepted by isValue() has its row in the
    // table.
    auto findRow = [](KTRecordType type) {
        return std::ranges::find(getRows(), type, [](const Row& row) { return row.layout.type; });
    };
    auto isValue = [&](KTRecordType type) { return findRow(type) != getRows().end(); };
    // The value is created anew from the row's type before loading, because the fields don't
    // include the kind. A highlightingNumber record starts as an int32s of 0, and a loaded
    // isInteger of false then makes it a number.
    const Row& row = *findRow(TRY(findNextRecord(archive, isValue)));
    *this = *create(row.type);
    return loadRecord(archive, row.layout, this);
}
