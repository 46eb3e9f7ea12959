// The totaller as the report file has it, which is called its spill: a header, a header for each level, the totals of
// the levels from the deepest outwards, and then for each level its nodes, merged groups, hierarchy and names. Offsets
// count from the start of the spill.

#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "print/totaller/DSPackedValues.h"
#include "print/totaller/DSSpilledTotaller.h"

namespace {

constexpr std::uint16_t oldestVersion = 1360;
// From this version on a text is preceded by its length; readValues chooses the form by it.
constexpr std::uint16_t textLengthsVersion = 1362;
// Lies between the oldest and the newest version, so readHeader has to exclude it by name.
constexpr std::uint16_t abandonedVersion = 0x0900;
constexpr std::uint16_t currentVersion = 0x0901;
// Percentages are stored as their plain totals, with the totals that they are divided by. Before it they were stored
// divided, though not reliably so; such totals are computed again.
constexpr std::uint16_t plainPercentagesVersion = 0x0902;
// Marks an absent offset, and is therefore also the limit that real offsets must stay below.
constexpr std::uint32_t none = UINT32_MAX;
// Longer names are left out when writing and passed over when reading.
constexpr std::uint32_t longestName = 100; // bytes

} // namespace

// The members are the file's layout, byte for byte. Without packing, the last member would move
// from offset 34 to 36 and the size would grow from 38 to 40.
struct [[gnu::packed]] DSSpillHeader {
    std::uint16_t version = currentVersion;
    std::uint16_t length = 38;
    // Has to equal the number of levels of the totaller that is loaded. A header must reach at
    // least to the end of this member.
    std::uint16_t levelCount = 0;
    std::uint16_t gridRecordSize = 0; // 0 without a grid section
    std::uint32_t gridCount = 0;
    std::uint32_t legacyWords[2] {};
    std::uint32_t gridSectionLength = 0;
    std::uint32_t gridIndexStart = none;
    std::uint32_t gridSectionStart = none;
    std::uint16_t gridVersion = 0x0B00;
    // A value other than 0 makes the reader refuse the spill.
    std::uint32_t reserved = 0;
};

// Also the record of one run of a merged group, which has no flags.
struct DSSpillNodeRecord {
    // The two flags take the top bits, which leaves 30 bits for a position or an index. A merged
    // others group whose first run has the index 5 is stored as 0xC0000005.
    static constexpr std::uint32_t mergedFlag = 1u << 30;
    static constexpr std::uint32_t othersFlag = 1u << 31;

    std::uint32_t getPosition() const { return position & ~(mergedFlag | othersFlag); }
    bool isMerged() const { return (position & mergedFlag) != 0; }

    std::uint32_t position; // in the data view; of a merged node: the index of its first run
    std::uint32_t firstRecord;
    std::uint32_t recordCount;
    // Otherwise it counts from the start of the level's totals, and is none if the level has no
    // summaries.
    std::uint32_t valuesOffset; // of a merged node: the index of its last run
};

struct DSSpillLevelHeader {
    std::uint32_t length = 44;
    // The reader steps by the stored sizes, so longer records can be read too; it ignores what
    // they add.
    std::uint16_t nodeSize = sizeof(DSSpillNodeRecord);
    std::uint16_t mergedGroupSize = sizeof(DSSpillNodeRecord);
    std::uint32_t nodeCount = 0;
    std::uint32_t nodesOffset = none;
    std::uint32_t mergedGroupCount = 0;
    std::uint32_t mergedGroupsOffset = none;
    std::uint32_t valuesOffset = none;
    std::uint32_t valuesLength = 0;
    // A header of 32 bytes is still accepted, and this and the following members then keep none.
    std::uint32_t hierarchyOffset = none; // older headers end before this
    std::uint32_t reserved = none;
    std::uint32_t namesOffset = none;
};

namespace {

// Packed to 6 bytes, the distance at which the reader expects these records.
struct [[gnu::packed]] HierarchyRecord {
    std::uint16_t level;
    std::uint32_t childCount;
};

struct NameRecord {
    std::uint32_t offset = none; // from the start of the names; none for a name that isn't stored
    std::uint32_t length = 0;
};

static_assert(sizeof(DSSpillHeader) == 38 && sizeof(DSSpillLevelHeader) == 44);

KTCode refuse() { return KTRStoreError(codes::damagedTotaller); }

// Decides which version is written, and which versions can be read.
bool hasPercentages(const DSSubtotalInfo& info)
{
    return std::ranges::any_of(info.summaries, &DSSummaryInfo::isPercentage);
}

// Returns the runs in the order of the data view, with neighbours joined.
std::vector<DSRecordRun> joinRuns(std::vector<DSRecordRun> runs)
{
    // The runs must be sorted for neighbours to meet. Runs of 10 at 20, 5 at 50 and 20 at 30
    // become a single run of 35 at 20.
    std::ranges::sort(runs, {}, &DSRecordRun::viewPosition);
    std::vector<DSRecordRun> joined;
    for (const DSRecordRun run : runs) {
        if (!joined.empty() && joined.back().viewPosition + joined.back().count == run.viewPosition)
            joined.back().count += run.count;
        else
            joined.push_back(run);
    }
    return joined;
}

} // namespace

// --- Writing

class DSSpillWriter {
public:
    DSSpillWriter(DSSpilledTotaller& groups, const std::shared_ptr<SRTempStorage>& storage)
        : m_groups(groups)
        , m_headers(groups.m_levels.size())
        , m_valuesOffsets(m_headers.size())
        , m_body(storage)
    {
    }

    // The headers come first in the file but hold offsets known only at the end, so everything
    // else is collected in a temporary stream. Totals go before nodes, because a node refers to
    // the offset of its totals, and names go after the nodes of their level, because they need the
    // node count.
    KTResult<bool> write(KTFileBase& file, const DSSpilledTotaller::NameSource& getName)
    {
        DSSpillHeader header {.levelCount = static_cast<std::uint16_t>(m_headers.size())};
        // Testing before decrementing lets the unsigned counter reach 0 without wrapping: three
        // levels are written as 2, 1, 0.
        for (std::uint16_t level = header.levelCount; level-- > 0;) {
            if (hasPercentages(m_groups.getLevel(level).m_info))
                header.version = plainPercentagesVersion;
            TRY(writeValues(level));
        }
        for (std::uint16_t level = 0; level < header.levelCount; ++level) {
            TRY(writeNodes(level));
            TRY(writeHierarchy(level));
            if (level == 1)
                TRY(writeNames(getName));
        }
        // The file hasn't been touched yet, so false leaves it as it was. Offsets cut to 32 bits
        // are caught here as well, because the position only grows and its final value bounds them
        // all.
        if (!m_fits || getPosition() >= none)
            return false;

        TRY(file.write(&header, sizeof header));
        TRY(file.write(m_headers.data(), std::span(m_headers).size_bytes()));
        TRY(m_body.seek(0));
        TRY(m_body.copyTo(file, m_body.getLength()));
        return true;
    }

private:
    std::uint64_t getPosition() const
    {
        // Counts the headers although they are written last. With three levels the body begins at
        // 38 + 3 * 44 = 170.
        return sizeof(DSSpillHeader) + std::span(m_headers).size_bytes() + m_body.getLength();
    }
    std::uint32_t getOffset() const { return static_cast<std::uint32_t>(getPosition()); }
    // The bytes of the record go out as they are in memory, so its layout is the file format.
    template <typename T>
    KTCode append(const T& record)
    {
        return m_body.write(&record, sizeof record);
    }

    KTCode writeValues(std::uint16_t number)
    {
        DSSpillLevel& level = m_groups.getLevel(number);
        DSSpillLevelHeader& header = m_headers[number];
        header.valuesOffset = getOffset();
        std::vector<std::byte> packed;
        for (std::uint32_t index = 0; index < level.getNodes().size(); ++index) {
            // Taken before the totals are appended, so it is where they begin. One entry is added
            // for each node even without summaries, since writeNodes looks it up by index.
            m_valuesOffsets[number].push_back(
                level.m_info.summaries.empty() ? none : getOffset() - header.valuesOffset);
            // Every group must have been closed, because readValues asserts that the node is
            // complete.
            writePackedValues(level.m_info.summaries, TRY(level.readValues(index)), packed);
            TRY(m_body.append(packed));
        }
        header.valuesLength = getOffset() - header.valuesOffset;
        return success;
    }

    bool isInsideOthers(std::uint16_t number, std::uint32_t recordNumber)
    {
        // Goes through the levels above from the nearest outwards, and in each looks at the group
        // that holds the record.
        while (number-- > 0) {
            DSSpillLevel& level = m_groups.getLevel(number);
            if (level.getNodes()[level.findNode(recordNumber)].flags & DSSpillLevel::othersGroup)
                return true;
        }
        return false;
    }

    KTCode writeNodes(std::uint16_t number)
    {
        const std::span<const DSSpillLevel::Node> nodes = m_groups.getLevel(number).getNodes();
        DSSpillLevelHeader& header = m_headers[number];
        header.nodeCount = static_cast<std::uint32_t>(nodes.size());
        header.nodesOffset = getOffset();
        std::vector<DSSpillNodeRecord> mergedGroups;
        for (std::uint32_t index = 0; index < nodes.size(); ++index) {
            std::uint32_t first = nodes[index].firstRecord;
            const std::uint32_t end = m_groups.getEndRecord(number, index);
            std::vector<DSRecordRun> runs = joinRuns(m_groups.getRuns(first, end));
            // The runs are sorted, so the last has the highest position; if that one stays clear
            // of the flag bits, all do.
            m_fits &= runs.back().viewPosition < DSSpillNodeRecord::mergedFlag;
            DSSpillNodeRecord node {runs.front().viewPosition, first, end - first, m_valuesOffsets[number][index]};

            const bool isOthers = (nodes[index].flags & DSSpillLevel::othersGroup) != 0;
            // An others group is written as merged even if it has a single run.
            if (isOthers || (runs.size() > 1 && isInsideOthers(number, first))) {
                // The index of the first run is taken before the runs are added. With 3 runs in
                // the list, a group that starts at record 40 and has runs of 10 and 20 gets the
                // index 3. Its runs start at records 40 and 50.
                node.position = static_cast<std::uint32_t>(mergedGroups.size()) | DSSpillNodeRecord::mergedFlag
                    | (isOthers ? DSSpillNodeRecord::othersFlag : 0);
                for (const DSRecordRun run : runs)
                    mergedGroups.push_back(
                        {run.viewPosition, std::exchange(first, first + run.count), run.count, node.valuesOffset});
                // Replaced only now, because the runs had to take over the offset of the totals
                // first; the reader gets it back from the last run.
                node.valuesOffset = static_cast<std::uint32_t>(mergedGroups.size() - 1);
            }
            TRY(append(node));
        }
        header.mergedGroupCount = static_cast<std::uint32_t>(mergedGroups.size());
        // The merged groups were held back so that the nodes form an unbroken table, which the
        // reader can index.
        header.mergedGroupsOffset = mergedGroups.empty() ? none : getOffset();
        return m_body.append(std::as_bytes(std::span(mergedGroups)));
    }

    KTCode writeHierarchy(std::uint16_t number)
    {
        const std::vector<DSSpillLevel::HierarchyNode>& nodes = m_groups.getLevel(number).m_hierarchy;
        m_headers[number].hierarchyOffset = nodes.empty() ? none : getOffset();
        // Only level and child count are stored. Parents, shortcuts and descendant counts are
        // derived again by finish after loading.
        for (const DSSpillLevel::HierarchyNode& node : nodes) {
            // A deeper level would be cut to 16 bits; this makes write return false before such a
            // record can reach the file.
            m_fits &= node.level <= UINT16_MAX;
            TRY(append(HierarchyRecord {static_cast<std::uint16_t>(node.level), node.childCount}));
        }
        return success;
    }

    // A table with an entry for each group, and then the names from the last to the first.
    KTCode writeNames(const DSSpilledTotaller::NameSource& getName)
    {
        // Every entry starts out as none, and keeps it if the group has no name, an empty one or
        // one that is too long.
        std::vector<NameRecord> table(m_headers[1].nodeCount);
        std::vector<std::byte> names;
        for (auto index = static_cast<std::uint32_t>(table.size()); index-- > 0;) {
            std::optional<KTString> text = getName(index);
            RDValueBytes name = text ? textToValueBytes(*text) : RDValueBytes();
            if (name.empty() || name.size() > longestName)
                continue;
            // Offsets count from the start of the table, so they include its size. For two groups
            // with names of 6 and 4 bytes the table takes 16 bytes; the second name is at 16 and
            // the first at 20.
            table[index] = {static_cast<std::uint32_t>(std::span(table).size_bytes() + names.size()),
                static_cast<std::uint32_t>(name.size())};
            names.insert(names.end(), name.begin(), name.end());
        }
        m_headers[1].namesOffset = getOffset();
        TRY(m_body.append(std::as_bytes(std::span(table))));
        return m_body.append(names);
    }

    DSSpilledTotaller& m_groups;
    // Has to be declared before the offsets, whose number of levels is taken from it.
    std::vector<DSSpillLevelHeader> m_headers;
    std::vector<std::vector<std::uint32_t>> m_valuesOffsets; // by level and node
    SRTempStream m_body; // all that follows the headers
    bool m_fits = true; // no number has exceeded its field
};

KTResult<bool> DSSpilledTotaller::store(
    KTFileBase& file, const NameSource& getName, const std::shared_ptr<SRTempStorage>& storage)
{
    return DSSpillWriter(*this, storage).write(file, getName);
}

// --- Reading

class DSSpillReader {
public:
    DSSpillReader(DSSpilledTotaller& groups, SRTempStream& spill)
        : m_groups(groups)
        , m_spill(spill)
    {
    }

    // Expects a totaller without groups, since nodes and records are appended to it. If reading
    // fails, what was read so far stays there, so the totaller shouldn't be used.
    KTCode read()
    {
        const DSSpillHeader header = TRY(readHeader());
        std::uint64_t position = header.length;
        for (std::uint16_t level = 0; level < header.levelCount; ++level) {
            // The length is read by itself first, because it says how much of the header exists
            // and where the next one begins.
            auto length = TRY(readRecord<std::uint32_t>(position));
            if (length < offsetof(DSSpillLevelHeader, hierarchyOffset))
                return refuse();
            m_level = TRY(readRecord<DSSpillLevelHeader>(position, length));
            position += length;
            if (m_level.nodeSize < sizeof(DSSpillNodeRecord) || m_level.mergedGroupSize < sizeof(DSSpillNodeRecord))
                return refuse();
            // The nodes come first: hierarchy and names have an entry for each of them. The levels
            // go from the outermost inwards, because each is checked against the one above.
            TRY(readNodes(level));
            TRY(readHierarchy(m_groups.getLevel(level)));
            if (level == 1)
                TRY(readNames(m_groups.getLevel(level)));
        }
        m_groups.finish();
        return success;
    }

private:
    // What a shorter record lacks keeps its default.
    template <typename T>
    KTResult<T> readRecord(std::uint64_t position, std::size_t length = sizeof(T))
    {
        T record {};
        // A longer record is cut to the members known here, and a shorter one overwrites just the
        // first of them.
        const std::span<const std::byte> bytes = TRY(m_spill.view(position, std::min(length, sizeof record)));
        std::memcpy(static_cast<void*>(&record), bytes.data(), bytes.size());
        return record;
    }

    KTResult<DSSpillHeader> readHeader()
    {
        // The version is checked before anything else is interpreted.
        m_version = TRY(readRecord<std::uint16_t>(0));
        if (m_version < oldestVersion || m_version == abandonedVersion || m_version > plainPercentagesVersion)
            return KTRStoreError(codes::unknownTotallerVersion);
        auto length = TRY(readRecord<std::uint16_t>(offsetof(DSSpillHeader, length)));
        if (length < offsetof(DSSpillHeader, gridRecordSize))
            return refuse();
        auto header = TRY(readRecord<DSSpillHeader>(0, length));
        if (header.reserved != 0 || header.levelCount != m_groups.m_levels.size())
            return refuse();
        // The grids themselves are skipped, since cross-tabs are computed from the saved records.
        if (header.gridCount != 0 && header.gridRecordSize == 0)
            return refuse();
        for (const auto& level : m_groups.m_levels) {
            // Reported as an unknown version and not as damage, since such a spill may be intact
            // and merely hold divided percentages.
            if (m_version < plainPercentagesVersion && hasPercentages(level->m_info))
                return KTRStoreError(codes::unknownTotallerVersion);
        }
        return header;
    }

    // The nodes of a level must divide all records among them, each inside a node of the level above.
    KTCode readNodes(std::uint16_t number)
    {
        DSSpillLevel& level = m_groups.getLevel(number);
        std::vector<std::uint32_t> valuesOffsets;
        // The record number at which the next node has to begin.
        std::uint64_t end = 0;
        // Each level has its own list of merged groups, so the count starts again.
        m_nextMergedGroup = 0;
        for (std::uint64_t index = 0; index < m_level.nodeCount; ++index) {
            // The 64-bit index keeps the product and the sum from wrapping, whatever offset and
            // size the file gives.
            auto node = TRY(readRecord<DSSpillNodeRecord>(m_level.nodesOffset + index * m_level.nodeSize));
            if (number == 0 && node.recordCount == 0)
                break; // a report without records
            // After a node with records 0 to 39 the next must begin at 40; a gap, an overlap or an
            // empty node is refused. The sum stays below none, so record numbers fit in 32 bits.
            if (node.firstRecord != end || node.recordCount == 0 || (end += node.recordCount) >= none)
                return refuse();
            const bool isOthers = (node.position & DSSpillNodeRecord::othersFlag) != 0;
            // Of the flags the file has just the one for others groups. The end of the totals
            // stays 0 until closeGroup sets it.
            level.m_nodes.push_back({node.firstRecord, isOthers ? std::uint32_t {DSSpillLevel::othersGroup} : 0, 0});
            valuesOffsets.push_back(TRY(readRuns(node, number + 1u == m_groups.m_levels.size())));
        }

        auto start = &DSSpillLevel::Node::firstRecord;
        if (number == 0)
            m_recordCount = end;
        // The outermost level has at most one node, and it sets the record count for the rest.
        // Deeper levels must end at the same record and have a node beginning wherever one begins
        // above: with 0 and 40 above, 0, 25, 40 passes and 0, 30 doesn't. The starts rise
        // strictly, as std::ranges::includes needs them sorted.
        if (number == 0 ? level.m_nodes.size() > 1
                        : end != m_recordCount
                    || !std::ranges::includes(level.m_nodes, m_groups.getLevel(number - 1).m_nodes, {}, start, start))
            return refuse();
        return readValues(number, valuesOffsets);
    }

    // The deepest level says where the records are in the data view. Returns the offset of the node's totals.
    KTResult<std::uint32_t> readRuns(const DSSpillNodeRecord& node, bool isDeepest)
    {
        if (!node.isMerged()) {
            // Adding the runs of the outer levels as well would count every record more than once.
            if (isDeepest)
                m_groups.addRecords({node.getPosition(), node.recordCount});
            return node.valuesOffset;
        }
        const std::uint32_t lastRun = node.valuesOffset;
        // Nodes must use the runs in rising order without sharing any, and the last index must lie
        // within the list. This also ensures that the loop below runs at least once.
        if (node.getPosition() < m_nextMergedGroup || lastRun < node.getPosition()
            || lastRun >= m_level.mergedGroupCount)
            return refuse();
        DSSpillNodeRecord run {};
        std::uint64_t recordCount = 0;
        for (std::uint64_t index = node.getPosition(); index <= lastRun; ++index) {
            run = TRY(readRecord<DSSpillNodeRecord>(m_level.mergedGroupsOffset + index * m_level.mergedGroupSize));
            // Checked before the run is added, so a node can't bring in more records than it
            // claims.
            if (run.recordCount == 0 || (recordCount += run.recordCount) > node.recordCount)
                return refuse();
            if (isDeepest)
                m_groups.addRecords({run.getPosition(), run.recordCount});
        }
        m_nextMergedGroup = lastRun + 1;
        // The runs must add up to the node exactly. The variable still holds the last run, from
        // which the offset of the totals is taken.
        return recordCount == node.recordCount ? KTResult<std::uint32_t>(run.valuesOffset) : refuse();
    }

    // Each node's totals must end where those of the next begin, which also tells most other lists of summaries apart.
    KTCode readValues(std::uint16_t number, std::span<const std::uint32_t> offsets)
    {
        const DSSummaryInfoList& summaries = m_groups.getLevel(number).m_info.summaries;
        std::vector<DSSummaryValue> values(summaries.size());
        const DSTextForm form = m_version < textLengthsVersion ? DSTextForm::terminated : DSTextForm::counted;
        for (std::size_t index = 0; index < offsets.size(); ++index) {
            // With the offsets 0, 24 and 60 and a length of 90 the nodes have 24, 36 and 30 bytes.
            const std::uint32_t end = index + 1 < offsets.size() ? offsets[index + 1] : m_level.valuesLength;
            // An offset is none exactly when the level has no summaries, and offsets must not
            // fall, or the length below would wrap.
            if (summaries.empty() != (offsets[index] == none) || (!summaries.empty() && end < offsets[index]))
                return refuse();
            if (!summaries.empty()) {
                const std::uint64_t position = std::uint64_t {m_level.valuesOffset} + offsets[index];
                TRY(readPackedValues(summaries, TRY(m_spill.view(position, end - offsets[index])), form, values));
            }
            // Also needed without summaries, because it marks the node as complete.
            TRY(m_groups.closeGroup(number, values));
        }
        return success;
    }

    KTCode readHierarchy(DSSpillLevel& level)
    {
        // Whether there is a hierarchy is decided by the report's definition, not by the file.
        if (!level.m_info.isHierarchical())
            return success;
        std::uint32_t deepestAllowed = 0;
        for (std::uint64_t index = 0; index < level.m_nodes.size(); ++index) {
            auto record = TRY(readRecord<HierarchyRecord>(m_level.hierarchyOffset + index * sizeof(HierarchyRecord)));
            // The first node must have level 0, and each later one may be at most one level deeper
            // than the node before it: 0, 1, 2, 1 passes, 0, 2 doesn't. The linking in finish
            // relies on this, since its stack must hold one ancestor for every level.
            if (record.level > deepestAllowed)
                return refuse();
            deepestAllowed = record.level + 1u;
            level.m_hierarchy.push_back({record.level, record.childCount});
        }
        return success;
    }

    KTCode readNames(DSSpillLevel& level)
    {
        // Without a table of names the list stays empty, and findStoredName then returns null.
        for (std::uint64_t index = 0; m_level.namesOffset != none && index < level.m_nodes.size(); ++index) {
            auto [offset, length] = TRY(readRecord<NameRecord>(m_level.namesOffset + index * sizeof(NameRecord)));
            // A node without a stored name gets an empty entry too, so that the index of a name is
            // that of its node.
            std::optional<KTString>& name = level.m_storedNames.emplace_back();
            if (offset != none && length <= longestName)
                name = readText(TRY(m_spill.view(std::uint64_t {m_level.namesOffset} + offset, length)));
        }
        return success;
    }

    DSSpilledTotaller& m_groups;
    SRTempStream& m_spill;
    std::uint16_t m_version = 0;
    // Set by the outermost level and compared with the end of each deeper one.
    std::uint64_t m_recordCount = 0;
    DSSpillLevelHeader m_level; // the one that is being read
    // The lowest index of a run that the next merged node may use.
    std::uint32_t m_nextMergedGroup = 0;
};

KTCode DSSpilledTotaller::load(SRTempStream& spill) { return DSSpillReader(*this, spill).read(); }
