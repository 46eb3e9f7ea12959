// Finding the groups of a data source, and the drill-down views that show one of them.

#include "ktlib/archive/KTRecordArchive.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSDrillDownDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSReportParameters.h"
#include "print/totaller/DSGroupTree.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"

using GroupNode = DSDataSourceBase::GroupNode;

// Finds groups by record or by path in the reader's totaller, and gives a drill-down view its part
// of the reader's records. Numbers and paths exist in two forms: a view counts records from its
// own start, and a reader with its own drill-down query counts groups from the one it has read.
// The lookups convert to the reader's form and getGroupPath converts back. A drill-down view looks
// up its range, lets the reader find the record, and then changes the number and group levels to
// fit the view.
static GroupNode wrapFailure(GroupNode node)
{
    return node.failed() ? KTRStoreError(codes::groupLookupFailed, node.code()) : node;
}

// The record number is that of this data source, and a negative position asks for the group itself
// instead of a hierarchy ancestor. Having no totaller, or a record beyond the totalled ones, gives
// an empty result and not a failure.
GroupNode DSDataSourceBase::getGroupIterator(std::uint16_t level, std::uint32_t recordNumber, std::int32_t position)
{
    DSTotaller* totaller = TRY(getReader().getTotaller());
    const std::uint32_t number = getFirstRecordNumber() + recordNumber;
    if (!totaller || number >= totaller->getRecordCount())
        return std::nullopt;
    auto node = TRY(wrapFailure(totaller->getNodeForRecord(level, number)));
    if (node && position >= 0)
        return node->getHierarchyAncestor(static_cast<std::uint32_t>(position));
    return node;
}

// A drill-down with a query of its own has read one group alone, which is therefore its first at each outer level.
static DSGroupPath toRelativeGroupPath(DSGroupPath path, const DSDataSource& reader)
{
    // If the reader's drill-down path is 3, 2, then the report's path 3, 2 becomes 0, 0.
    for (std::uint16_t level = 1; level <= path.getNLevels(); ++level)
        path.setAt(level, path.getAt(level) - reader.getDrillDownGroupPath().getAt(level));
    return path;
}

// Expects a path of the whole report, as getGroupPath returns it, so a path from one data source
// can be looked up in another.
GroupNode DSDataSourceBase::getGroupIteratorForPath(const DSGroupPath& path)
{
    DSTotaller* totaller = TRY(getReader().getTotaller());
    if (!totaller)
        return std::nullopt;
    return wrapFailure(totaller->getNodeForPath(toRelativeGroupPath(path, getReader())));
}

DSGroupPath DSDataSourceBase::getGroupPath(const DSGroupNodeRef& node) const
{
    const DSGroupPath& base = getReader().getDrillDownGroupPath();
    DSGroupPath path = node.getGroupPath();
    // Undoes toRelativeGroupPath, and the two must stay in step.
    for (std::uint16_t level = 1; level <= path.getNLevels(); ++level)
        path.setAt(level, path.getAt(level) + base.getAt(level));
    return path;
}

bool DSDataSourceBase::mayHideRecords() const
{
    const RDReportDefinition& definition = m_definition->getDefinition();
    const RDFormulaFieldDefinition& extraSelection = definition.getExtraSelectionFormula();
    // These are the conditions that isShown and testGroupSelection apply. One that is added there
    // must be added here too, or isGroupShown will report hidden groups as shown.
    return definition.getGroupSelectionFormula().hasCode() || (extraSelection.hasCode() && extraSelection.isPrintTime())
        || !m_parameters->getAlerts().empty();
}

KTResult<bool> DSDataSourceBase::isGroupShown(const DSGroupNodeRef& group)
{
    if (!mayHideRecords())
        return true;
    std::uint32_t number = group.getFirstRecordNumber();
    // The walk may go no further than the last record of the group and its descendants: 4 records
    // from 10 on give a limit of 13.
    DSRecordWalk walk {.limit = number + group.getRecordCountWithDescendants() - 1};
    const KTRef<SRRecord> record = SRRecord::create(getReader());
    TRY(getReader().getRecord(number, *record, nullptr, walk));
    // One record that passes is enough. The end of the data means that the walk found none within
    // the limit.
    return !record->isEndOfData;
}

KTCode DSDataSourceBase::exportTotaller(KTRecordArchive& archive, DSGroupTreeRequest request)
{
    DSTotaller* totaller = TRY_AS(codes::exportTotallerFailed, getReader().getTotaller());
    // The group lookups take a missing totaller as no result, but an export can't go on without
    // one.
    if (!totaller)
        return KTRStoreError(codes::exportTotallerFailed);
    DSGroupTreeSettings settings {.includesGroupTree = m_definition->getDefinition().options.includesGroupTree,
        .hasSeveralDataSets = m_manager.getReadingRanges().size() > 1,
        .drillDownOffsets = getReader().getDrillDownGroupPath()};
    // Set only when records can be hidden, since each call asks the reader for a record.
    if (mayHideRecords())
        settings.isShown = [this](const DSGroupNodeRef& group) { return isGroupShown(group); };
    for (const RDGroupAreaPair* group : m_definition->getGroupAreaPairs()) {
        settings.levelsWithAreaFlag[group->getGroupLevel()] = group->isSuppressed();
        settings.flaggedAreaPairs[group->getGroupLevel()] = group->isHiddenForDrillDown();
    }
    // The start path is given for the whole report, while the totaller knows only the reader's
    // groups.
    if (request.startPath)
        request.startPath = toRelativeGroupPath(*request.startPath, getReader());
    TRY_AS(codes::exportTotallerFailed, writeGroupTree(archive, *totaller, request, settings));
    return archive.flush();
}

// --- Drill-down

bool DSDataSourceBase::isDrillDown() const { return m_parameters->getDrillDownParameters() != nullptr; }
// Tells a drill-down that reads its own records from one that shows a part of another data
// source's records.
bool DSDataSourceBase::isOwnDrillDownView() const { return isDrillDown() && getKind() == Kind::reading; }
const DSGroupPath& DSDataSourceBase::getDrillDownGroupPath() const { return m_parameters->groupPath; }

std::uint16_t DSDataSourceBase::getDrillDownLevel() const
{
    // The group path decides if there is one. Otherwise the level from the drill-down parameters
    // counts, and 0 stands for none.
    if (const std::uint16_t levels = m_parameters->groupPath.getNLevels(); levels > 0)
        return levels;
    const DSDrillDownParameters* drillDown = m_parameters->getDrillDownParameters();
    return drillDown && drillDown->level != DSDrillDownParameters::noLevel ? drillDown->level : 0;
}

std::optional<std::int32_t> DSDataSourceBase::getHierarchyLimit()
{
    if (!isDrillDown() || !m_parent)
        return std::nullopt;
    // A view that has read its group by itself must ask the parent for it. One that shares the
    // reader can look up the group of its own first record.
    GroupNode node = isOwnDrillDownView() ? m_parent->getGroupIteratorForPath(getDrillDownGroupPath())
                                          : getGroupIterator(getDrillDownLevel(), 0);
    // A failed lookup gives no limit, the same as a group without a hierarchy level.
    std::optional<std::uint32_t> depth = node.succeeded() && *node ? (*node)->getHierarchyLevel() : std::nullopt;
    return depth ? std::optional(static_cast<std::int32_t>(*depth)) : std::nullopt;
}

KTResult<DSDataSourceBase*> DSDataSourceBase::getDataSourceForLevel(std::uint16_t level)
{
    DSDataSourceBase* source = this;
    // Climbs until the path is short enough: from a path of three levels, level 1 leads past the
    // parent with two levels to the one with one.
    while (source->m_parent && source->getDrillDownGroupPath().getNLevels() > level)
        source = source->m_parent.get();
    // A parent may be behind the current report, so it is checked for changes before it is handed
    // out.
    if (source != this)
        TRY(source->m_dataSet->checkForChanges(source));
    return source;
}

DSDrillDownDataSource::DSDrillDownDataSource(DataSourceManager& manager, const DSDataSet& dataSet,
    const DSDataSourceParameters& parameters, DSDataSource* reader)
    : DSDataSourceBase(manager, dataSet, parameters)
    , m_reader(reader)
{
}

// The path is looked up each time, because the group moves when the records are read or sorted again.
DSDrillDownDataSource::Records DSDrillDownDataSource::findRecords()
{
    // Without a path the view is a fixed range of records from the parameters, and an unknown
    // start gives an empty range.
    if (getDrillDownGroupPath().getNLevels() == 0) {
        const DSDrillDownParameters* drillDown = m_parameters->getDrillDownParameters();
        if (!drillDown || drillDown->firstRecord == DSDrillDownParameters::unknown)
            return {};
        // The count is capped so that first plus count still fits in 32 bits.
        return {drillDown->firstRecord, std::min(drillDown->recordCount, UINT32_MAX - drillDown->firstRecord)};
    }
    GroupNode node = getGroupIteratorForPath(getDrillDownGroupPath());
    if (node.failed() || !*node)
        return {};
    return {(*node)->getFirstRecordNumber(), (*node)->getRecordCountWithDescendants()};
}

KTCode DSDrillDownDataSource::handleReportChanges(DSReportState& state, const DSReportChanges& changes)
{
    TRY(DSDataSourceBase::handleReportChanges(state, changes));
    return checkParent();
}

// The number counts from the start of the view on the way in and out, and may change when the
// reader passes over records that are not shown.
KTCode DSDrillDownDataSource::getRecord(std::uint32_t& number, SRRecord& record, DSStatusSink* sink, DSRecordWalk& walk)
{
    sink = chooseSink(sink);
    // Comes before the range is looked up, since the group can be found only in what the reader
    // has totalled.
    if (!isDataValid())
        TRY(m_reader->startBackgroundProcessing(sink));
    auto [first, count] = findRecords();
    if (count == 0 && isDataValid())
        return KTRStoreError(codes::notSupported);

    // Past the end the caller gets success and a record marked as end of data, with the number it
    // asked for.
    walk.leftRange = number >= count;
    if (walk.leftRange) {
        record.setDataSource(*m_reader);
        record.clearPosition();
        record.isEndOfData = true;
        record.recordNumber = number;
        return success;
    }

    DSRecordWalk inReader = walk;
    // From 40 with 5 records, a limit of 2 becomes 42 and a limit of 100 becomes 44. Taking the
    // minimum before adding also keeps a very large limit from overflowing.
    inReader.limit = first + std::min(walk.limit, count - 1);
    std::uint32_t readerNumber = first + number;
    TRY(m_reader->getRecord(readerNumber, record, sink, inReader));
    // Going forward from 0, the record found is the first one shown, even if the reader skipped
    // some. Going backward it must be the very first. This has to be worked out before number is
    // overwritten below.
    const bool isFirst = number == 0 && (walk.isForward || readerNumber == first);
    walk.leftRange = inReader.leftRange;
    // Back to the view's own count: record 43 of the reader is 3 in a view that starts at 40.
    number = record.recordNumber = readerNumber - first;
    if (record.isEndOfData)
        return success;

    const std::uint16_t level = m_definition->getDefinition().getShowAllHeadersOnDrillDown() ? 0 : getDrillDownLevel();
    // The reader's levels describe its whole data. At the edges of the view the groups start and
    // end at the drill-down level, or at 0 when all headers are shown.
    if (isFirst)
        record.setGroupStartLevel(level);
    if (number + 1 >= count)
        record.setGroupEndLevel(level);
    return success;
}
