/*
 * Builds and combines the terms that stand for values, ranges, lists and conditions while code is
 * walked. ofComparison makes a condition of a field's term and what it is compared with, ofChoice
 * joins terms into `all` and `any`, and negate turns the result round. An operation that can't be
 * expressed returns {}, the unknown term. Later operations take it as an operand and pass it on or
 * keep it as a child, so callers needn't check for it, and the readable side of an `and` survives.
 */
#include "print/selection/PFSelectionTerm.h"

#include "reportdef/fieldmgr/RDFieldDefinition.h"

using Test = PFFieldValueCondition::Test;

PFSelectionTerm PFSelectionTerm::ofConstant(FLFormulaValue constant)
{
    if (constant.kind == FLValueKind::range)
        return ofRange(ofConstant(constant.low()), ofConstant(constant.high()), constant.parts->flags);
    if (constant.kind == FLValueKind::none || constant.isNullDate())
        return {};
    return {Kind::value, {std::move(constant)}};
}

PFSelectionTerm PFSelectionTerm::ofRange(const PFSelectionTerm& low, const PFSelectionTerm& high, std::uint8_t flags)
{
    bool hasLow = !(flags & rangeFlags::noLow);
    bool hasHigh = !(flags & rangeFlags::noHigh);
    // The ends of a range are put in order when it is evaluated, so a range between fields has no known direction.
    auto isUsable = [&](const PFSelectionTerm& end) {
        // `{T.a} to {T.b}` and `1 to {T.b}` are refused, while a range with {T.a} as its one end
        // is usable.
        return end.kind == Kind::value && !(end.value.field && hasLow && hasHigh);
    };
    if ((!hasLow && !hasHigh) || (hasLow && !isUsable(low)) || (hasHigh && !isUsable(high)))
        return {};
    PFValueRange range;
    if (hasLow)
        range.low = {low.value.constant, low.value.field, (flags & rangeFlags::lowIncluded) != 0};
    if (hasHigh)
        range.high = {high.value.constant, high.value.field, (flags & rangeFlags::highIncluded) != 0};
    return {Kind::range, {}, {std::move(range)}};
}

// Flattens nested lists: [1, 3 to 5, [7]] becomes three ranges. One unknown entry makes the list
// unknown, because leaving it out would reject records that match it.
PFSelectionTerm PFSelectionTerm::ofList(std::vector<PFSelectionTerm> entries)
{
    PFSelectionTerm list {Kind::list};
    for (PFSelectionTerm& entry : entries) {
        if (entry.kind == Kind::value)
            list.ranges.push_back(PFValueRange::of(entry.value));
        else if (entry.kind == Kind::range || entry.kind == Kind::list)
            std::ranges::move(entry.ranges, std::back_inserter(list.ranges));
        else
            return {};
    }
    return list.ranges.empty() ? PFSelectionTerm {} : std::move(list);
}

PFSelectionTerm PFSelectionTerm::ofLeadingSubstring(const PFSelectionTerm& text, const PFSelectionTerm& positions)
{
    auto isWholeFrom = [](const std::optional<FieldValue>& end, std::int32_t least, std::int32_t most) {
        return end && end->isInclusive && end->constant.kind == FLValueKind::integer && end->constant.integer >= least
            && end->constant.integer <= most;
    };
    // Accepts [1] and [1 to n] but not [2 to 3]. The length isn't kept, since makeNode needs only
    // the fact that the text begins there.
    const bool startsAtFirst = positions.kind == Kind::range
        ? isWholeFrom(positions.ranges[0].low, 1, 1) && isWholeFrom(positions.ranges[0].high, 1, INT32_MAX)
        : isWholeFrom(positions.value, 1, 1);
    return text.getField() && startsAtFirst ? PFSelectionTerm {Kind::leadingSubstring, text.value} : PFSelectionTerm {};
}

PFSelectionTerm PFSelectionTerm::ofDay(const PFSelectionTerm& date, Kind kind)
{
    const bool isDate = date.getField() && date.getField()->getValueType() == RDValueType::date;
    return isDate ? PFSelectionTerm {kind, date.value} : PFSelectionTerm {};
}

// Returns the days that begin in the range of date-times, or those of its ends when whole days are compared with it.
static PFValueRange getDays(PFValueRange range, PFSelectionTerm::Kind kind)
{
    auto makeDay = [kind](std::optional<FieldValue>& end, bool isIncludedAfterMidnight) {
        if (!end)
            return;
        // A day begins at midnight, so one that begins at or after 10:00 on the 5th is later than
        // the 5th, and one that begins before 10:00 on the 5th may be the 5th. Equality with that
        // moment gives (5th, 5th], which no day fits. Whole days keep their bounds as they are.
        if (end->constant.time > 0 && kind == PFSelectionTerm::Kind::startOfDay)
            end->isInclusive = isIncludedAfterMidnight;
        end->constant = FLFormulaValue::ofDate(end->constant.date);
    };
    makeDay(range.low, false);
    makeDay(range.high, true);
    return range;
}

// Returns the values that are less or greater than everything in the range.
static std::vector<PFValueRange> getRangeBeyond(const PFValueRange& range, FLCompareOp side)
{
    std::optional<FieldValue> end = side == FLCompareOp::less ? range.low : range.high;
    if (!end)
        return {};
    // Being less than [3, 5] means less than 3, without 3; being less than a range that excludes 3
    // allows 3 itself.
    end->isInclusive = !end->isInclusive;
    return {side == FLCompareOp::less ? PFValueRange {{}, end} : PFValueRange {end, {}}};
}

PFSelectionTerm PFSelectionTerm::ofComparison(
    PFSelectionTerm&& left, FLCompareOp comparison, PFSelectionTerm&& right, KTCase letterCase)
{
    using enum FLCompareOp;
    auto isOfRecord = [](const PFSelectionTerm& term) {
        return term.getField() || term.kind == Kind::leadingSubstring || term.kind == Kind::startOfDay
            || term.kind == Kind::wholeDay;
    };
    if (comparison == in && right.kind == Kind::wholeDay) // the moment lies in the day
        comparison = equal;
    const bool isOrder = comparison == less || comparison == greater;
    // Puts the record's side on the left: 5 < {T.x} becomes {T.x} > 5. Other comparisons can't be
    // turned round.
    if ((isOrder || comparison == equal) && isOfRecord(right) && !isOfRecord(left)) {
        std::swap(left, right);
        comparison = comparison == less ? greater : comparison == greater ? less : equal;
    }
    const Test test = comparison == like ? Test::like : comparison == startsWith ? Test::startsWith : Test::inRanges;
    const bool isOnSubstring = left.kind == Kind::leadingSubstring;
    const bool isOnDay = left.kind == Kind::startOfDay || left.kind == Kind::wholeDay;
    // Patterns, substrings and days are compared with constants only; a plain field may also be
    // compared with another field.
    if (!isOfRecord(left) || ((test != Test::inRanges || isOnSubstring || isOnDay) && !right.isConstant()))
        return {};
    if (right.kind == Kind::value)
        right.ranges = {PFValueRange::of(right.value)};
    if (right.ranges.empty() || (isOrder && right.kind == Kind::list))
        return {};

    PFFieldValueCondition condition(*left.value.field, test, std::move(right.ranges), letterCase);
    // Must come before getRangeBeyond, which takes low as the least value: for 5 to 1, `less` has
    // to look at 1.
    condition.swapReversedRanges();
    if (isOrder)
        condition = {*left.value.field, test, getRangeBeyond(condition.getRanges()[0], comparison), letterCase};
    if (condition.getRanges().empty())
        return {};
    if (isOnDay) {
        std::vector<PFValueRange> days;
        std::ranges::transform(condition.getRanges(), std::back_inserter(days),
            [&](const PFValueRange& range) { return getDays(range, left.kind); });
        condition = {*left.value.field, test, std::move(days), letterCase};
    }
    // A substring condition keeps its own kind, so that it can still be negated exactly before
    // makeNode widens it to the whole text.
    return {isOnSubstring ? Kind::leadingSubstringCondition : Kind::condition, {}, {}, std::move(condition)};
}

PFSelectionTerm PFSelectionTerm::ofChoice(PFSelectionTerm test, PFSelectionTerm first, PFSelectionTerm second)
{
    // `test ? first : false` is an `and`, `test ? true : second` an `or`. Other choices are
    // unknown.
    const bool isAnd = second.getBoolean() == false;
    if (!isAnd && first.getBoolean() != true)
        return {};
    PFSelectionTerm joined {isAnd ? Kind::all : Kind::any};
    for (PFSelectionTerm* operand : {&test, isAnd ? &first : &second}) {
        // Operands of the same kind give up their children, so `(a and b) and c` is one node with
        // three. Unknown operands stay as children.
        if (operand->kind != joined.kind)
            joined.children.push_back(std::move(*operand));
        else if (joined.children.empty())
            joined.children = std::move(operand->children);
        else
            std::ranges::move(operand->children, std::back_inserter(joined.children));
    }
    return joined;
}

std::optional<bool> PFSelectionTerm::getBoolean() const
{
    const bool isBoolean = kind == Kind::value && value.constant.kind == FLValueKind::boolean;
    return isBoolean ? std::optional(value.constant.boolean) : std::nullopt;
}

bool PFSelectionTerm::isConstant() const
{
    auto isOfFields = [](const PFValueRange& range) {
        return (range.low && range.low->field) || (range.high && range.high->field);
    };
    // Unknown terms and conditions have no ranges and so don't count as constant.
    return kind == Kind::value ? !value.field : !ranges.empty() && std::ranges::none_of(ranges, isOfFields);
}

void PFSelectionTerm::makeCondition()
{
    if (RDFieldDefinition* field = getField(); field && field->getValueType() == RDValueType::boolean)
        *this = ofCondition({*field, Test::inRanges, {PFValueRange::of({FLFormulaValue::ofBoolean(true)})}});
}

void PFSelectionTerm::negate()
{
    // Makes a bare boolean field a condition first, as a field by itself has nothing to turn
    // round.
    makeCondition();
    if (std::optional<bool> constant = getBoolean()) {
        value.constant.boolean = !*constant;
    } else if (condition) {
        condition->negate();
    } else if (kind == Kind::all || kind == Kind::any) {
        // `not (a and b)` becomes `not a or not b`. An unknown child stays unknown.
        kind = kind == Kind::all ? Kind::any : Kind::all;
        for (PFSelectionTerm& child : children)
            child.negate();
    } else {
        *this = {};
    }
}
