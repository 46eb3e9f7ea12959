#include "data/DBValues.h"

#include "ktlib/base/KTNumber.h"
#include "main/OptionGroups.h"
#include "platform/com/SafeArray.h"
#include "platform/com/VariantConversion.h"
#include "platform/files/Settings.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

using plat::Variant;

// --- Types and codes

RDValueType engineTypeToValueType(QEType type)
{
    if (type <= QEType::dateTime)
        return static_cast<RDValueType>(type);
    if (type <= QEType::single)
        return RDValueType::number;
    return static_cast<RDValueType>(type) == RDValueType::sameAsInput ? RDValueType::sameAsInput : RDValueType::none;
}

QEType valueTypeToEngineType(RDValueType type)
{
    const bool isKnown =
        type >= RDValueType::int8s && type <= RDValueType::dateTime && type != RDValueType::transientMemo;
    return isKnown ? static_cast<QEType>(type) : QEType::unknown;
}

std::optional<QEAggregate> summaryTypeToEngineAggregate(RDSummaryOperation operation)
{
    static constexpr std::pair<RDSummaryOperation, QEAggregate> aggregates[] = {
        {RDSummaryOperation::sum, QEAggregate::sum},
        {RDSummaryOperation::average, QEAggregate::average},
        {RDSummaryOperation::sampleVariance, QEAggregate::sampleVariance},
        {RDSummaryOperation::sampleStandardDeviation, QEAggregate::sampleDeviation},
        {RDSummaryOperation::maximum, QEAggregate::maximum},
        {RDSummaryOperation::minimum, QEAggregate::minimum},
        {RDSummaryOperation::count, QEAggregate::count},
        {RDSummaryOperation::populationVariance, QEAggregate::populationVariance},
        {RDSummaryOperation::populationStandardDeviation, QEAggregate::populationDeviation},
        {RDSummaryOperation::distinctCount, QEAggregate::distinctCount},
    };
    auto row = std::ranges::find_if(aggregates, [&](const auto& each) { return each.first == operation; });
    return row == std::end(aggregates) ? std::nullopt : std::optional(row->second);
}

static constexpr struct JoinType {
    VXLinkJoinType type;
    DBJoin join;
} joinTypes[] = {
    {vxJTEqual, {}},
    {vxJTLeftOuter, {.kind = QEJoin::leftOuter}},
    {vxJTRightOutter, {.kind = QEJoin::rightOuter}},
    {vxJROuter, {.kind = QEJoin::fullOuter}},
    {vxJTGreaterThan, {QELinkOperator::greater}},
    {vxJTLessThan, {QELinkOperator::less}},
    {vxJTGreaterOrEqual, {QELinkOperator::greaterOrEqual}},
    {vxJTLessOrEqual, {QELinkOperator::lessOrEqual}},
    {vxJTNotEqual, {QELinkOperator::notEqual}},
};

DBJoin linkJoinTypeToEngine(VXLinkJoinType type)
{
    auto row = std::ranges::find(joinTypes, type, &JoinType::type);
    return row == std::end(joinTypes) ? DBJoin() : row->join;
}

VXLinkJoinType engineToLinkJoinType(DBJoin join)
{
    auto row = std::ranges::find(joinTypes, join, &JoinType::join);
    return row == std::end(joinTypes) ? vxJTAdvance : row->type;
}

// --- Values

std::int32_t getYearShiftInDays()
{
    static const std::int32_t days = [] {
        constexpr std::int32_t mostYears = 9999;
        const std::u16string text = plat::readUserThenMachine(u"Database", u"NumberOfYearToShift").value_or(u"");
        return static_cast<std::int32_t>(
            std::clamp(plat::settingToInt(text).value_or(0), -mostYears, mostYears) * 365.25);
    }();
    return days;
}

bool trimsTrailingSpace() { return getDatabaseOptionGroup().trimTrailingSpace; }

template <typename T>
static T read(const void* value)
{
    return readValue<T>({static_cast<const std::byte*>(value), sizeof(T)});
}

static KTDate shifted(KTDate date, std::int32_t days) { return date == noDate ? date : date + days; }

static Variant toCurrency(double hundredths)
{
    constexpr double largest = 922337203685477.0;
    Variant value = std::clamp(HundredthsToNumber(hundredths), -largest, largest);
    return plat::failed(plat::changeType(value, plat::vt::currency)) ? Variant() : value;
}

Variant valueToVariant(const void* value, RDValueType type)
{
    if (!value)
        return {};
    switch (type) {
    case RDValueType::int8s:
        return read<std::int8_t>(value);
    case RDValueType::int8u:
        return read<std::uint8_t>(value);
    case RDValueType::int16s:
        return read<std::int16_t>(value);
    case RDValueType::int16u:
        return read<std::uint16_t>(value);
    case RDValueType::int32s:
        return read<std::int32_t>(value);
    case RDValueType::int32u:
        return read<std::uint32_t>(value);
    case RDValueType::number:
        return HundredthsToNumber(read<double>(value));
    case RDValueType::currency:
        return toCurrency(read<double>(value));
    case RDValueType::boolean:
        return read<std::int16_t>(value) != 0;
    case RDValueType::date:
        return plat::VariantDate {DateToCOle(shifted(read<KTDate>(value), getYearShiftInDays()))};
    case RDValueType::time:
        return plat::VariantDate {TimeToCOle(std::max(read<KTTime>(value), 0))};
    case RDValueType::dateTime: {
        auto [date, time] = read<std::array<std::int32_t, 2>>(value);
        return plat::VariantDate {DateTimeToCOle(shifted(date, getYearShiftInDays()), std::max(time, 0))};
    }
    case RDValueType::string:
        return static_cast<const char16_t*>(value);
    default:
        return {};
    }
}

KTResult<RDValueBytes> variantToValue(Variant value, RDValueType type)
{
    value = value.dereferenced();
    if (value.isMissing() || value.getType() == plat::vt::null)
        return RDValueBytes();
    KTResult<RDValueBytes> bytes = variantToEngineValue(type, value);
    if (bytes.succeeded() && (type == RDValueType::date || type == RDValueType::dateTime)) {
        KTDate date = shifted(readValue<KTDate>(*bytes), -getYearShiftInDays());
        std::memcpy(bytes->data(), &date, sizeof date);
    }
    return bytes;
}

Variant rangeValueToEngineObject(const void* low, const void* high, std::uint32_t bounds, RDValueType type)
{
    auto range = plat::makeObject<QERange>(valueToVariant(bounds & rangeFlags::noLow ? nullptr : low, type),
        (bounds & rangeFlags::lowIncluded) != 0, valueToVariant(bounds & rangeFlags::noHigh ? nullptr : high, type),
        (bounds & rangeFlags::highIncluded) != 0);
    return QEVariantOf(*range);
}

Variant parameterValueToVariant(const DSPromptingVarValue& value)
{
    if (!value.getPromptingVarField())
        return {};
    const RDValueType type = value.getPromptingVarField()->getValueType();
    auto pointerTo = [](DSPromptingVarValue::Bytes bytes) { return bytes.empty() ? nullptr : bytes.data(); };
    std::vector<Variant> values;
    for (std::size_t i = 0; i < value.getNValues(); ++i)
        values.push_back(valueToVariant(pointerTo(value.getValue(i)), type));
    for (std::size_t i = 0; i < value.getNRanges(); ++i) {
        auto [start, end, bounds] = value.getRange(i);
        values.push_back(rangeValueToEngineObject(pointerTo(start), pointerTo(end), bounds, type));
    }
    if (values.size() > 1)
        return plat::SafeArray(std::move(values));
    return values.empty() ? Variant() : values.front();
}

void writeMomentText(const QEMoment& moment, std::span<char16_t, momentTextLength> out)
{
    std::int32_t year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
    DateToYearMonthDay(shifted(moment.date, -getYearShiftInDays()), year, month, day);
    TimeToHourMinuteSecond(std::max(moment.time, 0), hour, minute, second);
    char text[100] = "";
    std::snprintf(text, sizeof text, "%04d/%02d/%02d %02d:%02d:%02d.%02u", year, month, day, hour, minute, second,
        moment.nanoseconds / 10'000'000);
    std::copy_n(text, out.size(), out.begin());
}
