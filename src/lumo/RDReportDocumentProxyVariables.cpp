/*
 * Lets the host add variables to the report's formulas and read or write their values while it
 * handles an event of a run. The variables themselves belong to the document's formula interface,
 * but their values belong to the current data context, so both must be at hand to get at a value.
 * Values cross over as variants and are converted by toVariant and toFormulaValue, which scale
 * numbers in opposite directions.
 */
#include "formulas/base/FLFormulaValue.h"
#include "formulas/base/FLFormulaVariable.h"
#include "ktlib/automation/KTVariant.h"
#include "ktlib/base/KTText.h"
#include "lumo/RDReportDocumentProxy.h"
#include "messages/host.h"
#include "print/datasource/context/DSDataContext.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDReportFormulaInterface.h"

using Proxy = RDReportDocumentProxy;

// Formula values hold numbers and currency in hundredths: 12.5 from the host is stored as 1250 and
// goes back as 1250 / 100 = 12.5.
static constexpr double hundredths = 100;

// The global scope is searched first, so a global variable hides a shared one of the same name.
// Null means that neither scope has it.
static FLFormulaVariable* findVariable(const RDReportDocument& document, std::u16string_view name)
{
    const FLFormulaVariableManager& variables = document.getFormulaInterface().getVariableManager();
    FLFormulaVariable* variable = variables.findVariable(name, FLScope::global, nullptr);
    return variable ? variable : variables.findVariable(name, FLScope::shared, nullptr);
}

KTCode Proxy::addReportVariable(VXReportVariableValueType type, std::u16string_view name, std::int32_t, const Variant&)
{
    // In the order of VXReportVariableValueType.
    static constexpr FLType types[] = {FLType::number, FLType::currency, FLType::boolean, FLType::date, FLType::time,
        FLType::dateTime, FLType::string};
    if (!name.data())
        return toCode(E_POINTER);
    // The type is used as an index into the table, so only 0 to 6 may pass.
    if (type < 0 || type >= std::ssize(types))
        return refusals::invalidArgument;
    // A shared variable blocks the name as well, although the new one would be global, because
    // otherwise the new one would hide it.
    if (findVariable(*m_document, name))
        return KTRStoreError(codes::reportVariableExists);

    FLFormulaVariable* variable =
        m_document->getFormulaInterface().getVariableManager().addVariable(name, types[type], FLScope::global, nullptr);
    if (!variable)
        return refusals::outOfMemory;
    // Counts the variable as used at print time from the start, whether or not a formula refers to
    // it yet.
    variable->adjustPrintTimeUseCount(true);
    variable->hold(); // It must outlive the formulas that use it.
    return success;
}

// Variables have values only while the host handles a page or section event.
static KTResult<FLFormulaVariable*> findRunningVariable(const RDReportDocument& document, std::u16string_view name)
{
    // Tested before the name, so outside an event even a null name gives accessDenied. Callers
    // rely on this test when they use the current data context without checking it.
    if (!document.isRunning() || !document.getCurrentDataContext())
        return refusals::accessDenied;
    if (!name.data())
        return toCode(E_POINTER);
    FLFormulaVariable* variable = findVariable(document, name);
    if (!variable)
        return KTRStoreError(codes::reportVariableMissing);
    return variable;
}

// Ranges and arrays give an empty Variant.
static Variant toVariant(const FLFormulaValue& value)
{
    switch (value.kind) {
    case FLValueKind::number:
    case FLValueKind::currency:
        return value.number / hundredths;
    case FLValueKind::boolean:
        return value.boolean;
    case FLValueKind::date:
        return dateToVariant(value.date);
    case FLValueKind::time:
        return timeToVariant(value.time);
    case FLValueKind::dateTime:
        return dateTimeToVariant(value.date, value.time);
    case FLValueKind::string:
        return value.text;
    default:
        return {};
    }
}

static std::optional<FLFormulaValue> toFormulaValue(const Variant& given, FLType type)
{
    // Longer texts are cut to this length and not refused.
    constexpr std::size_t longestText = 65534;
    // A number that is infinite or NaN, or becomes infinite when scaled, gives nullopt, which the
    // caller answers with invalidArgument.
    if ((type == FLType::number || type == FLType::currency) && isNumberVariant(given)) {
        const double number = variantToDouble(given) * hundredths;
        return std::isfinite(number) ? std::optional(FLFormulaValue::ofNumber(number, kindOfType(type))) : std::nullopt;
    }
    // The amount counts ten-thousandths, so dividing by 100 leaves hundredths: 12.50 arrives as
    // 125000 and becomes 1250.
    if (const auto* amount = given.getIf<plat::Currency>(); amount && type == FLType::currency)
        return FLFormulaValue::ofNumber(
            static_cast<double>(amount->tenThousandths) / hundredths, FLValueKind::currency);
    if (type == FLType::boolean && isBoolVariant(given))
        return FLFormulaValue::ofBoolean(variantToBool(given));
    if (type == FLType::string && isStringVariant(given))
        return FLFormulaValue::ofString(KTUTF16SafeLeft(variantToString(given), longestText));
    // Only dates are left to convert. A text for a number variable, for example, matched nothing
    // above and ends here.
    if (!isDateVariant(given))
        return {};

    // One date variant serves three types: a date variable takes its day, a time variable its
    // time, and a dateTime variable both. For any other type the date is refused.
    KTDate date = noDate;
    KTTime time = noTime;
    variantToDateTime(given, date, time);
    if (type == FLType::date)
        return FLFormulaValue::ofDate(date);
    if (type == FLType::time)
        return FLFormulaValue::ofTime(time);
    return type == FLType::dateTime ? std::optional(FLFormulaValue::ofDateTime(date, time)) : std::nullopt;
}

KTResult<Variant> Proxy::getReportVariableValue(std::u16string_view name) const
{
    const FLFormulaVariable& variable = *TRY(findRunningVariable(*m_document, name));
    const FLFormulaValue* value = m_document->getCurrentDataContext()->getVariableValueSet()->findValue(variable);
    // A variable that has no value in the set yet reads as an empty Variant, not as an error.
    return value ? toVariant(*value) : Variant();
}

KTCode Proxy::setReportVariableValue(std::u16string_view name, const Variant& given)
{
    FLFormulaVariable& variable = *TRY(findRunningVariable(*m_document, name));
    // Converted to the variable's declared type before anything is written, so a value that
    // doesn't fit leaves the old one in place.
    std::optional<FLFormulaValue> value = toFormulaValue(given, variable.getType());
    if (!value)
        return refusals::invalidArgument;
    m_document->getCurrentDataContext()->getVariableValueSet()->getWritableValue(variable) = std::move(*value);
    return success;
}
