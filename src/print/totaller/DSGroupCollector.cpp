/*
 * Splits incoming records into nested groups, accumulates their totals and passes the groups on to
 * the spilled totaller. Level holds what one nesting depth needs to read a record's key, compare
 * it with a group, and begin, fill and close that group. Two collectors share it. For sorted
 * records whose groups aren't reordered, the streaming one keeps a single open group per level and
 * writes at once; otherwise a tree is built, and is sorted and handed over in finish(). Within a
 * level, read() must come first, because the other steps use the key or boolean that it leaves
 * behind.
 */
#include "print/totaller/DSGroupCollector.h"

#include "print/totaller/DSSpilledTotaller.h"
#include "print/totaller/DSSubtotaller.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"

#include <ranges>

namespace {

// What is done with a record at one level, however the groups are kept.
class Level {
public:
    Level(const DSSubtotalInfo& subtotalInfo, const DSRestoredGroup* restored)
        : info(subtotalInfo)
        , m_keyMaker(info.key)
        , m_parentIDMaker(info.parentID)
        , m_instanceIDMaker(info.instanceID)
        , m_totals(info.summaries.size())
    {
        // A level that accumulates gets its totals from the records, so restored ones matter only
        // for the others. A summary without a counterpart among them keeps its default value.
        if (!restored || info.accumulatesFromRecords)
            return;
        m_isOneOthersGroup = restored->isOthersGroup;
        for (std::size_t i = 0; i < m_totals.size(); ++i) {
            for (const auto& [summary, value] : restored->totals) {
                if (summary.isSameTotalAs(info.summaries[i])
                    && summary.isAcrossHierarchy == info.summaries[i].isAcrossHierarchy)
                    m_totals[i] = value;
            }
        }
    }

    // The operations below refer to the record that was read last.
    KTCode read(SRRecord& record)
    {
        m_key.clear();
        // The key stays empty for each record, so continues() finds them all equal and they form
        // one group.
        if (m_isOneOthersGroup)
            return success;
        if (!info.comparesBooleanChanges)
            return m_keyMaker.append(m_key, record);
        auto* value = static_cast<const std::int16_t*>(TRY(record.getStoredValue(info.groupingField)));
        m_boolean = value ? std::optional(*value) : std::nullopt;
        return success;
    }

    const std::string& getKey() const { return m_key; }

    bool continues(const DSSubtotaller& group) const
    {
        // The comparison is with the group's previous record, as add() updates lastBoolean each
        // time. If just one of the two is null, a new group begins; two nulls continue the group.
        // Ordinary levels have no boolean on either side, so there the key decides.
        if (group.lastBoolean && m_boolean)
            return compareBooleans(*group.lastBoolean, *m_boolean, DSBooleanCondition {info.condition}) == 0;
        return group.lastBoolean == m_boolean && group.key == m_key;
    }

    void restoreTotals(DSSubtotaller& group) const
    {
        if (!info.accumulatesFromRecords)
            group.restoredTotals = m_totals;
    }

    KTCode begin(DSSubtotaller& group, SRRecord& record)
    {
        restoreTotals(group);
        group.key = m_key;
        // The flags are assigned afresh, since the streaming collector uses the same object for
        // one group after another.
        group.flags = m_isOneOthersGroup ? std::uint32_t {DSSpillLevel::othersGroup} : 0;
        const void* code = info.marksOthers ? TRY(record.getStoredValue(info.groupingField)) : nullptr;
        if (code && toGroupCode(valueToDouble(RDValueType::number, code)) == RDGroupOptions::othersOfSpecifiedOrder)
            group.flags |= DSSpillLevel::markedByOrderFormula;
        if (!info.isHierarchical())
            return success;
        group.hierarchy = std::make_unique<DSSubtotaller::HierarchyEntry>();
        TRY(readID(m_parentIDMaker, info.parentID, record, group.hierarchy->parentID));
        return readID(m_instanceIDMaker, info.instanceID, record, group.hierarchy->instanceID);
    }

    KTCode add(DSSubtotaller& group, std::uint32_t indexAmongSiblings, SRRecord& record)
    {
        // The index goes into the record only where the layout has a place for it at this level.
        const std::span<const DSRecordLayout::Level> places = record.getLayout().getLevels();
        if (info.keepsArrivalOrder && info.level < places.size() && places[info.level].originalOrderKey)
            record.setValue(*places[info.level].originalOrderKey, &indexAmongSiblings);
        group.lastBoolean = m_boolean;
        ++group.recordCount;
        return info.accumulatesFromRecords ? group.values.accumulate(record) : success;
    }

    KTCode close(const DSSubtotaller& group, DSSpilledTotaller& target)
    {
        // m_totals is overwritten for each group of a level that accumulates. For other levels it
        // still has the restored values, which are passed on unchanged.
        for (std::size_t i = 0; info.accumulatesFromRecords && i < m_totals.size(); ++i)
            group.values.getResult(i, m_totals[i]);
        return target.closeGroup(info.level, m_totals);
    }

    // A reference, so the totaller's info has to outlive the levels and the collector that owns
    // them.
    const DSSubtotalInfo& info;

private:
    static KTCode readID(DSSortKeyMaker& maker, const DSFieldLayout& id, SRRecord& record, std::string& key)
    {
        // A null ID leaves the key empty. The hierarchy doesn't register an empty instance ID, so
        // no group becomes the child of one without an ID.
        return TRY(record.getStoredValue(id.descriptors.front().field)) ? maker.append(key, record) : success;
    }

    DSSortKeyMaker m_keyMaker;
    DSSortKeyMaker m_parentIDMaker;
    DSSortKeyMaker m_instanceIDMaker;
    std::vector<DSSummaryValue> m_totals; // for a level that isn't totalled, those of all its groups
    bool m_isOneOthersGroup = false; // the data source was drilled into an others group
    std::string m_key;
    std::optional<std::int16_t> m_boolean;
};

// Keeps only the open group of each level.
class StreamingCollector final : public DSGroupCollector {
public:
    StreamingCollector(std::vector<Level> levels, DSSpilledTotaller& target)
        : m_levels(std::move(levels))
        , m_target(target)
        , m_indexes(m_levels.size())
    {
        for (const Level& level : m_levels)
            m_groups.emplace_back(level.info);
    }

    KTCode addRecord(SRRecord& record) override
    {
        // The count before this record is also its position, and 0 means that no group is open
        // yet.
        const std::uint32_t position = m_target.getRecordCount();
        bool isNew = position == 0;
        for (std::uint16_t number = 0; number < m_levels.size(); ++number) {
            Level& level = m_levels[number];
            DSSubtotaller& group = m_groups[number];
            TRY(level.read(record));
            if (isNew) {
                m_indexes[number] = 0;
            } else if (!level.continues(group)) {
                // The old groups are closed before the record is added at this level or a deeper
                // one, so their totals don't include it. Once isNew is set it stays set: when
                // level 1 of 0 to 2 changes, levels 2 and 1 are closed, level 1 gets the next
                // index, and level 2 starts again at 0.
                TRY(closeGroupsFrom(number));
                ++m_indexes[number];
                isNew = true;
            }
            if (isNew) {
                TRY(level.begin(group, record));
                m_target.openGroup(number, group.flags);
            }
            TRY(level.add(group, m_indexes[number], record));
        }
        m_target.addRecords({position, 1});
        return success;
    }

    // Without records no group was opened, so there is nothing to close.
    KTCode finish() override { return m_target.getRecordCount() > 0 ? closeGroupsFrom(0) : success; }

private:
    KTCode closeGroupsFrom(std::size_t outermost)
    {
        // Inner groups are closed before those around them. The values are cleared because the
        // object serves the next group too; begin() replaces the key, flags and hierarchy.
        for (std::size_t number = m_levels.size(); number-- > outermost;) {
            TRY(m_levels[number].close(m_groups[number], m_target));
            m_groups[number].values.clear();
        }
        return success;
    }

    std::vector<Level> m_levels;
    DSSpilledTotaller& m_target;
    std::vector<DSSubtotaller> m_groups; // by level
    std::vector<std::uint32_t> m_indexes; // of each among its siblings
};

// Keeps all groups as a tree, and puts them in order at the end.
class TreeCollector final : public DSGroupCollector {
public:
    TreeCollector(
        std::vector<Level> levels, const DSTotallerInfo& info, DSTotaller::Input input, DSSpilledTotaller& target)
        : m_levels(std::move(levels))
        , m_info(info)
        , m_input(input)
        , m_target(target)
        , m_root(m_levels.front().info)
        , m_canBeginAgain(!info.reordersGroups()
              && std::ranges::all_of(
                  m_levels | std::views::drop(1), [this](const Level& level) { return isSearched(level); }))
    {
        // The root never goes through begin(), so it gets its restored totals here.
        m_levels.front().restoreTotals(m_root);
    }

    bool prefersSortedRecords() const override
    {
        constexpr std::size_t mostGroups = 10'000; // they take 4 MB
        // m_canBeginAgain means that the groups will end up in the order of their keys. Records
        // sorted by those keys give the same order while only the open groups are kept in memory.
        return m_canBeginAgain && m_groups.size() > mostGroups;
    }

    KTCode addRecord(SRRecord& record) override
    {
        DSSubtotaller* group = &m_root;
        // The root takes in each record without a key. The levels below it then each look for
        // their group among the children of the one above.
        TRY(m_levels.front().add(m_root, 0, record));
        for (Level& level : std::span(m_levels).subspan(1)) {
            DSSubtotaller& parent = *group;
            TRY(level.read(record));
            group = findGroup(level, parent);
            if (!group) {
                group = parent.children.emplace_back(std::make_unique<DSSubtotaller>(level.info)).get();
                // begin() sets the key, and the map keeps a view of it, so the group is entered
                // only afterwards. The group is allocated on its own, so pointer and view stay
                // valid when the list of children grows.
                TRY(level.begin(*group, record));
                if (isSearched(level))
                    m_groups.emplace(Place {&parent, group->key}, group);
            }
            // The index matters only in the order of arrival, where the group is always the last.
            TRY(level.add(*group, static_cast<std::uint32_t>(parent.children.size() - 1), record));
        }
        return success;
    }

    KTCode finish() override
    {
        if (m_root.recordCount == 0)
            return success;
        // The map has views and pointers into groups that may be moved or released from here on.
        m_groups = {};
        // The positions must be given before sortAndCut() changes the order of the groups. The
        // hierarchy comes after it, as it starts from the sorted lists.
        numberRecords(m_root, 0);
        DSSubtotallerPath path {&m_root};
        sortAndCut(path, m_info);
        arrangeHierarchy(path, m_info);
        return handOver(m_root, 0);
    }

private:
    using Place = std::pair<const DSSubtotaller*, std::string_view>; // parent and key
    struct PlaceHash {
        std::size_t operator()(const Place& place) const
        {
            // The parent is part of the identity, because the same key may occur under different
            // parents.
            return std::hash<std::string_view>()(place.second) ^ std::hash<const void*>()(place.first);
        }
    };

    bool isSearched(const Level& level) const
    {
        // In unsorted input the records of a group may be scattered, so it has to be looked up. In
        // the order of arrival a group ends when the key changes: A, A, B, A makes three groups,
        // while a search makes two.
        return m_input == DSTotaller::Input::unsorted && !level.info.keepsArrivalOrder;
    }

    DSSubtotaller* findGroup(const Level& level, const DSSubtotaller& parent) const
    {
        if (!isSearched(level))
            return !parent.children.empty() && level.continues(*parent.children.back()) ? parent.children.back().get()
                                                                                        : nullptr;
        auto found = m_groups.find({&parent, level.getKey()});
        return found == m_groups.end() ? nullptr : found->second;
    }

    // Gives each group the position that its records have in the data view, once that is sorted.
    void numberRecords(DSSubtotaller& group, std::size_t level)
    {
        if (group.children.empty())
            return;
        // Groups that were looked up stand in the order of their first records, so they are sorted
        // by key to match the sorted view.
        if (isSearched(m_levels[level + 1]))
            std::ranges::sort(group.children, {}, &DSSubtotaller::key);
        std::uint32_t position = group.viewPosition;
        // Children with 3, 2 and 4 records under a parent at 10 get the positions 10, 13 and 15.
        // The first child begins where its parent does.
        for (const auto& child : group.children) {
            child->viewPosition = position;
            position += child->recordCount;
            numberRecords(*child, level + 1);
        }
    }

    KTCode handOver(DSSubtotaller& group, std::uint16_t level)
    {
        m_target.openGroup(level, group.flags);
        if (group.hierarchy)
            m_target.setHierarchy(level, group.hierarchy->level, group.hierarchy->childCount);
        for (std::unique_ptr<DSSubtotaller>& child : group.children) {
            TRY(handOver(*child, level + 1));
            // Each subtree is released once it is written. The empty pointer stays in the list, so
            // children.empty() below still tells whether there were any.
            child.reset();
        }
        for (const DSRecordRun run : group.runs)
            m_target.addRecords(run);
        // A group with neither children nor runs has its records in one piece, from viewPosition
        // on.
        if (group.children.empty() && group.runs.empty())
            m_target.addRecords({group.viewPosition, group.recordCount});
        return m_levels[level].close(group, m_target);
    }

    std::vector<Level> m_levels;
    const DSTotallerInfo& m_info;
    DSTotaller::Input m_input;
    DSSpilledTotaller& m_target;
    DSSubtotaller m_root;
    bool m_canBeginAgain;
    std::unordered_map<Place, DSSubtotaller*, PlaceHash> m_groups; // of the levels that are searched
};

} // namespace

std::unique_ptr<DSGroupCollector> DSGroupCollector::create(const DSTotallerInfo& info, DSTotaller::Input input,
    DSSpilledTotaller& target, std::vector<DSRestoredGroup> restored)
{
    std::vector<Level> levels;
    levels.reserve(info.getNLevels());
    // There may be fewer restored groups than levels; the deeper levels then start without any.
    for (std::size_t level = 0; level < info.getNLevels(); ++level)
        levels.emplace_back(info.getSubtotalInfo(level), level < restored.size() ? &restored[level] : nullptr);
    // Sorted input still needs the tree if groups are reordered, since their final order isn't
    // known before the last record.
    if (input == DSTotaller::Input::sorted && !info.reordersGroups())
        return std::make_unique<StreamingCollector>(std::move(levels), target);
    return std::make_unique<TreeCollector>(std::move(levels), info, input, target);
}
