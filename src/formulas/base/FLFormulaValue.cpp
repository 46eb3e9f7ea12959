/*
 * Builds, copies, compares and prints the values that formulas compute with, and maps them to and
 * from formula types. The kind of a value decides which of its members count; ranges and arrays
 * keep their elements in separately owned parts. Comparisons enter through `compareValues`, which
 * sends them on by the kind of the right side, down to single values. Their answer is optional:
 * nothing means that the two sides or the operator don't go together, which is different from
 * false. Ranges may be written with the greater end first, so comparisons put the ends in order on
 * the way and leave the value alone.
 */
#include "formulas/base/FLFormulaValue.h"

#include "formulas/base/FLTypes.h"
#include "ktlib/base/KTNumber.h"
#include "ktlib/base/KTText.h"
#include "ktlib/calendar/KTCalendar.h"

FLFormulaValue::FLFormulaValue(const FLFormulaValue& other) { *this = other; }

FLFormulaValue& FLFormulaValue::operator=(const FLFormulaValue& other)
{
    if (this == &other)
        return *this;
    kind = other.kind;
    textStart = other.textStart;
    textEnd = other.textEnd;
    // Copied as bytes because the storage may hold a date and a time instead of a double.
    std::memcpy(&number, &other.number, sizeof number); // whichever member it is
    // For other kinds the target's old text and parts stay behind, so nobody may read them without
    // looking at `kind` first.
    if (kind == FLValueKind::string) {
        text = other.text;
    } else if (kind == FLValueKind::range || kind == FLValueKind::array) {
        // Parts that are already there are assigned to, which lets their vector reuse its memory.
        // The source must have parts if it is a range or an array.
        if (parts)
            *parts = *other.parts;
        else
            parts = std::make_unique<Parts>(*other.parts);
    }
    return *this;
}

static FLFormulaValue ofKind(FLValueKind kind)
{
    FLFormulaValue value;
    value.kind = kind;
    return value;
}

bool FLFormulaValue::operator==(const FLFormulaValue& other) const
{
    if (kind != other.kind)
        return false;
    // This is identity, not the equality of formulas: numbers must match bit by bit, so 0.0 and
    // -0.0 differ, and trailing blanks in strings count. The test relies on all kinds without text
    // or parts coming before `string` in the enum.
    if (kind < FLValueKind::string)
        return std::bit_cast<std::uint64_t>(number) == std::bit_cast<std::uint64_t>(other.number); // whichever it is
    return kind == FLValueKind::string ? text == other.text : *parts == *other.parts;
}

FLFormulaValue FLFormulaValue::ofNumber(double hundredths, FLValueKind kind)
{
    FLFormulaValue value = ofKind(kind);
    value.number = hundredths;
    return value;
}

FLFormulaValue FLFormulaValue::ofInteger(std::int32_t integer)
{
    FLFormulaValue value = ofKind(FLValueKind::integer);
    value.integer = integer;
    return value;
}

FLFormulaValue FLFormulaValue::ofBoolean(bool boolean)
{
    FLFormulaValue value = ofKind(FLValueKind::boolean);
    value.boolean = boolean;
    return value;
}

FLFormulaValue FLFormulaValue::ofDate(std::int32_t date)
{
    // Going through `ofDateTime` sets the unused time to `noTime`. `operator==` compares the whole
    // storage, so two equal dates would differ if that half were left to chance.
    FLFormulaValue value = ofDateTime(date, noTime);
    value.kind = FLValueKind::date;
    return value;
}

FLFormulaValue FLFormulaValue::ofTime(std::int32_t time)
{
    FLFormulaValue value = ofDateTime(noDate, time);
    value.kind = FLValueKind::time;
    return value;
}

FLFormulaValue FLFormulaValue::ofDateTime(std::int32_t date, std::int32_t time)
{
    FLFormulaValue value = ofKind(FLValueKind::dateTime);
    value.date = date;
    value.time = time;
    return value;
}

FLFormulaValue FLFormulaValue::ofString(KTString text)
{
    FLFormulaValue value = ofKind(FLValueKind::string);
    value.text = std::move(text);
    return value;
}

FLFormulaValue FLFormulaValue::ofRange(FLFormulaValue low, FLFormulaValue high, std::uint8_t flags)
{
    // An open end needs a value of the same kind, too, as both elements are always stored. The
    // ends aren't put in order here.
    assert(low.kind == high.kind);
    FLFormulaValue value = ofKind(FLValueKind::range);
    value.parts = std::make_unique<Parts>();
    // Has to be read before `low` is moved away below.
    value.parts->elementKind = low.kind;
    value.parts->flags = flags;
    value.elements().reserve(2);
    value.elements().push_back(std::move(low));
    value.elements().push_back(std::move(high));
    return value;
}

// The kinds are passed in rather than taken from the elements, so that an empty array still has a
// type. `rangeElementKind` matters only for arrays of ranges.
FLFormulaValue FLFormulaValue::ofArray(
    std::vector<FLFormulaValue> elements, FLValueKind elementKind, FLValueKind rangeElementKind)
{
    FLFormulaValue value = ofKind(FLValueKind::array);
    value.parts = std::make_unique<Parts>();
    value.parts->elementKind = elementKind;
    value.parts->rangeElementKind = rangeElementKind;
    value.parts->elements = std::move(elements);
    return value;
}

bool FLFormulaValue::isNullDate() const
{
    switch (kind) {
    case FLValueKind::date:
        return date == noDate;
    case FLValueKind::time:
        return time == noTime;
    case FLValueKind::dateTime:
        // A date-time with just one half missing isn't null.
        return date == noDate && time == noTime;
    default:
        return false;
    }
}

// --- Literals

static KTString numberLiteral(double hundredths)
{
    bool negative = false;
    KTString digits;
    digits.formatNumber(hundredths, negative, 10);
    std::u16string_view text = digits;
    // Zeros are cut only behind a decimal point; otherwise "100" would become "1". "12.50" turns
    // into "12.5", and "12.00" into "12.", which then loses its point.
    if (text.find(u'.') != text.npos)
        text = text.substr(0, text.find_last_not_of(u'0') + 1);
    if (text.ends_with(u'.'))
        text.remove_suffix(1);
    // A negative number that is too small for the digits shown comes out as "0", not as "-0".
    return negative && text != u"0" ? KTString(u"-") + text : KTString(text);
}

static void appendPadded(KTString& out, std::int32_t value, int width)
{
    KTString digits;
    digits.formatInt32s(value, true, width);
    out += digits;
}

static KTString dateTimeLiteral(std::int32_t date, std::int32_t time)
{
    // The caller passes `noDate` or `noTime` for a half that the value lacks. The results look
    // like "#2024-11-25 14:30:15#", "#2024-11-25#" or "#14:30:15#", so a date-time without a time
    // reads like a date.
    if (date == noDate && time == noTime)
        return u"<null>";
    KTString out = u"#";
    if (date != noDate) {
        std::int32_t year = 0, month = 0, day = 0;
        DateToYearMonthDay(date, year, month, day);
        appendPadded(out, year, 4);
        out += u'-';
        appendPadded(out, month, 2);
        out += u'-';
        appendPadded(out, day, 2);
    }
    if (date != noDate && time != noTime)
        out += u' ';
    if (time != noTime) {
        std::int32_t hour = 0, minute = 0, second = 0;
        TimeToHourMinuteSecond(time, hour, minute, second);
        appendPadded(out, hour, 2);
        out += u':';
        appendPadded(out, minute, 2);
        out += u':';
        appendPadded(out, second, 2);
    }
    return out += u'#';
}

static KTString rangeLiteral(const FLFormulaValue& range)
{
    const std::uint8_t flags = range.parts->flags;
    // An underscore marks an end that is excluded, on its side of the word: "1 _to 5" leaves out
    // the 1, "1 to_ 5" the 5. With an open end only the other one is written, as in "upto_5". If
    // both are open, the test for `noLow` comes first and wins.
    const KTString low = (flags & rangeFlags::lowIncluded) ? u"" : u"_";
    const KTString high = (flags & rangeFlags::highIncluded) ? u"" : u"_";
    if (flags & rangeFlags::noLow)
        return u"upto" + high + range.high().toLiteral();
    if (flags & rangeFlags::noHigh)
        return u"upfrom" + low + range.low().toLiteral();
    return range.low().toLiteral() + u" " + low + u"to" + high + u" " + range.high().toLiteral();
}

KTString FLFormulaValue::toLiteral() const
{
    switch (kind) {
    case FLValueKind::none:
        break;
    case FLValueKind::number:
    case FLValueKind::currency:
        return numberLiteral(number);
    case FLValueKind::integer: {
        KTString digits;
        digits.formatInt32s(integer);
        return digits;
    }
    case FLValueKind::boolean:
        return boolean ? u"true" : u"false";
    case FLValueKind::date:
        return dateTimeLiteral(date, noTime);
    case FLValueKind::time:
        return dateTimeLiteral(noDate, time);
    case FLValueKind::dateTime:
        return dateTimeLiteral(date, time);
    case FLValueKind::string:
        return KTString(u"\"") + text + u"\"";
    case FLValueKind::range:
        return rangeLiteral(*this);
    case FLValueKind::array: {
        KTString out = u"[";
        for (const FLFormulaValue& element : elements()) {
            // Compares addresses, not values, so a later element equal to the first still gets its
            // comma. `front` is valid here because the loop runs only if there are elements.
            if (&element != &elements().front())
                out += u", ";
            out += element.toLiteral();
        }
        return out += u"]";
    }
    }
    // Reached by a value of kind `none`.
    return u"<>";
}

// --- Comparing single values

// The sign of an order, such as that of StrCmp, as the result of one of the five comparisons.
static bool holds(int order, FLCompareOp op)
{
    // The pattern and containment operators can't be answered from an order, so they give false;
    // callers have to handle them before.
    switch (op) {
    case FLCompareOp::equal:
        return order == 0;
    case FLCompareOp::less:
        return order < 0;
    case FLCompareOp::greater:
        return order > 0;
    case FLCompareOp::greaterOrEqual:
        return order >= 0;
    case FLCompareOp::lessOrEqual:
        return order <= 0;
    case FLCompareOp::like:
    case FLCompareOp::startsWith:
    case FLCompareOp::in:
        break;
    }
    return false;
}

template <typename T>
static int orderOf(T a, T b)
{
    // Subtracting could overflow: the distance from -2000000000 to 2000000000 doesn't fit into 32
    // bits. A NaN gives 0 here, as if it were equal, so `compareNumbers` has to catch it first.
    return (a > b) - (a < b);
}

bool compareNumbers(double a, FLCompareOp op, double b)
{
    // Normalising moves a number by less than this part of it, so it matters only for close neighbours.
    constexpr double close = 1e-13;
    // The negated form matters: with a NaN each comparison is false, so the number gets into this
    // branch, where the check below ends it. 30 and 31 are too far apart and skip the normalising,
    // while 30 and 30.000000000000004 are normalised first.
    if (a != b && !(std::fabs(a - b) > close * (std::fabs(a) + std::fabs(b)))) {
        a = NormalizeNumber(a);
        b = NormalizeNumber(b);
        if (std::isnan(a) || std::isnan(b))
            return false;
    }
    return holds(orderOf(a, b), op);
}

bool compareIntegers(std::int32_t a, FLCompareOp op, std::int32_t b) { return holds(orderOf(a, b), op); }

bool compareBooleans(bool a, FLCompareOp op, bool b)
{
    // False is less than true, as `a - b` is then -1. The test goes by the positions in
    // `FLCompareOp`, and operators outside that span give false, so reordering the enum would
    // change the results.
    return op >= FLCompareOp::equal && op <= FLCompareOp::greater && holds(a - b, op);
}

static int orderOfDateTimes(std::int32_t dateA, std::int32_t timeA, std::int32_t dateB, std::int32_t timeB)
{
    // The time counts only between equal dates. `noDate` and `noTime` take part as plain numbers.
    return dateA != dateB ? orderOf(dateA, dateB) : orderOf(timeA, timeB);
}

bool compareDateTimes(std::int32_t dateA, std::int32_t timeA, FLCompareOp op, std::int32_t dateB, std::int32_t timeB)
{
    return holds(orderOfDateTimes(dateA, timeA, dateB, timeB), op);
}

static std::u16string_view withoutTrailingBlanks(std::u16string_view text)
{
    // Only blanks and tabs at the end go; those at the start make texts different.
    while (text.ends_with(u' ') || text.ends_with(u'\t'))
        text.remove_suffix(1);
    return text;
}

static bool containsText(const KTString& text, const KTString& part, bool caseSensitive)
{
    return (caseSensitive ? text.find(part) : text.findIgnoringCase(part)) != KTString::notFound;
}

// What StrCmp and StrCmpI would say, but they look for the order, too.
static bool areEqualStrings(std::u16string_view a, std::u16string_view b, bool caseSensitive)
{
    if (caseSensitive)
        return a == b;
    constexpr char16_t firstOfOthers = 0x80;
    // Folds A to Z only, which is enough as long as both units are ASCII.
    auto lower = [](char16_t unit) { return unit >= u'A' && unit <= u'Z' ? unit + (u'a' - u'A') : unit; };
    const std::size_t common = std::min(a.size(), b.size());
    for (std::size_t i = 0; i < common; ++i) {
        // From the first unit beyond ASCII on, the simple folding isn't enough, so the complete
        // texts go to `StrCmpI`. Texts that differ in an earlier ASCII letter never get that far.
        if (a[i] >= firstOfOthers || b[i] >= firstOfOthers)
            return StrCmpI(a, b) == 0;
        if (lower(a[i]) != lower(b[i]))
            return false;
    }
    // One text is now the start of the other, so "abc" and "abcd" are told apart by length alone.
    return a.size() == b.size();
}

bool compareStrings(std::u16string_view a, FLCompareOp op, std::u16string_view b, bool caseSensitive)
{
    const KTCase letterCase = caseSensitive ? KTCase::exact : KTCase::ignore;
    // Pattern, prefix and containment tests see the texts with their trailing blanks. Equality and
    // order ignore them, so "abc " equals "abc".
    switch (op) {
    case FLCompareOp::like:
        return MatchStringPattern(a, b, letterCase);
    case FLCompareOp::startsWith:
        return StringStartsWith(a, b, letterCase);
    case FLCompareOp::in:
        // The left side is what is looked for, the right side is the text that is searched.
        return containsText(KTString(b), KTString(a), caseSensitive);
    case FLCompareOp::equal:
        return areEqualStrings(withoutTrailingBlanks(a), withoutTrailingBlanks(b), caseSensitive);
    default:
        break;
    }
    a = withoutTrailingBlanks(a);
    b = withoutTrailingBlanks(b);
    return holds(caseSensitive ? StrCmp(a, b) : StrCmpI(a, b), op);
}

// --- Comparing any values

static std::optional<bool> compareSingles(
    const FLFormulaValue& a, FLCompareOp op, const FLFormulaValue& b, bool caseSensitive)
{
    auto isNumber = [](const FLFormulaValue& value) {
        return value.kind == FLValueKind::number || value.kind == FLValueKind::currency;
    };
    // Numbers and currency amounts mix freely here. Other kinds must match exactly: a date against
    // a date-time, or an integer against a number, has no answer.
    if (isNumber(a) && isNumber(b))
        return compareNumbers(a.number, op, b.number);
    if (a.kind != b.kind)
        return {};
    switch (a.kind) {
    case FLValueKind::integer:
        return compareIntegers(a.integer, op, b.integer);
    case FLValueKind::boolean:
        return compareBooleans(a.boolean, op, b.boolean);
    case FLValueKind::date:
        return compareIntegers(a.date, op, b.date);
    case FLValueKind::time:
        return compareIntegers(a.time, op, b.time);
    case FLValueKind::dateTime:
        return compareDateTimes(a.date, a.time, op, b.date, b.time);
    case FLValueKind::string:
        // Handled here because both texts are already `KTString`s; `compareStrings` would have to
        // copy them.
        if (op == FLCompareOp::in)
            return containsText(b.text, a.text, caseSensitive);
        return compareStrings(a.text, op, b.text, caseSensitive);
    default:
        return {};
    }
}

namespace {

// One end of a range, or nothing where it is open.
struct End {
    // Points into the range that it was taken from, so it must not outlive that range or its
    // elements.
    const FLFormulaValue* value;
    bool isIncluded;
};

// A range with its ends in order; the range itself stays as it was written.
struct Ends {
    End low;
    End high;

    bool isUnbounded() const { return !low.value && !high.value; }
};

} // namespace

static std::optional<bool> isSwapped(const FLFormulaValue& range, bool caseSensitive)
{
    // With an open end there is just one real value, and what is stored for the other must not be
    // compared.
    if (range.parts->flags & (rangeFlags::noLow | rangeFlags::noHigh))
        return false;
    // Equal ends count as in order. Nothing is returned if the ends can't be compared, and the
    // callers pass that on.
    return compareSingles(range.low(), FLCompareOp::greater, range.high(), caseSensitive);
}

static std::optional<Ends> endsOf(const FLFormulaValue& range, bool caseSensitive)
{
    std::optional<bool> swapped = isSwapped(range, caseSensitive);
    if (!swapped)
        return {};
    const std::uint8_t flags = range.parts->flags;
    Ends ends {
        {flags & rangeFlags::noLow ? nullptr : &range.low(), (flags & rangeFlags::lowIncluded) != 0},
        {flags & rangeFlags::noHigh ? nullptr : &range.high(), (flags & rangeFlags::highIncluded) != 0},
    };
    // Each end takes its flag along. "10 _to 3", which excludes the 10, becomes a low end of 3
    // that is included and a high end of 10 that isn't.
    if (*swapped)
        std::swap(ends.low, ends.high);
    return ends;
}

static std::optional<bool> isBelow(const FLFormulaValue& value, End low, bool caseSensitive)
{
    if (!low.value)
        return false;
    // With a low end of 3, the value 3 is below the range only if that end is excluded.
    return compareSingles(
        value, low.isIncluded ? FLCompareOp::less : FLCompareOp::lessOrEqual, *low.value, caseSensitive);
}

static std::optional<bool> isAbove(const FLFormulaValue& value, End high, bool caseSensitive)
{
    if (!high.value)
        return false;
    return compareSingles(
        value, high.isIncluded ? FLCompareOp::greater : FLCompareOp::greaterOrEqual, *high.value, caseSensitive);
}

static std::optional<bool> compareWithRange(
    const FLFormulaValue& a, FLCompareOp op, const FLFormulaValue& range, bool caseSensitive)
{
    // Stricter than for single values: a currency amount against a range of numbers has no answer.
    if (a.kind != range.parts->elementKind)
        return {};
    std::optional<Ends> ends = endsOf(range, caseSensitive);
    if (!ends)
        return {};
    switch (op) {
    case FLCompareOp::less:
        // A null date comes before every range except the unbounded one, which acts as the null
        // among ranges.
        if (a.isNullDate())
            return !ends->isUnbounded();
        return isBelow(a, ends->low, caseSensitive);
    case FLCompareOp::greater:
        if (a.isNullDate())
            return false;
        // For the same reason, any value that isn't null is greater than the unbounded range.
        return ends->isUnbounded() ? true : isAbove(a, ends->high, caseSensitive);
    case FLCompareOp::in: {
        // The unbounded range contains just the null date and no real value, and a null date lies
        // in no other range.
        if (a.isNullDate() || ends->isUnbounded())
            return a.isNullDate() && ends->isUnbounded();
        std::optional<bool> below = isBelow(a, ends->low, caseSensitive);
        std::optional<bool> above = isAbove(a, ends->high, caseSensitive);
        if (!below || !above)
            return {};
        return !*below && !*above;
    }
    // A single value can't be equal to a range, so that question and the remaining ones have no
    // answer.
    default:
        return {};
    }
}

// Ranges are ordered by their low ends when asked for the lesser one, by their high ends when asked for the greater.
// `further` gives the direction of "beyond".
static std::optional<bool> reachesFurther(End a, End b, FLCompareOp further, bool caseSensitive)
{
    // An open end goes beyond any real one; of two open ends neither does.
    if (!a.value || !b.value)
        return !a.value && b.value;
    std::optional<bool> equal = compareSingles(*a.value, FLCompareOp::equal, *b.value, caseSensitive);
    // At the same value the included end reaches further: "1 to 5" starts before "1 _to 5". If the
    // values can't be compared, the last line returns nothing as well.
    if (equal && *equal)
        return a.isIncluded && !b.isIncluded;
    return compareSingles(*a.value, further, *b.value, caseSensitive);
}

static std::optional<bool> areEqualEnds(End a, End b, bool caseSensitive)
{
    // The flags must agree even if both ends are open.
    if (!a.value != !b.value || a.isIncluded != b.isIncluded)
        return false;
    if (!a.value)
        return true;
    return compareSingles(*a.value, FLCompareOp::equal, *b.value, caseSensitive);
}

static std::optional<bool> compareRanges(
    const FLFormulaValue& rangeA, FLCompareOp op, const FLFormulaValue& rangeB, bool caseSensitive)
{
    if (rangeA.parts->elementKind != rangeB.parts->elementKind)
        return {};
    std::optional<Ends> a = endsOf(rangeA, caseSensitive);
    std::optional<Ends> b = endsOf(rangeB, caseSensitive);
    if (!a || !b)
        return {};
    switch (op) {
    case FLCompareOp::equal: {
        // Two unbounded ranges are equal whatever their flags say, which is why this comes before
        // the ends are compared.
        if (a->isUnbounded() || b->isUnbounded())
            return a->isUnbounded() && b->isUnbounded();
        std::optional<bool> low = areEqualEnds(a->low, b->low, caseSensitive);
        std::optional<bool> high = areEqualEnds(a->high, b->high, caseSensitive);
        if (!low || !high)
            return {};
        return *low && *high;
    }
    case FLCompareOp::less:
        // As null, the unbounded range is less than every other and greater than none. Two of them
        // are neither.
        if (a->isUnbounded() || b->isUnbounded())
            return !b->isUnbounded();
        // Since `less` looks at the low ends and `greater` at the high ones, both can hold: "1 to
        // 10" is less than "3 to 5" because of the 1, and greater because of the 10.
        return reachesFurther(a->low, b->low, op, caseSensitive);
    case FLCompareOp::greater:
        if (a->isUnbounded() || b->isUnbounded())
            return !a->isUnbounded();
        return reachesFurther(a->high, b->high, op, caseSensitive);
    default:
        return {};
    }
}

std::optional<bool> compareValues(const FLFormulaValue& a, FLCompareOp op, const FLFormulaValue& b, bool caseSensitive)
{
    if (b.kind == FLValueKind::range) {
        return a.kind == FLValueKind::range ? compareRanges(a, op, b, caseSensitive)
                                            : compareWithRange(a, op, b, caseSensitive);
    }
    if (b.kind != FLValueKind::array)
        return compareSingles(a, op, b, caseSensitive);

    const bool holdsRanges = b.parts->elementKind == FLValueKind::range;
    // Checked against the declared kind, not the elements, so an empty array of the right kind
    // gives false and one of the wrong kind gives nothing. For an array of ranges the left side
    // has to be a single value like their ends.
    if (a.kind != (holdsRanges ? b.parts->rangeElementKind : b.parts->elementKind))
        return {};
    // Gives the same answer as the loop below, but trims the left text once instead of for every
    // element.
    if (a.kind == FLValueKind::string && op == FLCompareOp::equal && !holdsRanges) {
        const std::u16string_view text = withoutTrailingBlanks(a.text);
        return std::ranges::any_of(b.elements(), [=](const FLFormulaValue& element) {
            return areEqualStrings(text, withoutTrailingBlanks(element.text), caseSensitive);
        });
    }
    // One element that fits is enough: 5 is greater than [3, 9] because of the 3. The loop also
    // stops at the first element that can't be compared.
    for (const FLFormulaValue& element : b.elements()) {
        std::optional<bool> result = compareValues(a, op, element, caseSensitive);
        if (!result || *result)
            return result;
    }
    return false;
}

bool FLFormulaValue::compare(FLFormulaValue& a, FLCompareOp op, FLFormulaValue& b, bool& result, bool caseSensitive)
{
    // Changes the arguments themselves: both lose their trailing blanks for good. The other
    // operators need them, so the test picks the five comparisons by their positions in
    // `FLCompareOp`.
    if (a.kind == FLValueKind::string && b.kind == FLValueKind::string && op >= FLCompareOp::equal
        && op <= FLCompareOp::lessOrEqual) {
        a.text.trimRight();
        b.text.trimRight();
    }
    const std::optional<bool> answer = compareValues(a, op, b, caseSensitive);
    // `result` is false for a missing answer, too; only the return value tells the two apart.
    result = answer.value_or(false);
    return answer.has_value();
}

// Unlike the comparisons, this puts the ends in order within the value. It returns false if the
// value is no range or its ends can't be compared, and then changes nothing.
bool FLFormulaValue::normaliseRange(FLFormulaValue& range, bool caseSensitive)
{
    if (range.kind != FLValueKind::range)
        return false;
    std::optional<bool> swapped = isSwapped(range, caseSensitive);
    if (swapped && *swapped) {
        std::swap(range.low(), range.high());
        std::uint8_t& flags = range.parts->flags;
        const bool lowIncluded = flags & rangeFlags::lowIncluded;
        const bool highIncluded = flags & rangeFlags::highIncluded;
        // If just one end is included, flipping both bits exchanges them, so the flag follows its
        // value. "10 _to 3" becomes "3 to_ 10". With equal flags there is nothing to exchange.
        if (lowIncluded != highIncluded)
            flags ^= rangeFlags::bothIncluded;
    }
    return swapped.has_value();
}

// --- Values and types

// The kind of a single value, by the number of its type.
static constexpr FLValueKind kindsOfTypes[] = {FLValueKind::none, FLValueKind::number, FLValueKind::currency,
    FLValueKind::boolean, FLValueKind::date, FLValueKind::time, FLValueKind::dateTime, FLValueKind::string};

FLValueKind kindOfType(FLType type)
{
    // Arrays are asked for first, since an array of ranges has to come out as an array.
    if (isArrayType(type))
        return FLValueKind::array;
    if (isRangeType(type))
        return FLValueKind::range;
    // The type is the index into the table, so the check for a scalar type also keeps the index
    // within it.
    return isScalarType(type) ? kindsOfTypes[static_cast<std::size_t>(type)] : FLValueKind::none;
}

FLFormulaValue defaultValueOf(FLType type)
{
    // Has to come before the general array case, which wouldn't record the kind of the ranges'
    // ends.
    if (isRangeArrayType(type))
        return FLFormulaValue::ofArray({}, FLValueKind::range, kindOfType(baseTypeOf(type)));
    if (isArrayType(type))
        return FLFormulaValue::ofArray({}, kindOfType(baseTypeOf(type)));
    if (isRangeType(type)) {
        const FLFormulaValue end = defaultValueOf(baseTypeOf(type));
        std::uint8_t flags = rangeFlags::bothIncluded;
        // A range of null dates is made open on both sides, which the comparisons treat as null. A
        // range of numbers becomes "0 to 0" with both ends included.
        if (end.isNullDate())
            flags |= rangeFlags::noLow | rangeFlags::noHigh;
        return FLFormulaValue::ofRange(end, end, flags);
    }
    if (!isScalarType(type))
        return {};
    // Dates, times and date-times are null by default, with both halves set. Numbers, currency
    // amounts and booleans are cleared afterwards, and a string just keeps its empty text.
    FLFormulaValue value = FLFormulaValue::ofDateTime(noDate, noTime);
    value.kind = kindOfType(type);
    if (type == FLType::number || type == FLType::currency || type == FLType::boolean)
        value.number = 0;
    return value;
}

static FLType typeOfKind(FLValueKind kind)
{
    auto found = std::ranges::find(kindsOfTypes, kind);
    // Looks the kind up backwards in the same table. Kinds without an entry, such as `integer`,
    // give `FLType::none`.
    return found == std::end(kindsOfTypes) ? FLType::none : static_cast<FLType>(found - std::begin(kindsOfTypes));
}

FLType typeOfValue(const FLFormulaValue& value)
{
    if (value.kind == FLValueKind::range)
        return rangeTypeOf(typeOfKind(value.parts->elementKind));
    if (value.kind != FLValueKind::array)
        return typeOfKind(value.kind);
    // The kinds come from the parts, so this works for empty arrays as well.
    if (value.parts->elementKind == FLValueKind::range)
        return arrayTypeOf(rangeTypeOf(typeOfKind(value.parts->rangeElementKind)));
    return arrayTypeOf(typeOfKind(value.parts->elementKind));
}
