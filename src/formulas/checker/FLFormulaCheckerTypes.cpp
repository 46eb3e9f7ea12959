// How an expression gets its type: the walk over the tree, what operands must be, and the conversions.
#include "formulas/checker/FLFormulaChecker.h"

#include "formulas/checker/FLRequirement.h"

// --- The walk

// A variable that was declared without a type has that of its first value, also where it was named before.
bool FLFormulaChecker::checkTree()
{
    // Only after this walk are the types of variables known as far as they can be, so the loop
    // below goes over the tree again and hands them to the places that were checked too early.
    if (!checkExpression(m_root))
        return false;
    std::vector<FLNode*> open;
    std::vector<FLNode*> untyped; // assignments of one such variable to another, the last one first
    // Without variables nothing can have been left without a type, and the second walk is skipped.
    if (!m_variableTypes.empty())
        open.push_back(m_root.get());
    while (!open.empty()) {
        FLNode* node = open.back();
        open.pop_back();
        if (!node)
            continue;
        if (node->kind == FLNodeKind::variable)
            checkVariable(*node);
        if (node->kind == FLNodeKind::variableValue && checkVariable(*node->first))
            node->type = node->first->type;
        // The variable below it is visited later than the assignment itself, so its type is
        // fetched once the walk is done.
        if (node->kind == FLNodeKind::assign && isUnassigned(node->type))
            untyped.push_back(node);
        open.push_back(node->first.get());
        open.push_back(node->second.get());
    }
    // In a := (b := c) the walk meets the outer assignment first. Reversed, b := c has its type
    // before the value of a, which is that very node, is converted.
    std::ranges::reverse(untyped);
    return std::ranges::all_of(untyped, [this](FLNode* node) {
        node->type = node->first->type;
        // If no value ever gave the variable a type, the assignment stays without one, which is no
        // error here.
        return isUnassigned(node->type) || coerce(node->second, node->type);
    });
}

// Conversions may have made the items of a list higher.
static bool updateHeights(FLNode& node)
{
    // A cell leaves its list alone, because the node that owns the list goes through all its cells
    // at once.
    if (node.kind != FLNodeKind::listCell) {
        for (const FLNodePtr* child : {&node.first, &node.second}) {
            std::vector<FLNode*> cells;
            for (FLNode* cell = child->get(); cell && cell->kind == FLNodeKind::listCell; cell = cell->second.get())
                cells.push_back(cell);
            // From the last cell back to the first, as the height of a cell builds on that of the
            // cells after it.
            for (auto cell = cells.rbegin(); cell != cells.rend(); ++cell)
                std::ignore = updateHeight(**cell);
        }
    }
    return updateHeight(node);
}

// Types the children before the node itself, so checkNode can rely on their types. Calls are the
// exception. An empty slot is accepted, since many nodes have operands that may be missing.
bool FLFormulaChecker::checkExpression(FLNodePtr& slot)
{
    if (!slot)
        return true;

    // With the children that aren't checked yet.
    auto check = [this](FLNodePtr& link, bool withFirst, bool withSecond) {
        if (link->kind != FLNodeKind::functionCall) { // which checks its arguments itself
            if ((withFirst && !checkExpression(link->first)) || (withSecond && !checkExpression(link->second)))
                return false;
        }
        // The check may have put another node into the link or conversions below it, so the height
        // is taken afterwards and from what the link holds now.
        return checkNode(link) && (updateHeights(*link) || reportError(codes::formulaTooLong, link.get()));
    };
    if (!nextInChain(*slot))
        return check(slot, true, true);

    // Down the chain of statements, list items or operators in a loop, and back up to give each its type.
    std::vector<FLNodePtr*> chain {&slot};
    // Operands are checked in the order of the text. Where the chain goes on through the second
    // child, as with statements, the first is checked on the way down. Where it goes on through
    // the first, as in (a + b) + c, the operand c waits for the way back.
    while (const FLNode* next = nextInChain(**chain.back())) {
        FLNode& node = **chain.back();
        if (next == node.second.get() && !checkExpression(node.first))
            return false;
        // The chain keeps links and not nodes, because checking a link may replace its node. The
        // links stay valid, as each lies in a node whose own turn comes later.
        chain.push_back(next == node.second.get() ? &node.second : &node.first);
    }
    // The last link still has both children to check. The others have at most the second one left,
    // and just where the chain went through the first.
    for (std::size_t i = chain.size(); i-- > 0;) {
        FLNodePtr& link = *chain[i];
        const bool isLast = i + 1 == chain.size();
        if (!check(link, isLast, isLast || chain[i + 1] == &link->first))
            return false;
    }
    return true;
}

// Gives a node its type from those of its children, which must have theirs already unless it is a
// call. Calls and operators get the slot instead of the node, so that they can put something else
// there.
bool FLFormulaChecker::checkNode(FLNodePtr& slot)
{
    FLNode& node = *slot;
    auto becomes = [&node](FLType type) {
        node.type = type;
        return true;
    };
    if (isLiteral(node))
        return true; // made with its type
    switch (node.kind) {
    case FLNodeKind::optionLoop:
    case FLNodeKind::exitWhile:
    case FLNodeKind::exitFor:
    case FLNodeKind::exitFunction:
        return becomes(FLType::boolean);
    case FLNodeKind::fieldReference:
        return checkFieldReference(node);
    case FLNodeKind::functionName:
        return becomes(FLType::function);
    case FLNodeKind::functionCall:
        return checkFunctionCall(slot);
    case FLNodeKind::variable:
        return checkVariable(node);
    case FLNodeKind::variableValue:
    case FLNodeKind::listCell:
        // A value got its type when readVariable made it, and a list cell needs none: the owner of
        // the list looks at the items.
        return true;

    case FLNodeKind::sequence:
        // Only the first part is read here. The second may end in a variable that is still to be
        // read, and readVariable finds it there when the result of the sequence is used.
        readVariable(node.first);
        return becomes(node.second->type);
    case FLNodeKind::functionDefinition:
        return becomes(node.second ? node.second->type : FLType::none);
    case FLNodeKind::optionalParameter:
        readVariable(node.second);
        // The default value must fit the parameter and is converted like an assigned one, for
        // example from a number to a currency amount.
        return coerce(node.second, node.first->type);
    case FLNodeKind::assign:
        return checkAssign(node);
    case FLNodeKind::assignElement:
        return checkAssignElement(node);
    case FLNodeKind::reDim:
    case FLNodeKind::reDimPreserve:
        return checkReDim(node);
    case FLNodeKind::subscript:
    case FLNodeKind::variableSubscript:
        return checkSubscript(node);
    case FLNodeKind::arrayLiteral:
        return checkArray(node);
    case FLNodeKind::ifStatement:
        return requireValue(node.first, wanted::aBoolean) && becomes(node.second->type);
    case FLNodeKind::thenElse:
        return checkBranches(node);
    case FLNodeKind::whileDo:
    case FLNodeKind::whileWend:
        readVariable(node.second);
        return requireValue(node.first, wanted::aBoolean) && becomes(FLType::boolean);
    case FLNodeKind::doWhile:
        readVariable(node.first);
        return requireValue(node.second, wanted::aBoolean) && becomes(FLType::boolean);
    case FLNodeKind::forStart:
        return checkForStart(node);
    case FLNodeKind::forLoop:
        return checkFor(node);

    default:
        return checkOperator(slot);
    }
}

// --- What an operand must be

bool FLFormulaChecker::require(const FLNode& operand, const FLRequirement& requirement)
{
    return requirement.types.contains(operand.type) || reportError(requirement.getFault(operand.type), &operand);
}

bool FLFormulaChecker::requireValue(FLNodePtr& slot, const FLRequirement& requirement)
{
    readVariable(slot);
    return require(*slot, requirement);
}

bool FLFormulaChecker::requireType(const FLNode& operand, FLType type)
{
    if (operand.type == type && !isUnassigned(type)) // a value without a type is none
        return true;
    // An array where one of its elements is wanted, such as a numberArray for a number, gets the
    // message about the missing subscript instead of the general one.
    const bool isArrayOfIt = isScalarType(type) && operand.type == arrayTypeOf(type);
    return reportError(isArrayOfIt ? codes::arrayMustBeSubscripted : messageFor(type), &operand);
}

// --- Conversions

// Puts the node above the operand.
static void convert(FLNodePtr& slot, FLNodeKind kind, FLType type)
{
    // The new node covers the same text as its operand, so an error about the conversion points at
    // what the user wrote.
    auto node = std::make_unique<FLNode>(kind, slot->textStart, slot->textEnd);
    node->type = type;
    node->first = std::move(slot);
    std::ignore = updateHeight(*node); // the check of the operator above sees what comes of it
    slot = std::move(node);
}

// Turns a variable into its value where the value is needed. In a sequence that is the variable at
// its very end, so the links are followed down to it. A second call changes nothing, because the
// end is then a variableValue.
void FLFormulaChecker::readVariable(FLNodePtr& slot)
{
    FLNodePtr* last = &slot;
    while (*last && (*last)->kind == FLNodeKind::sequence)
        last = &(*last)->second;
    if (!*last || (*last)->kind != FLNodeKind::variable)
        return;
    convert(*last, FLNodeKind::variableValue, (*last)->type);
    // The sequences passed on the way were measured before the node was put in below them, so each
    // is raised above it.
    for (FLNode* node = slot.get(); node != last->get(); node = node->second.get())
        node->height = std::max(node->height, (*last)->height + 1);
}

namespace {

// One step from a type to the one that can hold it with more detail, and the node that does it.
struct Promotion {
    FLType from;
    FLNodeKind conversion;
    FLType to;
};

// Each form has its own entry, because promoteTo must keep it: a numberRange becomes a
// currencyRange and not a single amount. A single date becomes the start of its day here.
constexpr Promotion promotions[] = {
    {FLType::number, FLNodeKind::currencyOf, FLType::currency},
    {FLType::numberRange, FLNodeKind::toCurrencyRange, FLType::currencyRange},
    {FLType::numberArray, FLNodeKind::toCurrencyArray, FLType::currencyArray},
    {FLType::numberRangeArray, FLNodeKind::toCurrencyRangeArray, FLType::currencyRangeArray},
    {FLType::date, FLNodeKind::toDateTimeAtStart, FLType::dateTime},
    {FLType::dateRange, FLNodeKind::toDateTimeRange, FLType::dateTimeRange},
    {FLType::dateArray, FLNodeKind::toDateTimeArray, FLType::dateTimeArray},
    {FLType::dateRangeArray, FLNodeKind::toDateTimeRangeArray, FLType::dateTimeRangeArray},
};

// To a currency amount or a date-time, in the form that the value has.
bool promoteTo(FLType base, FLNodePtr& slot)
{
    if (baseTypeOf(slot->type) == base)
        return true;
    auto promotion = std::ranges::find(promotions, slot->type, &Promotion::from);
    // Finding an entry isn't enough: a number has one, but it leads to currency and is refused
    // when a date-time is asked for.
    if (promotion == std::end(promotions) || baseTypeOf(promotion->to) != base)
        return false;
    convert(slot, promotion->conversion, promotion->to);
    return true;
}

} // namespace

bool FLFormulaChecker::toCurrency(FLNodePtr& slot)
{
    return promoteTo(FLType::currency, slot) || reportError(codes::numberOrCurrencyRequired, slot.get());
}

bool FLFormulaChecker::toDateTime(FLNodePtr& slot, DayTime time)
{
    // Must come before promoteTo, which would take the start of the day. Afterwards the type is
    // dateTime already and promoteTo has nothing left to do.
    if (slot->type == FLType::date && time == DayTime::end)
        convert(slot, FLNodeKind::toDateTimeAtEnd, FLType::dateTime);
    return promoteTo(FLType::dateTime, slot) || reportError(codes::dateTimeRequired, slot.get());
}

bool FLFormulaChecker::toRange(FLNodePtr& slot)
{
    const FLType type = slot->type;
    if (isRangeType(type))
        return true;
    // Types without a range form, for which rangeTypeOf gives none, end here.
    if (rangeTypeOf(type) == FLType::none)
        return reportError(codes::numberCurrencyOrDateRequired, slot.get());
    convert(slot, isArrayType(type) ? FLNodeKind::toRangeArray : FLNodeKind::toRange, rangeTypeOf(type));
    return true;
}

bool FLFormulaChecker::toArray(FLNodePtr& slot)
{
    const FLType type = slot->type;
    if (isArrayType(type))
        return true;
    if (!isScalarType(type) && !isRangeType(type))
        return reportError(codes::scalarRequired, slot.get());
    convert(slot, FLNodeKind::toArray, arrayTypeOf(type));
    return true;
}

// In an array of dates and date-times, the dates were converted to the start of their day. This
// makes each of them its whole day again, which needs ranges, so the date-times become ranges,
// too. Arrays without such a date stay as they are.
bool FLFormulaChecker::toWholeDays(FLNodePtr& array)
{
    auto wasDate = [](const FLNodePtr* element) { return (*element)->kind == FLNodeKind::toDateTimeAtStart; };
    if (array->kind != FLNodeKind::arrayLiteral || array->type != FLType::dateTimeArray)
        return true;
    const std::vector<FLNodePtr*> elements = listSlots(array->first);
    if (std::ranges::none_of(elements, wasDate))
        return true;
    for (FLNodePtr* element : elements) {
        // The date is taken out of its conversion node before that node is destroyed by the
        // assignment.
        if (wasDate(element))
            *element = std::exchange((*element)->first, nullptr);
        // The range has to come first: a date becomes a dateRange and then a dateTimeRange. The
        // other way round it would be a single moment again.
        if (!toRange(*element) || !toDateTime(*element))
            return false;
    }
    array->type = FLType::dateTimeRangeArray;
    return updateHeights(*array) || reportError(codes::formulaTooLong, array.get());
}

static bool isEither(const FLNode& a, const FLNode& b, FLType base)
{
    return baseTypeOf(a.type) == base || baseTypeOf(b.type) == base;
}

bool FLFormulaChecker::matchCurrency(FLNodePtr& left, FLNodePtr& right)
{
    return !isEither(*left, *right, FLType::currency) || (toCurrency(left) && toCurrency(right));
}

// Brings two operands to one kind. Two dates or two numbers stay unchanged. If one side is a
// date-time and the other a currency amount, matchCurrency reports the date-time.
bool FLFormulaChecker::promote(FLNodePtr& left, FLNodePtr& right, DayTime ofLeft, DayTime ofRight)
{
    if (isEither(*left, *right, FLType::dateTime) && !isEither(*left, *right, FLType::currency))
        return toDateTime(left, ofLeft) && toDateTime(right, ofRight);
    return matchCurrency(left, right);
}

// Converts step by step: range, then currency or date-time, then array. A number for a
// currencyRangeArray becomes numberRange, currencyRange and currencyRangeArray. With the range
// first, a date stands for its whole day. What can't be converted is left to requireType, which
// reports it.
bool FLFormulaChecker::coerce(FLNodePtr& slot, FLType type)
{
    const FLType base = baseTypeOf(type);
    const bool canBecomeCurrency = base == FLType::currency && isNumericType(slot->type);
    const bool canBecomeDateTime = base == FLType::dateTime && isDateType(slot->type);
    if (baseTypeOf(slot->type) == base || canBecomeCurrency || canBecomeDateTime) {
        if (isRangeType(type) && !toRange(slot))
            return false;
        if ((canBecomeCurrency && !toCurrency(slot)) || (canBecomeDateTime && !toDateTime(slot)))
            return false;
        if (isArrayType(type) && !toArray(slot))
            return false;
    }
    return requireType(*slot, type);
}

// Expects at least one value. For a number and a currencyRange the common type is currencyRange:
// the higher base type, with the range and array forms that either of them has.
bool FLFormulaChecker::coerceToCommonType(std::span<FLNodePtr* const> values, FLType& common)
{
    common = (*values.front())->type;
    for (FLNodePtr* value : values.subspan(1)) {
        const FLType type = (*value)->type;
        if (!areAlike(common, type))
            return requireType(**value, common);
        const bool isRange = isRangeType(common) || isRangeType(type);
        const bool isArray = isArrayType(common) || isArrayType(type);
        // Currency amounts come after numbers, and date-times after dates.
        common = std::max(baseTypeOf(common), baseTypeOf(type));
        if (isRange)
            common = rangeTypeOf(common);
        if (isArray)
            common = arrayTypeOf(common);
    }
    // Converted only now, since the last value may still have changed the type that the first one
    // needs.
    return std::ranges::all_of(values, [&](FLNodePtr* value) { return coerce(*value, common); });
}
