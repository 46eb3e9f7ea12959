/*
 * Keeps the groups of a report as nodes in memory and their totals packed in a temporary stream.
 * Records are numbered in report order, and runs map these numbers to positions in the data view.
 * While building, openGroup appends a node, addRecords extends the runs, and closeGroup writes the
 * totals; finish then links hierarchical groups. Queries look up nodes and runs by record number
 * and remember the last hit, so even reading changes state.
 */
#include "print/totaller/DSSpilledTotaller.h"

#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "print/totaller/DSPackedValues.h"

#include <numeric>

// Returns the index of the entry that holds the record. `last` is the result of the search before.
template <typename Entry>
static std::uint32_t locate(const std::vector<Entry>& entries, std::uint32_t recordNumber, std::uint32_t& last)
{
    // An index past the end counts as beginning after every record, which makes the last entry
    // open-ended.
    auto beginsAfter = [&](std::size_t index) {
        return index >= entries.size() || entries[index].firstRecord > recordNumber;
    };
    if (!beginsAfter(last) && beginsAfter(last + 1))
        return last;
    if (!beginsAfter(last + 1) && beginsAfter(last + 2))
        return ++last;
    // The first entry has to begin at or before the record, or the subtraction would go below
    // zero. With entries that begin at 0, 10 and 25, record 12 gives index 2 less 1, which is
    // entry 1.
    auto next = std::ranges::upper_bound(entries, recordNumber, {}, &Entry::firstRecord);
    return last = static_cast<std::uint32_t>(next - entries.begin() - 1);
}

// --- Levels

DSSpillLevel::DSSpillLevel(const DSSubtotalInfo& info, const std::shared_ptr<SRTempStorage>& storage)
    : m_info(info)
    , m_values(storage)
    , m_unpacked(info.summaries.size())
{
}

std::uint32_t DSSpillLevel::findNode(std::uint32_t recordNumber) { return locate(m_nodes, recordNumber, m_lastFound); }

void DSSpillLevel::linkHierarchy()
{
    // The nodes come parent first, and this stack holds the path to the current one. Whatever is
    // as deep as the new node or deeper is popped, and its descendants are the nodes in between.
    // For the levels 0, 1, 2, 1, 0 the first node is popped at index 4 and gets 4 - 0 - 1 = 3
    // descendants.
    std::vector<std::uint32_t> ancestors;
    // The extra round after the last node empties the stack, so the groups still open get their
    // counts.
    for (std::uint32_t index = 0; index <= m_hierarchy.size(); ++index) {
        const bool isEnd = index == m_hierarchy.size();
        for (const std::size_t depth = isEnd ? 0 : m_hierarchy[index].level; ancestors.size() > depth;
             ancestors.pop_back())
            m_hierarchy[ancestors.back()].descendantCount = index - ancestors.back() - 1;
        if (isEnd)
            break;
        m_hierarchy[index].parent = ancestors.empty() ? HierarchyNode::none : ancestors.back();
        // Needs the parent set just above, and the parent's own shortcut, which exists because
        // parents come first.
        m_hierarchy[index].shortcut = findShortcut(index);
        ancestors.push_back(index);
    }
}

// Two shortcuts of the same length are joined to one that is twice as long.
std::uint32_t DSSpillLevel::findShortcut(std::uint32_t index) const
{
    const std::uint32_t parent = m_hierarchy[index].parent;
    // A root leads to itself, which gives its shortcut the length 0 and ends the chain.
    if (parent == HierarchyNode::none)
        return index;
    const std::uint32_t first = m_hierarchy[parent].shortcut;
    const std::uint32_t second = m_hierarchy[first].shortcut;
    // Along a single branch the nodes of levels 1 to 7 get shortcuts to the levels 0, 1, 0, 3, 4,
    // 3 and 0.
    const bool haveSameLength =
        m_hierarchy[parent].level - m_hierarchy[first].level == m_hierarchy[first].level - m_hierarchy[second].level;
    return haveSameLength ? second : parent;
}

KTCode DSSpillLevel::writeValues(std::span<const DSSummaryValue> values)
{
    writePackedValues(m_info.summaries, values, m_packed);
    return m_values.append(m_packed);
}

KTResult<std::span<const DSSummaryValue>> DSSpillLevel::readValues(std::uint32_t index)
{
    assert(isComplete(index));
    if (m_unpackedNode == index)
        return m_unpacked;
    // Forgotten before unpacking, so that after a failure the half-filled values aren't taken for
    // those of the old node.
    m_unpackedNode.reset();
    // If the first two nodes end at 24 and 60, the totals of the second are the 36 bytes from 24
    // on.
    const std::uint64_t start = index > 0 ? m_nodes[index - 1].valuesEnd : 0;
    const std::span<const std::byte> packed = TRY(m_values.view(start, m_nodes[index].valuesEnd - start));
    TRY(readPackedValues(m_info.summaries, packed, DSTextForm::counted, m_unpacked));
    m_unpackedNode = index;
    return m_unpacked;
}

// --- Building

DSSpilledTotaller::DSSpilledTotaller(const DSTotallerInfo& info, const std::shared_ptr<SRTempStorage>& storage)
{
    // The levels keep references to the subtotal infos, which must outlive them.
    for (std::uint16_t level = 0; level < info.getNLevels(); ++level)
        m_levels.push_back(std::make_unique<DSSpillLevel>(info.getSubtotalInfo(level), storage));
}

void DSSpilledTotaller::openGroup(std::uint16_t level, std::uint32_t flags)
{
    getLevel(level).m_nodes.push_back({m_recordCount, flags, 0});
}

void DSSpilledTotaller::setHierarchy(std::uint16_t level, std::uint32_t hierarchyLevel, std::uint32_t childCount)
{
    getLevel(level).m_hierarchy.push_back({hierarchyLevel, childCount});
}

void DSSpilledTotaller::addRecords(DSRecordRun run)
{
    // Records that continue the last run in the data view need no new one. If that run began at
    // record 0 and position 100, and there are 40 records, position 140 continues it and position
    // 200 doesn't.
    if (m_runs.empty() || m_runs.back().viewPosition + (m_recordCount - m_runs.back().firstRecord) != run.viewPosition)
        m_runs.push_back({m_recordCount, run.viewPosition});
    m_recordCount += run.count;
}

KTCode DSSpilledTotaller::closeGroup(std::uint16_t number, std::span<const DSSummaryValue> values)
{
    DSSpillLevel& level = getLevel(number);
    if (const KTCode code = level.writeValues(values); code.failed())
        return KTRStoreError(codes::addingGroupNode, code);
    // Groups of one level must be closed in the order in which they were opened, since the count
    // of complete ones serves as the index. After a failure the group stays incomplete.
    level.m_nodes[level.m_completeCount++].valuesEnd = level.m_values.getLength();
    return success;
}

void DSSpilledTotaller::finish()
{
    for (const auto& level : m_levels)
        level->linkHierarchy();
}

// --- Reading

std::uint32_t DSSpilledTotaller::getEndRecord(std::uint16_t level, std::uint32_t index) const
{
    const std::span<const DSSpillLevel::Node> nodes = m_levels[level]->getNodes();
    return index + 1 < nodes.size() ? nodes[index + 1].firstRecord : m_recordCount;
}

std::uint32_t DSSpilledTotaller::getRunEnd(std::size_t index) const
{
    return index + 1 < m_runs.size() ? m_runs[index + 1].firstRecord : m_recordCount;
}

std::uint32_t DSSpilledTotaller::getViewPosition(std::uint32_t recordNumber)
{
    const Run& run = m_runs[locate(m_runs, recordNumber, m_lastRun)];
    return run.viewPosition + (recordNumber - run.firstRecord);
}

std::optional<std::uint32_t> DSSpilledTotaller::findRecordNumber(std::uint32_t viewPosition)
{
    auto positionOf = [this](std::uint32_t index) { return m_runs[index].viewPosition; };
    // Comparing sizes is enough to notice new runs. A last run that has merely grown leaves the
    // order as it was.
    if (m_runsByPosition.size() != m_runs.size()) {
        m_runsByPosition.resize(m_runs.size());
        std::iota(m_runsByPosition.begin(), m_runsByPosition.end(), 0u);
        std::ranges::sort(m_runsByPosition, {}, positionOf);
    }
    auto next = std::ranges::upper_bound(m_runsByPosition, viewPosition, {}, positionOf);
    if (next == m_runsByPosition.begin())
        return std::nullopt;
    const Run& run = m_runs[next[-1]];
    const std::uint32_t offset = viewPosition - run.viewPosition;
    // With 70 records in runs at position 100 from record 0 and at position 20 from record 40,
    // position 25 is record 45. Position 60 lies 40 past the start of a run of 30, so it has no
    // record.
    return offset < getRunEnd(next[-1]) - run.firstRecord ? std::optional(run.firstRecord + offset) : std::nullopt;
}

std::vector<DSRecordRun> DSSpilledTotaller::getRuns(std::uint32_t firstRecord, std::uint32_t endRecord)
{
    std::vector<DSRecordRun> runs;
    while (firstRecord < endRecord) {
        // Cuts the range wherever the data view jumps. The pieces stay in report order, not in the
        // order of their positions.
        const std::uint32_t end = std::min(endRecord, getRunEnd(locate(m_runs, firstRecord, m_lastRun)));
        runs.push_back({getViewPosition(firstRecord), end - firstRecord});
        firstRecord = end;
    }
    return runs;
}
