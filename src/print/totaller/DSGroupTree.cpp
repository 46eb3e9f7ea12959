/*
 * Writes the group tree as a stream of records: a header, then for one level after the other a
 * level record, its groups and an end mark, and at last the optional trailer and the end of the
 * file. The tree is walked again from the report for each level. On the way, the request's path
 * picks the groups to enter, the limits stop the walk, and the filter leaves groups out together
 * with what is below them.
 */
#include "print/totaller/DSGroupTree.h"

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/archive/PageRecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "print/totaller/DSTotaller.h"

namespace {

enum LevelFlags : std::uint8_t { continuesInOtherDataSet = 1, flaggedAreaPair = 2 };

// In m_remaining 0 means used up, so the request's 0 for no limit is turned into this.
constexpr std::uint32_t noLimit = UINT32_MAX;

class TreeWriter {
public:
    // The level count leaves out the report itself, which getNLevels includes. Only references to
    // the arguments are kept, so they must outlive the writer.
    TreeWriter(KTRecordArchive& archive, DSTotaller& totaller, const DSGroupTreeRequest& request,
        const DSGroupTreeSettings& settings)
        : m_archive(archive)
        , m_totaller(totaller)
        , m_request(request)
        , m_settings(settings)
        , m_levelCount(std::min<std::uint16_t>(totaller.getTotallerInfo().getNLevels() - 1, maxGroupLevels))
    {
    }

    KTCode write()
    {
        const std::optional<DSGroupNodeRef> report = TRY(m_totaller.getNodeForPath({}));
        TRY(writeHeader(m_settings.includesGroupTree && report ? TRY(countChildren(*report)) : 0));
        int lastLevel = m_levelCount;
        // A start path of two levels with an extra depth of 1 ends the tree at level 3.
        if (m_request.startPath && m_request.extraDepth > 0)
            lastLevel = std::min(lastLevel, m_request.startPath->getNLevels() + m_request.extraDepth);
        for (std::uint16_t level = 1; m_settings.includesGroupTree && report && level <= lastLevel; ++level)
            TRY(writeLevel(level, *report));
        if (m_request.writeTrailer)
            TRY(m_request.writeTrailer(m_archive));
        return writeMark(PageRecordType::endOfFile);
    }

private:
    KTCode writeMark(PageRecordType type)
    {
        TRY(m_archive.startRecord(type, pageFormatVersion, 0));
        return m_archive.endRecord();
    }

    KTResult<bool> isShown(const DSGroupNodeRef& group)
    {
        if (!m_settings.isShown)
            return true;
        // The answer is kept because counting and the walks for deeper levels come back to the
        // same groups.
        auto [known, isNew] = m_shown.try_emplace({group.getLevel(), group.getIndexInLevel()});
        if (isNew)
            known->second = TRY(m_settings.isShown(group));
        return known->second;
    }

    KTResult<std::uint32_t> countChildren(const DSGroupNodeRef& parent)
    {
        std::uint32_t count = parent.getChildCount();
        // Without a filter the loop starts at 0 and doesn't run, so the full count stands.
        for (std::uint32_t index = m_settings.isShown ? count : 0; index-- > 0;)
            count -= !TRY(isShown(TRY(parent.getChild(index))));
        return count;
    }

    KTCode writeHeader(std::uint32_t groupCount)
    {
        // Bit 0 is set in any case. With three levels and the flag on level 2, the bits 0, 1 and 3
        // give 11.
        std::uint32_t mask = 1;
        for (std::uint16_t level = 1; level <= m_levelCount; ++level)
            mask |= m_settings.levelsWithAreaFlag[level] ? 0 : 1u << level;
        TRY(m_archive.startRecord(PageRecordType::groupTree, pageFormatVersion, 1));
        TRY(m_archive.storeCompressed(static_cast<std::int16_t>(m_levelCount)));
        TRY(m_archive.store(mask));
        TRY(m_archive.storeCompressed(groupCount));
        return m_archive.endRecord();
    }

    KTCode writeLevel(std::uint16_t level, const DSGroupNodeRef& report)
    {
        std::uint8_t flags = 0;
        if (level == m_levelCount && m_settings.hasSeveralDataSets)
            flags |= continuesInOtherDataSet;
        if (m_settings.flaggedAreaPairs[level])
            flags |= flaggedAreaPair;
        TRY(m_archive.startRecord(PageRecordType::groupLevel, pageFormatVersion, 1));
        TRY(m_archive.storeCompressed(level));
        TRY(m_archive.store(flags));
        TRY(m_archive.endRecord());

        // The walk uses the limits up, so they start afresh for each level.
        std::ranges::transform(
            m_request.limits, m_remaining.begin(), [](std::uint32_t limit) { return limit > 0 ? limit : noLimit; });
        TRY(writeGroupsOfLevel(level, report));
        return writeMark(PageRecordType::endOfGroupLevel);
    }

    struct Range {
        std::uint32_t first;
        std::uint32_t end;
    };

    KTResult<Range> chooseChildren(std::uint16_t targetLevel, const DSGroupNodeRef& parent)
    {
        auto level = static_cast<std::uint16_t>(parent.getLevel() + 1);
        const std::uint16_t pathLength = m_request.startPath ? m_request.startPath->getNLevels() : 0;
        // startIndex applies directly below the start group, or below the report when there is no
        // path. Deeper levels begin at their first child.
        Range range {level == pathLength + 1 ? m_request.startIndex : 0, parent.getChildCount()};
        const std::uint32_t chosen = level <= pathLength ? m_request.startPath->getAt(level) : range.first;
        if (chosen >= range.end)
            return KTRStoreError(codes::groupOutOfRange);
        if (level > pathLength)
            return range;

        const std::uint32_t limit = m_remaining[level - 1];
        // On the way to the target level only the group on the path is entered.
        if (level != targetLevel)
            return Range {chosen, chosen + 1};
        // The descendants in the hierarchy follow the chosen group, so the range takes them in.
        if (limit == noLimit)
            return Range {chosen, chosen + 1 + TRY(parent.getChild(chosen)).getDescendantCount()};
        // A window around the chosen group
        if (range.end - chosen < limit / 2)
            range.first = range.end - std::min(limit, range.end);
        else if (limit / 2 < chosen)
            range.first = chosen - limit / 2;
        return range;
    }

    KTCode writeGroupsOfLevel(std::uint16_t targetLevel, const DSGroupNodeRef& parent)
    {
        // This counter is shared by the parents of one level, so a limit holds for the level as a
        // whole. It also counts groups that are merely passed: with a limit of 2 on level 1, level
        // 2 gets only children of two groups.
        std::uint32_t& remaining = m_remaining[parent.getLevel()];
        if (remaining == 0)
            return success;
        const Range range = TRY(chooseChildren(targetLevel, parent));
        for (std::uint32_t index = range.first; index < range.end && remaining > 0; ++index) {
            const DSGroupNodeRef child = TRY(parent.getChild(index));
            // A hidden group uses up nothing of its level's limit, and its subgroups aren't
            // visited.
            if (!TRY(isShown(child)))
                continue;
            TRY(child.getLevel() == targetLevel ? writeGroup(child) : writeGroupsOfLevel(targetLevel, child));
            if (remaining != noLimit)
                --remaining;
        }
        return success;
    }

    KTCode writeGroup(const DSGroupNodeRef& group)
    {
        const DSGroupPath path = group.getGroupPath();
        const KTString name = TRY(group.getGroupName());
        TRY(m_archive.startRecord(PageRecordType::group, pageFormatVersion, 4));
        TRY(m_archive.storeCompressed(path.getNLevels()));
        TRY(m_archive.store(name));
        for (std::uint16_t level = 1; level <= path.getNLevels(); ++level)
            TRY(m_archive.storeCompressed(path.getAt(level) + m_settings.drillDownOffsets.getAt(level)));
        // Hidden children aren't counted, but the limits don't lower this number.
        TRY(m_archive.storeCompressed(TRY(countChildren(group))));
        TRY(m_archive.storeCompressed(std::min<std::uint32_t>(group.getHierarchyLevel().value_or(0), UINT16_MAX)));
        TRY(m_archive.storeCompressed(group.getHierarchyChildCount()));
        return m_archive.endRecord();
    }

    KTRecordArchive& m_archive;
    DSTotaller& m_totaller;
    const DSGroupTreeRequest& m_request;
    const DSGroupTreeSettings& m_settings;
    std::uint16_t m_levelCount;
    std::array<std::uint32_t, maxGroupLevels> m_remaining {}; // of the limits, while one level is written
    std::map<std::pair<std::uint16_t, std::uint32_t>, bool> m_shown; // by level and index
};

} // namespace

KTCode writeGroupTree(KTRecordArchive& archive, DSTotaller& totaller, const DSGroupTreeRequest& request,
    const DSGroupTreeSettings& settings)
{
    return TreeWriter(archive, totaller, request, settings).write();
}
