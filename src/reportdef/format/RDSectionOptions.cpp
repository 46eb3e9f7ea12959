#include "reportdef/format/RDSectionOptions.h"

#include "reportdef/format/RDPageTexts.h"
#include "reportdef/format/instances/RDFormatProperty.h"
#include "reportdef/report/RDRecordFields.h"

using Options = RDSectionOptionsInstance;

// --- Properties

static constexpr RDConditionFormula flagFormula(std::uint16_t kind, std::int64_t (*convert)(std::int64_t) = nullptr)
{
    return flagCondition(kind, 1u << (kind - 59 + 16), convert);
}

// In the order in which the formulas are evaluated. Options are never compared property by property, so values have no
// bits; a formula has one when hosts may set it.
static constexpr RDFormatProperty properties[] = {
    property<&Options::visible>("visible", 0, flagFormula(59, &negateFlag)),
    property<&Options::showArea>("showArea", 0, flagFormula(60, &negateFlag)),
    property<&Options::newPageBefore>("newPageBefore", 0, flagFormula(61)),
    property<&Options::newPageAfter>("newPageAfter", 0, flagFormula(62)),
    property<&Options::keepTogether>("keepTogether", 0, flagFormula(63)),
    property<&Options::suppressIfBlank>("suppressIfBlank", 0, flagFormula(64)),
    property<&Options::resetPageNumberAfter>("resetPageNumberAfter", 0, flagFormula(65)),
    property<&Options::printAtBottomOfPage>("printAtBottomOfPage", 0, flagFormula(66)),
    property<&Options::underlaySection>("underlaySection", 0, flagFormula(67)),
    property<&Options::backgroundColour>("backgroundColour", 0, {68, 0x2000000, 0, UINT32_MAX}),
    property<&Options::areaNumber>("areaNumber", 0, {RDSectionOptions::areaNumberKind, 0, INT32_MIN, INT32_MAX}),
    property<&Options::cssClass>("cssClass", 0, textCondition(RDSectionOptions::cssClassKind, 0)),
};

std::span<const RDFormatProperty> Options::getProperties() { return properties; }

void Options::formulasApplied(const Options& plain)
{
    auto mark = [&](auto member, Change change) {
        if (this->*member != plain.*member)
            changedByFormulas |= change;
    };
    mark(&Options::visible, visibleChanged);
    mark(&Options::newPageBefore, newPageBeforeChanged);
    mark(&Options::newPageAfter, newPageAfterChanged);
    mark(&Options::keepTogether, keepTogetherChanged);
    mark(&Options::suppressIfBlank, suppressIfBlankChanged);
    mark(&Options::resetPageNumberAfter, resetPageNumberChanged);
    mark(&Options::printAtBottomOfPage, printAtBottomChanged);
    mark(&Options::underlaySection, underlayChanged);
    mark(&Options::backgroundColour, backgroundColourChanged);
    mark(&Options::areaNumber, areaNumberChanged);
    mark(&Options::cssClass, cssClassChanged);
    mark(&Options::auxFlagC, auxFlagCChanged);
}

// --- Storage

void Options::setStoredBackground(std::uint32_t colour)
{
    backgroundColour = colour == noColour ? colour : colour & 0xFFFFFF;
}

const KTRecordLayout& Options::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&Options::areaKind>("areaKind"),
        stored<&Options::isHeader>("isHeader"),
        stored<&Options::isSection>("isSection"),
        stored<&Options::visible>("visible"),
        stored<&Options::showArea>("showArea"),
        stored<&Options::newPageBefore>("newPageBefore"),
        stored<&Options::newPageAfter>("newPageAfter"),
        stored<&Options::keepTogether>("keepTogether"),
        stored<&Options::suppressIfBlank>("suppressIfBlank"),
        stored<&Options::resetPageNumberAfter>("resetPageNumberAfter"),
        stored<&Options::printAtBottomOfPage>("printAtBottomOfPage"),
        stored<&Options::underlaySection>("underlaySection"),
        exchanged<&Options::getStoredBackground, &Options::setStoredBackground>("backgroundColour"),
        reserved<std::int16_t {1}>(),
        stored<&Options::sectionWord>("sectionWord"),
        stored<&Options::areaNumber>("areaNumber"),
        stored<&Options::cssClass>("cssClass"),
        stored<&Options::auxFlagA>("auxFlagA"),
        stored<&Options::auxFlagB>("auxFlagB"),
        stored<&Options::auxFlagC>("auxFlagC"),
    };
    static constexpr KTRecordLayout layout {.type = 254, .version = 0x0700, .level = 1, .fields = fields};
    return layout;
}

const KTRecordLayout& Options::pageLayout()
{
    static constexpr KTRecordField fields[] = {
        sharedText<&Options::cssClass>("cssClass"),
        stored<&Options::changedByFormulas>("changedByFormulas"),
    };
    static constexpr KTRecordLayout layout {.type = 92, .version = 0x0550, .level = 2, .fields = fields};
    return layout;
}

static constexpr std::uint16_t references[] = {
    59, 60, 61, 62, 63, 64, 65, 66, 67, 68, RDSectionOptions::areaNumberKind, RDSectionOptions::cssClassKind};
static constexpr RDFormatRecord record {255, 2, &Options::layout, references};

// --- The options

RDSectionOptions::RDSectionOptions(RDAreaPairKind kind, bool isHeader, bool isSection, bool inheritedRestriction)
    : RDConditionalFormat(RDFormatFamily::sectionOptions, record)
{
    bool isFooterArea = !isHeader && !isSection;
    Options& values = change();
    values.areaKind = kind;
    values.isHeader = isHeader;
    values.isSection = isSection;
    values.inheritedRestriction = inheritedRestriction;
    values.newPageBefore = kind == RDAreaPairKind::report && isHeader && !isSection;
    values.newPageAfter = (kind == RDAreaPairKind::page || kind == RDAreaPairKind::report) && isFooterArea;
    values.keepTogether = kind == RDAreaPairKind::page || isSection;
    values.printAtBottomOfPage = kind == RDAreaPairKind::page && isFooterArea;
}

RDSectionOptions::RDSectionOptions(const RDSectionOptions& other)
    : RDConditionalFormat(other, record)
{
    // The number is given to one area alone; its formula goes along. Assigning keeps both.
    if (get().areaNumber != 0)
        change().areaNumber = 0;
}

RDSectionOptions& RDSectionOptions::operator=(const RDSectionOptions& other)
{
    assign(other);
    return *this;
}

void RDSectionOptions::setFormula(RDFormulaFieldDefinition* formula, std::uint32_t formattingKind)
{
    m_formulas.set(formattingKind, formula);
}

bool RDSectionOptions::isOptionApplicable(Option option) const
{
    const Options& values = get();
    if (values.inheritedRestriction)
        return false;
    bool isPage = values.areaKind == RDAreaPairKind::page;
    bool isReport = values.areaKind == RDAreaPairKind::report;
    bool isFree = !values.areaRestriction;
    // Merged options have what an area and what a section has.
    bool isArea = isMergedOptions() || !values.isSection;
    bool isSection = isMergedOptions() || values.isSection;

    switch (option) {
    case Option::suppress:
        return true;
    case Option::hideForDrillDown:
        return !isPage && isArea;
    case Option::newPageBefore:
        return isFree && !isPage && !(isReport && values.isHeader && isArea);
    case Option::newPageAfter:
        return isFree && !isPage && !(isReport && !values.isHeader && isArea);
    case Option::keepTogether:
    case Option::printAtBottomOfPage:
        return isFree && !isPage;
    case Option::resetPageNumberAfter:
        return isFree;
    case Option::suppressIfBlank:
    case Option::underlay:
    case Option::backgroundColour:
    case Option::cssClass:
    case Option::sectionWord:
        return isFree && isSection;
    case Option::areaNumber:
        return isFree && isArea;
    case Option::areaRestriction:
        return isFree && isPage && isArea && !values.isHeader;
    }
    return false;
}

// --- Merged options

RDMergedSectionOptions::RDMergedSectionOptions(RDAreaPairKind kind, bool isHeader, bool isSection)
    : RDSectionOptions(kind, isHeader, isSection)
{
}

RDMergedSectionOptions::RDMergedSectionOptions(const RDSectionOptions& area, const RDSectionOptions& section)
    : RDSectionOptions(area)
{
    Options& values = change();
    values.areaNumber = area->areaNumber;
    values.auxFlagC = section->auxFlagC;
    // What the section says, with its formulas.
    values.visible = section->visible;
    values.suppressIfBlank = section->suppressIfBlank;
    values.keepTogether = section->keepTogether;
    values.underlaySection = section->underlaySection;
    values.backgroundColour = section->backgroundColour;
    for (std::uint32_t kind : {59, 64, 63, 67, 68})
        setFormula(RDFormulaFieldDefinition::clone(section.getFormulas().get(kind)), kind);
}
