/*
 * Carries out what a FormatRow describes, and handles the condition formulas that hosts name by
 * number or by property. A put goes through prepare, which checks and converts the host's value
 * and decides whether anything would change, and then through write, which stores the prepared
 * value without checking it again. Both find the property by name in the format's own table.
 * Reading takes the stored value and undoes only the negation.
 */
#include "automation/layout/FormatRows.h"

#include "automation/base/VCOMValues.h"
#include "ktlib/locale/KTLocale.h"
#include "messages/automation.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/format/RDFormatOptionsBase.h"

// The name must occur in the table of this format's class, so a row may only be used with the part
// it was written for.
static const RDFormatProperty& findProperty(const RDFormatOptionsBase& format, std::string_view name)
{
    const std::span<const RDFormatProperty> properties = format.getProperties();
    auto found = std::ranges::find_if(properties, [&](const RDFormatProperty& row) { return row.field.name == name; });
    assert(found != properties.end());
    return *found;
}

static VCOMValue readStored(const RDFormatOptionsBase& format, const RDFormatProperty& property)
{
    // Properties with a number accessor are numbers; the others are taken to be a KTString at the
    // address that the field gives.
    if (property.getNumber)
        return property.getNumber(format.getPlainValues());
    return *static_cast<const KTString*>(property.field.find(const_cast<void*>(format.getPlainValues())));
}

VCOMValue FormatRow::read(const RDFormatOptionsBase& format) const
{
    VCOMValue value = readStored(format, findProperty(format, property));
    // A negated row must describe a number, or std::get throws.
    return conversion == Conversion::negated ? negateFlag(std::get<std::int64_t>(value)) : value;
}

static KTResult<std::int64_t> toStored(const FormatRow& row, std::int64_t number)
{
    // The limits apply to the host's number, before any conversion.
    if (number < row.accepted.lowest || number > row.accepted.highest)
        return row.accepted.message.failed() ? KTRStoreError(row.accepted.message) : refusals::invalidArgument;
    constexpr std::int64_t noColour = 0xFFFFFFFF;
    switch (row.conversion) {
    case FormatRow::Conversion::none:
        break;
    case FormatRow::Conversion::negated:
        return negateFlag(number);
    case FormatRow::Conversion::colourOrNone:
        // The value for no colour is stored as it is; every other number goes on to the colour
        // conversion.
        if (number == noColour)
            break;
        [[fallthrough]];
    case FormatRow::Conversion::colour:
        return TRY(toColour(static_cast<std::uint32_t>(number)));
    case FormatRow::Conversion::calendar:
        if (!KTIsCalendarTypeAvailable(static_cast<KTCalendarType>(number)))
            return KTRStoreError(codes::calendarNotSupported);
    }
    return number;
}

KTResult<std::optional<VCOMValue>> FormatRow::prepare(const RDFormatOptionsBase& format, const VCOMValue& given) const
{
    std::optional<VCOMValue> value = given;
    // Text skips this step, so limits and conversions don't apply to it.
    if (const auto* number = std::get_if<std::int64_t>(&given))
        value = TRY(toStored(*this, *number));
    const RDFormatProperty& row = findProperty(format, property);
    // Putting the present value must still go through if it removes a formula. With 2 decimal
    // places stored, a put of 2 yields nothing, but yields 2 when the property has a condition
    // formula.
    const bool removesFormula = !keepsFormula && format.getFormulas().get(row.formula.kind);
    // Compares in stored form, after the conversion, so a negated flag is matched correctly.
    if (!installsAlways && !removesFormula && value == readStored(format, row))
        value.reset();
    return value;
}

// Expects the result of prepare. The kind of value must match the property, since std::get throws
// on a mismatch.
void FormatRow::write(RDFormatOptionsBase& format, const VCOMValue& value) const
{
    const RDFormatProperty& row = findProperty(format, property);
    if (row.setNumber)
        row.setNumber(format.changePlainValues(), std::get<std::int64_t>(value));
    else
        *static_cast<KTString*>(row.field.find(format.changePlainValues())) = std::get<KTString>(value);
    if (!keepsFormula)
        format.removeFormula(row.formula.kind);
}

// --- Condition formulas

KTResult<const RDConditionFormulaRow*> conditionRowFromVariant(const Variant& type)
{
    // Null is a successful result here, so callers must test for it before using the row. Only a
    // variant that is neither integer nor text fails.
    if (isIntegerVariant(type))
        return findConditionFormulaRow(variantToLong(type));
    if (!isStringVariant(type))
        return refusals::typeMismatch;
    std::optional<RDConditionFormulaType> named = conditionFormulaTypeFromPropertyName(variantToString(type));
    return named ? findConditionFormulaRow(*named) : nullptr;
}

KTCode refuseCondition(const Variant& type, std::span<const char16_t* const> names)
{
    // Anything but text is converted to a number, so the variant should be one that
    // conditionRowFromVariant takes.
    const KTString asked =
        isStringVariant(type) ? variantToString(type) : KTString::fromUtf8(std::to_string(variantToLong(type)));
    KTString list;
    for (const char16_t* name : names)
        list += KTString(list.isEmpty() ? u"" : u", ") + name;
    // The list reads like "a, b", with no separator before the first name.
    return refuse(
        refusals::invalidArgument, codes::noSuchCondition, KTString::fromMessage(codes::conditionAmong, {asked, list}));
}

KTCode refuseCondition(const Variant& type, bool (*accepts)(const RDConditionFormulaRow&))
{
    std::vector<const char16_t*> names;
    for (const RDConditionFormulaRow& row : getConditionFormulaRows()) {
        if (accepts(row))
            names.push_back(row.name);
    }
    return refuseCondition(type, names);
}

KTString getFormulaText(const RDFormulaFieldDefinition* formula) { return formula ? formula->getText() : KTString(); }

void setFormulaText(
    RDReportDefinition& report, RDFormatOptionsBase& format, const RDConditionFormulaRow& row, const KTString& text)
{
    const FLSyntax syntax = RDReportDocument::of(*report.getDocument()).formulaSyntax;
    RDFormulaFieldDefinition* present = format.getConditionFormula(row.kind);
    // Whichever formula comes back is installed under the row's kind.
    format.setConditionFormula(
        &giveConditionFormulaText(row, present, text, syntax, report.getFieldManager()), row.kind);
}
