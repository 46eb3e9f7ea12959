#include "reportdef/format/RDAdornmentType.h"

#include "reportdef/format/RDHighlightingFormulas.h"

// 46 is a place that stays empty.
static constexpr std::uint16_t references[] = {41, 42, 43, 44, 45, 46, 47, 48, 49, 50, 51};
static constexpr RDFormatRecord record {237, 2, &RDAdornmentTypeInstance::layout, references};

RDAdornmentType::RDAdornmentType()
    : RDHighlightedFormat(RDAdornmentTypeInstance::getProperties(), RDFormatFamily::border, record)
{
}

RDAdornmentType::RDAdornmentType(const RDAdornmentType& other)
    : RDHighlightedFormat(RDAdornmentTypeInstance::getProperties(), other, record)
{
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
    if (get().hasDropShadow && get().isRounded())
        change().hasDropShadow = false;
}

// --- Formulas

KTResult<RDAdornmentType::Values> RDAdornmentType::evaluateConditionFormulas(const RDEvaluation& evaluation) const
{
    return evaluate({&m_formulas, &m_highlighting}, evaluation);
}

bool RDAdornmentType::hasHeightAffectingFormulas() const
{
    constexpr std::uint32_t ownKinds[] = {43, 44, 47, 50}; // top and bottom, shadow, width
    constexpr std::uint32_t highlightingKinds[] = {41, 42, 43, 44};
    return std::ranges::any_of(ownKinds, [&](std::uint32_t kind) { return m_formulas.hasCode(kind); })
        || std::ranges::any_of(highlightingKinds, [&](std::uint32_t kind) { return m_highlighting.hasCode(kind); });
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

template <auto side>
static std::optional<KTString> getHighlightedSide(const HighlightingItem& item)
{
    bool isKnown = item.borderStyle >= 1 && item.borderStyle <= std::ssize(highlightedSides);
    return isKnown ? std::optional<KTString>(highlightedSides[item.borderStyle - 1].*side) : std::nullopt;
}

KTCode RDAdornmentType::buildHighlightingFormulas(RDFieldManager& manager,
    std::span<const std::unique_ptr<HighlightingItem>> items, void* owner, RDFieldDefinition* shownField)
{
    static constexpr RDHighlightedPart parts[] = {
        {41, 5, &getHighlightedSide<&HighlightedSides::leftAndRight>},
        {42, 5, &getHighlightedSide<&HighlightedSides::leftAndRight>},
        {43, 5, &getHighlightedSide<&HighlightedSides::top>},
        {44, 5, &getHighlightedSide<&HighlightedSides::bottom>},
        {49, 2, [](const HighlightingItem& item) { return colourToFormulaText(item.backgroundColour); }},
    };
    return RDHighlightingFormulas {manager, items, owner, shownField}.build(m_highlighting, parts);
}
