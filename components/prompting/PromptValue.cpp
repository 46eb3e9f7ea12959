#include "prompting/PromptValue.h"

#include "ktlib/base/KTError.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/ktlib.h"
#include "platform/com/VariantConversion.h"

#include <charconv>

using plat::Variant;
using Kind = PromptValueKind;

PromptValueKind clampPromptCode(std::int32_t code)
{
    return code >= 0 && code <= static_cast<std::int32_t>(Kind::time) ? static_cast<Kind>(code) : Kind::number;
}

static plat::VariantType variantTypeOf(PromptValueKind kind)
{
    switch (kind) {
    case Kind::number:
    case Kind::currency:
        return plat::vt::r8;
    case Kind::boolean:
        return plat::vt::boolean;
    case Kind::date:
    case Kind::dateTime:
    case Kind::time:
        return plat::vt::date;
    case Kind::string:
        return plat::vt::bstr;
    }
    return plat::vt::bstr;
}

// --- Writing

// Three numbers that belong together: year, month and day, or hour, minute and second.
static KTString write(
    const char* form, void (*split)(std::int32_t, std::int32_t&, std::int32_t&, std::int32_t&), std::int32_t value)
{
    std::int32_t parts[3] = {};
    split(value, parts[0], parts[1], parts[2]);
    char text[48];
    std::snprintf(text, sizeof text, form, parts[0], parts[1], parts[2]);
    return KTString::fromUtf8(text);
}
static KTString writeDate(KTDate value) { return write("%04d-%02d-%02d", &DateToYearMonthDay, value); }
static KTString writeTime(KTTime value) { return write("%02d:%02d:%02d", &TimeToHourMinuteSecond, value); }

// Users see these texts, so only extreme numbers get an exponent.
static KTString writeNumber(double value)
{
    const bool isPlain = value == 0 || (std::abs(value) >= 1e-9 && std::abs(value) < 1e21);
    const auto form = isPlain ? std::chars_format::fixed : std::chars_format::scientific;
    char digits[40];
    return KTString::fromUtf8({digits, std::to_chars(digits, std::end(digits), value == 0 ? 0 : value, form).ptr});
}

KTResult<KTString> promptValueToText(PromptValueKind kind, const Variant& value)
{
    Variant converted = value.dereferenced();
    if (converted.getType() == plat::vt::empty)
        return KTString();
    if (failed(changeType(converted, variantTypeOf(kind))))
        return KTRStoreError(codes::parameterComponentFailed);

    if (auto* text = converted.getIf<plat::Bstr>())
        return KTString(text->view());
    if (auto* flag = converted.getIf<plat::VariantBool>())
        return KTString(*flag ? u"true" : u"false");
    if (auto* value = converted.getIf<double>()) {
        if (!std::isfinite(*value))
            return KTRStoreError(codes::parameterComponentFailed);
        return writeNumber(*value);
    }

    KTDate day = noDate;
    KTTime clock = noTime;
    COleToDateTime(converted.getIf<plat::VariantDate>()->days, day, clock);
    if ((kind != Kind::time && !IsYearInRange(day)) || clock == noTime)
        return KTRStoreError(codes::parameterComponentFailed);
    if (kind == Kind::date)
        return writeDate(day);
    if (kind == Kind::time)
        return writeTime(clock);
    return writeDate(day) + u" " + writeTime(clock);
}

// --- Reading

// Three numbers with a character between them, and nothing else.
static bool readParts(std::string_view text, char between, std::int32_t (&parts)[3])
{
    const char* place = text.data();
    const char* end = place + text.size();
    for (std::int32_t& part : parts) {
        if (&part != parts && (place == end || *place++ != between))
            return false;
        auto [next, error] = std::from_chars(place, end, part);
        if (error != std::errc() || part < 0)
            return false;
        place = next;
    }
    return place == end;
}

static KTDate readDate(std::string_view text)
{
    std::int32_t parts[3] = {};
    const KTDate result = readParts(text, '-', parts) ? YearMonthDayToDate(parts[0], parts[1], parts[2]) : noDate;
    return IsYearInRange(result) ? result : noDate;
}

static KTTime readTime(std::string_view text)
{
    std::int32_t parts[3] = {};
    return readParts(text, ':', parts) ? HourMinuteSecondToTime(parts[0], parts[1], parts[2]) : noTime;
}

KTResult<Variant> promptTextToValue(PromptValueKind kind, std::u16string_view given)
{
    if (kind == Kind::string)
        return Variant(given);
    if (given.empty())
        return Variant();

    std::string text = KTString(given).toUtf8();
    if (kind == Kind::boolean) {
        if (text == "true" || text == "false")
            return Variant(text == "true");
    } else if (kind == Kind::number || kind == Kind::currency) {
        double value = 0;
        auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        if (error == std::errc() && end == text.data() + text.size() && std::isfinite(value))
            return Variant(value);
    } else {
        const std::size_t gap = std::min(text.find(' '), text.size());
        const KTDate day = kind == Kind::time ? oleOrigin : readDate(std::string_view(text).substr(0, gap));
        KTTime clock = 0;
        if (kind == Kind::time)
            clock = readTime(text);
        else if (gap < text.size()) // a day without a time is its midnight
            clock = kind == Kind::dateTime ? readTime(std::string_view(text).substr(gap + 1)) : noTime;
        if (day != noDate && clock != noTime)
            return Variant(plat::VariantDate {DateTimeToCOle(day, clock)});
    }
    return KTRStoreError(codes::parameterComponentFailed);
}
