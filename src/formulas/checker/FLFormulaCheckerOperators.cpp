// Which operands the operators take and what they give.
#include "formulas/checker/FLFormulaChecker.h"

#include "formulas/checker/FLRequirement.h"
#include "formulas/code/FLOperatorCodes.h"

bool FLFormulaChecker::checkOperator(FLNodePtr& slot)
{
    FLNode& node = *slot;
    // Both slots are passed on even where the operator has one operand, as in an open range, so
    // readVariable has to accept an empty slot.
    readVariable(node.first);
    readVariable(node.second);
    switch (node.kind) {
    case FLNodeKind::notOperator:
        // The checks that take the slot may put the operand in place of the operator. After them,
        // the reference to the node may no longer be valid.
        return checkNot(slot);
    case FLNodeKind::unaryPlus:
    case FLNodeKind::negate:
        return checkSign(slot);
    case FLNodeKind::currencyOf:
        return checkCurrencyOf(slot);

    case FLNodeKind::andOperator:
    case FLNodeKind::orOperator:
    case FLNodeKind::xorOperator:
    case FLNodeKind::eqv:
    case FLNodeKind::imp:
        return checkBoth(node, wanted::aBoolean, FLType::boolean);
    case FLNodeKind::concatenate:
        // Any single values can be joined, whatever their types; the result is a string.
        return checkBoth(node, wanted::aScalar, FLType::string);
    case FLNodeKind::power:
        return checkBoth(node, wanted::aNumber, FLType::number);

    case FLNodeKind::add:
        return checkAdd(node);
    case FLNodeKind::subtract:
        return checkSubtract(node);
    case FLNodeKind::percent:
        // The table has no row that mixes number and currency for percent, so the two are matched
        // first. Multiplication and division have such rows and go without it.
        return matchCurrency(node.first, node.second) && checkArithmetic(node, wanted::anAmount);
    case FLNodeKind::multiply:
    case FLNodeKind::divide:
    case FLNodeKind::integerDivide:
    case FLNodeKind::modulo:
        return checkArithmetic(node, wanted::anAmount);

    case FLNodeKind::less:
    case FLNodeKind::greater:
        // Both directions share one check, which may turn one into the other by swapping the
        // operands.
        return checkLess(node);
    case FLNodeKind::equal:
        return checkEqual(node);
    case FLNodeKind::in:
        return checkIn(node);
    case FLNodeKind::like:
    case FLNodeKind::startsWith:
        return checkPattern(node);

    case FLNodeKind::rangeTo:
    case FLNodeKind::rangeToExcludingLow:
    case FLNodeKind::rangeToExcludingHigh:
    case FLNodeKind::rangeToExcludingBoth:
    case FLNodeKind::upTo:
    case FLNodeKind::upToExcluding:
    case FLNodeKind::upFrom:
    case FLNodeKind::upFromExcluding:
        return checkRange(node);

    default:
        return reportError(codes::errorInParseTree, &node);
    }
}

// --- One operand

// The text of the operand then begins where that of the operator began.
static void replaceByOperand(FLNodePtr& slot, FLNodePtr operand)
{
    // The position must be copied before the assignment below, which destroys the operator. The
    // operand is passed by value so that it has left the operator by then.
    operand->textStart = slot->textStart;
    slot = std::move(operand);
}

bool FLFormulaChecker::checkNot(FLNodePtr& slot)
{
    FLNode& operand = *slot->first;
    if (!require(operand, wanted::aBoolean))
        return false;
    slot->type = FLType::boolean;
    // Two negations cancel out: not (not x) becomes x. The inner operand was already found to be a
    // boolean when its own operator was checked.
    if (operand.kind == FLNodeKind::notOperator)
        replaceByOperand(slot, std::move(operand.first));
    return true;
}

bool FLFormulaChecker::checkSign(FLNodePtr& slot)
{
    FLNode& operand = *slot->first;
    if (!require(operand, wanted::anAmount))
        return false;
    // The type is taken over before the node may be replaced. It matters where the operator stays,
    // as in the negation of a field.
    slot->type = operand.type;
    if (slot->kind == FLNodeKind::unaryPlus) {
        replaceByOperand(slot, std::move(slot->first));
    } else if (operand.kind == FLNodeKind::negate) {
        // Here the operand's own operand moves up two levels, so -(-x) leaves x and both signs
        // disappear.
        replaceByOperand(slot, std::move(operand.first));
    } else if (operand.kind == FLNodeKind::numberLiteral || operand.kind == FLNodeKind::currencyLiteral) {
        // The sign goes into the literal, so -5 needs no operator when evaluated. Another minus
        // before it would turn the literal back into 5.
        operand.low.number = 0 - operand.low.number; // 0 gets no sign
        replaceByOperand(slot, std::move(slot->first));
    }
    return true;
}

bool FLFormulaChecker::checkCurrencyOf(FLNodePtr& slot)
{
    FLNode& operand = *slot->first;
    if (!require(operand, wanted::anAmount))
        return false;
    slot->type = FLType::currency;
    // A literal just changes its kind and type and keeps its number. It then counts as currency
    // below, so the operator is dropped for it as for any operand that is currency already.
    if (operand.kind == FLNodeKind::numberLiteral) {
        operand.kind = FLNodeKind::currencyLiteral;
        operand.type = FLType::currency;
    }
    if (operand.type == FLType::currency)
        replaceByOperand(slot, std::move(slot->first));
    return true;
}

// --- Arithmetic

bool FLFormulaChecker::checkBoth(FLNode& node, const FLRequirement& requirement, FLType result)
{
    node.type = result;
    // The left operand is reported first, and the right one isn't looked at if the left fails.
    return require(*node.first, requirement) && require(*node.second, requirement);
}

namespace {

// One row allows one pair of operand types for an operator. Rows are found by a search from the
// top, and a pair without a row is an error.
struct Arithmetic {
    FLNodeKind operation;
    FLType left;
    FLType right;
    FLType result;
    FLRequirement otherwise; // in the first row for the left operand: what is asked for when no row fits
};

// The set has two uses: it names what may be added to a number, and it tells checkArithmetic when
// the right operand should be made an integer literal.
constexpr FLTypeSet momentTypes {FLType::date, FLType::time, FLType::dateTime};

std::span<const Arithmetic> getArithmetic()
{
    using enum FLType;
    using Operator = FLNodeKind;
    // Rows with the same operator and left type belong together, and the first of them must carry
    // the requirement for the message; later ones can leave it empty. The boolean row allows no
    // sum and is there for its message. Number and currency have no common row for add and
    // subtract, because both are promoted beforehand.
    static constexpr Arithmetic rows[] = {
        {Operator::multiply, number, number, number, wanted::anAmount},
        {Operator::multiply, number, currency, currency, wanted::anAmount},
        {Operator::multiply, currency, number, currency, wanted::aNumber},

        {Operator::divide, number, number, number, wanted::aNumber}, // also for integerDivide
        {Operator::divide, currency, number, currency, wanted::anAmount},
        {Operator::divide, currency, currency, number, wanted::anAmount},

        {Operator::modulo, number, number, number, wanted::aNumber},
        {Operator::modulo, currency, number, currency, wanted::anAmount},
        {Operator::modulo, currency, currency, currency, wanted::anAmount},

        {Operator::percent, number, number, number, wanted::aNumber},
        {Operator::percent, currency, currency, number, wanted::aCurrency},

        {Operator::add, number, number, number, {momentTypes, codes::numberCurrencyOrDateRequired}},
        {Operator::add, number, date, date, {}},
        {Operator::add, number, time, time, {}},
        {Operator::add, number, dateTime, dateTime, {}},
        {Operator::add, currency, currency, currency, wanted::aCurrency},
        {Operator::add, boolean, none, none, {{}, codes::booleanArrayRequired}},
        {Operator::add, date, number, date, wanted::aNumber},
        {Operator::add, date, time, dateTime, {}},
        {Operator::add, time, number, time, wanted::aNumber},
        {Operator::add, dateTime, number, dateTime, wanted::aNumber},
        {Operator::add, string, string, string, wanted::aText},

        {Operator::subtract, number, number, number, wanted::aNumber},
        {Operator::subtract, currency, currency, currency, wanted::aCurrency},
        {Operator::subtract, date, number, date, {{number, date}, codes::numberRequired}},
        {Operator::subtract, date, date, number, {}},
        {Operator::subtract, time, number, time, {{number, time}, codes::numberRequired}},
        {Operator::subtract, time, time, number, {}},
        {Operator::subtract, dateTime, number, dateTime, {{number, dateTime}, codes::numberRequired}},
        {Operator::subtract, dateTime, dateTime, number, {}},
    };
    return rows;
}

} // namespace

bool FLFormulaChecker::checkArithmetic(FLNode& node, const FLRequirement& left)
{
    // Integer division takes the same types as division, so it uses those rows; the node itself
    // keeps its kind.
    const FLNodeKind operation = node.kind == FLNodeKind::integerDivide ? FLNodeKind::divide : node.kind;
    const FLRequirement* otherwise = nullptr;
    for (const Arithmetic& row : getArithmetic()) {
        if (row.operation != operation || row.left != node.first->type)
            continue;
        if (row.right == node.second->type) {
            node.type = row.result;
            // For number times currency the result is currency, and the operands change places,
            // leaving currency times number. Number plus date becomes date plus number in the same
            // way.
            if (row.left == FLType::number && row.right != FLType::number)
                swapChildren(node); // the evaluator wants the number on the right
            // This must follow the swap, so that the date or time is on the left in either case.
            // The right operand isn't always a number: it is a time in date plus time.
            if (momentTypes.contains(node.first->type))
                makeIntegerLiteral(*node.second);
            return true;
        }
        // The first row with this left type is kept, since it holds the requirement for the right
        // operand.
        if (!otherwise)
            otherwise = &row.otherwise;
    }
    // If some row has the left type, the right operand is at fault; currency plus string marks the
    // string. If none has it, the left one is marked below with the requirement of the caller.
    if (otherwise)
        return reportError(otherwise->getFault(node.second->type), node.second.get());
    return reportError(left.getFault(node.first->type), node.first.get());
}

bool FLFormulaChecker::checkAdd(FLNode& node)
{
    FLNodePtr& left = node.first;
    FLNodePtr& right = node.second;
    if (areAlike(left->type, right->type)) {
        // A range on either side makes both operands ranges, and ranges can only be joined as
        // arrays. So a number plus a range of numbers ends as an array of ranges.
        const bool areRanges = isRangeType(left->type) || isRangeType(right->type);
        const bool areArrays = areRanges || isArrayType(left->type) || isArrayType(right->type);
        // The order matters: both become ranges, then get a common type, and then become arrays,
        // each step working on what the last one left in the slots.
        if ((areRanges && !(toRange(left) && toRange(right))) || !promote(left, right)
            || (areArrays && !(toArray(left) && toArray(right))))
            return false;
    }
    // Arrays of one type are joined and don't go through the table, which has rows for single
    // values.
    if (isArrayType(left->type) && left->type == right->type) {
        node.type = left->type;
        return true;
    }
    return checkArithmetic(node, {{}, codes::orderedScalarRequired});
}

bool FLFormulaChecker::checkSubtract(FLNode& node)
{
    // Unlike types such as date and number are left alone, because the table has rows for them as
    // they are.
    if (areAlike(node.first->type, node.second->type) && !promote(node.first, node.second))
        return false;
    return checkArithmetic(
        node, {{}, codes::numberCurrencyOrDateRequired, FLTypeSet::between(FLType::number, FLType::dateTime)});
}

// --- Comparisons

bool FLFormulaChecker::makeComparison(FLNode& node, FLType operands, FLType result)
{
    // The kinds of comparison in these checks all end here, so the dependency on string comparison
    // is recorded in one place. The result is true in each case, so the call can close a chain of
    // conditions.
    if (operands == FLType::string)
        depend(FLDependency::stringComparison);
    node.type = result;
    return true;
}

bool FLFormulaChecker::checkPattern(FLNode& node)
{
    using enum FLType;
    // The right side may also be an array of patterns, while the left has to be a single string.
    return require(*node.first, {{string}, codes::stringRequired, {}})
        && require(*node.second, {{string, stringArray}, codes::stringRequired, {}})
        && makeComparison(node, string, boolean);
}

bool FLFormulaChecker::checkLess(FLNode& node)
{
    using enum FLType;
    FLNodePtr& left = node.first;
    FLNodePtr& right = node.second;
    if (isArrayType(left->type) || isArrayType(right->type))
        return reportError(codes::arrayMustBeSubscripted, right.get());

    // Swapping the operands and turning the sign keeps the meaning: a < b becomes b > a.
    auto mirror = [&node] {
        swapChildren(node);
        node.kind = node.kind == FLNodeKind::less ? FLNodeKind::greater : FLNodeKind::less;
    };
    // This leaves one case for the conversion below: date < date-time becomes date-time > date,
    // and then the date on the right is made a range.
    if (left->type == date && right->type == dateTime)
        mirror();
    if (left->type == dateTime && right->type == date && !toRange(right)) // against the whole day
        return false;
    if (!promote(left, right))
        return false;
    // A range compared with a single value is moved to the right, so (1 to 5) < 7 becomes 7 > (1
    // to 5).
    if (isRangeType(left->type) && isScalarType(right->type))
        mirror();

    const FLType base = baseTypeOf(left->type);
    if (!wanted::anOrderedScalar.types.contains(base))
        return reportError(codes::orderedScalarRequired, left.get());
    // After the mirroring, a range is still on the left only if both sides are ranges, and these
    // have no order.
    if (isRangeType(left->type) || baseTypeOf(right->type) != base)
        return reportError(messageFor(base), right.get());
    return makeComparison(node, base, boolean);
}

bool FLFormulaChecker::checkEqual(FLNode& node)
{
    using enum FLType;
    FLNodePtr& left = node.first;
    FLNodePtr& right = node.second;
    auto isSet = [](FLType type) { return isRangeType(type) || isArrayType(type); };
    // Equality is symmetric, so the operands can be swapped without changing the kind. Afterwards
    // a set, or a date beside a date-time, is on the right.
    if (isSet(left->type) || (left->type == date && right->type == dateTime))
        swapChildren(node);
    if (isSet(right->type) || (left->type == dateTime && right->type == date)) {
        // Equality with a set means being in it. A date-time equal to a date thus becomes a test
        // whether it lies within that day. If both sides are sets, checkIn refuses the left one.
        node.kind = FLNodeKind::in;
        return checkIn(node);
    }
    return matchCurrency(left, right) && require(*left, wanted::aScalar) && requireType(*right, left->type)
        && makeComparison(node, left->type, boolean);
}

bool FLFormulaChecker::checkIn(FLNode& node)
{
    using enum FLType;
    FLNodePtr& left = node.first;
    FLNodePtr& right = node.second;
    // A date-time would match a bare date at one instant only, so days on the right are widened to
    // whole days before both sides get a common type.
    if (left->type == dateTime && !(baseTypeOf(right->type) == date ? toRange(right) : toWholeDays(right)))
        return false;
    if (!promote(left, right) || !require(*left, {wanted::aScalar.types, codes::orderedScalarRequired}))
        return false;

    // Texts are also looked for in a single text.
    const FLType type = left->type;
    // After promotion the right side needs the same base type and must be more than a single
    // value, except for strings. So 5 in 5 fails and asks for a range of numbers.
    if (baseTypeOf(right->type) != type || (right->type == type && type != string)) {
        // The message names the set that would fit: an array for booleans, a text for strings and
        // a range for the other types.
        const FLType set = type == boolean ? booleanArray : type == string ? string : rangeTypeOf(type);
        return reportError(messageFor(set), right.get());
    }
    return makeComparison(node, type, boolean);
}

// --- Ranges

bool FLFormulaChecker::checkRange(FLNode& node)
{
    // Beside a date-time, a day belongs to the range as a whole or not at all.
    const std::uint8_t flags = rangeFlagsOf(node.kind).value_or(rangeFlags::bothIncluded);
    // An included low end starts with the day and an excluded one after it, so a day excluded at
    // the low end is left out completely. The high end works the other way round.
    const DayTime low = flags & rangeFlags::lowIncluded ? DayTime::start : DayTime::end;
    const DayTime high = flags & rangeFlags::highIncluded ? DayTime::end : DayTime::start;
    // An open range has no second operand, so there is nothing to promote it to and its one end
    // keeps its type.
    if (node.second && !promote(node.first, node.second, low, high))
        return false;
    // The type is read after the promotion: a range from a date to a date-time is one of
    // date-times at both ends.
    const FLType type = node.first->type;
    return require(*node.first, wanted::anOrderedScalar) && (!node.second || requireType(*node.second, type))
        && makeComparison(node, type, rangeTypeOf(type));
}
