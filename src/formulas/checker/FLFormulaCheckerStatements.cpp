// Variables, arrays and statements.
#include "formulas/checker/FLFormulaChecker.h"

#include "formulas/checker/FLRequirement.h"

// --- Variables

bool FLFormulaChecker::checkVariable(FLNode& variable)
{
    // Both flags only ever go from false to true, whatever variables follow. A shared variable
    // sets the two of them, since it is not local either.
    m_result.usesNonLocalVariables |= variable.scope != FLScope::local;
    m_result.usesSharedVariables |= variable.scope == FLScope::shared;
    // An earlier assignment may have settled the type in giveType, which keeps it under the
    // variable's name. A name that is not found stays unassigned, and that is no error here.
    if (isUnassigned(variable.type) && !m_variableTypes.empty()) {
        auto found = m_variableTypes.find(variable.low.text);
        if (found != m_variableTypes.end())
            variable.type = found->second;
    }
    return true;
}

// The first value with a known type settles the type of an undeclared variable. Once typed, a
// variable is left alone, so later values must fit it; a value without a type changes nothing.
void FLFormulaChecker::giveType(FLNode& variable, const FLNode& value)
{
    if (!isUnassigned(variable.type) || isUnassigned(value.type))
        return;
    // A plain variable takes the type of the value. One known only to be an array takes the array
    // of that type, so a number makes it a number array.
    variable.type = variable.type == FLType::unassigned ? value.type : arrayTypeOf(value.type);
    m_variableTypes.insert_or_assign(variable.low.text.string(), variable.type);
}

bool FLFormulaChecker::checkAssign(FLNode& node)
{
    // The target may be wrapped in sequences; the walk follows the last part of each until it
    // reaches something else.
    FLNode* target = node.first.get();
    while (target->kind == FLNodeKind::sequence)
        target = target->second.get();
    if (target->kind != FLNodeKind::variable)
        return reportError(codes::variableRequired, target);

    readVariable(node.second);
    const FLNode& value = *node.second;
    // This must be determined before giveType, which gives the target a type and would make the
    // test false. The name is compared without regard to case.
    const bool isResult = isUnassigned(target->type) && target->low.text.equalsNoCase(m_resultVariable);
    // Only a custom function may hand an array or a range to its caller; other formulas must give
    // a single value.
    if (isResult && !isCustomFunction() && isArrayType(value.type))
        return reportError(codes::resultIsArray, &value);
    if (isResult && !isCustomFunction() && isRangeType(value.type))
        return reportError(codes::resultIsRange, &value);
    giveType(*target, value);
    node.type = target->type;
    // A result that never gets a type is a fault of the whole formula.
    return (isResult && isUnassigned(node.type)) || coerce(node.second, node.type);
}

// Here node.first is the subscripted variable, with the variable in its first part and the index
// in its second. Unlike in checkSubscript a string is refused, so single characters of it cannot
// be assigned.
bool FLFormulaChecker::checkAssignElement(FLNode& node)
{
    FLNode& variable = *node.first->first;
    if (!isArrayType(variable.type))
        return reportError(codes::arrayVariableRequired, &variable);
    node.type = elementTypeOf(variable.type);
    readVariable(node.second);
    // The index must be a number and the value must fit the element type: assigning to a number
    // array needs something that coerces to a number.
    return requireValue(node.first->second, wanted::aNumber) && coerce(node.second, node.type);
}

bool FLFormulaChecker::checkReDim(FLNode& node)
{
    // The node has the type of the array itself, because a new size does not change the type of
    // its elements.
    node.type = node.first->type;
    if (!isArrayType(node.type))
        return reportError(codes::arrayRequired, node.first.get());
    return requireValue(node.second, wanted::aNumber);
}

// --- Arrays

bool FLFormulaChecker::checkSubscript(FLNode& node)
{
    // For other kinds of node sent here the first part is not treated as being read; the index is
    // read in either case.
    if (node.kind == FLNodeKind::subscript)
        readVariable(node.first);
    readVariable(node.second);
    FLNode& index = *node.second;
    const FLType type = node.first->type;
    if (type != FLType::string && !isArrayType(type))
        return reportError(codes::stringOrArrayRequired, node.first.get());

    // A range as index selects a part of the same type: a string gives a string and a number array
    // a number array. A single index gives one element of an array, while a string still gives a
    // string.
    node.type = type;
    if (index.type == FLType::numberRange) {
        makeIntegerRange(index);
        return true;
    }
    if (isArrayType(type))
        node.type = elementTypeOf(type);
    makeIntegerLiteral(index);
    return require(index, wanted::aNumber);
}

bool FLFormulaChecker::checkArray(FLNode& node)
{
    std::vector<FLNodePtr*> elements = listSlots(node.first);
    // An empty list has no element from which the type of the array could be taken.
    if (elements.empty())
        return reportError(codes::notEnoughArguments, &node);
    // Exactly maxItems elements pass; the error marks the first one beyond them.
    if (elements.size() > maxItems)
        return reportError(codes::tooManyArrayItems, elements[maxItems]->get());
    for (FLNodePtr* element : elements) {
        readVariable(*element);
        if (isArrayType((*element)->type))
            return reportError(codes::arrayMustBeSubscripted, element->get());
    }
    // coerceToCommonType works on the slots and writes the shared type here. If that is number,
    // the node becomes a number array.
    FLType common = FLType::none;
    if (!coerceToCommonType(elements, common))
        return false;
    node.type = arrayTypeOf(common);
    return true;
}

// --- Branches and loops

// What an if without else gives when its condition is false; null when the type has no such value.
static FLNodePtr newDefaultLiteral(FLType type, std::uint32_t position)
{
    // The literals start and end at the same position, since nothing in the text corresponds to
    // them.
    switch (type) {
    case FLType::number:
    case FLType::currency:
        return newNumberLiteral(0, type == FLType::currency, position, position);
    case FLType::boolean:
        return newBooleanLiteral(false, position, position);
    case FLType::date:
        // The empty date, time and date-time are written as -1, not 0.
        return newDateLiteral(-1, position, position);
    case FLType::time:
        return newTimeLiteral(-1, position, position);
    case FLType::dateTime:
        return newDateTimeLiteral(-1, -1, position, position);
    case FLType::string:
        return newStringLiteral({}, position, position);
    default:
        break;
    }
    // Types that are neither listed above nor arrays, ranges among them, have no default.
    if (!isArrayType(type))
        return nullptr;
    // This array has a type but no elements. It is built directly because checkArray refuses an
    // empty list.
    auto empty = std::make_unique<FLNode>(FLNodeKind::arrayLiteral, position, position);
    empty->type = type;
    return empty;
}

// Checks an if and makes sure that both branches have one type. A missing else is filled in with a
// default literal, so a node that passes has both branches.
bool FLFormulaChecker::checkBranches(FLNode& node)
{
    readVariable(node.first);
    readVariable(node.second);
    FLNodePtr& thenBranch = node.first;
    FLNodePtr& elseBranch = node.second;
    if (!elseBranch) {
        node.type = thenBranch->type;
        elseBranch = newDefaultLiteral(node.type, thenBranch->textEnd);
        if (elseBranch)
            return true;
        // Nobody asks for the value of an assignment.
        const FLNodeKind last = lastItemOf(*thenBranch).kind;
        const bool isAssigned = last == FLNodeKind::assign || last == FLNodeKind::assignElement;
        // A range has no default, which is acceptable only if the then branch ends in an
        // assignment. For a number range the literal 0 is then made from the base type and widened
        // to a range.
        if (!isAssigned || !isRangeType(node.type))
            return reportError(codes::elseMissing, thenBranch.get());
        elseBranch = newDefaultLiteral(baseTypeOf(node.type), thenBranch->textEnd);
        return toRange(elseBranch);
    }

    if (areAlike(thenBranch->type, elseBranch->type)) {
        // One range is enough to turn both branches into ranges, so a number beside a number range
        // becomes a range before promote brings them to one type.
        const bool areRanges = isRangeType(thenBranch->type) || isRangeType(elseBranch->type);
        if ((areRanges && !(toRange(thenBranch) && toRange(elseBranch))) || !promote(thenBranch, elseBranch))
            return false;
    }
    // This is read after the conversions, which may have changed the type of the branch.
    node.type = thenBranch->type;
    // A number array in the then branch against a single number gets this more precise message.
    // The reverse case is left to requireType.
    if (isScalarType(elseBranch->type) && arrayTypeOf(elseBranch->type) == node.type)
        return reportError(codes::arrayMustBeSubscripted, elseBranch.get());
    return requireType(*elseBranch, node.type);
}

bool FLFormulaChecker::checkForStart(FLNode& node)
{
    readVariable(node.second);
    // An undeclared loop variable takes its type from the start value, so this must come before
    // the variable is required to be a number.
    giveType(*node.first, *node.second);
    node.type = FLType::number;
    return require(*node.first, wanted::aNumber) && require(*node.second, wanted::aNumber);
}

bool FLFormulaChecker::checkFor(FLNode& node)
{
    node.type = FLType::boolean;
    readVariable(node.second);
    std::vector<FLNodePtr*> header = listSlots(node.first);
    // A header of start and end gets a third item, so the code after it can rely on header[2].
    if (header.size() == 2) { // no step
        FLNodePtr& end = *header[1];
        const std::uint32_t position = end->textEnd;
        std::vector<FLNodePtr> items;
        // Moving leaves the slot empty, which is why the position was taken beforehand. The slot
        // then receives a list of end and step, and the header is listed again because its old
        // slots no longer describe it.
        items.push_back(std::move(end));
        items.push_back(newNumberLiteral(100, false, position, position));
        end = makeList(FLNodeKind::listCell, std::move(items));
        header = listSlots(node.first);
    }
    return requireValue(*header[1], wanted::aNumber) && requireValue(*header[2], wanted::aNumber);
}
