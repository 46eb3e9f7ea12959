/*
 * Converts parameter values between the engine's bytes, Variants and prompt texts. The Variant is
 * the middle form: both text functions go through it, so the checks of types and sizes are made in
 * the two Variant functions alone. The engine keeps numbers and currencies in hundredths, and two
 * helpers scale them so that a decimal number survives the way there and back. One table pairs
 * value types with prompt kinds for both directions.
 */
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTNumber.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/ktlib.h"
#include "platform/com/VariantConversion.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

using plat::Variant;

// The table is searched by either column and the first match wins, so each type and each kind may
// stand in one row only.
static constexpr struct {
    RDValueType type;
    PromptValueKind kind;
} kinds[] = {
    {RDValueType::number, PromptValueKind::number},
    {RDValueType::currency, PromptValueKind::currency},
    {RDValueType::boolean, PromptValueKind::boolean},
    {RDValueType::date, PromptValueKind::date},
    {RDValueType::string, PromptValueKind::string},
    {RDValueType::dateTime, PromptValueKind::dateTime},
    {RDValueType::time, PromptValueKind::time},
};

PromptValueKind valueTypeToPromptValueKind(RDValueType type)
{
    auto row = std::ranges::find_if(kinds, [&](auto& row) { return row.type == type; });
    // Together with promptValueKindToValueType this maps a type without a row to string, which
    // createFromDatabaseParameter relies on.
    return row == std::end(kinds) ? PromptValueKind::string : row->kind;
}

RDValueType promptValueKindToValueType(PromptValueKind kind)
{
    auto row = std::ranges::find_if(kinds, [&](auto& row) { return row.kind == kind; });
    return row == std::end(kinds) ? RDValueType::none : row->type;
}

// 0.07 times 100 is a little more than 7. What has at most 15 digits comes back as it was.
static double toHundredths(double number)
{
    const double product = number * 100;
    const double rounded = NormalizeNumber(product);
    // The rounded product counts only if it leads back to the very same number. 7 / 100 is 0.07,
    // so 0.07 gives 7. The sum 0.1 + 0.2 is slightly more than 0.3, so 30 is refused and the plain
    // product kept.
    return rounded / 100 == number ? rounded : product;
}

// Prefers the number of 15 digits that leads to these hundredths: 0.007 times 100 and divided by 100 isn't 0.007.
static double hundredthsToNumber(double hundredths)
{
    const double quotient = HundredthsToNumber(hundredths);
    const double rounded = NormalizeNumber(quotient);
    // The first test finds products that toHundredths left unrounded. The second one is for those
    // it rounded: 0.07 * 100 isn't exactly 7, but it is after rounding.
    return rounded * 100 == hundredths || NormalizeNumber(rounded * 100) == hundredths ? rounded : quotient;
}

KTResult<Variant> engineValueToVariant(RDValueType type, std::span<const std::byte> bytes)
{
    // This comes before the check of the type, so an empty value is accepted for any type.
    // variantToEngineValue checks the type first.
    if (bytes.empty())
        return Variant();
    const std::size_t least = getFixedValueSize(type);
    // The lower bound keeps the reads below within the bytes, the upper one refuses what is longer
    // than a parameter of this type can be.
    if (getParameterValueSize(type) == 0 || bytes.size() < least || bytes.size() > getParameterValueSize(type))
        return KTRStoreError(codes::notSupported);
    switch (type) {
    case RDValueType::boolean:
        return Variant(readValue<std::int16_t>(bytes) != 0);
    case RDValueType::date: {
        auto date = readValue<KTDate>(bytes);
        return IsYearInRange(date) ? Variant(plat::VariantDate {DateToCOle(date)}) : Variant();
    }
    case RDValueType::time: // none counts as midnight
        return Variant(plat::VariantDate {TimeToCOle(std::max(readValue<KTTime>(bytes), 0))});
    case RDValueType::dateTime: {
        auto [date, time] = readValue<std::array<std::int32_t, 2>>(bytes);
        // Without a usable date the time is dropped, too.
        return IsYearInRange(date) ? Variant(plat::VariantDate {DateTimeToCOle(date, std::max(time, 0))}) : Variant();
    }
    case RDValueType::string:
        return Variant(readText(bytes));
    default:
        // Numbers and currencies share this layout: a double in hundredths.
        return Variant(hundredthsToNumber(readValue<double>(bytes)));
    }
}

static plat::VariantType variantTypeOf(RDValueType type)
{
    switch (type) {
    case RDValueType::boolean:
        return plat::vt::boolean;
    case RDValueType::date:
    case RDValueType::time:
    case RDValueType::dateTime:
        return plat::vt::date;
    case RDValueType::string:
        return plat::vt::bstr;
    default:
        return plat::vt::r8;
    }
}

KTResult<RDValueBytes> variantToEngineValue(RDValueType type, const Variant& given)
{
    if (getParameterValueSize(type) == 0)
        return KTRStoreError(codes::notSupported);
    Variant value = given.dereferenced();
    // This must come before the conversion, which by the rules of COM would make 0, false or an
    // empty text of an empty value.
    if (value.getType() == plat::vt::empty)
        return RDValueBytes();
    if (failed(changeType(value, variantTypeOf(type))))
        return KTRStoreError(codes::parameterComponentFailed);

    if (auto* text = value.getIf<plat::Bstr>()) {
        // The length counts in bytes, two for each char16_t, and a text that just reaches the
        // limit is refused as well.
        if (text->view().size() * sizeof(char16_t) >= mostTextBytes)
            return KTRStoreError(codes::parameterComponentFailed);
        return textToValueBytes(*text);
    }
    // The engine's true is 1, whereas a Variant's is -1, so the flag can't be copied as it is.
    if (auto* flag = value.getIf<plat::VariantBool>())
        return toValueBytes(static_cast<std::int16_t>(*flag ? 1 : 0));
    if (auto* number = value.getIf<double>())
        return toValueBytes(toHundredths(*number));

    std::array<std::int32_t, 2> moment {noDate, noTime};
    // Only a date can be left here: variantTypeOf knows four types, and the other three have
    // returned. Hence the pointer needs no test.
    COleToDateTime(value.getIf<plat::VariantDate>()->days, moment[0], moment[1]);
    if (type == RDValueType::dateTime)
        return toValueBytes(moment);
    // A date loses its time of day here, and a time its date.
    return toValueBytes(moment[type == RDValueType::date ? 0 : 1]);
}

KTResult<KTString> engineValueToPromptText(RDValueType type, std::span<const std::byte> bytes)
{
    return promptValueToText(valueTypeToPromptValueKind(type), TRY(engineValueToVariant(type, bytes)));
}

KTResult<RDValueBytes> promptTextToEngineValue(RDValueType type, std::u16string_view text)
{
    return variantToEngineValue(type, TRY(promptTextToValue(valueTypeToPromptValueKind(type), text)));
}
