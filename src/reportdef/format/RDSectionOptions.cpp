#include "reportdef/format/RDSectionOptions.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/format/RDPageTexts.h"
#include "reportdef/report/RDRecordFields.h"
#include "values/RDFormatProperty.h"

using Kind = RDFormattingKind;

using Options = RDSectionOptionsInstance;

// --- Properties

static constexpr RDConditionFormula flagFormula(RDFormattingKind kind, std::int64_t (*convert)(std::int64_t) = nullptr)
{
    int place = static_cast<int>(kind) - static_cast<int>(Kind::suppressSection);
    return flagCondition(kind, 0x10000u << place, convert);
}

// In the order in which the formulas are evaluated. Options are never compared property by property, so values have no
// bits; a formula has one when hosts may set it.
static constexpr RDFormatProperty sectionProperties[] = {
    property<&Options::visible>("visible", 0, flagFormula(Kind::suppressSection, &negateFlag)),
    property<&Options::showArea>("showArea", 0, flagFormula(Kind::hideForDrillDown, &negateFlag)),
    property<&Options::newPageBefore>("newPageBefore", 0, flagFormula(Kind::newPageBefore)),
    property<&Options::newPageAfter>("newPageAfter", 0, flagFormula(Kind::newPageAfter)),
    property<&Options::keepTogether>("keepTogether", 0, flagFormula(Kind::keepSectionTogether)),
    property<&Options::suppressIfBlank>("suppressIfBlank", 0, flagFormula(Kind::suppressIfBlank)),
    property<&Options::resetPageNumberAfter>("resetPageNumberAfter", 0, flagFormula(Kind::resetPageNumberAfter)),
    property<&Options::printAtBottomOfPage>("printAtBottomOfPage", 0, flagFormula(Kind::printAtBottomOfPage)),
    property<&Options::underlaySection>("underlaySection", 0, flagFormula(Kind::underlaySection)),
    property<&Options::backgroundColour>("backgroundColour", 0, {Kind::sectionColour, 0x2000000, 0, UINT32_MAX}),
    property<&Options::areaNumber>("areaNumber", 0, {Kind::areaNumber, 0, INT32_MIN, INT32_MAX}),
    property<&Options::cssClass>("cssClass", 0, textCondition(Kind::cssClass, 0)),
};

std::span<const RDFormatProperty> Options::getProperties() { return sectionProperties; }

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
    static constexpr KTRecordLayout layout {
        .type = RecordType::sectionOptionsValues, .version = 0x0700, .level = 1, .fields = fields};
    return layout;
}

const KTRecordLayout& Options::pageLayout()
{
    static constexpr KTRecordField fields[] = {
        sharedText<&Options::cssClass>("cssClass"),
        stored<&Options::changedByFormulas>("changedByFormulas"),
    };
    static constexpr KTRecordLayout layout {
        .type = PageRecordType::sectionOptions, .version = 0x0550, .level = 2, .fields = fields};
    return layout;
}

static constexpr RDFormattingKind sectionReferences[] = {Kind::suppressSection, Kind::hideForDrillDown,
    Kind::newPageBefore, Kind::newPageAfter, Kind::keepSectionTogether, Kind::suppressIfBlank,
    Kind::resetPageNumberAfter, Kind::printAtBottomOfPage, Kind::underlaySection, Kind::sectionColour, Kind::areaNumber,
    Kind::cssClass};
static constexpr RDFormatRecord sectionRecord {RecordType::sectionOptions, 2, &Options::layout, sectionReferences};

// --- The options

RDSectionOptions::RDSectionOptions(RDAreaPairKind kind, bool isHeader, bool isSection, bool inheritedRestriction)
    : RDConditionalFormat(RDFormatFamily::sectionOptions, sectionRecord)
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
    : RDConditionalFormat(other, sectionRecord)
{
    // A copy gets the formula of the area number, but not the number. Assignment keeps both.
    if (get().areaNumber != 0)
        change().areaNumber = 0;
}

RDSectionOptions& RDSectionOptions::operator=(const RDSectionOptions& other)
{
    assign(other);
    return *this;
}

void RDSectionOptions::setFormula(RDFormulaFieldDefinition* formula, RDFormattingKind formattingKind)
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
    // These options come from the section, with their formulas.
    values.visible = section->visible;
    values.suppressIfBlank = section->suppressIfBlank;
    values.keepTogether = section->keepTogether;
    values.underlaySection = section->underlaySection;
    values.backgroundColour = section->backgroundColour;
    for (RDFormattingKind kind : {Kind::suppressSection, Kind::suppressIfBlank, Kind::keepSectionTogether,
             Kind::underlaySection, Kind::sectionColour})
        setFormula(RDFormulaFieldDefinition::clone(section.getFormulas().get(kind)), kind);
}
