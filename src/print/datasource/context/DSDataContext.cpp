/*
 * Walks over the records of a data source with one record read ahead, because the groups that a
 * record ends are known only once its successor shows which groups it starts. A move to a saved
 * position rebuilds the records from their numbers and flags; a step rotates them, reads the new
 * next one, derives the group end of the current one and then tells the observer. A hierarchy
 * record may stand in for the current record's values until the next step, which first carries its
 * print-time values back. Record numbers here count from the first record of the source's view,
 * while group nodes count from the start of the data.
 */
#include "print/datasource/context/DSDataContext.h"

#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSErrors.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

namespace {

void saveEntry(DSRecordPosition::Entry& entry, const SRRecord* record)
{
    if (!record) {
        // Clears what an earlier position may have left in the entry.
        entry = {};
        return;
    }
    entry.recordNumber = record->recordNumber;
    entry.isGroupStart = record->isGroupStart;
    entry.isGroupEnd = record->isGroupEnd;
    entry.groupStartLevel = record->groupStartLevel;
    entry.groupEndLevel = record->groupEndLevel;
    entry.hierarchyPositions = record->hierarchyLevels;
}

// The record number isn't copied, since the record has already been read by it.
void restoreEntry(SRRecord& record, const DSRecordPosition::Entry& entry)
{
    record.isGroupStart = entry.isGroupStart;
    record.isGroupEnd = entry.isGroupEnd;
    record.groupStartLevel = entry.groupStartLevel;
    record.groupEndLevel = entry.groupEndLevel;
    record.hierarchyLevels = entry.hierarchyPositions;
}

// Returns whether the record starts a group of that level which continues after it.
bool opensGroup(const SRRecord& record, std::uint16_t level)
{
    // For level 2, a record that starts groups from level 1 qualifies, unless it also ends groups
    // from level 2 or further out: then the group is this one record and there is nothing to skip.
    // An end from level 3 still leaves group 2 open.
    return record.isGroupStart && record.groupStartLevel <= level
        && (!record.isGroupEnd || level < record.groupEndLevel);
}

} // namespace

KTRef<DSDataContext> DSDataContext::create(DSDataSourceBase& source)
{
    // The context works on the source's own variables, not on a copy as createLookAhead does.
    return new DSDataContext(source, &source.getFormulaVariables());
}

DSDataContext::DSDataContext(DSDataSourceBase& source, KTRef<FLFormulaVariableValueSet> variables)
    : m_dataSource(&source)
    , m_reader(&source.getReader())
    , m_variables(std::move(variables))
{
    // The pointers to the source and its reader don't keep them alive; this registration brings
    // the notice that clears them.
    source.addDependent(*this);
}

DSDataContext::~DSDataContext() = default;

void DSDataContext::dependeeChanged(KTObject&, const KTChange& change)
{
    if (change.code != KTChange::goingAway)
        return;
    // Without records isEndOfData() is true, which is what several methods test before they use
    // m_dataSource.
    dropRecords();
    m_dataSource = nullptr;
    m_reader = nullptr;
}

void DSDataContext::dropRecords() { m_previous = m_current = m_next = m_hierarchyRecord = nullptr; }

bool DSDataContext::checkCancel() { return m_dataSource && m_dataSource->checkForInterruption(); }

// --- Moving to a saved position

KTCode DSDataContext::moveTo(
    const DSRecordPosition& saved, const FLFormulaVariableValueSet* variables, DSStatusSink* sink, LastLevel lastLevel)
{
    TRY(moveToKeepingVariables(saved, sink, lastLevel));
    TRY_AS(codes::moveToPositionFailed, prepareFormulaVariables(variables));
    return success;
}

KTCode DSDataContext::moveToKeepingVariables(const DSRecordPosition& saved, DSStatusSink* sink, LastLevel lastLevel)
{
    dropRecords();
    // After the source is gone, a move succeeds and leaves the context at the end of data.
    if (!m_dataSource)
        return success;
    if (!m_reader->getRecordLayout()) // there was no change check yet
        return withCause(codes::moveToPositionFailed, KTRStoreError(codes::notSupported));
    TRY_AS(codes::moveToPositionFailed, position(saved, sink, lastLevel));
    return success;
}

KTCode DSDataContext::position(const DSRecordPosition& saved, DSStatusSink* sink, LastLevel lastLevel)
{
    // The counter is set first because the shown numbers derive from it. With a counter of 4, the
    // previous record is shown as 4, the current as 5 and the next as 6.
    m_recordCounter = saved.recordCounter;
    m_groupCounter = saved.groupCounter;
    groupLevel = saved.groupLevel;
    m_isHierarchyRecordRejected = false;

    if (saved.previous.isSet())
        m_previous = TRY(restoreRecord(saved.previous, m_recordCounter, sink));
    m_current = TRY(restoreRecord(saved.current, m_recordCounter + 1, sink));
    numberCurrentRecord();
    if (m_current->isEndOfData)
        return success;

    if (saved.next.isSet()) {
        m_next = TRY(restoreRecord(saved.next, m_recordCounter + 2, sink));
    } else {
        // Skipping applies only when reading starts anew. After a restored current record, the one
        // that directly follows is read.
        if (saved.current.isSet())
            lastLevel.reset();
        m_next = SRRecord::create(*m_reader);
        TRY(readNext(sink, lastLevel));
    }
    auto level = static_cast<std::uint16_t>(groupLevel);
    // A position stores only that a hierarchy record was in use. It is found again from the group
    // level and from the hierarchy positions that were just restored into the current record.
    return saved.usesHierarchyRecord && level > 0 ? selectHierarchyRecord(level, getHierarchyPosition(level)) : success;
}

// The records of a position passed the group selection when they were first reached.
KTResult<KTRef<SRRecord>> DSDataContext::restoreRecord(
    const DSRecordPosition::Entry& entry, std::uint32_t shownNumber, DSStatusSink* sink)
{
    KTRef<SRRecord> record = SRRecord::create(*m_reader);
    setNumber(*record, FLSpecialField::recordNumber, shownNumber);
    setContentLocale(*record);
    if (!entry.isSet()) {
        // Only the current record gets here with an unset entry, which means the start: record 0,
        // or a later one if the group selection rejects it.
        TRY(readRecord(*record, 0, Selection::tested, sink));
    } else {
        TRY(readRecord(*record, entry.recordNumber, Selection::skipped, sink));
        // The flags come from the position because a restored record isn't compared with its
        // neighbours.
        restoreEntry(*record, entry);
    }
    return record;
}

// Print-time values and formula variables aren't part of a position; who needs them has to save
// them separately.
void DSDataContext::savePosition(DSRecordPosition& saved) const
{
    saveEntry(saved.previous, m_previous.get());
    saveEntry(saved.current, m_current.get());
    saveEntry(saved.next, m_next.get());
    saved.recordCounter = m_recordCounter;
    saved.groupCounter = m_groupCounter;
    saved.groupLevel = groupLevel;
    saved.usesHierarchyRecord = static_cast<bool>(m_hierarchyRecord);
}

// --- Moving on

KTCode DSDataContext::moveToNextRecord(DSStatusSink* sink, LastLevel lastLevel)
{
    // The next record is asked because the step makes it the current one. The outer level wins: a
    // mark at 1 with a given level of 3 results in 1, and so does a mark at 3 with a given level
    // of 1.
    if (m_next && m_next->markedLevel != SRRecord::noLevel && (!lastLevel || m_next->markedLevel < *lastLevel))
        lastLevel = m_next->markedLevel;
    TRY_AS(codes::moveToNextRecordFailed, step(sink, lastLevel));
    return success;
}

KTCode DSDataContext::advanceRecord(DSStatusSink* sink, LastLevel lastLevel)
{
    if (m_current && !m_current->isEndOfData) {
        // This has to happen before the step, while the record is still the current one. The
        // returned bytes aren't needed here.
        for (RDFormulaFieldDefinition* formula : m_reader->getReportState()->getPreEvaluatedFormulas())
            TRY_AS(codes::previousValueFailed, getValueBytes(*formula));
    }
    TRY_AS(codes::moveToNextRecordFailed, step(sink, lastLevel));
    return success;
}

KTCode DSDataContext::moveAhead() { return step(nullptr, {}); }

KTCode DSDataContext::step(DSStatusSink* sink, LastLevel lastLevel)
{
    // Comes before the rotation, since it writes the values back into the record that is still
    // current.
    leaveHierarchyRecord();

    // The three record objects take turns.
    std::swap(m_previous, m_current);
    // Records 4, 5 and 6 become 5, 6 and the object that held 4, which readNext then fills with
    // the record after 6.
    std::swap(m_current, m_next);
    ++m_recordCounter;
    if (!m_current || m_current->isEndOfData) {
        // The counter has moved on even here, but no group is counted and the observer isn't told.
        m_next = nullptr;
        return success;
    }
    if (!m_next)
        m_next = SRRecord::create(*m_reader);

    m_current->carryPrintTimeValues(*m_previous, SRRecord::Carry::withFormulas);
    // A record counts once, however many levels it starts.
    if (m_current->isGroupStart)
        ++m_groupCounter;
    TRY(readNext(sink, lastLevel));
    return m_observer ? m_observer->recordChanged(*this) : success;
}

// Reads the record that follows the current one. That decides which groups the current one ends.
KTCode DSDataContext::readNext(DSStatusSink* sink, LastLevel lastLevel)
{
    std::uint32_t number = m_current->recordNumber + 1;
    const bool skips = lastLevel && opensGroup(*m_current, *lastLevel);
    // A count of moves would leave out the skipped records. If one step led from record 10 to 14,
    // the counter stands at 11 and is corrected to 14.
    if (lastLevel)
        m_recordCounter = m_current->recordNumber;
    if (skips) {
        // The end of the group is known only when all of its rows have been read. The reader
        // expects a number that counts from the start of the data.
        TRY(m_reader->readUntilGroupIsComplete(
            *lastLevel, m_dataSource->getFirstRecordNumber() + m_current->recordNumber, sink));
        // The maximum makes sure that the cursor moves on. From record 10 in a group that ends at
        // 14, it goes to 14; in a group of one record, or one that isn't found, getGroupEndRecord
        // returns 10 and the cursor goes to 11.
        number = std::max(number, getGroupEndRecord(m_current->recordNumber, *lastLevel));
    }
    numberCurrentRecord();

    m_next->carryPrintTimeValues(*m_current, SRRecord::Carry::withoutFormulas);
    setNumber(*m_next, FLSpecialField::recordNumber, m_recordCounter + 2);
    TRY(readRecord(*m_next, number, Selection::tested, sink));
    m_next->wasSkippedTo = skips;
    deriveGroupEnd();
    // After a skip, both sides of a group boundary have to name the same level, so the next record
    // takes over the level at which the current one ends.
    if (skips && !m_next->isEndOfData && m_current->isGroupEnd)
        m_next->setGroupStartLevel(m_current->groupEndLevel);
    return success;
}

KTCode DSDataContext::readRecord(SRRecord& record, std::uint32_t number, Selection selection, DSStatusSink* sink)
{
    DSRecordWalk walk {.testsGroupSelection = selection == Selection::tested};
    return m_dataSource->getRecord(number, record, sink, walk);
}

// The end level can only move outwards: if the current record ends groups from level 3 and the
// next starts them from 1, it becomes 1, but an end at 1 stays when the next starts at 3. At the
// end of data, groups end up to the drill-down level, or up to the whole report if all headers are
// shown.
void DSDataContext::deriveGroupEnd()
{
    if (m_next->isEndOfData) {
        const bool showsAll = m_dataSource->getDefinitionInterface().getDefinition().getShowAllHeadersOnDrillDown();
        m_current->setGroupEndLevel(showsAll ? 0 : m_dataSource->getDrillDownLevel());
    } else if (m_next->isGroupStart && (!m_current->isGroupEnd || m_next->groupStartLevel < m_current->groupEndLevel)) {
        m_current->setGroupEndLevel(m_next->groupStartLevel);
    }
}

KTResult<KTRef<DSRecordCursor>> DSDataContext::createLookAhead()
{
    if (!m_dataSource)
        return KTRStoreError(codes::notSupported);
    // Without an owner, the copy keeps shared variables to itself.
    auto variables = FLFormulaVariableValueSet::create(*m_variables, FLFormulaVariableValueSet::Kind::printing);
    variables->setOwner(nullptr);
    const KTRef<DSDataContext> copy(new DSDataContext(*m_dataSource, std::move(variables)));
    DSRecordPosition here;
    savePosition(here);
    // Moving with moveTo would set the variables that were just copied back to those of the start
    // of printing.
    TRY(copy->moveToKeepingVariables(here));
    // The position carries only numbers and flags, so the print-time values of the current record
    // are handed over separately.
    if (m_current && copy->m_current)
        copy->m_current->restoreValues(m_current->saveValues());
    return KTRef<DSRecordCursor>(copy);
}

// --- The current record

std::uint32_t DSDataContext::getRecordNumber() const { return m_current ? m_current->recordNumber : 0; }

bool DSDataContext::isLastRecordShown() const
{
    if (m_current && m_current->recordNumber != 0 && (m_previous || m_next))
        return false;
    return isEndOfData();
}

std::optional<std::uint16_t> DSDataContext::getRecordGroupLevel() const
{
    return m_current && m_current->markedLevel != SRRecord::noLevel ? std::optional(m_current->markedLevel)
                                                                    : std::nullopt;
}

void DSDataContext::markGroupBoundaries()
{
    if (m_current)
        m_current->isGroupStart = m_current->isGroupEnd = true;
}

// --- Groups

KTResult<std::optional<DSGroupNodeRef>> DSDataContext::getGroupNode(std::uint16_t level)
{
    // This also covers a destroyed source, as the records are dropped with it.
    if (isEndOfData())
        return std::nullopt;
    return m_dataSource->getGroupIterator(level, getValueRecord()->recordNumber);
}

KTResult<DSGroupPath> DSDataContext::getGroupPath(std::uint16_t level)
{
    std::optional<DSGroupNodeRef> group = TRY(getGroupNode(level));
    return group ? m_dataSource->getGroupPath(*group) : DSGroupPath();
}

KTResult<KTString> DSDataContext::getGroupName(std::uint16_t level)
{
    // Level 0 is the whole report and has no group name.
    if (!m_dataSource || level == 0 || level >= m_dataSource->getDefinitionInterface().getNGroupLevels())
        return KTRStoreError(codes::notSupported);
    std::optional<DSGroupNodeRef> group = TRY(getGroupNode(level));
    return group ? group->getGroupName() : KTString();
}

std::optional<DSGroupNodeRef> DSDataContext::findGroup(std::uint16_t level, std::uint32_t recordNumber)
{
    if (!m_dataSource)
        return std::nullopt;
    DSDataSourceBase::GroupNode group = m_dataSource->getGroupIterator(level, recordNumber);
    // A failed lookup counts as no group, so callers fall back instead of passing on an error.
    return group.succeeded() ? *group : std::nullopt;
}

// In a drill-down view, an outer group reaches beyond the records that the view shows.
std::uint32_t DSDataContext::getGroupEndRecord(std::uint32_t recordNumber, std::uint16_t level)
{
    std::optional<DSGroupNodeRef> group = findGroup(level, recordNumber);
    if (!group)
        return recordNumber;
    // With a view that begins at record 100 and a group of 30 records from 90 on, the end is 90 +
    // 30 - 100 = 20, one past the last record. If the view has only 15 records, the minimum makes
    // 14 the last one.
    const std::uint32_t end =
        group->getFirstRecordNumber() + group->getRecordCount() - m_dataSource->getFirstRecordNumber();
    return std::min(end, m_dataSource->getNRecordsTotalled()) - 1;
}

// --- Hierarchical groups

std::int32_t DSDataContext::getHierarchyPosition(std::uint16_t level) const
{
    return m_current && level < m_current->hierarchyLevels.size() ? m_current->hierarchyLevels[level] : -1;
}

void DSDataContext::setHierarchyPosition(std::uint16_t level, std::int32_t position)
{
    if (m_current)
        m_current->setHierarchyLevel(level, position);
}

DSDataContext::HierarchyDepth DSDataContext::getHierarchyDepth(std::uint16_t level)
{
    std::optional<DSGroupNodeRef> group = isEndOfData() ? std::nullopt : findGroup(level, m_current->recordNumber);
    // At the end of data or without a group, the depth is 0 and counts as found; isFound is false
    // only for a group that isn't hierarchical.
    if (!group)
        return {};
    if (!group->getHierarchyLevel())
        return {.isFound = false};

    auto depth = static_cast<std::int32_t>(*group->getHierarchyLevel());
    // A view drilled down into this very level doesn't close the hierarchy levels above its own
    // limit.
    const std::int32_t base =
        level == m_dataSource->getDrillDownLevel() ? m_dataSource->getHierarchyLimit().value_or(0) : 0;
    std::int32_t remaining = base; // the depth at which the next record continues
    if (!isOnLastRecord()) {
        std::optional<DSGroupNodeRef> next = findGroup(level, m_next->recordNumber);
        // The next record continues the hierarchy only below the same parent group. At depth 3, a
        // next record at depth 1 closes 2 levels, the end of the data closes all 3 when the base
        // is 0, and a next record at depth 4 gives -1.
        if (next && next->getParent() == group->getParent())
            remaining = std::max(base, static_cast<std::int32_t>(next->getHierarchyLevel().value_or(0)));
    }
    return {.depth = depth, .closingCount = depth - remaining};
}

KTCode DSDataContext::selectHierarchyRecord(std::uint16_t level, std::int32_t position)
{
    m_isHierarchyRecordRejected = false;
    // Groups outside the one that the view was drilled down into have no record to offer here.
    if (position < 0 || isEndOfData() || level < m_dataSource->getDrillDownLevel())
        return success;
    std::optional<DSGroupNodeRef> group = TRY(m_dataSource->getGroupIterator(level, m_current->recordNumber, position));
    if (!group)
        return success;
    const std::uint32_t base = m_dataSource->getFirstRecordNumber();
    const std::uint32_t first = std::max(group->getFirstRecordNumber(), base) - base;
    std::uint32_t last = first + group->getRecordCount() - 1;
    if (first <= m_current->recordNumber && m_current->recordNumber <= last)
        return success; // the current record's own group

    KTRef<SRRecord> record = SRRecord::create(*m_reader);
    // The record starts with the print-time values reached so far, and leaveHierarchyRecord hands
    // them back, so that nothing computed in between is lost.
    record->carryPrintTimeValues(*getValueRecord(), SRRecord::Carry::withFormulas);
    // The search runs backwards from the node's last record and no further than its first. If it
    // leaves that range, the node counts as rejected.
    DSRecordWalk walk {.isForward = false, .limit = first};
    TRY(m_dataSource->getRecord(last, *record, nullptr, walk));
    m_isHierarchyRecordRejected = walk.leftRange;
    record->setGroupEndLevel(level);
    m_hierarchyRecord = std::move(record);
    return success;
}

void DSDataContext::leaveHierarchyRecord()
{
    // m_current exists whenever a hierarchy record does, as both are dropped together.
    if (m_hierarchyRecord)
        m_current->carryPrintTimeValues(*m_hierarchyRecord, SRRecord::Carry::withFormulas);
    m_hierarchyRecord = nullptr;
    m_isHierarchyRecordRejected = false;
}

std::int32_t DSDataContext::getHierarchyLevel(std::int32_t groupingLevel)
{
    // The range is tested before the cast to 16 bits, which would turn 65537 into level 1.
    return groupingLevel < 0 || groupingLevel > maxGroupLevels
        ? -1
        : getHierarchyPosition(static_cast<std::uint16_t>(groupingLevel));
}

std::int32_t DSDataContext::countHierarchicalChildren(std::int32_t level)
{
    // -1 means that there is no hierarchy to ask about, as opposed to 0 for a node without
    // children.
    if (level < 1 || level > maxGroupLevels || isEndOfData())
        return -1;
    std::optional<DSGroupNodeRef> group = findGroup(static_cast<std::uint16_t>(level), getValueRecord()->recordNumber);
    return group && group->getHierarchyLevel() ? static_cast<std::int32_t>(group->getHierarchyChildCount()) : -1;
}

std::uint16_t DSDataContext::getDrillDownGroupLevel() { return m_dataSource ? m_dataSource->getDrillDownLevel() : 0; }
