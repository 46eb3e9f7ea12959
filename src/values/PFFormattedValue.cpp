#include "values/PFFormattedValue.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTText.h"
#include "messages/formats.h"
#include "messages/ktlib.h"

// The limit for a text of one line.
static constexpr std::size_t longestLine = 32766;

KTCode PFFormattedValue::format(RDValueType type, const void* value, const RDFieldFormatInstance& format)
{
    if (layout.alignment == vxDefaultAlign)
        layout.alignment = isNumericType(type) ? vxRightAlign : vxLeftAlign;
    clear();
    if (!isNumericType(type)) // whose formats decide it themselves
        layout.allowsClipping = mayBeCut(type);
    if (!value)
        return success;
    switch (type) {
    case RDValueType::int8s:
        formatInteger(std::int32_t {readValue<std::int8_t>(value)}, format.number);
        return success;
    case RDValueType::int8u:
        formatInteger(std::uint32_t {readValue<std::uint8_t>(value)}, format.number);
        return success;
    case RDValueType::int16s:
        formatInteger(std::int32_t {readValue<std::int16_t>(value)}, format.number);
        return success;
    case RDValueType::int16u:
        formatInteger(std::uint32_t {readValue<std::uint16_t>(value)}, format.number);
        return success;
    case RDValueType::int32s:
        formatInteger(readValue<std::int32_t>(value), format.number);
        return success;
    case RDValueType::int32u:
        formatInteger(readValue<std::uint32_t>(value), format.number);
        return success;
    case RDValueType::number:
        formatDouble(readValue<double>(value), format.number, layout.showsCurrencySymbol);
        return success;
    case RDValueType::currency:
        formatDouble(readValue<double>(value), format.currency, layout.showsCurrencySymbol);
        return success;
    case RDValueType::boolean:
        return formatBoolean(readValue<std::int16_t>(value) != 0, format.boolean);
    case RDValueType::date:
        return formatDate(readValue<KTDate>(value), format.date);
    case RDValueType::time:
        formatTime(readValue<KTTime>(value), format.time);
        return success;
    case RDValueType::dateTime: {
        auto [date, time] = readValue<std::array<std::int32_t, 2>>(value);
        return formatDateTime(date, time, format);
    }
    case RDValueType::string:
    case RDValueType::persistentMemo:
        mainText.assign(KTUTF16SafeLeft(static_cast<const char16_t*>(value), longestLine));
        return success;
    default:
        return KTRStoreError(codes::notSupported);
    }
}

KTCode PFFormattedValue::formatSampleValue(
    RDValueType type, std::uint32_t valueSize, const RDFieldFormatInstance& format)
{
    auto formatBytes = [&](const auto& value) { return this->format(type, &value, format); };
    auto formatText = [&](std::size_t length) {
        const std::u16string text(length, u'X');
        return this->format(type, text.c_str(), format);
    };
    constexpr std::size_t longest = 40;
    switch (type) {
    case RDValueType::int8s:
    case RDValueType::int8u:
        return formatBytes(std::int8_t {-55});
    case RDValueType::int16s:
    case RDValueType::int16u:
        return formatBytes(std::int16_t {-5555});
    case RDValueType::int32s:
    case RDValueType::int32u:
        return formatBytes(std::int32_t {-5555555});
    case RDValueType::number:
    case RDValueType::currency:
        return formatBytes(-5555555.555555556);
    case RDValueType::boolean:
        return formatBytes(std::int16_t {1});
    case RDValueType::date:
        return formatBytes(YearMonthDayToDate(1999, 3, 1));
    case RDValueType::time:
        return formatBytes(HourMinuteSecondToTime(13, 23, 45));
    case RDValueType::dateTime:
        return formatBytes(std::array {YearMonthDayToDate(1999, 3, 1), HourMinuteSecondToTime(13, 23, 45)});
    case RDValueType::transientMemo:
    case RDValueType::persistentMemo:
        return formatText(254);
    default:
        return formatText(std::min<std::size_t>(std::max(valueSize / 2, 1u) - 1, longest));
    }
}

KTCode PFFormattedValue::formatBoolean(bool value, const RDBooleanFieldFormatInstance& format, std::uint32_t localeId)
{
    const std::int32_t type = format.booleanOutputType;
    if (type < vxTrueOrFalse || type > vxOneOrZero)
        return KTRStoreError(codes::notSupported);
    mainText.loadString(
        KTCode(codes::falseInFull.value() + static_cast<std::uint32_t>(type) * 2 + (value ? 1 : 0)), localeId);
    return success;
}

KTString PFFormattedValue::getText() const
{
    if (runs.empty())
        return getParts().getText();
    KTString text;
    for (const PFTextRun& run : runs)
        text += run.text;
    return text;
}

KTString PFValueParts::getText() const
{
    KTString text = fixedLeading.shown;
    for (const std::u16string_view part :
        {floatingLeading.shown, mainText, floatingTrailing.shown, fixedTrailing.shown}) {
        if (!part.empty())
            text += part;
    }
    return text;
}

void PFFormattedValue::clear()
{
    for (PFSideText* side : {&fixedLeading, &floatingLeading, &floatingTrailing, &fixedTrailing}) {
        side->layout.clear();
        side->shown.clear();
    }
    mainText.clear();
    runs.clear();
}
