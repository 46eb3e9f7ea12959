// Evaluating formulas.
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLFormulaEvaluator.h"
#include "ktlib/base/KTNumber.h"
#include "messages/definition.h"
#include "messages/formulas.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/formulas/RDEvaluation.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDTypedValue.h"

// The formula interface sees the record while a formula runs, and then what it saw before.
class RDFormulaFieldDefinitionBase::ContextOfRecord {
public:
    // The former context is taken before the new one is set. Formulas can thus be evaluated inside
    // one another, and each gets its own record back afterwards.
    ContextOfRecord(FLReportInterface& formulaInterface, const RDEvaluation& evaluation)
        : m_interface(formulaInterface)
        , m_former(formulaInterface.getEvaluationContext())
    {
        m_interface.setEvaluationContext(evaluation.record);
    }
    // Runs on every way out of the evaluation, also when it fails.
    ~ContextOfRecord() { m_interface.setEvaluationContext(std::move(m_former)); }

private:
    FLReportInterface& m_interface;
    KTRef<FLRecordContext> m_former;
};

// On success the result may still be absent, so callers have to look at isPresent before they read
// the bytes.
KTCode RDFormulaFieldDefinitionBase::evaluate(const RDEvaluation& evaluation, FLDataValue* defaultAttribute)
{
    // Cleared before anything can fail, so that the result of an earlier record isn't taken for
    // this one.
    m_result.isPresent = false;
    FLReportInterface* formulaInterface = getFormulaInterface();
    if (!m_isCompiled || !formulaInterface)
        return recordFormulaError(codes::badFormulaCode, this, 0, 0);
    // It needs a name: a temporary would end with this statement and put the former record back
    // before the formula runs.
    const ContextOfRecord context(*formulaInterface, evaluation);
    return formulaInterface->getEvaluator().evaluate(
        *this, getReport()->isCaseSensitive(), {defaultAttribute, evaluation.currentFieldValue, evaluation.grid});
}

// The outcome goes to the parameter. Neither m_result nor a fixed result plays a part here.
KTCode RDFormulaFieldDefinitionBase::evaluateCondition(
    const RDEvaluation& evaluation, bool& value, FLFormula* compiledForRun)
{
    // After an early failure the condition reads as false.
    value = false;
    FLReportInterface* formulaInterface = getFormulaInterface();
    if (!m_isCompiled || !formulaInterface)
        return recordFormulaError(codes::badFormulaCode, this, 0, 0);
    const ContextOfRecord context(*formulaInterface, evaluation);
    // The check above concerns this formula even when the other one runs in its place.
    FLFormula& formula = compiledForRun ? *compiledForRun : *this;
    return formulaInterface->getEvaluator().evaluateCondition(formula, getReport()->isCaseSensitive(), value);
}

// --- Results of one type

// `value` is laid out as results are. It is the default, and stays when the formula has no value.
template <typename T>
KTCode RDFormulaFieldDefinitionBase::evaluateAs(RDValueType type, const RDEvaluation& evaluation, T& value)
{
    // The copy below takes the bytes as a T, which is right only for this type. A formula of
    // another type fails before it runs.
    if (getValueType() != type)
        return recordFormulaError(codes::badFormulaResult, this, 0, 0);
    // The formula reads the caller's value through this pointer, so DefaultAttribute gives what
    // would apply without the formula.
    RDDefaultAttribute defaultAttribute(*this);
    defaultAttribute.bytes = &value;
    TRY(evaluate(evaluation, &defaultAttribute));
    if (m_result.isPresent)
        std::memcpy(&value, m_result.bytes.data(), sizeof value);
    return success;
}

KTCode RDFormulaFieldDefinitionBase::evaluateBoolean(const RDEvaluation& evaluation, bool& value)
{
    // A boolean result takes 16 bits, so a bool can't receive it directly. True goes in as 1, and
    // any value but 0 comes back as true.
    std::int16_t flag = value;
    TRY(evaluateAs(RDValueType::boolean, evaluation, flag));
    // A fixed result wins, but only after the formula has run without an error. Fixed hundredths
    // of 100 give true, and 0 gives false.
    value = m_fixedResult ? *m_fixedResult != 0 : flag != 0;
    return success;
}

// Numbers are in hundredths, as 250 for 2.5, both for the default that comes in and for the
// result.
KTCode RDFormulaFieldDefinitionBase::evaluateNumber(const RDEvaluation& evaluation, double& hundredths)
{
    TRY(evaluateAs(RDValueType::number, evaluation, hundredths));
    hundredths = m_fixedResult.value_or(hundredths);
    return success;
}

KTCode RDFormulaFieldDefinitionBase::evaluateWhole(
    const RDEvaluation& evaluation, std::int64_t lowest, std::int64_t highest, std::int64_t& value)
{
    // The default is scaled like a result: 3 goes in as 300 and, if the formula has no value,
    // comes out as 3 again. It has to pass the limits, too.
    double hundredths = static_cast<double>(value) * 100;
    TRY(evaluateNumber(evaluation, hundredths));
    const double number = NormalizeNumber(hundredths / 100);
    // A result of 1250 is 12.5, which differs from its floor of 12 and fails. The caller's value
    // is then unchanged.
    const bool isValid =
        number >= static_cast<double>(lowest) && number <= static_cast<double>(highest) && number == std::floor(number);
    if (!isValid)
        return recordFormulaError(codes::badFormulaResult, this, 0, 0);
    value = static_cast<std::int64_t>(number);
    return success;
}

// No text is copied. The view points into m_result, and its length is found from the null at the
// end of the text.
KTCode RDFormulaFieldDefinitionBase::evaluateText(const RDEvaluation& evaluation, std::u16string_view& value)
{
    if (getValueType() != RDValueType::string)
        return recordFormulaError(codes::badFormulaResult, this, 0, 0);
    RDDefaultAttribute defaultAttribute(*this);
    defaultAttribute.bytes = value.data();
    TRY(evaluate(evaluation, &defaultAttribute));
    if (m_result.isPresent)
        value = reinterpret_cast<const char16_t*>(m_result.bytes.data());
    return success;
}

KTCode RDFormulaFieldDefinitionBase::evaluateOrderValue(
    const RDEvaluation& evaluation, OrderLimits limits, double& value)
{
    TRY(evaluateNumber(evaluation, value));
    value = NormalizeNumber(value); // which is truncated later on
    // Kept before it is checked, so an invalid number stays as well, and later calls fail on it in
    // the same way until setFixedResult() replaces it.
    m_fixedResult = value;
    const double number = value / 100;

    // 500 is 5 and passes, while 550 is 5.5 and fails. The small tolerance accepts what rounding
    // leaves of a whole number. 32767 itself is already too large.
    bool isValid = std::abs(number) < INT16_MAX && std::abs(number - std::trunc(number)) <= 1e-10;
    // The limits depend on the purpose. N has to be at least 1, so 150 passes as a count but not
    // as a percentage. A sort order may be 0. Other kinds have only the common test above.
    if (m_purpose.kind == FLFormulaKind::topNValue)
        isValid = isValid && number >= 1 && (!limits.isPercentage || number <= 100);
    else if (m_purpose.kind == FLFormulaKind::groupSortOrder)
        isValid = isValid && number >= 0 && std::trunc(number) <= (limits.hasSingleOrder ? 1 : 2);
    return isValid ? success : recordFormulaError(codes::orderFormulaResultInvalid, this, 0, 0);
}
