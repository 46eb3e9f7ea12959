// Calls that need information from the report, or that are replaced by another kind of node.
#include "formulas/base/FLCustomFunctionPrototype.h"
#include "formulas/base/FLSpecialField.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "formulas/checker/FLFormulaChecker.h"
#include "formulas/checker/FLRequirement.h"

// Checks calls that depend on the report around the formula: its evaluation time, records,
// formatted field, special fields, alerts and functions written by others. Each check gets the
// slot that holds the call, so it can either annotate the node in place or put another node there.
// The name of the function is in call->first and the arguments are in call->second. A check
// fetches the arguments, asks the report through m_interface, and then sets a kind and type or
// goes through replaceByField. What the formula needs at run time is recorded with depend or
// requirePrintTime along the way, and a failed step ends the check with false.
const FLNode* FLFormulaChecker::fetchOnlyArgument(FLNodePtr& call)
{
    // fetchArguments writes the address of the argument's slot into this one-element span. On
    // failure the result is null, and callers return on null without reporting anything
    // themselves.
    FLNodePtr* argument = nullptr;
    return fetchArguments(call, 1, {&argument, 1}) ? argument->get() : nullptr;
}

// An error is reported only for a node that is no field reference. Callers test the pointer and
// return at once, so null must always mean that the check stops.
FLField* FLFormulaChecker::requireField(const FLNode& argument)
{
    if (argument.kind == FLNodeKind::fieldReference)
        return argument.field.get();
    reportError(codes::fieldRequired, &argument);
    return nullptr;
}

// The call becomes the reference to a field that the report found or made for it.
bool FLFormulaChecker::replaceByField(FLNodePtr& call, const KTResult<FLField*>& field, KTCode fault)
{
    // A failed request and a successful one that gives a null field are the same fault here. The
    // code of the result goes along with the message.
    if (field.failed() || !*field)
        return reportError(fault, call.get(), {}, field.code());
    // The new node is built from the text range of the old call before the assignment destroys
    // that call. Afterwards every reference into the old tree dangles, including the name and
    // argument nodes that callers have looked at.
    call = newFieldReference(*field, call->textStart, call->textEnd);
    // The made reference goes through the same check as one that was written in the text.
    return checkFieldReference(*call);
}

// --- Time and records

bool FLFormulaChecker::checkEvaluationTimeCall(FLNodePtr& call)
{
    if (!fetchArguments(call, 0, {}))
        return false;
    const FLNode& name = *call->first;
    // The first value also serves as the answer for every function other than the two tested
    // below.
    FLEvaluationTime time = FLEvaluationTime::beforeReadingRecords;
    if (name.function == FLFunctionId::WhileReadingRecords)
        time = FLEvaluationTime::whileReadingRecords;
    else if (name.function == FLFunctionId::WhilePrintingRecords)
        time = FLEvaluationTime::whilePrintingRecords;

    // A formatting formula may state its time only as whilePrintingRecords. This is tested before
    // m_time is touched, so a refused statement leaves it alone.
    if (getKind() == FLFormulaKind::formatting && time != FLEvaluationTime::whilePrintingRecords)
        return reportError(codes::formattingMustBePrintTime, &name);
    // The first statement decides and later ones must agree with it. WhileReadingRecords written
    // twice passes, but followed by WhilePrintingRecords it reaches the error in the else branch.
    if (m_time == FLEvaluationTime::notStated) {
        // A formula that must be constant can state no time but beforeReadingRecords, as the other
        // two need records.
        if (mustBeConstant() && time != FLEvaluationTime::beforeReadingRecords)
            return reportError(codes::evaluationTimeImpossible, &name);
        m_time = time;
        if (time == FLEvaluationTime::whileReadingRecords)
            depend(FLDependency::recurring);
        if (time == FLEvaluationTime::whilePrintingRecords)
            depend(FLDependency::printTime);
    } else if (m_time != time) {
        return reportError(codes::evaluationTimeImpossible, &name);
    }
    // Only the statement's effect on m_time and the dependencies matters, so the call shrinks to a
    // literal 0 with the same text range. The reference `name` is invalid from here on.
    call = newNumberLiteral(0, false, call->textStart, call->textEnd);
    return true;
}

// Handles the calls that take one field and ask about its value in this or a neighbouring record.
// The call keeps its name and argument nodes; only its kind and type change, and only after every
// requirement is met.
bool FLFormulaChecker::checkRecordCall(FLNodePtr& call)
{
    const FLNode* argument = fetchOnlyArgument(call);
    FLField* field = argument ? requireField(*argument) : nullptr;
    if (!field)
        return false;

    // Gives true so that it can close a chain of && conditions. Since it stands last, a call that
    // fails a requirement keeps its old kind.
    auto becomes = [&](FLNodeKind kind, FLType type) {
        call->kind = kind;
        call->type = type;
        return true;
    };
    // A field computed at print time has no value in the records next to the current one. The
    // dependency is recorded before that test, so it remains even if the test fails.
    auto requireNeighbour = [&] {
        depend(FLDependency::adjacentRecords);
        return field->getEvaluationTime() != FLFieldTime::printTime
            || reportError(codes::noPreviousOrNextValue, argument);
    };
    switch (call->first->function) {
    case FLFunctionId::EvaluateAfter:
        return becomes(FLNodeKind::evaluateAfterCall, FLType::number);
    case FLFunctionId::PreviousValue:
    case FLFunctionId::NextValue: {
        const bool isPrevious = call->first->function == FLFunctionId::PreviousValue;
        // The result has the type of the field itself, so a string field gives a string. Print
        // time is not required here, unlike for the two null tests below.
        return require(*argument, wanted::aScalar) && requireNeighbour()
            && becomes(isPrevious ? FLNodeKind::previousCall : FLNodeKind::nextCall, argument->type);
    }
    case FLFunctionId::PreviousIsNull:
        return requireNeighbour() && requirePrintTime(*call)
            && becomes(FLNodeKind::previousIsNullCall, FLType::boolean);
    case FLFunctionId::NextIsNull:
        return requireNeighbour() && requirePrintTime(*call) && becomes(FLNodeKind::nextIsNullCall, FLType::boolean);
    case FLFunctionId::IsNull:
        // Only a blob ties this test to print time; for other value types it adds no requirement.
        if (field->getValueType() == RDValueType::blob && !requirePrintTime(*call))
            return false;
        return becomes(FLNodeKind::isNullCall, FLType::boolean);
    default:
        return reportError(codes::errorInParseTree, call->first.get());
    }
}

// --- Formatting

bool FLFormulaChecker::checkDefaultAttribute(FLNodePtr& call)
{
    if (!fetchArguments(call, 0, {}))
        return false;
    const FLNode* name = call->first.get();
    // Only these four kinds of formula have a default value to refer to.
    switch (getKind()) {
    case FLFormulaKind::formatting:
    case FLFormulaKind::alertMessage:
    case FLFormulaKind::topNValue:
    case FLFormulaKind::groupSortOrder:
        break;
    default:
        return reportError(codes::onlyInFormattingFormulas, name);
    }

    const FLField& formula = m_formula->asField();
    const RDValueType type = formula.getValueType();
    // The call takes the type of the value that the formula itself must give. Value types other
    // than these three are refused, and a string also passes on its size.
    if (type != RDValueType::number && type != RDValueType::boolean && type != RDValueType::string)
        return reportError(codes::compilerMessage, name);
    call->type = formulaTypeOf(type);
    if (type == RDValueType::string)
        call->size = formula.getValueSize();
    depend(FLDependency::defaultAttribute);
    return true;
}

bool FLFormulaChecker::checkCurrentFieldValue(FLNodePtr& call)
{
    if (!fetchArguments(call, 0, {}))
        return false;
    // The formula can be null, since findField creates a checker without one. That case ends in
    // the same error as a formula that formats no field.
    FLField* field = m_formula ? m_formula->getFormattedField() : nullptr;
    if (!field)
        return reportError(codes::onlyInFieldFormattingFormulas, call->first.get());
    // A field with a grid group name stands for a group of the grid, so the type comes from the
    // field that the group is built on.
    if (!field->getGridGroupName().isEmpty()) {
        field = field->getConditionField();
        if (!field)
            return reportError(codes::notAGridGroupName, call.get());
    }
    depend(FLDependency::currentFieldValue);
    return giveValueType(*call, field->getValueType());
}

bool FLFormulaChecker::checkGridRowColumnValue(FLNodePtr& call)
{
    const FLNode* argument = fetchOnlyArgument(call);
    if (!argument)
        return false;
    if (!m_formula || !m_formula->getFormattedField())
        return reportError(codes::onlyInFieldFormattingFormulas, call->first.get());
    const FLNode& name = *argument;
    // The name is looked up during the check to learn the type, so it must be a literal; a
    // computed string has no known text yet.
    if (name.kind != FLNodeKind::stringLiteral)
        return reportError(codes::stringRequired, &name);
    if (!requirePrintTime(*call))
        return false;
    // getGridValueType overwrites this when it finds the name. The initial value is never used,
    // because a false result leaves the method.
    RDValueType type = RDValueType::string;
    if (!m_interface.getGridValueType(m_formula->getOwnerObject(), name.low.text, type))
        return reportError(codes::notAGridGroupName, &name);
    return giveValueType(*call, type);
}

// --- Special fields

bool FLFormulaChecker::checkSpecialVariableCall(FLNodePtr& call)
{
    const FLFunctionId function = call->first->function;
    const FLSpecialField* special = FLSpecialField::find(function);
    if (!special)
        return reportError(codes::errorInParseTree, call->first.get());
    if (!fetchArguments(call, 0, {}))
        return false;
    // This relies on the order of FLFunctionId: each function placed between these two gets the
    // dependency on the user's identity. Keep that in mind when adding an identifier there.
    if (function >= FLFunctionId::CurrentVEUserName && function <= FLFunctionId::CurrentVEUserTimeZone)
        depend(FLDependency::userIdentity);
    return replaceByField(call, m_interface.getSpecialVarField(special->kind), codes::specialFieldNotCreated);
}

// --- Alerts

bool FLFormulaChecker::checkAlertCall(FLNodePtr& call)
{
    const FLNode* argument = fetchOnlyArgument(call);
    if (!argument)
        return false;
    const FLNode& name = *argument;
    // The alert is found now and tied to the node, which needs the text of a literal.
    if (name.kind != FLNodeKind::stringLiteral)
        return reportError(codes::stringRequired, &name);
    KTRef<FLAlert> alert = m_interface.findAlert(name.low.text);
    if (!alert)
        return reportError(codes::alertUnknown, &name);
    // Record selection and report condition formulas may ask about an alert without being moved to
    // print time. All other kinds must be able to run at print time.
    const bool isCondition = getKind() == FLFormulaKind::recordSelection || getKind() == FLFormulaKind::reportCondition;
    if (!isCondition && !requirePrintTime(*call))
        return false;

    switch (call->first->function) {
    case FLFunctionId::IsAlertEnabled:
        call->kind = FLNodeKind::isAlertEnabledCall;
        call->type = FLType::boolean;
        break;
    case FLFunctionId::IsAlertTriggered:
        call->kind = FLNodeKind::isAlertTriggeredCall;
        call->type = FLType::boolean;
        break;
    // Every function other than the two above is taken as a request for the message of the alert.
    default:
        call->kind = FLNodeKind::alertMessageCall;
        call->type = FLType::string;
        break;
    }
    // The name of the function can go because the new kind already says which call it is. `name`
    // lies in call->second, so its text range is read for the new reference before the assignment
    // frees the old argument list.
    call->first = nullptr;
    call->second = newAlertReference(std::move(alert), name.textStart, name.textEnd);
    return true;
}

// --- Functions that others wrote

bool FLFormulaChecker::checkUserFunctionCall(FLNodePtr& call)
{
    FLNode& name = *call->first;
    // The types of the arguments choose the function, so the arguments must have been checked
    // before this call is.
    const std::vector<FLNodePtr*> arguments = listSlots(call->second);
    std::vector<FLType> types;
    for (const FLNodePtr* argument : arguments)
        types.push_back((*argument)->type);

    const FLUserFunctionManager& functions = m_interface.getUserFunctions();
    // A copy goes in and comes back changed: on success it is the function that fits the types, on
    // a wrong type the position of the argument. The node keeps the original number until a match
    // is found, because reportWrongUserFunction reads it from there.
    std::uint16_t index = name.userFunction;
    const FLFunctionMatch match = functions.findFunctionMatch(index, types);
    if (match != FLFunctionMatch::found)
        return reportWrongUserFunction(*call, match, index);
    name.userFunction = index;
    const FLUserFunctionInfo* info = functions.getFunctionInfo(index);
    if (!info)
        return reportError(codes::functionUnknown, &name);

    call->type = typeOfUdfResult(info->resultType);
    // The list stays sorted and free of duplicates. With 3 and 8 in it, 5 goes in between; a
    // second call of 5 finds it at that place and adds nothing.
    auto place = std::ranges::lower_bound(m_result.userFunctions, index);
    if (place == m_result.userFunctions.end() || *place != index)
        m_result.userFunctions.insert(place, index);
    // State kept between calls has the same effect on the formula as a variable that is not local,
    // so it sets the flag that checkVariable sets.
    if (info->keepsState)
        m_result.usesNonLocalVariables = true;
    if (info->isPrintTime && !requirePrintTime(*call))
        return false;
    if (info->isForbiddenAtPrintTime) {
        // The range is stored before the dependency is requested. A later call of this sort
        // overwrites it, so the last one checked remains.
        m_recordTimeCall = {call->textStart, call->textEnd};
        return require(FLDependency::recordTimeUserFunctions) || reportError(codes::notInPrintTimeFormula, call.get());
    }
    return true;
}

// `index` is that of the function, or of the argument that has the wrong type.
bool FLFormulaChecker::reportWrongUserFunction(const FLNode& call, FLFunctionMatch match, std::uint16_t index)
{
    const FLNode& name = *call.first;
    const FLUserFunctionInfo* info = m_interface.getUserFunctions().getFunctionInfo(name.userFunction);
    // Without information the count is 0, which also keeps the wrongArgumentType case from reading
    // through a null `info`.
    const std::size_t parameterCount = info ? info->parameterTypes.size() : 0;
    FLNode* arguments = call.second.get();
    switch (match) {
    case FLFunctionMatch::found:
        break;
    case FLFunctionMatch::unknownName:
        return reportError(codes::functionUnknown, &name);
    case FLFunctionMatch::tooManyArguments:
        // Counting from zero, the item at parameterCount is the first one too many: with 2
        // parameters and 3 arguments, item 2 is marked.
        return reportError(codes::tooManyArguments, listItem(arguments, static_cast<std::uint32_t>(parameterCount)));
    case FLFunctionMatch::tooFewArguments:
        return reportError(codes::notEnoughArguments, &call);
    case FLFunctionMatch::wrongArgumentType: {
        const FLType type = index < parameterCount ? typeOfUdfParameter(info->parameterTypes[index]) : FLType::none;
        // A parameter that takes string ranges is reported as one that wants a string; other types
        // use their usual message.
        const KTCode message = type == FLType::stringRange ? codes::stringRequired : messageFor(type);
        return reportError(message, listItem(arguments, index));
    }
    case FLFunctionMatch::noMatch:
        return reportError(codes::functionWithTypesUnknown, &call);
    case FLFunctionMatch::ambiguous:
        return reportError(codes::functionAmbiguous, &call);
    case FLFunctionMatch::otherError:
        break;
    }
    return reportError(codes::compilerMessage, &call);
}

// A custom function is itself a formula, reached through the field in the name node. Its compiled
// form supplies the prototype against which the arguments are tested, so the call can be typed
// only after that formula has been checked.
bool FLFormulaChecker::checkCustomFunctionCall(FLNodePtr& call)
{
    FLFormula* function = call->first->field ? call->first->field->getFormula() : nullptr;
    if (!function)
        return reportError(codes::errorInParseTree, call->first.get());
    if (!checkReferencedFormula(*function, *call->first))
        return false;
    const FLCompiledFormula* compiled = function->getCompiled();
    if (!compiled || !compiled->prototype)
        return reportError(codes::errorInParseTree, call.get());
    // Just these three dependencies of the function pass to the calling formula here. A function
    // that uses the current date makes its caller depend on the date as well.
    for (const FLDependency dependency :
        {FLDependency::currentDate, FLDependency::currentTime, FLDependency::stringComparison}) {
        if (compiled->has(dependency))
            depend(dependency);
    }
    m_result.usesNonLocalVariables |= compiled->usesNonLocalVariables;

    const FLCustomFunctionPrototype& prototype = *compiled->prototype;
    std::vector<FLNodePtr*> arguments = listSlots(call->second);
    // The number of arguments may lie between the required count and the full count. With 3
    // parameters of which 1 is required, one to three arguments pass.
    if (arguments.size() < prototype.getRequiredArgumentCount())
        return reportError(codes::notEnoughArguments, call.get());
    if (arguments.size() > prototype.arguments.size())
        return reportError(codes::tooManyArguments, arguments[prototype.arguments.size()]->get());
    // The loop runs over the arguments given, not the parameters, so omitted optional ones are
    // skipped. coerce gets the slot rather than the node, so that it can put a converted node
    // there.
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        if (!coerce(*arguments[i], prototype.arguments[i].type))
            return false;
    }
    call->type = prototype.returnType;
    return true;
}
