// Calls that name groups: summaries, names of groups and their levels.
#include "formulas/base/FLFunctionNames.h"
#include "formulas/base/FLTypes.h"
#include "formulas/checker/FLFormulaChecker.h"
#include "formulas/checker/FLRequirement.h"
#include "formulas/parser/FLParser.h"
#include "values/RDSummaryOperation.h"

// Turns calls that name groups of the report into references to fields, or into a number for a
// grouping level. A summary call is split into operation, parameter, fields and groups, which are
// gathered in an FLSummaryRequest; createSummary or createPercentage then resolves the groups with
// findGroup and replaces the call. Arrays and ranges leave that path early and stay calls for the
// evaluator. The static functions at the end do the same work with a checker of their own, and
// must check the arguments before the call because its check reads their types.
bool FLFormulaChecker::checkSummaryCall(FLNodePtr& call)
{
    // The operation is found by the name of the function; without a row in the table the function
    // is no summary.
    const RDSummaryFunction summary = findSummaryFunction(functionNameOf(call->first->function));
    if (!summary.row)
        return reportError(codes::errorInParseTree, call->first.get());

    // Parameter, fields, and the group: a field and the name of a condition, or two of them.
    const RDSummaryOperationRow& row = *summary.row;
    const bool hasParameter = row.takesNumber();
    const std::size_t first = hasParameter ? 1 : 0;
    // A row with no parameter and one field needs 1 argument, and a parameter or a second field
    // adds one each. Up to 2 optional ones follow for the group, or 4 for a percentage. A
    // percentage row may therefore need just 1 argument, as 1 + 4 fills all five slots.
    const std::size_t required = first + (row.argument == RDSummaryArgument::field ? 2 : 1);
    std::array<FLNodePtr*, 5> slots {};
    const std::span arguments(slots.data(), required + (summary.isPercentage ? 4 : 2));
    // Optional arguments that were not given stay null in the span, and the code below tests for
    // that.
    if (!fetchArguments(call, static_cast<std::uint32_t>(required), arguments))
        return false;

    const FLNode& operand = **arguments[first];
    // An operand that is not a single value means the array form, where the operation allows one.
    // That form takes the array alone, without a group.
    if (row.calls != RDSummaryCalls::fields && !summary.isPercentage && !isScalarType(operand.type)) {
        if (arguments[1])
            return reportError(codes::tooManyArguments, arguments[1]->get());
        return checkSummaryOfArray(*call, operand);
    }

    FLSummaryRequest request {
        .operation = static_cast<std::uint16_t>(summary.operation), .isPercentage = summary.isPercentage};
    if (hasParameter) {
        const FLNode& parameter = **arguments[0];
        // The parameter becomes part of the request for the field, so its value must be known
        // during the check.
        if (parameter.kind != FLNodeKind::numberLiteral)
            return reportError(codes::numberRequired, &parameter);
        std::optional<std::int32_t> number = toInteger(parameter.low.number);
        const bool isPercent = row.argument == RDSummaryArgument::percent;
        // A percentile runs from 0 to 100 and a position from 1 to 100, so 0 is accepted only as a
        // percentile. A number that has no integer form gets the same message as one out of range.
        if (!number || *number < (isPercent ? 0 : 1) || *number > 100)
            return reportError(isPercent ? codes::percentileOutOfRange : codes::nthOutOfRange, &parameter);
        request.parameter = *number;
    }
    // A share of the greatest or the least value is one of numbers, too.
    const bool needsNumbers = row.needsNumbers() || (summary.isPercentage && row.result != RDSummaryResult::count);
    // Covers the summarized field and, where the operation has one, the second field. The first
    // goes to request.field and the other to request.secondField.
    for (std::size_t i = first; i < required; ++i) {
        const FLNode& argument = **arguments[i];
        const bool isNumeric = argument.type == FLType::number || argument.type == FLType::currency;
        if (needsNumbers && !isNumeric)
            return reportError(codes::numericFieldRequired, &argument);
        if (!isScalarType(argument.type))
            return reportError(codes::fieldRequired, &argument);
        if (!requireSummarizable(argument, i == first ? request.field : request.secondField))
            return false;
    }
    // Only the optional slots are passed on, so the helpers count the group arguments from 0
    // whatever came before them.
    return request.isPercentage ? createPercentage(call, request, arguments.subspan(required))
                                : createSummary(call, request, arguments.subspan(required));
}

// Totals, extremes and counts of the values in an array, which the evaluator computes.
bool FLFormulaChecker::checkSummaryOfArray(FLNode& call, const FLNode& array)
{
    // The call stays a call; this only settles its type and records whether strings are compared.
    const FLType type = array.type;
    const FLType base = baseTypeOf(type);
    switch (call.first->function) {
    case FLFunctionId::Maximum:
    case FLFunctionId::Minimum:
        // Ranges are accepted beside arrays, and the result is one value of the base type: a
        // number range gives a number.
        if (!isRangeType(type) && !isArrayType(type))
            return reportError(codes::fieldRequired, &array);
        if (base == FLType::string)
            depend(FLDependency::stringComparison);
        call.type = base;
        return true;
    case FLFunctionId::Count:
    case FLFunctionId::DistinctCount:
        if (!isArrayType(type) && type != FLType::dateRange && type != FLType::timeRange)
            return reportError(codes::fieldRequired, &array);
        // Telling strings apart depends on how they are compared; merely counting them does not.
        if (call.first->function == FLFunctionId::DistinctCount && type == FLType::stringArray)
            depend(FLDependency::stringComparison);
        call.type = FLType::number;
        return true;
    default: {
        if (type != FLType::numberArray && type != FLType::currencyArray)
            return reportError(codes::numericFieldRequired, &array);
        // A variance is in squared units, so that of a currency array is a plain number. Other
        // operations keep the base type, so a total of currencies is a currency.
        const bool isVariance =
            call.first->function == FLFunctionId::Variance || call.first->function == FLFunctionId::PopulationVariance;
        call.type = isVariance ? FLType::number : base;
        return true;
    }
    }
}

// This relies on the order of RDValueType: everything up to string counts, and dateTime is named
// because it comes later. A type added before string is accepted automatically.
static bool isOrdinaryValue(RDValueType type) { return type <= RDValueType::string || type == RDValueType::dateTime; }

// Only fields whose value recurs with the records can be summarized. `out` is written before that
// test, so it may be set even when the result is false; callers must go by the result.
bool FLFormulaChecker::requireSummarizable(const FLNode& argument, FLField*& out)
{
    out = requireField(argument);
    if (!out)
        return false;
    const bool canBeSummarized =
        out->getEvaluationTime() == FLFieldTime::recurring && isOrdinaryValue(out->getValueType());
    return canBeSummarized || reportError(codes::fieldCannotBeSummarized, &argument);
}

bool FLFormulaChecker::createSummary(FLNodePtr& call, FLSummaryRequest request, std::span<FLNodePtr* const> group)
{
    // The caller always passes at least two slots here; either may be null. Without a field the
    // summary covers the whole report.
    const FLNode* condition = group[0] ? group[0]->get() : nullptr;
    const FLNode* conditionName = group[1] ? group[1]->get() : nullptr;
    // findGroup has to succeed first, since it fills in request.group, which getSummaryField then
    // reads.
    return findGroup(*call, condition, conditionName, request.group)
        && replaceByField(call, m_interface.getSummaryField(request), codes::summaryFieldNotCreated);
}

// The share of a group in another one that holds it, or in the whole report.
bool FLFormulaChecker::createPercentage(FLNodePtr& call, FLSummaryRequest request, std::span<FLNodePtr* const> groups)
{
    // Each field may be followed by the name of its condition.
    std::array<const FLNode*, 2> fields {}, names {};
    // Counts the fields found so far. For a field, a string and another field, the string becomes
    // names[0] and the second field fields[1], so only the inner group has a named condition.
    std::size_t count = 0;
    for (const FLNodePtr* argument : groups) {
        if (!argument)
            break;
        const FLNode& node = **argument;
        // A string is a condition's name only directly after a field that has none yet. Otherwise
        // it is stored as a field, and findGroup rejects it there.
        if (node.kind == FLNodeKind::stringLiteral && count > 0 && !names[count - 1])
            names[count - 1] = &node;
        else if (count < 2)
            fields[count++] = &node;
        else
            return reportError(codes::groupConditionMustBeString, &node);
    }
    // If only one field was given, the second lookup gets null and yields the whole report as the
    // outer group.
    if (!findGroup(*call, fields[0], names[0], request.group)
        || !findGroup(*call, fields[1], names[1], request.outerGroup))
        return false;

    // The level comes as an unsigned number, so -1 arrives as 65535 and must be compared as
    // signed. Level 0 within the whole report passes, as 0 is not below -1; level 0 within level 1
    // fails, because the inner group would hold the outer one. Equal levels pass.
    KTResult<std::uint16_t> level = m_interface.getAreaPairLevel(request.group);
    KTResult<std::uint16_t> outerLevel = m_interface.getAreaPairLevel(request.outerGroup);
    if (level.failed() || outerLevel.failed())
        return reportError(level.failed() ? level.code() : outerLevel.code(), call.get());
    // The level of the whole report is -1.
    if (static_cast<std::int16_t>(*level) < static_cast<std::int16_t>(*outerLevel))
        return reportError(codes::summaryFieldNotCreated, call.get());
    return replaceByField(call, m_interface.getSummaryField(request), codes::summaryFieldNotCreated);
}

// Without a field it is the whole report.
bool FLFormulaChecker::findGroup(
    const FLNode& call, const FLNode* condition, const FLNode* conditionName, RDAreaPair*& out)
{
    if (!condition) {
        out = m_interface.getPageAreaPair();
        return true;
    }
    FLField* field = requireField(*condition);
    if (!field)
        return false;
    if (field->getEvaluationTime() != FLFieldTime::recurring)
        return reportError(codes::notAGroupConditionField, condition);

    // Without a name, condition 0 is looked up. In the switch an empty value means that the name
    // was not found or is no literal, and both cases end in an error after it.
    std::optional<std::uint32_t> index = 0;
    if (conditionName) {
        const std::u16string_view name = conditionName->low.text;
        const bool isLiteral = conditionName->kind == FLNodeKind::stringLiteral;
        switch (field->getValueType()) {
        case RDValueType::boolean:
            index = isLiteral ? m_interface.findBooleanGroupCondition(name) : std::nullopt;
            break;
        case RDValueType::date:
            index = isLiteral ? m_interface.findDateGroupCondition(name) : std::nullopt;
            break;
        case RDValueType::time:
            index = isLiteral ? m_interface.findTimeGroupCondition(name) : std::nullopt;
            break;
        case RDValueType::dateTime:
            index = isLiteral ? m_interface.findDateTimeGroupCondition(name) : std::nullopt;
            break;
        // Only the four types above have named conditions; a name after a field of another type,
        // such as a number, is an error.
        default:
            return reportError(codes::groupConditionNotAllowed, conditionName);
        }
        if (!index)
            return reportError(
                isLiteral ? codes::groupConditionUnknown : codes::groupConditionMustBeString, conditionName);
    }
    // A null result means that the report has no group on this field with this condition. The
    // error marks the whole call, since the arguments are valid by themselves.
    out = m_interface.findGroupAreaPair(*field, index);
    return out || reportError(codes::noGroupForField, &call);
}

// The field is required and the name of its condition optional. As the first argument is always
// there, findGroup never falls back to the whole report here.
bool FLFormulaChecker::checkGroupNameCall(FLNodePtr& call)
{
    std::array<FLNodePtr*, 2> arguments {};
    RDAreaPair* group = nullptr;
    if (!fetchArguments(call, 1, arguments))
        return false;
    return findGroup(*call, arguments[0]->get(), arguments[1] ? arguments[1]->get() : nullptr, group)
        && replaceByField(call, m_interface.getGroupNameField(0, group), codes::groupNameFieldNotCreated);
}

bool FLFormulaChecker::checkGroupingLevel(FLNodePtr& call)
{
    const FLNode* argument = fetchOnlyArgument(call);
    FLField* field = argument ? requireField(*argument) : nullptr;
    if (!field)
        return false;
    // The call is about to become a literal that no longer mentions the field, so the use of the
    // field and the dependency on the groups are recorded now. Otherwise a change of the groups
    // could not be traced to this formula.
    addField(*field);
    depend(FLDependency::groupLevels);
    // A field on which the report does not group gives 0 instead of an error, and so does a level
    // that cannot be determined.
    std::uint16_t level = 0;
    if (RDAreaPair* group = m_interface.findGroupAreaPair(*field, {})) {
        if (auto found = m_interface.getAreaPairLevel(group); found.succeeded())
            level = *found;
    }
    // The level is multiplied by 100 for the literal, so level 2 is stored as 200. `argument`
    // points into the old call and is invalid afterwards.
    call = newNumberLiteral(100.0 * level, false, call->textStart, call->textEnd);
    return true;
}

// --- Without a formula

KTCode FLFormulaChecker::createSummary(FLFormulaInterface& formulaInterface, FLFormula& formula, FLNodePtr& root)
{
    // The results are dropped on return; the caller gets the error code and, in `root`, the node
    // that replaced the call.
    Results results;
    FLFormulaChecker checker(formulaInterface, &formula, results);
    // Referenced formulas are found and compiled before any argument is checked.
    checker.findReferencedFormulas(root.get());
    checker.compileReferences();
    if (root->kind != FLNodeKind::functionCall)
        checker.reportError(codes::errorInParseTree, root.get());
    else if (checker.checkExpression(root->second))
        checker.checkSummaryCall(root);
    // The boolean results above are not needed, because a reported error is kept in the checker.
    return checker.m_error;
}

// Fields that a text names as a formula does: the field itself, or a call that represents one.
KTResult<FLFieldUse> FLFormulaChecker::findField(FLFormulaInterface& formulaInterface, std::u16string_view text)
{
    Results results;
    FLFormulaChecker checker(formulaInterface, nullptr, results);
    // A text that cannot be parsed returns its error from here.
    FLNodePtr root = TRY(parseCall(formulaInterface, text));
    if (root->kind == FLNodeKind::functionCall) {
        const FLFunctionId function = root->first->function;
        // This relies on the order of FLFunctionId: summaries must stay between these two. A
        // function outside them that is not GroupName is tried as a special field, which refuses
        // those it cannot find.
        const bool isSummary = function >= FLFunctionId::Sum && function <= FLFunctionId::PercentOfDistinctCount;
        const bool isFound = checker.checkExpression(root->second)
            && (isSummary                                 ? checker.checkSummaryCall(root)
                    : function == FLFunctionId::GroupName ? checker.checkGroupNameCall(root)
                                                          : checker.checkSpecialVariableCall(root));
        if (!isFound)
            return checker.m_error;
    } else if (root->kind == FLNodeKind::fieldReference && !checker.checkFieldReference(*root)) {
        return checker.m_error;
    }
    // After a successful check the root is normally a field reference. A summary of an array
    // passes its check but remains a call, so it is rejected here, as is any other expression that
    // is no field.
    if (!checker.requireField(*root))
        return checker.m_error;
    return root->field;
}
