/*
 * Turns constant nodes of a formula tree, typed texts and raw data bytes into values, and turns
 * values back into text for display or for a formula. Simple values from all three sources pass
 * through fromDataValue, which sets m_kind, m_type and m_bytes together. Ranges and arrays are
 * built from such parts, keep them in m_parts, and leave m_type at none and m_bytes empty. The
 * text methods branch on the shape first and then ask the parts for their texts. Comparisons read
 * the bytes according to m_type, which must be the same on both sides.
 */
#include "reportdef/designers/expert/FormulaExpertValue.h"

#include "formulas/base/FLTypes.h"
#include "values/PFValueText.h"
#include "values/designers/PFTextToValue.h"

using ExpertMoment = std::array<std::int32_t, 2>; // date and time

// Searched in both directions: by FLType for a typed text, by RDValueType for data. Each type
// occurs once on its side, so the two lookups undo each other. A second row for the same type
// would be hidden from its lookup.
static constexpr std::pair<FLType, RDValueType> simpleKinds[] = {
    {FLType::number, RDValueType::number},
    {FLType::currency, RDValueType::currency},
    {FLType::boolean, RDValueType::boolean},
    {FLType::date, RDValueType::date},
    {FLType::time, RDValueType::time},
    {FLType::dateTime, RDValueType::dateTime},
    {FLType::string, RDValueType::string},
};

// The kinds of range literals, and those of their bounds.
static constexpr std::pair<FLNodeKind, FLNodeKind> rangeKinds[] = {
    {FLNodeKind::numberRangeLiteral, FLNodeKind::numberLiteral},
    {FLNodeKind::currencyRangeLiteral, FLNodeKind::currencyLiteral},
    {FLNodeKind::integerRangeLiteral, FLNodeKind::integerLiteral},
    {FLNodeKind::dateRangeLiteral, FLNodeKind::dateLiteral},
    {FLNodeKind::timeRangeLiteral, FLNodeKind::timeLiteral},
    {FLNodeKind::dateTimeRangeLiteral, FLNodeKind::dateTimeLiteral},
    {FLNodeKind::stringRangeLiteral, FLNodeKind::stringLiteral},
};

// --- Making values

std::optional<FormulaExpertValue> FormulaExpertValue::fromDataValue(RDValueType type, RDValueBytes bytes)
{
    auto kind = std::ranges::find(simpleKinds, type, &std::pair<FLType, RDValueType>::second);
    // Empty bytes count as no value. fromText relies on this check.
    if (kind == std::end(simpleKinds) || bytes.empty())
        return std::nullopt;
    FormulaExpertValue value;
    value.m_kind = kind->first;
    value.m_type = type;
    value.m_bytes = std::move(bytes);
    return value;
}

std::optional<FormulaExpertValue> FormulaExpertValue::fromText(std::u16string_view text, FLType wanted)
{
    auto kind = std::ranges::find(simpleKinds, wanted, &std::pair<FLType, RDValueType>::first);
    if (kind == std::end(simpleKinds))
        return std::nullopt;
    // A text that doesn't parse becomes empty bytes, which fromDataValue refuses, so the failure
    // needs no branch here.
    return fromDataValue(kind->second, textToValue(kind->second, text).value_or(RDValueBytes()));
}

static std::optional<FormulaExpertValue> readLiteral(FLNodeKind kind, const FLNode::End& end)
{
    auto make = FormulaExpertValue::fromDataValue;
    switch (kind) {
    case FLNodeKind::numberLiteral:
        return make(RDValueType::number, toValueBytes(end.number));
    case FLNodeKind::currencyLiteral:
        return make(RDValueType::currency, toValueBytes(end.number));
    case FLNodeKind::integerLiteral:
        // Integers are stored as numbers. The factor brings them to the scale of that type, so the
        // literal 5 is kept as 500.0.
        return make(RDValueType::number, toValueBytes(end.integer * 100.0));
    case FLNodeKind::dateLiteral:
        return make(RDValueType::date, toValueBytes(end.date));
    case FLNodeKind::timeLiteral:
        return make(RDValueType::time, toValueBytes(end.time));
    case FLNodeKind::dateTimeLiteral:
        // The date comes first because isGreaterThan compares the two elements in this order.
        return make(RDValueType::dateTime, toValueBytes(ExpertMoment {end.date, end.time}));
    case FLNodeKind::stringLiteral:
        return make(RDValueType::string, textToValueBytes(end.text));
    default:
        return std::nullopt;
    }
}

// Stores only the bounds that exist, the low one first, because getLowerBound takes the front and
// getUpperBound the back. With one bound both ends of m_parts are the same element, and only the
// flags tell which bound it is.
std::optional<FormulaExpertValue> FormulaExpertValue::makeRange(const FLNode& node, FLNodeKind boundKind)
{
    FormulaExpertValue range;
    range.m_shape = Shape::range;
    range.m_rangeFlags = node.flags;
    // The bound's kind comes from rangeKinds, and each kind in its second column has a case in
    // readLiteral, so the default branch there is not reached.
    if (!(node.flags & rangeFlags::noLow))
        range.m_parts.push_back(*readLiteral(boundKind, node.low));
    if (!(node.flags & rangeFlags::noHigh))
        range.m_parts.push_back(*readLiteral(boundKind, node.high));
    // Without a bound there is nothing to take the kind from, and the text methods count on at
    // least one part.
    if (range.m_parts.empty())
        return std::nullopt;
    range.m_kind = rangeTypeOf(range.m_parts.front().m_kind);
    return range;
}

// Takes the kind from the node, not from the elements, so an empty list still gives an array with
// a kind. Elements are read by fromFormulaNode and may therefore be ranges. One element that is no
// constant makes the whole array fail.
std::optional<FormulaExpertValue> FormulaExpertValue::makeArray(FLType type, const FLNode* list)
{
    FormulaExpertValue array;
    array.m_shape = Shape::array;
    array.m_kind = type;
    for (const FLNode* item : getListItems(list)) {
        std::optional<FormulaExpertValue> element = fromFormulaNode(*item);
        if (!element)
            return std::nullopt;
        array.m_parts.push_back(std::move(*element));
    }
    return array;
}

std::optional<FormulaExpertValue> FormulaExpertValue::fromFormulaNode(const FLNode& node)
{
    if (node.kind == FLNodeKind::booleanLiteral)
        return fromDataValue(RDValueType::boolean, toValueBytes(std::int16_t {node.boolean}));
    if (node.kind == FLNodeKind::arrayLiteral)
        return makeArray(node.type, node.first.get());
    // An array can also be written as a call of MakeArray. A call has its function in the first
    // child and its arguments in the second, while an array literal has its items in the first.
    if (node.kind == FLNodeKind::functionCall && node.first && node.first->function == FLFunctionId::MakeArray)
        return makeArray(node.type, node.second.get());
    auto range = std::ranges::find(rangeKinds, node.kind, &std::pair<FLNodeKind, FLNodeKind>::first);
    // A simple literal keeps its value in the node's low end, the same place as the low bound of a
    // range. Nodes of any other kind end in the default branch of readLiteral and give nothing.
    return range == std::end(rangeKinds) ? readLiteral(node.kind, node.low) : makeRange(node, range->second);
}

std::vector<const FLNode*> getListItems(const FLNode* list)
{
    std::vector<const FLNode*> items;
    // A cell holds an item in its first child and the rest of the list in its second. The rest may
    // be a bare item instead of a cell: for (1, (2, 3)) the loop adds 1 and 2, and the line after
    // it adds 3. A list that is a single item without a cell works the same way.
    for (; list && list->kind == FLNodeKind::listCell; list = list->second.get())
        items.push_back(list->first.get());
    items.push_back(list);
    // Removes the null that a list ending in an empty rest leaves, and the one from a null list.
    std::erase(items, nullptr);
    return items;
}

// --- Texts

const FormulaExpertValue* FormulaExpertValue::getLowerBound() const
{
    return m_rangeFlags & rangeFlags::noLow ? nullptr : &m_parts.front();
}

const FormulaExpertValue* FormulaExpertValue::getUpperBound() const
{
    // The flag must be checked first. In a range with only a low bound, the back of m_parts is
    // that low bound.
    return m_rangeFlags & rangeFlags::noHigh ? nullptr : &m_parts.back();
}

bool FormulaExpertValue::isSingleValueRange() const
{
    // Comparing all the flags at once also rules out an open end, so front and back are two
    // separate bounds here. A range from 5 to 5 that includes both is treated as the value 5.
    return m_rangeFlags == rangeFlags::bothIncluded && m_parts.front().isEqual(m_parts.back());
}

std::optional<std::int32_t> FormulaExpertValue::getWholeNumber() const
{
    // Currency is left out on purpose of the kind check, so amounts keep the text of their own
    // type. Call this for simple values only, since the others have no bytes.
    return m_kind == FLType::number ? toInteger(readValue<double>(m_bytes)) : std::nullopt;
}

KTString FormulaExpertValue::getRangeDisplayText() const
{
    const FormulaExpertValue* lower = getLowerBound();
    const FormulaExpertValue* upper = getUpperBound();
    const bool includesLower = m_rangeFlags & rangeFlags::lowIncluded;
    if (isSingleValueRange())
        return lower->getDisplayText();
    // makeRange refuses a range without bounds, so the lower one exists when the upper one is
    // missing.
    if (!upper)
        return KTString(includesLower ? u"value >= " : u"value > ") + lower->getDisplayText();
    // With bounds 1 and 5, of which only the lower is included, this gives "1 <= " and the next
    // line adds "value < 5". Without a lower bound the text starts at "value".
    const KTString text = lower ? lower->getDisplayText() + (includesLower ? u" <= " : u" < ") : KTString();
    return text + (m_rangeFlags & rangeFlags::highIncluded ? u"value <= " : u"value < ") + upper->getDisplayText();
}

KTString FormulaExpertValue::getDisplayText() const
{
    if (m_shape == Shape::range)
        return getRangeDisplayText();
    if (m_shape == Shape::array) {
        KTString text;
        for (const FormulaExpertValue& element : m_parts)
            text += element.getDisplayText() + u" ";
        return text;
    }
    if (m_kind == FLType::string)
        return readText(m_bytes);
    // A whole number is formatted as an integer, any other value by its own type. A value that
    // can't be formatted gives an empty text.
    std::optional<std::int32_t> whole = getWholeNumber();
    return (whole ? valueToDisplayText(RDValueType::int32s, &*whole) : valueToDisplayText(m_type, m_bytes.data()))
        .value_or(u"");
}

KTString FormulaExpertValue::getRangeFormulaText(FLSyntax syntax) const
{
    const FormulaExpertValue* lower = getLowerBound();
    const FormulaExpertValue* upper = getUpperBound();
    const bool includesLower = m_rangeFlags & rangeFlags::lowIncluded;
    const bool includesUpper = m_rangeFlags & rangeFlags::highIncluded;
    if (isSingleValueRange())
        return lower->getFormulaText(syntax);
    // An underscore on either side of "To" excludes the bound on that side: 1 and 5 give "1 To 5",
    // "1 _To 5", "1 To_ 5" or "1 _To_ 5".
    if (lower && upper) {
        return lower->getFormulaText(syntax) + (includesLower ? u" To" : u" _To") + (includesUpper ? u" " : u"_ ")
            + upper->getFormulaText(syntax);
    }
    // One bound is left, and it is the front of m_parts whichever side it is on. An included lower
    // bound of 5 gives "Is >= 5" in Basic and "upFrom 5" otherwise; an excluded one gives "Is > 5"
    // and "upFrom_ 5".
    const bool isIncluded = lower ? includesLower : includesUpper;
    const KTString prefix = syntax == FLSyntax::basic
        ? KTString(lower ? u"Is >" : u"Is <") + (isIncluded ? u"= " : u" ")
        : KTString(lower ? u"upFrom" : u"upTo") + (isIncluded ? u" " : u"_ ");
    return prefix + m_parts.front().getFormulaText(syntax);
}

KTString FormulaExpertValue::getFormulaText(FLSyntax syntax) const
{
    const bool isBasic = syntax == FLSyntax::basic;
    if (m_shape == Shape::range)
        return getRangeFormulaText(syntax);
    if (m_shape == Shape::array) {
        KTString text = isBasic ? u"Array (" : u"[";
        // The address tells the first element, which gets no comma before it. The values 1 and 2
        // give "Array (1, 2)" in Basic and "[1, 2]" otherwise.
        for (const FormulaExpertValue& element : m_parts)
            text += KTString(&element == m_parts.data() ? u"" : u", ") + element.getFormulaText(syntax);
        return text + (isBasic ? u")" : u"]");
    }
    if (m_kind == FLType::string) {
        KTString text = readText(m_bytes);
        // A quote inside the text is doubled so that it doesn't end the literal: a"b becomes
        // "a""b".
        text.replace(u"\"", u"\"\"");
        return u"\"" + text + u"\"";
    }
    const PFLiteralStyle style = isBasic ? PFLiteralStyle::basic : PFLiteralStyle::vortane;
    std::optional<std::int32_t> whole = getWholeNumber();
    return (whole ? valueToFormulaText(RDValueType::int32s, &*whole, style)
                  : valueToFormulaText(m_type, m_bytes.data(), style))
        .value_or(u"");
}

// --- Comparing

bool FormulaExpertValue::isEqual(const FormulaExpertValue& other) const
{
    // Checking the shape of this side is enough: a range or array has the type none, which no row
    // of simpleKinds contains, so it differs from a simple value here.
    if (m_shape != Shape::simple || m_type != other.m_type)
        return this == &other;
    // Numbers are compared as doubles and not as bytes, so that 0 and -0 are equal.
    if (isNumericType(m_type))
        return readValue<double>(m_bytes) == readValue<double>(other.m_bytes);
    return m_kind == FLType::string ? readText(m_bytes) == readText(other.m_bytes) : m_bytes == other.m_bytes;
}

bool FormulaExpertValue::isGreaterThan(const FormulaExpertValue& other, KTCase letterCase) const
{
    // Two ranges or arrays pass this check, as both have the type none, and then reach the default
    // branch.
    if (m_type != other.m_type)
        return false;
    switch (m_type) {
    case RDValueType::number:
    case RDValueType::currency:
        return readValue<double>(m_bytes) > readValue<double>(other.m_bytes);
    case RDValueType::date:
    case RDValueType::time:
        return readValue<std::int32_t>(m_bytes) > readValue<std::int32_t>(other.m_bytes);
    case RDValueType::dateTime:
        // Arrays compare element by element, so the time decides only when the dates are equal.
        return readValue<ExpertMoment>(m_bytes) > readValue<ExpertMoment>(other.m_bytes);
    case RDValueType::string: {
        const KTString text = readText(m_bytes);
        const KTString theirs = readText(other.m_bytes);
        return (letterCase == KTCase::exact ? text.Compare(theirs) : text.CompareNoCase(theirs)) > 0;
    }
    default:
        return false;
    }
}
