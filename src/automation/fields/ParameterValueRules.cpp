#include "automation/fields/ParameterValueRules.h"

#include "ktlib/base/KTNumber.h"
#include "messages/automation.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

// A moment on the day that hosts count from is a time; one at midnight on another day is a date.
static KTResult<RDValueType> getTypeOfMoment(const Variant& value)
{
    KTDate date = noDate;
    KTTime time = noTime;
    variantToDateTime(value, date, time);
    if (date == noDate)
        return KTRStoreError(codes::invalidDateValue);
    if (date == 0)
        return RDValueType::time;
    return time == 0 ? RDValueType::date : RDValueType::dateTime;
}

static KTCode checkType(RDValueType type, const Variant& value)
{
    bool suits = false;
    if (isNumberVariant(value)) {
        suits = type == RDValueType::number || type == RDValueType::currency;
        if (suits && !std::isfinite(variantToDouble(value) * 100))
            return refusals::invalidArgument;
    } else if (isStringVariant(value)) {
        suits = type == RDValueType::string;
        if (suits && variantToString(value).getCharCount() > RDParameterLimits::longestText)
            return refusals::invalidArgument;
    } else if (isBoolVariant(value)) {
        suits = type == RDValueType::boolean;
    } else if (isDateVariant(value)) {
        const RDValueType given = TRY(getTypeOfMoment(value));
        suits = type == given || (type == RDValueType::dateTime && given == RDValueType::date);
    }
    return suits ? success : refusals::typeMismatch;
}

KTResult<RDValueBytes> toParameterValue(RDValueType type, const Variant& value)
{
    if (value.isMissing())
        return RDValueBytes();
    TRY(checkType(type, value));
    return variantToEngineValue(type, value);
}

static double measure(RDValueType type, std::span<const std::byte> value)
{
    switch (type) {
    case RDValueType::string:
        return readText(value).getCharCount();
    case RDValueType::boolean:
        return 0;
    case RDValueType::date:
    case RDValueType::time:
        return readValue<std::int32_t>(value);
    case RDValueType::dateTime: {
        auto [date, time] = readValue<std::array<std::int32_t, 2>>(value);
        return static_cast<double>(date) * secondsPerDay + time;
    }
    default:
        return HundredthsToNumber(readValue<double>(value));
    }
}

static double measureLimit(RDValueType type, const Variant& limit, double whenAbsent)
{
    KTResult<RDValueBytes> value = variantToEngineValue(limitTypeOf(type), limit);
    return value.succeeded() && !value->empty() ? measure(limitTypeOf(type), *value) : whenAbsent;
}

ParameterLimits::ParameterLimits(const RDPromptingVarFieldDefinition& parameter)
    : m_type(parameter.getValueType())
    , m_isEnabled(parameter.isRangeLimitEnabled() && m_type != RDValueType::boolean)
{
    m_lower = measureLimit(m_type, parameter.getMinimumValue(), m_lower);
    m_upper = measureLimit(m_type, parameter.getMaximumValue(), m_upper);
}

bool ParameterLimits::contains(std::span<const std::byte> value) const
{
    return value.empty() || (measure(m_type, value) >= m_lower && measure(m_type, value) <= m_upper);
}

KTCode ParameterLimits::checkValue(std::span<const std::byte> value) const
{
    return !m_isEnabled || contains(value) ? success : KTRStoreError(codes::parameterOutsideLimit);
}

KTCode ParameterLimits::checkRange(std::span<const std::byte> start, std::span<const std::byte> end) const
{
    TRY(checkValue(start));
    if (!m_isEnabled || start.empty() || end.empty())
        return success;
    const bool isReversed = m_type == RDValueType::string ? readText(start).view() > readText(end).view()
                                                          : measure(m_type, start) > measure(m_type, end);
    if (isReversed)
        return KTRStoreError(codes::minimumAboveMaximum);
    return measure(m_type, end) <= m_upper ? success : KTRStoreError(codes::parameterOutsideLimit);
}

KTCode ParameterLimits::checkNewLimit(Side side, const Variant& limit) const
{
    if (!isNumberVariant(limit) && !isDateVariant(limit))
        return refusals::typeMismatch;
    TRY(checkType(limitTypeOf(m_type), limit));
    // Unlike a value, a limit at midnight is a date even for a date-time parameter.
    if (isDateVariant(limit) && TRY(getTypeOfMoment(limit)) != m_type)
        return refusals::typeMismatch;
    const double place = measureLimit(m_type, limit, 0);
    if (m_type == RDValueType::string && (place < 0 || place > RDParameterLimits::longestText))
        return refusals::invalidArgument;
    const bool isInOrder = side == Side::lower ? place <= m_upper : place >= m_lower;
    return isInOrder ? success : KTRStoreError(codes::minimumAboveMaximum);
}
