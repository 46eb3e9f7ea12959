/*
 * Holds the options of areas and sections and the rules for where each applies. One table of
 * properties serves the evaluation of formulas, the record of changes and the order of references
 * in a file. The constructor chooses defaults by the place in the report, that is the kind of
 * area, header or footer, and area or section. The same facts, with the restrictions, later decide
 * in isOptionApplicable whether an option can be used there.
 */
#include "reportdef/format/RDSectionOptions.h"

#include "ktlib/archive/PageRecordType.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/format/RDPageTexts.h"
#include "reportdef/report/RDRecordFields.h"
#include "values/RDFormatProperty.h"

using Kind = RDFormattingKind;

using Options = RDSectionOptionsInstance;

// --- Properties

// Options are never compared property by property, so values have no bits; a formula has one when hosts may set it.
static constexpr std::uint32_t settable = 0x10000;

// Makes the row of a flag that takes its formula's result as it is. The last argument is the bit
// that changedByFormulas gets when the result differs from the plain value.
template <auto member>
static constexpr RDFormatProperty option(const char* name, RDFormattingKind kind, std::uint32_t change)
{
    return property<member>(name, 0, flagCondition(kind, settable), change);
}
// For flags kept as the opposite of what the formula says: when the formula for suppressSection
// gives true, visible becomes false.
template <auto member>
static constexpr RDFormatProperty negatedOption(const char* name, RDFormattingKind kind, std::uint32_t change)
{
    return property<member>(name, 0, flagCondition(kind, settable, &negateFlag), change);
}

// In the order in which the formulas are evaluated, which is also that of their references in a file.
static constexpr RDFormatProperty sectionProperties[] = {
    negatedOption<&Options::visible>("visible", Kind::suppressSection, 0x1),
    negatedOption<&Options::showArea>("showArea", Kind::hideForDrillDown, 0),
    option<&Options::newPageBefore>("newPageBefore", Kind::newPageBefore, 0x2),
    option<&Options::newPageAfter>("newPageAfter", Kind::newPageAfter, 0x4),
    option<&Options::keepTogether>("keepTogether", Kind::keepSectionTogether, 0x8),
    option<&Options::suppressIfBlank>("suppressIfBlank", Kind::suppressIfBlank, 0x10),
    option<&Options::resetPageNumberAfter>("resetPageNumberAfter", Kind::resetPageNumberAfter, 0x20),
    option<&Options::printAtBottomOfPage>("printAtBottomOfPage", Kind::printAtBottomOfPage, 0x40),
    option<&Options::underlaySection>("underlaySection", Kind::underlaySection, 0x80),
    property<&Options::backgroundColour>("backgroundColour", 0, {Kind::sectionColour, settable, 0, UINT32_MAX}, 0x100),
    property<&Options::areaNumber>("areaNumber", 0, {Kind::areaNumber, 0, INT32_MIN, INT32_MAX}, 0x200),
    property<&Options::cssClass>("cssClass", 0, textCondition(Kind::cssClass, 0), 0x400),
};

std::span<const RDFormatProperty> Options::getProperties() { return sectionProperties; }

void Options::formulasApplied(const Options& plain)
{
    // If formulas change newPageAfter and underlaySection, this adds 0x4 and 0x80, together 0x84.
    // The row of showArea has 0 as its bit, so a change of that option leaves no mark.
    changedByFormulas |= findChanges(sectionProperties, this, &plain);
}

// --- Storage

void Options::setStoredBackground(std::uint32_t colour)
{
    // The fourth byte is cut off, so 0x02FF8000 becomes 0xFF8000. The value for no colour must be
    // let through first, because the mask would turn it into 0xFFFFFF, which is white.
    backgroundColour = colour == noColour ? colour : colour & 0xFFFFFF;
}

KTRecordLayout Options::layout()
{
    // The order is that of the record, and the reserved word holds its place with the value 1. The
    // two restrictions are absent, so they have to be set again after loading.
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
    return {.type = RecordType::sectionOptionsValues, .level = 1, .fields = fields};
}

KTRecordLayout Options::pageLayout()
{
    // A page gets just the class, as an index into the shared texts, and the bits of what formulas
    // changed. As for objects, the archive must be an RDPageTexts.
    static constexpr KTRecordField fields[] = {
        sharedText<&Options::cssClass>("cssClass"),
        stored<&Options::changedByFormulas>("changedByFormulas"),
    };
    return {.type = PageRecordType::sectionOptions, .version = 0x0550, .level = 2, .fields = fields};
}

// Taken from the table of properties, one kind for each of its 12 rows, so the two orders can't
// drift apart. It also means that inserting or moving a row there changes the file format.
static constexpr auto sectionReferences = [] {
    std::array<RDFormattingKind, std::size(sectionProperties)> kinds;
    std::ranges::transform(sectionProperties, kinds.begin(), [](const auto& row) { return row.formula.kind; });
    return kinds;
}();
static constexpr RDFormatRecord sectionRecord {RecordType::sectionOptions, 2, &Options::layout, sectionReferences};

// --- The options

RDSectionOptions::RDSectionOptions(RDAreaPairKind kind, bool isHeader, bool isSection, bool inheritedRestriction)
    : RDConditionalFormat(RDFormatFamily::sectionOptions, sectionRecord)
{
    const bool isFooterArea = !isHeader && !isSection;
    Options& values = change();
    values.areaKind = kind;
    values.isHeader = isHeader;
    values.isSection = isSection;
    values.inheritedRestriction = inheritedRestriction;
    // Examples of the outcome: a report header area starts with newPageBefore alone, a page footer
    // area with newPageAfter, keepTogether and printAtBottomOfPage, and a detail section with
    // keepTogether alone.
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
    // Doesn't pass through the copy constructor, so an area number of 3 arrives here as 3, where a
    // copy would begin with 0.
    assign(other);
    return *this;
}

bool RDSectionOptions::isOptionApplicable(RDFormattingKind option) const
{
    const Options& values = get();
    // A section in a restricted area can use no option at all, not even suppression. The
    // restricted area itself is handled by isFree below, and keeps suppression and, unless it is a
    // page area, hiding for drill-down.
    if (values.inheritedRestriction)
        return false;
    const bool isPage = values.areaKind == RDAreaPairKind::page;
    const bool isReport = values.areaKind == RDAreaPairKind::report;
    const bool isFree = !values.areaRestriction;
    // Merged options have what an area and what a section has.
    const bool isArea = isMergedOptions() || !values.isSection;
    const bool isSection = isMergedOptions() || values.isSection;

    switch (option) {
    case Kind::suppressSection:
        return true;
    case Kind::hideForDrillDown:
        return !isPage && isArea;
    case Kind::newPageBefore:
        // Refused for the report header area, whose value the constructor has set to true, but
        // allowed for the sections in it. Merged options count as an area here, so they are
        // refused as well.
        return isFree && !isPage && !(isReport && values.isHeader && isArea);
    case Kind::newPageAfter:
        // The mirror image for the report footer: its area is refused and its sections are not.
        return isFree && !isPage && !(isReport && !values.isHeader && isArea);
    case Kind::keepSectionTogether:
    case Kind::printAtBottomOfPage:
        return isFree && !isPage;
    case Kind::resetPageNumberAfter:
        // The one page-flow option here that page areas may use too.
        return isFree;
    case Kind::suppressIfBlank:
    case Kind::underlaySection:
    case Kind::sectionColour:
    case Kind::cssClass:
        // These belong to sections, so a plain area is refused. Merged options pass this test and
        // also the one for areas, so they can have both underlaySection and areaNumber.
        return isFree && isSection;
    case Kind::areaNumber:
        return isFree && isArea;
    // Kinds that belong to other formats, such as rotation, end up here.
    default:
        return false;
    }
}
