/*
 * Gives functions access to their arguments and replaces these by the result. The last argument
 * has depth 0, so the first of three has depth 2. The return functions pop as many values as the
 * call has arguments and then push one. Checks of the result come before popping, so the arguments
 * are still in place when an error is raised. Long texts are built above the arguments with
 * startResult and finished with returnResult.
 */
#include "formulas/functions/FLArguments.h"

#include "messages/formulas.h"
#include "values/FLNumbers.h"

bool readInteger(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, int argument, std::int32_t& value,
    std::int32_t lowest, std::int32_t highest)
{
    // An omitted argument is a success, so the caller sets the default in value beforehand.
    if (!hasArgument(call, argument))
        return true;
    std::optional<std::int32_t> given = evaluator.getInteger(depthOf(call, argument));
    // A number outside the limits is stored too; the return value tells whether it may be used.
    value = given.value_or(value);
    return given && *given >= lowest && *given <= highest;
}

KTString& getText(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, int argument)
{
    const int depth = depthOf(call, argument);
    evaluator.getString(depth); // records the error when it is no text
    return evaluator.peekValue(depth).text;
}

bool returnNumber(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, double number)
{
    const double hundredths = flTimes100(number);
    // Tested after the conversion, as a finite number can overflow there: 1e307 becomes 1e309,
    // beyond the range of a double.
    if (!std::isfinite(hundredths))
        return evaluator.raiseError(codes::numericOverflow);
    evaluator.popValues(call.argumentCount);
    evaluator.pushNumber(hundredths);
    return true;
}

bool returnBoolean(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, bool value)
{
    evaluator.popValues(call.argumentCount);
    evaluator.pushBoolean(value);
    return true;
}

bool returnDate(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, KTDate date)
{
    evaluator.popValues(call.argumentCount);
    evaluator.pushDate(date);
    return true;
}

bool returnString(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, std::u16string_view text)
{
    if (text.size() > longestString)
        return evaluator.raiseError(codes::stringResultTooLong);
    evaluator.popValues(call.argumentCount);
    evaluator.pushString(text);
    return true;
}

bool returnValue(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, FLFormulaValue value)
{
    evaluator.popValues(call.argumentCount);
    evaluator.push(std::move(value));
    return true;
}

bool returnFirstArgument(FLFormulaEvaluator& evaluator, const FLFunctionCall& call)
{
    evaluator.keepArgument(call.argumentCount);
    return true;
}

KTString& startResult(FLFormulaEvaluator& evaluator)
{
    KTString& text = evaluator.push(FLValueKind::string).text;
    // The text may still hold an earlier result, as its memory is reused.
    text.clear();
    return text;
}

bool returnResult(FLFormulaEvaluator& evaluator, const FLFunctionCall& call)
{
    if (evaluator.getString(0).size() > longestString)
        return evaluator.raiseError(codes::stringResultTooLong);
    // The result counts as one more argument, the last of argumentCount + 1 values, and is the one
    // to keep.
    evaluator.keepArgument(call.argumentCount + 1, call.argumentCount + 1);
    return true;
}

bool raiseErrorAtArgument(FLFormulaEvaluator& evaluator, const FLFunctionCall& call, int argument, KTCode code)
{
    const FLFormulaValue& value = evaluator.peekValue(depthOf(call, argument));
    // The error is placed at the part of the formula that the argument's value came from.
    return evaluator.raiseErrorAt(code, value.textStart, value.textEnd);
}
