/*
 * Manages the ordered sections of one side of an area pair: it names them, works out whether and
 * how high they can show, and stores and loads them. The area owns its sections, and each one's
 * m_index must equal its position, so insertion and removal renumber them. Visibility is judged
 * from the area's options and those of its sections together. Heights come as a minimum and a
 * maximum, because formulas and format listeners can change what shows. Storing and loading pass
 * through the same sequence of records.
 */
#include "reportdef/reportobj/sections/RDArea.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/document.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/RDReportObject.h"
#include "reportdef/reportobj/RDTwips.h"
#include "reportdef/reportobj/sections/RDSection.h"

RDArea::RDArea(RDAreaPair& pair, RDAreaSide side)
    : options(pair.getKind(), side == RDAreaSide::header, false)
    , m_areaPair(pair)
    , m_side(side)
{
}

RDArea::~RDArea()
{
    // Observers are told while the sections still exist.
    changed(KTChange::goingAway);
    while (!m_sections.empty()) {
        // Each section leaves the list before it is destroyed, last one first, so code that runs
        // in its destructor doesn't find a half-destroyed section in the area.
        const std::unique_ptr<RDSection> last = std::move(m_sections.back());
        m_sections.pop_back();
    }
}

// --- Names

KTString RDArea::getKindName() const
{
    switch (getKind()) {
    case RDAreaPairKind::page:
        return isHeader() ? u"PageHeaderArea" : u"PageFooterArea";
    case RDAreaPairKind::report:
        return isHeader() ? u"ReportHeaderArea" : u"ReportFooterArea";
    case RDAreaPairKind::group:
        return isHeader() ? u"GroupHeaderArea" : u"GroupFooterArea";
    case RDAreaPairKind::detail:
        break;
    }
    // Reached by detail areas only, as the other kinds return above.
    return isHeader() ? u"DetailArea" : u"DetailFooter";
}

KTString RDArea::getDisplayName() const
{
    // A single section lends the area its own name, and an area without sections has an empty one.
    // From two sections on the name follows the kind of area.
    if (m_sections.size() <= 1)
        return m_sections.empty() ? KTString() : m_sections.front()->getNameWithFieldLabels();
    KTString name;
    switch (getKind()) {
    case RDAreaPairKind::page:
        name.loadString(isHeader() ? codes::pageHeaderAreaName : codes::pageFooterAreaName);
        break;
    case RDAreaPairKind::report:
        name.loadString(isHeader() ? codes::reportHeaderAreaName : codes::reportFooterAreaName);
        break;
    case RDAreaPairKind::group:
        name.loadMessage(isHeader() ? codes::groupHeaderSectionName : codes::groupFooterSectionName,
            {std::int64_t {m_areaPair.getGroupLevel()}, std::u16string_view()});
        break;
    case RDAreaPairKind::detail:
        name.loadString(codes::detailAreaName);
        break;
    }
    return name;
}

bool ensureXmlTagName(
    RDReportDefinition& report, RDXmlTag& tag, const KTString& sharedName, const KTString& displayName)
{
    const bool isUnnamed = tag.name.isEmpty();
    if (isUnnamed)
        tag.name = report.settings.usesUniqueTagNames ? report.xmlTagNames.makeUnique(displayName, true) : sharedName;
    // A name that was already there is registered too, so that names made later can be kept apart
    // from it. The result tells the caller whether the tag had to be named.
    report.xmlTagNames.add(tag.name);
    return isUnnamed;
}

void RDArea::ensureXmlTagName()
{
    // Only a page area that gets its name here is marked as left out. A tag that already had a
    // name keeps its setting. The leading :: is needed because this method hides the free function
    // of the same name.
    if (::ensureXmlTagName(*getReport(), xmlTag, u"FormattedArea", getDisplayName())
        && getKind() == RDAreaPairKind::page)
        xmlTag.isLeftOut = 1;
}

// --- Sections

RDSection* RDArea::getSection(std::size_t index) const
{
    return index < m_sections.size() ? m_sections[index].get() : nullptr;
}

void RDArea::renumberSections()
{
    for (std::size_t i = 0; i < m_sections.size(); ++i)
        m_sections[i]->m_index = static_cast<std::uint16_t>(i);
}

RDSection& RDArea::insertSection(std::size_t index)
{
    // An index past the end appends the section.
    auto place = m_sections.begin() + static_cast<std::ptrdiff_t>(std::min(index, m_sections.size()));
    RDSection& section = **m_sections.insert(place, std::make_unique<RDSection>(*this));
    renumberSections();
    return section;
}

std::unique_ptr<RDSection> RDArea::removeSection(RDSection& section)
{
    // The section must belong to this area, since its m_index is used to find it in the list. The
    // caller becomes the owner of the result.
    assert(&section.getArea() == this);
    std::unique_ptr<RDSection> removed = std::move(m_sections[section.m_index]);
    // The section is still alive here through the moved pointer, so its index can be read once
    // more.
    m_sections.erase(m_sections.begin() + section.m_index);
    renumberSections();
    return removed;
}

// --- Visibility and height

static bool hasSuppressFormula(const RDSectionOptions& options)
{
    return options.getConditionFormula(RDFormattingKind::suppressSection) != nullptr;
}

// A suppress formula leaves the outcome open. A visible section with a formula may show but
// doesn't always; an invisible one with a formula may show too; without a formula the visible flag
// alone decides both questions.
static bool mayShow(const RDSectionOptions& options) { return options->visible || hasSuppressFormula(options); }

static bool alwaysShows(const RDSectionOptions& options) { return options->visible && !hasSuppressFormula(options); }

static bool hasDrillDownFormula(const RDSectionOptions& options)
{
    return options.getConditionFormula(RDFormattingKind::hideForDrillDown) != nullptr;
}

bool RDArea::isSuppressed() const
{
    // An area without sections counts as suppressed, because none_of is true for an empty list.
    return !mayShow(options)
        || std::ranges::none_of(m_sections, [](const auto& section) { return mayShow(section->getSectionOptions()); });
}

bool RDArea::isHiddenForDrillDown() const
{
    // With a drill-down formula the answer isn't known beforehand, so such an area is neither
    // hidden here nor never hidden in the next method. Suppression hides the area whatever its
    // drill-down settings are.
    return (!options->showArea && !hasDrillDownFormula(options)) || isSuppressed();
}

bool RDArea::isNeverHiddenForDrillDown() const { return options->showArea && !hasDrillDownFormula(options); }

bool RDArea::isHiddenOnlyForDrillDown() const
{
    // Differs from isHiddenForDrillDown in leaving out suppressed areas, which wouldn't show after
    // a drill-down either.
    return !options->showArea && !hasDrillDownFormula(options) && !isSuppressed();
}

namespace {

// Adds up section heights. An underlaid section lies beneath those that follow it.
class HeightSum {
public:
    // Plain heights add up until an underlaid section follows them. That closes the group, which
    // counts as the larger of its run and its tallest underlay. An underlay of 500, plain sections
    // of 200 and 100 and an underlay of 400 give 500 + 400 = 900.
    void add(Twips height, bool isUnderlaid)
    {
        if (!isUnderlaid) {
            m_run += height;
            return;
        }
        if (m_run != 0) {
            m_total += std::max(m_under, m_run);
            m_run = m_under = 0;
        }
        m_under = std::max<std::int64_t>(m_under, height);
    }
    Twips get() const { return toTwips(m_total + std::max(m_under, m_run)); }

private:
    std::int64_t m_total = 0;
    std::int64_t m_run = 0;
    std::int64_t m_under = 0;
};

} // namespace

// Handlers change sections from page to page, but the space that is left for them is the same on each.
static bool maySectionShow(const RDSection& section)
{
    return mayShow(section.getDesignedOptions()) || section.hasFormatListeners();
}

// Such a page footer shows one of its sections at a time.
static std::optional<Twips> getHeightOfTallestSection(const RDArea& area)
{
    // An empty result means the ordinary sum applies. A result of 0 is different: it replaces the
    // sum when none of the footer's sections may show.
    if (area.getKind() != RDAreaPairKind::page || area.isHeader() || !area.options->auxFlagC)
        return {};
    Twips tallest = 0;
    for (const auto& section : area.getSections()) {
        if (maySectionShow(*section))
            tallest = std::max(tallest, section->getDesignedHeight());
    }
    return tallest;
}

static bool hasUnderlayFormula(const RDSectionOptions& options)
{
    return options.getConditionFormula(RDFormattingKind::underlaySection) != nullptr;
}

Twips RDArea::getMinimumHeight() const
{
    // An area that a formula may suppress can take no room at all, so its minimum is 0.
    if (!alwaysShows(options))
        return 0;
    HeightSum sum;
    for (const auto& section : m_sections) {
        const RDSectionOptions& own = section->getSectionOptions();
        // Counts only sections that are certain to show, and treats one with an underlay formula
        // as underlaid. With a section of 300 that has such a formula and a plain one of 500 after
        // it, the minimum is 500, while getMaximumHeight gives 800.
        if (alwaysShows(own))
            sum.add(section->getHeight(), own->underlaySection || hasUnderlayFormula(own));
    }
    return getHeightOfTallestSection(*this).value_or(sum.get());
}

Twips RDArea::getMaximumHeight() const
{
    if (!mayShow(options))
        return 0;
    HeightSum sum;
    for (const auto& section : m_sections) {
        // Uses designed options and heights, unlike the minimum, so changes made during the run
        // don't alter the result. An underlay that depends on a formula is counted at full height.
        const RDSectionOptions& own = section->getDesignedOptions();
        if (maySectionShow(*section))
            sum.add(section->getDesignedHeight(), own->underlaySection && !hasUnderlayFormula(own));
    }
    return getHeightOfTallestSection(*this).value_or(sum.get());
}

// --- Fields

void RDArea::enumerateFormulas(RDFieldVisit& visit, WithSections with) const
{
    options.visitConditionFormulas(visit);
    if (with == WithSections::no)
        return;
    for (const auto& section : m_sections)
        section->enumerateFormulas(visit);
}

RDFieldObject* RDArea::findFieldObjectForField(const RDFieldDefinition& field) const
{
    for (const auto& section : m_sections) {
        // The first match in section order wins, and later ones aren't looked for.
        if (RDFieldObject* object = section->findFieldObjectForField(field))
            return object;
    }
    return nullptr;
}

void RDArea::collectSummaryFields(std::vector<RDSummaryFieldDefinition*>& summaries) const
{
    for (const auto& section : m_sections)
        section->collectSummaryFields(summaries);
}

// --- Storage

KTRecordLayout RDAreaId::pairLayout()
{
    static constexpr KTRecordField fields[] = {stored<&RDAreaId::kind>("kind"), stored<&RDAreaId::index>("index")};
    return {.type = RecordType::areaPairId, .level = 1, .fields = fields};
}

KTRecordLayout RDAreaId::layout()
{
    static constexpr KTRecordField fields[] = {
        innerRecord<&RDAreaId::pairLayout>("pair"),
        stored<&RDAreaId::isHeader>("isHeader"),
    };
    return {.type = RecordType::areaId, .level = 1, .fields = fields};
}

KTCode RDArea::storeSectionCount(KTRecordArchive& archive) const
{
    // The limit matches the 16-bit m_index of a section.
    return storeCount(archive, m_sections.size(), UINT16_MAX);
}

KTRecordLayout RDArea::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&RDArea::leastHeight>("leastHeight"),
        byHand<&RDArea::storeSectionCount, &RDArea::loadSectionCount>("sectionCount"),
        nameField(),
        stored<&RDArea::xmlTag>("xmlTag"),
        stored<&RDArea::flagsSectionTags>("flagsSectionTags"),
    };
    return {.type = RecordType::area, .level = 4, .fields = fields};
}

static constexpr KTRecordLayout endLayout {.type = RecordType::endOfArea, .level = 0};

// load reads in exactly this order, so a change here needs the same change there.
KTCode RDArea::store(KTRecordArchive& archive)
{
    TRY(storeRecord(archive, layout(), this));
    TRY(storeRecord(archive, getAreaId()));
    TRY(options.store(archive));
    for (const auto& section : m_sections)
        TRY(section->store(archive));
    return storeRecord(archive, endLayout, this);
}

// The place in the file decides what an area is. Its stored identity is ignored.
KTCode RDArea::load(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, layout(), this));
    RDAreaId id;
    TRY(loadRecord(archive, id));
    TRY(options.load(archive));
    // Loading the options may have replaced their idea of which area they belong to, so it is set
    // again from the pair and the side.
    RDSectionOptionsInstance& values = options.change();
    values.areaKind = getKind();
    values.isHeader = isHeader();
    values.isSection = false;

    // Every area but the detail footer must have at least one section, and the detail footer must
    // have none. A group footer with a count of 0 is rejected, and so is a detail footer with a
    // count of 1.
    const bool hasSections = isHeader() || getKind() != RDAreaPairKind::detail;
    if (hasSections != (m_sectionsToLoad > 0))
        return KTRStoreError(codes::invalidTaggedRecord);
    for (; m_sectionsToLoad > 0; --m_sectionsToLoad) {
        RDSection& section = *m_sections.emplace_back(std::make_unique<RDSection>(*this));
        // The index is set before the section loads, so the section has its place by then.
        // Sections are appended in file order, which makes a full renumbering unnecessary.
        section.m_index = static_cast<std::uint16_t>(m_sections.size() - 1);
        TRY(section.load(archive));
    }
    return loadRecord(archive, endLayout, this);
}
