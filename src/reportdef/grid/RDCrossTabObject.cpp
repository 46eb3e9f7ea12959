/*
 * Creates, measures and loads the object that shows a cross-tab, and leaves its groups, cells and
 * summaries to the definition it owns. A new one comes from create(), a stored one from the
 * registered maker and then loadComponents(); on both paths enterReport() puts it on the report's
 * list, and the destructor takes it off. The geometry methods combine the style with what the
 * groups report about their headings. Group 0 of an axis is its grand total, so the lists for
 * fields and formulas start at group 1.
 */
#include "reportdef/grid/RDCrossTabObject.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/reportobj/RDReportObjectRecords.h"

RDCrossTabObject::RDCrossTabObject(RDSection* section)
    : RDGridObject(section)
    , m_definition(std::make_unique<RDCrossTabDefinition>(*this))
{
}

RDCrossTabObject::~RDCrossTabObject()
{
    // Dependents are told while the definition and its groups still exist, since members are
    // destroyed only after this body.
    changed(KTChange::goingAway);
    // Null if enterReport() has not run, for example when loadComponents() refused the object at
    // its first check.
    if (m_listedIn)
        std::erase((*m_listedIn).crossTabs, this);
}

void RDCrossTabObject::registerMaker()
{
    registerReportObjectMaker(RecordType::crossTabObject,
        []() -> std::unique_ptr<RDReportObject> { return std::make_unique<RDCrossTabObject>(); });
}

void RDCrossTabObject::enterReport()
{
    // The pointer is kept so that the destructor uses this same list, whatever getReport() returns
    // by then. Both callers have checked that the report is not null.
    m_listedIn = getReport();
    (*m_listedIn).crossTabs.push_back(this);
}

KTResult<std::unique_ptr<RDCrossTabObject>> RDCrossTabObject::create(RDSection& section)
{
    auto crossTab = std::make_unique<RDCrossTabObject>(&section);
    const RDReportDefinition* report = crossTab->getReport();
    // Takes the lowest free number: with 1, 2 and 4 in use the loop stops at 3. With 1 to 255 in
    // use it stops at 256, which no longer fits the 8 bits of the id.
    int id = 1;
    while (report && report->findCrossTab(id))
        ++id;
    if (!report || id > UINT8_MAX)
        return KTRStoreError(codes::notSupported);
    crossTab->m_gridId = static_cast<std::uint8_t>(id);
    // From here on the destructor undoes the entry if inserting a group fails below.
    crossTab->enterReport();
    crossTab->m_objectFormat.change().canGrow = true;
    crossTab->m_objectFormat.change().keepTogether = false; // as after opening its report
    crossTab->fitsNames = true;
    // The first group of each axis becomes its grand total. The other methods rely on it being
    // there, as they read group 0 without a check.
    for (const RDGridAxis axis : bothAxes)
        TRY(crossTab->m_definition->insertGroup(std::make_unique<RDCrossTabGroup>(*crossTab, axis)));
    return crossTab;
}

KTString RDCrossTabObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::crossTabObject); }

// --- Content

std::span<RDGroupOptions* const> RDCrossTabObject::getGroupOptions(RDGridAxis axis) const
{
    // The span points into this member, so it outlives the call. Each axis has its own list, so
    // those of the rows and the columns can be held together, but the next call for the same axis
    // writes into the same list.
    std::vector<RDGroupOptions*>& options = m_groupOptions[axis];
    options.resize(m_definition->getNGroups(axis));
    // List index 0 is group 1, the outermost, because group 0 is the grand total.
    for (std::size_t i = 0; i < options.size(); ++i)
        options[i] = &m_definition->getGroup(axis, i + 1).options;
    return options;
}

KTString RDCrossTabObject::getGroupName(bool ofRow, std::size_t index) const
{
    const RDGridAxis axis = ofRow ? RDGridAxis::rows : RDGridAxis::columns;
    return index < m_definition->getNGroups(axis) ? m_definition->getGroup(axis, index + 1).getName() : KTString();
}

void RDCrossTabObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDGridObject::visitConditionFormulas(visit);
    m_definition->visitGroupFields(visit);
}

// --- Geometry

// A line beside a hidden grand total takes no room from the others of its family.
Twips RDCrossTabObject::getLineWidth(RDGridLine kind) const
{
    for (const RDGridAxis axis : bothAxes) {
        // For the columns, forAxis() turns a kind into its counterpart among the rows, so the four
        // names below serve both axes.
        const RDGridLine ofRows = forAxis(axis, kind);
        const bool separatesGroups = ofRows == rowLabelsHorizontal || ofRows == cellsHorizontal
            || ofRows == totalRowInCells || ofRows == totalRowInLabels;
        // One visible line, beside the labels or in the cells, keeps the width for all four kinds.
        // It drops to 0 only if the grand total is hidden and neither line shows.
        if (separatesGroups && style.hidesGrandTotal(axis) && !style.isLineVisible(forAxis(axis, rowLabelsHorizontal))
            && !style.isLineVisible(forAxis(axis, cellsHorizontal)))
            return 0;
    }
    return RDGridObject::getLineWidth(kind);
}

RDGridLength RDCrossTabObject::getIndentedLabelExtent(RDGridAxis axis) const
{
    // Indented labels share one strip, and each shown level starts one indent further in. With an
    // indent of 200, a grand total of 1000 and groups of 900 and 800 need 1000, 1100 and 1200, so
    // the strip is 1200 before lines and summary labels.
    RDGridLength extent = 0;
    RDGridLength shownLevels = 0;
    for (const auto& group : m_definition->getGroups(axis)) {
        const bool isGrandTotal = group->getIndex() == 0;
        // A hidden level is skipped before it is counted, so the levels inside it move out by one
        // indent.
        if (isGrandTotal ? style.hidesGrandTotal(axis) : group->suppressesSubtotal())
            continue;
        if (const RDGridLength own = isGrandTotal ? group->getTotalLabelExtent() : group->getHeaderFieldExtent();
            own > 0)
            extent = std::max(extent, shownLevels * style.labelIndent[axis] + own);
        // A shown level without any extent still counts, and so still indents those after it.
        ++shownLevels;
    }
    extent += axis == RDGridAxis::rows ? getLineWidth(rowLabelsTop) + getLineWidth(rowLabelsLeft)
                                       : getLineWidth(columnLabelsBottom) + getLineWidth(rowLabelsRight);
    // The room for summary labels is added once, from group 0, and not for each level.
    return extent + m_definition->getGroup(axis, 0).getSummaryLabelRoom();
}

RDGridLength RDCrossTabObject::getLabelExtent(RDGridAxis axis) const
{
    if (style.indentLabels[axis])
        return getIndentedLabelExtent(axis);
    // Starts from the full header and takes off each suppressed label with the line beside it.
    RDGridLength extent = across(axis, getHeaderSize());
    // Leaves out the grand total at 0 and the innermost group, whose level equals getNGroups():
    // with two groups only level 1 is looked at.
    for (std::size_t level = 1; level < m_definition->getNGroups(axis); ++level) {
        if (const RDGridGroup& group = m_definition->getGroup(axis, level); group.suppressesLabel())
            extent -= group.getHeaderFieldExtent() + getLineWidth(forAxis(axis, rowLabelsVertical));
    }
    return extent;
}

// --- Storage

KTCode RDCrossTabObject::storeTotalLineFlags(KTRecordArchive& archive) const
{
    for (const bool flag : style.totalLineFlags)
        TRY(archive.store(flag));
    return success;
}

// They stand in for the last four line styles, which older files lack.
KTCode RDCrossTabObject::loadTotalLineFlags(KTRecordArchive& archive)
{
    static constexpr RDGridLine kinds[] = {totalColumnInCells, totalColumnInLabels, totalRowInCells, totalRowInLabels};
    // Stops where the record ends, so flags that an older file lacks leave the style and its lines
    // as they were. Entry i of the kinds belongs to flag i, in the order in which
    // storeTotalLineFlags() writes them.
    for (std::size_t i = 0; i < std::size(kinds) && archive.getNBytesLeftInRecord() > 0; ++i) {
        TRY(archive.load(style.totalLineFlags[i]));
        style.lineStyles.setDrawn(kinds[i], style.totalLineFlags[i]);
    }
    return success;
}

KTRecordLayout RDCrossTabObject::getLayout() const
{
    using CrossTab = RDCrossTabObject;
    constexpr auto ownStyle = &RDGridObject::style;
    static constexpr KTRecordField fields[] = {
        innerRecord<&CrossTab::gridLayout>("grid"),
        storedInside<ownStyle, &RDGridStyle::suppressColumnGrandTotals>("suppressColumnGrandTotals"),
        storedInside<ownStyle, &RDGridStyle::suppressRowGrandTotals>("suppressRowGrandTotals"),
        storedInside<ownStyle, &RDGridStyle::indentedLabelWidth>("indentedLabelWidth"),
        storedInside<ownStyle, &RDGridStyle::spareSetting>("spareSetting"),
        byHand<&CrossTab::storeTotalLineFlags, &CrossTab::loadTotalLineFlags>("totalLineFlags"),
        storedInside<ownStyle, &RDGridStyle::showSummaryLabels>("showSummaryLabels"),
        reserved<std::uint16_t {0}>(),
        reservedText(),
        reserved<std::int16_t {0}>(),
    };
    return objectLayout(RecordType::crossTabObject, 2, fields, RecordType::endOfCrossTabObject);
}

KTRecordType RDCrossTabObject::getColumnRecordType() const { return RecordType::crossTabColumn; }

KTCode RDCrossTabObject::loadComponents(KTRecordArchive& archive)
{
    // The id must be checked before enterReport(), or the search would find this object itself.
    if (!getReport() || getReport()->findCrossTab(m_gridId))
        return KTRStoreError(codes::invalidTaggedRecord);
    enterReport();
    TRY(RDGridObject::loadComponents(archive));
    // Cross-tabs have no inactive groups, and always their grand totals.
    const bool isWhole =
        !m_definition->getCells().empty() && std::ranges::all_of(m_definition->getAllGroups(), &RDGridGroup::isActive);
    // A refused object is already on the report's list and leaves it when it is destroyed.
    return isWhole ? success : KTRStoreError(codes::invalidTaggedRecord);
}

KTCode RDCrossTabObject::finishLoading()
{
    TRY(m_definition->finishLoading());
    return RDGridObject::finishLoading();
}
