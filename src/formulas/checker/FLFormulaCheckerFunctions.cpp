// Calls of functions: their arguments against the signatures, and the few that no signature can describe.
#include "formulas/checker/FLFormulaChecker.h"

#include "formulas/checker/FLFunctionSignature.h"
#include "values/FLNumbers.h"

bool FLFormulaChecker::checkFunctionCall(FLNodePtr& call)
{
    // The name has to be checked first, since this gives it the function id that all the rest goes
    // by.
    if (!checkExpression(call->first))
        return false;
    FLNode& name = *call->first;
    if (name.type != FLType::function)
        return reportError(codes::errorInParseTree, call.get());
    const FLFunctionId id = name.function;
    const std::optional<double> constant = findConstant(id);
    const std::span<const FLFunctionSignature> signatures = getSignatures(id);
    // The constancy is read from the first signature, so the signatures of one function have to
    // agree in it.
    name.constancy = signatures.empty() ? FLConstancy::none : signatures.front().constancy;
    // User functions are judged one by one. Others qualify as a named constant or by their
    // constancy, which relies on the order of FLConstancy, and PrintTimeZone is let in by its id.
    const bool isForCustomFunctions = id == FLFunctionId::UserFunction
        ? isRunConstantUserFunction(name, m_interface.getUserFunctions())
        : constant || name.constancy >= FLConstancy::call || id == FLFunctionId::PrintTimeZone;
    if (isCustomFunction() && !isForCustomFunctions)
        return reportError(codes::notInCustomFunction, &name);

    // Whether a blob is null can be asked, although its value can't be used.
    const FLNode* argument = call->second.get();
    // The range test relies on the order of the function ids. The argument is left unchecked in
    // this case, because checkFieldReference would refuse the blob.
    const bool testsBlob = id >= FLFunctionId::PreviousIsNull && id <= FLFunctionId::NextIsNull && argument
        && argument->kind == FLNodeKind::fieldReference && argument->field->getValueType() == RDValueType::blob;
    if (!testsBlob && !checkExpression(call->second))
        return false;
    for (FLNodePtr* slot : listSlots(call->second))
        readVariable(*slot);

    if (constant) {
        if (!fetchArguments(call, 0, {}))
            return false;
        // The literal takes the place of the call but keeps its text range, so later errors still
        // mark what the user wrote. The name belongs to the old call and must not be used after
        // this.
        call = newNumberLiteral(flTimes100(*constant), false, call->textStart, call->textEnd);
        return true;
    }
    if (signatures.empty())
        return checkSpecialVariableCall(call);
    // A check of its own on the first signature replaces the comparison with types for the whole
    // function.
    if (signatures.front().check)
        return (this->*signatures.front().check)(call);
    return checkArguments(call, signatures);
}

// --- Arguments by their signature

bool FLFormulaChecker::checkArgumentCount(const FLNode& call, std::size_t least, std::size_t most)
{
    const std::uint32_t count = listLength(call.second.get());
    // The error marks the first argument too many: with at most 2 allowed and 4 given, that is the
    // item at index 2, the third one.
    if (count > most)
        return reportError(codes::tooManyArguments, listItem(call.second.get(), static_cast<std::uint32_t>(most)));
    return count >= least || reportError(codes::notEnoughArguments, &call);
}

bool FLFormulaChecker::fetchArguments(FLNodePtr& call, std::uint32_t least, std::span<FLNodePtr*> arguments)
{
    if (!checkArgumentCount(*call, least, arguments.size()))
        return false;
    // Slots for arguments left out stay null, so a caller can tell them apart. The count was
    // tested above, so the copy can't run past the span.
    std::ranges::fill(arguments, nullptr);
    std::ranges::copy(listSlots(call->second), arguments.begin());
    return true;
}

// How well a signature fits: by the arguments that agree with it, from the first one on, then by their number.
static std::size_t getFit(const FLFunctionSignature& signature, std::span<FLNodePtr* const> arguments)
{
    const std::size_t count = arguments.size();
    std::size_t agreeing = 0;
    // Counting ends at the first argument that doesn't agree, even if later ones would. A
    // requirement marked mustBeLast agrees only with the final argument.
    while (agreeing < std::min<std::size_t>(count, signature.mostArguments)) {
        const FLRequirement& requirement = signature.arguments[agreeing];
        if (!requirement.types.contains((*arguments[agreeing])->type)
            || (requirement.mustBeLast && agreeing + 1 != count))
            break;
        ++agreeing;
    }
    const bool hasRightCount = count >= signature.leastArguments && count <= signature.mostArguments;
    // Agreement outweighs the number: two agreeing arguments with a wrong count give 4, one with
    // the right count gives 3. The count decides between signatures that agree equally far.
    return 2 * agreeing + (hasRightCount ? 1 : 0);
}

bool FLFormulaChecker::checkArguments(FLNodePtr& call, std::span<const FLFunctionSignature> signatures)
{
    // This first test uses the widest limits of all signatures. They must not be empty, which
    // checkFunctionCall has ruled out.
    auto least = std::ranges::min(signatures, {}, &FLFunctionSignature::leastArguments).leastArguments;
    auto most = std::ranges::max(signatures, {}, &FLFunctionSignature::mostArguments).mostArguments;
    if (!checkArgumentCount(*call, least, most))
        return false;

    std::vector<FLNodePtr*> arguments = listSlots(call->second);
    // Of equally good signatures the first one wins, so their order in the table matters.
    const FLFunctionSignature& signature = *std::ranges::max_element(
        signatures, {}, [&](const FLFunctionSignature& one) { return getFit(one, arguments); });
    // What the first argument is decides how many there must be.
    if (!arguments.empty() && !require(**arguments.front(), signature.arguments.front()))
        return false;
    // The chosen signature can be narrower than the limits tested above. If one takes 1 argument
    // and another 3, a call with 2 gets past the first test and fails here.
    if (!checkArgumentCount(*call, signature.leastArguments, signature.mostArguments))
        return false;

    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const FLRequirement& requirement = signature.arguments[i];
        if (!require(**arguments[i], requirement))
            return false;
        if (requirement.change == FLRequirement::Change::toInteger)
            makeIntegerLiteral(**arguments[i]);
        // The conversion may put a new node in the slot, which is why the list holds pointers to
        // slots and not to nodes.
        if (requirement.change == FLRequirement::Change::toDateTime && !toDateTime(*arguments[i]))
            return false;
    }
    // A result of none means the type of the first argument, read after the conversions. Such a
    // signature needs at least one argument.
    call->type = signature.result == FLType::none ? (*arguments.front())->type : signature.result;

    const bool asksForPlace =
        signature.function == FLFunctionId::OnFirstRecord || signature.function == FLFunctionId::OnLastRecord;
    if (asksForPlace && getKind() == FLFormulaKind::groupSelection)
        return reportError(codes::notInGroupSelection, call.get());
    for (std::size_t i = 0; i < dependencyCount; ++i) {
        auto dependency = static_cast<FLDependency>(i);
        if (!signature.dependencies[i])
            continue;
        // Of the dependencies in a signature, print time is the one that can be refused here; the
        // others are just recorded.
        if (dependency == FLDependency::printTime && !requirePrintTime(*call))
            return false;
        depend(dependency);
    }
    return true;
}

// --- Calls that no list of types describes

// Choose (n, value, value, …), IIf (condition, value, value), Switch (condition, value, condition, value, …)
bool FLFormulaChecker::checkChoiceCall(FLNodePtr& call)
{
    const FLFunctionId id = call->first->function;
    if (!(id == FLFunctionId::IIf ? checkArgumentCount(*call, 3, 3) : checkArgumentCount(*call, 2, maxItems)))
        return false;
    std::vector<FLNodePtr*> arguments = listSlots(call->second);
    // Conditions and values come in pairs, so an odd number means that the last condition has no
    // value.
    if (id == FLFunctionId::Switch && arguments.size() % 2 != 0)
        return reportError(codes::notEnoughArguments, call.get());

    std::vector<FLNodePtr*> values;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        // In Switch the values are at the odd positions, 1 and 3 of four arguments. In Choose and
        // IIf everything after the first argument is a value.
        const bool isValue = id == FLFunctionId::Switch ? i % 2 != 0 : i != 0;
        if (isValue)
            values.push_back(arguments[i]);
        else if (!require(**arguments[i], id == FLFunctionId::Choose ? wanted::aNumber : wanted::aBoolean))
            return false;
    }
    // The values are brought to one type together, after the loop, because that type depends on
    // all of them and becomes the type of the call.
    return coerceToCommonType(values, call->type);
}

bool FLFormulaChecker::checkMakeArrayCall(FLNodePtr& call)
{
    call->kind = FLNodeKind::arrayLiteral;
    // The list of arguments replaces the function name, so the node has the form of an array
    // written out in the formula. The old name node is gone after this.
    call->first = std::move(call->second);
    return checkArray(*call);
}

// HasLowerBound and its like: single values have both ends.
bool FLFormulaChecker::checkBoundCall(FLNodePtr& call)
{
    if (!checkArgumentCount(*call, 1, 1))
        return false;
    const FLNode& argument = *call->second;
    const FLType base = baseTypeOf(argument.type);
    // A type that has no range type can't have bounds, so it is refused before single values are
    // answered.
    if (rangeTypeOf(argument.type) == FLType::none)
        return reportError(codes::numberCurrencyOrDateRequired, &argument);
    if (!isRangeType(argument.type)) {
        call = newBooleanLiteral(true, call->textStart, call->textEnd);
        return true;
    }
    // This relies on the order of the function ids: those from IncludesLowerBound on compare the
    // ends, so a range of strings then depends on string comparison. The earlier ones pass none
    // and record nothing.
    const bool comparesEnds = call->first->function >= FLFunctionId::IncludesLowerBound;
    return makeComparison(*call, comparesEnds ? base : FLType::none, FLType::boolean);
}
