/*
 * Adds to a report object's border what goes beyond its plain values: copying, condition formulas
 * and highlighting. buildHighlightingFormulas() turns highlighting items into formulas for line
 * styles and background, kept in m_highlighting apart from the border's own in m_formulas.
 * evaluateConditionFormulas() later runs both sets, and hasHeightAffectingFormulas() looks through
 * both without running them.
 */
#include "reportdef/format/RDAdornmentType.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/format/RDHighlightingFormulas.h"

using Kind = RDFormattingKind;

// The reference for tightVertical is always empty.
static constexpr RDFormattingKind borderReferences[] = {Kind::leftLineStyle, Kind::rightLineStyle, Kind::topLineStyle,
    Kind::bottomLineStyle, Kind::tightHorizontal, Kind::tightVertical, Kind::dropShadow, Kind::borderColour,
    Kind::backgroundColour, Kind::lineWidth, Kind::fillStyle};
static constexpr RDFormatRecord borderRecord {
    RecordType::adornment, 2, &RDAdornmentTypeInstance::layout, borderReferences};

RDAdornmentType::RDAdornmentType()
    : RDHighlightedFormat(RDAdornmentTypeInstance::getProperties(), RDFormatFamily::border, borderRecord)
{
}

RDAdornmentType::RDAdornmentType(const RDAdornmentType& other)
    : RDHighlightedFormat(RDAdornmentTypeInstance::getProperties(), other, borderRecord)
{
    // This has to follow the base's copying, as it looks at the copied line styles and corner
    // size.
    dropShadowOfRoundedBorder();
}

RDAdornmentType& RDAdornmentType::operator=(const RDAdornmentType& other)
{
    assign(other);
    dropShadowOfRoundedBorder();
    return *this;
}

void RDAdornmentType::dropShadowOfRoundedBorder()
{
    // change() is called just when there is a shadow to remove, so other borders are merely read.
    if (get().hasDropShadow && get().isRounded())
        change().hasDropShadow = false;
}

// --- Formulas

KTResult<RDAdornmentType::Values> RDAdornmentType::evaluateConditionFormulas(const RDEvaluation& evaluation) const
{
    return evaluate({&m_formulas, &m_highlighting}, evaluation);
}

// Asks whether formulas have code, not what they would give. The lists differ because highlighting
// has no parts for the shadow or the line width.
bool RDAdornmentType::hasHeightAffectingFormulas() const
{
    constexpr RDFormattingKind ownKinds[] = {
        Kind::topLineStyle, Kind::bottomLineStyle, Kind::dropShadow, Kind::lineWidth};
    constexpr RDFormattingKind highlightingKinds[] = {
        Kind::leftLineStyle, Kind::rightLineStyle, Kind::topLineStyle, Kind::bottomLineStyle};
    return std::ranges::any_of(ownKinds, [&](RDFormattingKind kind) { return m_formulas.hasCode(kind); })
        || std::ranges::any_of(highlightingKinds, [&](RDFormattingKind kind) { return m_highlighting.hasCode(kind); });
}

// --- Highlighting

// The line styles by the item's number for a border. 0 keeps all of them.
struct HighlightedSides {
    const char16_t* leftAndRight;
    const char16_t* top;
    const char16_t* bottom;
};
static constexpr HighlightedSides highlightedSides[] = {
    {u"NoLine", u"NoLine", u"NoLine"},
    {u"SingleLine", u"SingleLine", u"SingleLine"},
    {u"DoubleLine", u"DoubleLine", u"DoubleLine"},
    {u"NoLine", u"NoLine", u"SingleLine"},
    {u"NoLine", u"NoLine", u"DoubleLine"},
    {u"NoLine", u"SingleLine", u"NoLine"},
    {u"NoLine", u"DoubleLine", u"NoLine"},
    {u"SingleLine", u"SingleLine", u"DoubleLine"},
};

// Taking the column as a template argument makes a separate plain function for each side, which
// the constant table of parts can point to.
template <auto side>
static std::optional<KTString> getHighlightedSide(const HighlightingItem& item)
{
    // Numbers start at 1 and the array at 0: style 4 reads entry 3, a single line at the bottom
    // and none elsewhere. 0 and numbers past the table give no text.
    const bool isKnown = item.borderStyle >= 1 && item.borderStyle <= std::ssize(highlightedSides);
    return isKnown ? std::optional<KTString>(highlightedSides[item.borderStyle - 1].*side) : std::nullopt;
}

KTCode RDAdornmentType::buildHighlightingFormulas(RDFieldManager& manager,
    std::span<const std::unique_ptr<HighlightingItem>> items, KTObject* owner, RDFieldDefinition* shownField)
{
    // Left and right read the same column, so highlighting can't set them apart.
    static constexpr RDHighlightedPart parts[] = {
        {Kind::leftLineStyle, RDResultKind::lineStyle, &getHighlightedSide<&HighlightedSides::leftAndRight>},
        {Kind::rightLineStyle, RDResultKind::lineStyle, &getHighlightedSide<&HighlightedSides::leftAndRight>},
        {Kind::topLineStyle, RDResultKind::lineStyle, &getHighlightedSide<&HighlightedSides::top>},
        {Kind::bottomLineStyle, RDResultKind::lineStyle, &getHighlightedSide<&HighlightedSides::bottom>},
        {Kind::backgroundColour, RDResultKind::backgroundColour,
            [](const HighlightingItem& item) { return colourToFormulaText(item.backgroundColour); }},
    };
    return RDHighlightingFormulas {manager, items, owner, shownField}.build(m_highlighting, parts);
}
