/*
 * Keeps a test of one field against a list of ranges, and does interval arithmetic on them. The
 * comparisons of bounds carry everything else: intersect() builds on them, and merging, inverting
 * and combining build on intersect(). A negative condition lists what it excludes, so
 * getAcceptedRanges() turns it into the gaps before it is intersected with another. The interval
 * methods look only at constants, so ranges that name a field must be sorted out before. The last
 * part fits the bounds to what the field can hold and writes the condition as a text.
 */
#include "print/selection/PFFieldValueCondition.h"

#include "ktlib/calendar/KTCalendar.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

FLFormulaValue toFormulaValue(RDValueType type, std::span<const std::byte> bytes)
{
    // Bytes too short for the type give an empty value, as do types without a case below, so
    // callers must expect one.
    if (bytes.empty() || bytes.size() < getFixedValueSize(type))
        return {};
    if (isNumericType(type))
        return FLFormulaValue::ofNumber(valueToDouble(type, bytes.data()));
    switch (type) {
    case RDValueType::boolean:
        return FLFormulaValue::ofBoolean(readValue<std::int16_t>(bytes) != 0);
    case RDValueType::date:
        return FLFormulaValue::ofDate(readValue<KTDate>(bytes));
    case RDValueType::time:
        return FLFormulaValue::ofTime(readValue<KTTime>(bytes));
    case RDValueType::dateTime:
        return FLFormulaValue::ofDateTime(readValue<KTDate>(bytes), readValue<KTTime>(bytes.subspan(sizeof(KTDate))));
    case RDValueType::string:
        return FLFormulaValue::ofString(readText(bytes));
    default:
        return {};
    }
}

PFFieldValueCondition::PFFieldValueCondition(
    RDFieldDefinition& field, Test test, std::vector<PFValueRange> ranges, KTCase letterCase)
    : m_field(&field)
    , m_test(test)
    , m_letterCase(letterCase)
    , m_ranges(std::move(ranges))
{
}

// --- Questions

static bool namesField(const PFValueRange& range)
{
    return (range.low && range.low->field) || (range.high && range.high->field);
}

bool PFFieldValueCondition::hasFieldReference() const { return std::ranges::any_of(m_ranges, namesField); }

bool PFFieldValueCondition::isSingleValue(const PFValueRange& range) const
{
    const auto& [low, high] = range;
    if (!low || !high || !low->isInclusive || !high->isInclusive)
        return false;
    // compare() sees only constants, so bounds that name fields are one value only if both name
    // the same field. A field and a constant never are.
    return namesField(range) ? low->field == high->field : compare(*low, *high) == 0;
}

bool PFFieldValueCondition::acceptsAnyValue() const
{
    return m_isPositive && std::ranges::any_of(m_ranges, [](const auto& range) { return !range.low && !range.high; });
}

// Answers true whenever the value alone can't decide: for a null test, a bound that is a field, or
// a null date.
bool PFFieldValueCondition::mayAccept(const FLFormulaValue& value) const
{
    if (m_test == Test::isNull || hasFieldReference() || value.isNullDate())
        return true;
    PFValueRange point = PFValueRange::of({value});
    auto holds = [&](const PFValueRange& range) {
        if (isValueComparison())
            return intersect(point, range).has_value();
        // The text tests keep their pattern in the low bound, which must therefore be present.
        const FLCompareOp match = m_test == Test::like ? FLCompareOp::like : FLCompareOp::startsWith;
        return compareStrings(value.text, match, range.low->constant.text, m_letterCase == KTCase::exact);
    };
    // For "not in [3, 5]", the value 4 lies in a range and is refused, while 7 lies in none and
    // passes.
    return std::ranges::any_of(m_ranges, holds) == m_isPositive;
}

// --- Intervals of constants

int PFFieldValueCondition::compare(const FieldValue& a, const FieldValue& b) const
{
    auto holds = [&](FLCompareOp comparison) {
        return compareValues(a.constant, comparison, b.constant, m_letterCase == KTCase::exact).value_or(false);
    };
    // Values that can't be compared fail both tests and give 1, as if the first were greater.
    return holds(FLCompareOp::equal) ? 0 : holds(FLCompareOp::less) ? -1 : 1;
}

// A missing low bound lies before all others, and [5 starts before (5. Equal starts give false in
// both directions, as sorting requires.
bool PFFieldValueCondition::startsBefore(const PFValueRange& a, const PFValueRange& b) const
{
    if (!a.low || !b.low)
        return b.low.has_value();
    const int order = compare(*a.low, *b.low);
    return order != 0 ? order < 0 : a.low->isInclusive && !b.low->isInclusive;
}

// Mirrors startsBefore(): a missing high bound ends last, and 5) ends before 5].
bool PFFieldValueCondition::endsBefore(const PFValueRange& a, const PFValueRange& b) const
{
    if (!a.high || !b.high)
        return a.high.has_value();
    const int order = compare(*a.high, *b.high);
    return order != 0 ? order < 0 : !a.high->isInclusive && b.high->isInclusive;
}

// Takes the later start and the earlier end. [1, 5] and [5, 9] share [5, 5], but [1, 5] and (5, 9]
// share nothing. Intersecting a range with itself tells whether it is empty.
std::optional<PFValueRange> PFFieldValueCondition::intersect(const PFValueRange& a, const PFValueRange& b) const
{
    const auto& low = startsBefore(a, b) ? b.low : a.low;
    const auto& high = endsBefore(a, b) ? a.high : b.high;
    if (low && high) {
        const int order = compare(*low, *high);
        if (order > 0 || (order == 0 && !(low->isInclusive && high->isInclusive)))
            return {};
    }
    return PFValueRange {low, high};
}

// Turns 9 to 3 into 3 to 9, since intersect() would take the former as empty. Each bound keeps its
// own inclusiveness. Bounds that are fields have no known order here.
void PFFieldValueCondition::swapReversedRanges()
{
    for (PFValueRange& range : m_ranges) {
        if (range.low && range.high && !namesField(range) && compare(*range.low, *range.high) > 0)
            std::swap(range.low, range.high);
    }
}

void PFFieldValueCondition::mergeOverlappingRanges()
{
    if (m_ranges.size() < 2 || !isValueComparison() || hasFieldReference())
        return;
    // Once sorted by their starts, each range need be compared only with the last one kept: [3,
    // 9], [1, 5], [12, 14] become [1, 9], [12, 14]. Ranges that merely touch, like [1, 5) and [5,
    // 9], stay apart.
    std::ranges::stable_sort(m_ranges, [&](const auto& a, const auto& b) { return startsBefore(a, b); });
    std::vector<PFValueRange> merged;
    for (PFValueRange& range : m_ranges) {
        if (merged.empty() || !intersect(merged.back(), range))
            merged.push_back(std::move(range));
        else if (endsBefore(merged.back(), range))
            merged.back().high = std::move(range.high);
    }
    m_ranges = std::move(merged);
}

// Returns the ranges of the values that pass, so for a negative condition the gaps between its ranges.
std::vector<PFValueRange> PFFieldValueCondition::getAcceptedRanges() const
{
    if (m_isPositive)
        return m_ranges;
    // A bound that was excluded with its range isn't in the gap, and the other way round: the gap
    // before [3, 5] ends with 3).
    auto otherSide = [](FieldValue bound) {
        bound.isInclusive = !bound.isInclusive;
        return bound;
    };
    // Merging reorders the ranges, so it is done to a copy. Overlapping ranges would otherwise
    // give gaps that another range excludes.
    PFFieldValueCondition sorted = *this;
    sorted.mergeOverlappingRanges();
    std::vector<PFValueRange> gaps;
    std::optional<FieldValue> low;
    for (const PFValueRange& range : sorted.m_ranges) {
        // An empty range such as (5, 5) excludes nothing, so it mustn't cut a gap in two.
        if (!intersect(range, range))
            continue;
        if (range.low)
            gaps.push_back({low, otherSide(*range.low)});
        // Nothing lies above a range without an end, so "not in [3, 5], [8, _)" gives only (_, 3)
        // and (5, 8).
        if (!range.high)
            return gaps;
        low = otherSide(*range.high);
    }
    gaps.push_back({low, {}});
    return gaps;
}

// --- Combining

bool PFFieldValueCondition::canCombineWith(const PFFieldValueCondition& other) const
{
    return m_field == other.m_field && m_test == other.m_test && m_test != Test::isNull && !other.hasFieldReference()
        && !hasFieldReference();
}

void PFFieldValueCondition::append(PFFieldValueCondition& other)
{
    std::ranges::move(other.m_ranges, std::back_inserter(m_ranges));
    other.m_ranges.clear();
}

// Narrows this condition to what both accept. If it returns false, both are unchanged and the
// caller must keep them as two.
bool PFFieldValueCondition::andWith(PFFieldValueCondition& other)
{
    if (!canCombineWith(other))
        return false;
    // Being outside A and outside B is being outside of either, so the two lists of exclusions are
    // simply joined.
    if (!m_isPositive && !other.m_isPositive) {
        append(other);
        return true;
    }
    // Beyond this many pairs, one condition isn't worth the time that it takes to find it.
    constexpr std::size_t mostPairs = 10000;
    if (!isValueComparison() || m_field->getValueType() == RDValueType::time
        || m_field->getValueType() == RDValueType::boolean || m_ranges.size() * other.m_ranges.size() > mostPairs)
        return false;

    std::vector<PFValueRange> common;
    const std::vector<PFValueRange> others = other.getAcceptedRanges();
    // Intersects every pair: [1, 10] and "not in [4, 6]" give [1, 4) and (6, 10]. Empty gaps,
    // which touching exclusions leave, drop out here.
    for (const PFValueRange& own : getAcceptedRanges()) {
        for (const PFValueRange& range : others) {
            if (auto both = intersect(own, range))
                common.push_back(std::move(*both));
        }
    }
    // An empty list isn't stored, so conditions that contradict each other remain two.
    if (common.empty())
        return false;
    m_ranges = std::move(common);
    // The new list holds accepted ranges, even if this condition was negative before.
    m_isPositive = true;
    return true;
}

bool PFFieldValueCondition::orWith(PFFieldValueCondition& other)
{
    // Joining the lists suits only positive conditions. "Not A or not B" excludes just what A and
    // B share, and a joined list would exclude far more.
    if (!m_isPositive || !other.m_isPositive || !canCombineWith(other))
        return false;
    append(other);
    return true;
}

// --- Fitting to the field

static bool fitsInteger(double hundredths, RDValueType type)
{
    // The type's number is the index, so the integer types must keep these numbers and this order.
    static constexpr std::pair<double, double> limits[] = {{INT8_MIN, INT8_MAX}, {0, UINT8_MAX}, {INT16_MIN, INT16_MAX},
        {0, UINT16_MAX}, {INT32_MIN, INT32_MAX}, {0, UINT32_MAX}};
    auto [lowest, highest] = limits[static_cast<std::size_t>(type)];
    // Formula numbers are in hundredths: 1250 is 12.5 and fits no integer, and 30000 is 300, which
    // exceeds UINT8_MAX but not INT16_MAX.
    const double number = hundredths / 100;
    return number == std::trunc(number) && number >= lowest && number <= highest;
}

static bool fitsField(const FieldValue& bound, const RDFieldDefinition& field)
{
    if (bound.field)
        return isA<RDDatabaseFieldDefinition>(*bound.field) || isA<RDSQLExpressionFieldDefinition>(*bound.field);
    const FLFormulaValue& value = bound.constant;
    const RDValueType type = field.getValueType();
    if (isNumericType(type)) {
        const bool isNumber = value.kind == FLValueKind::number || value.kind == FLValueKind::currency;
        return isNumber && (!isIntegerType(type) || fitsInteger(value.number, type));
    }
    if (value.kind != kindOfType(formulaTypeOf(type)) || value.isNullDate())
        return false;
    if (value.kind == FLValueKind::date || value.kind == FLValueKind::dateTime)
        return value.date >= RDParameterLimits::firstDate && value.date <= RDParameterLimits::lastDate;
    // The text must be shorter than the field's size in characters: 22 bytes make 11 characters,
    // so at most 10 fit.
    return type != RDValueType::string || value.text.view().size() < field.getValueSize() / sizeof(char16_t);
}

PFFieldValueCondition::Fit PFFieldValueCondition::fitToField()
{
    Fit fit = Fit::exact;
    for (PFValueRange& range : m_ranges) {
        for (std::optional<FieldValue>* bound : {&range.low, &range.high}) {
            if (!*bound || fitsField(**bound, *m_field))
                continue;
            // Dropping a bound widens a range. A positive condition then accepts more, but a
            // negative one would exclude more and lose values that should pass, and a text test
            // would lose its pattern.
            if (!m_isPositive || !isValueComparison())
                return Fit::none;
            bound->reset();
            // For a 16-bit field, [3, 70000] becomes [3, _), which is weaker only in form here but
            // is reported as such.
            fit = Fit::weaker;
        }
    }
    // A range that has no bounds left, or never had any, makes the whole condition useless. The
    // dropped bounds aren't restored then.
    return acceptsAnyValue() ? Fit::none : fit;
}

// Moves a bound on to the next day or second, if there is one, and inverts whether it is included.
static void moveToNextValue(FieldValue& bound)
{
    FLFormulaValue& value = bound.constant;
    const bool hasTime = value.kind == FLValueKind::time || value.kind == FLValueKind::dateTime;
    const bool hasDate = value.kind == FLValueKind::date || value.kind == FLValueKind::dateTime;
    // A date with the time 23:59:59 moves to 0:00:00 of the next day, while a time alone has no
    // next value there.
    if (hasTime && value.time + 1 < secondsPerDay) {
        ++value.time;
    } else if (hasDate && value.date < RDParameterLimits::lastDate) {
        ++value.date;
        if (hasTime)
            value.time = 0;
    } else {
        // The bound keeps its inclusiveness too, since inverting that without moving it would
        // change which values pass.
        return;
    }
    bound.isInclusive = !bound.isInclusive;
}

// Gives ranges that include their start but not their end: the dates (3 May, 5 May] become [4 May,
// 6 May), which hold the same days. Bounds without a next value stay as they are, so callers must
// still check isInclusive.
void PFFieldValueCondition::makeHalfOpen()
{
    for (auto& [low, high] : m_ranges) {
        if (low && !low->isInclusive)
            moveToNextValue(*low);
        if (high && high->isInclusive)
            moveToNextValue(*high);
    }
}

// --- Text

KTString PFFieldValueCondition::dump() const
{
    // Indexed by the test's number, so the names must follow the order of the enumeration.
    static constexpr const char16_t* testNames[] = {u"in", u"like", u"startsWith", u"null"};
    auto textOf = [](const std::optional<FieldValue>& bound) -> KTString {
        return !bound ? u"_" : bound->field ? bound->field->getFormulaForm() : bound->constant.toLiteral();
    };
    // PFAppliedSelection takes conditions with equal texts as the same, so whatever distinguishes
    // two of them there must show here.
    KTString out = m_field->getFormulaForm() + (m_isPositive ? u" " : u" not ") + testNames[static_cast<int>(m_test)];
    for (const PFValueRange& range : m_ranges) {
        const auto& [low, high] = range;
        if (isSingleValue(range)) {
            out += u" " + textOf(low);
        } else {
            // A missing bound is written as an underscore with a round bracket: "[3, _)" has no
            // end.
            out += (low && low->isInclusive ? u" [" : u" (") + textOf(low) + u", " + textOf(high);
            out += high && high->isInclusive ? u"]" : u")";
        }
    }
    return out;
}
