// Sorting the row groups of a cross-tab by their totals, and keeping only the first of them.

#include "print/crosstab/DSCrossTabTotaller.h"
#include "reportdef/grid/RDCrossTabObject.h"

namespace {

// One usable sort key of a row level. `info` points into the totaller's list of summaries, which
// must not change while keys are in use.
struct RankKey {
    std::size_t summary; // index
    const DSSummaryInfo* info;
    bool isDescending;
    bool isShareOfNegative; // which has the opposite order of the total
};

// The totals are fetched once for each group and key, so that sorting does not have to compute
// results at every comparison.
struct RankedGroup {
    DSCrossTabGroup* group;
    std::vector<DSSummaryValue> totals; // by key
};

// The first key that differs decides. A result of 0 means a tie in all keys, which is also what
// countGroupsToKeep goes by when it includes ties.
int compareRanks(const RankedGroup& a, const RankedGroup& b, std::span<const RankKey> keys)
{
    for (std::size_t i = 0; i < keys.size(); ++i) {
        if (const int order = a.totals[i].compare(b.totals[i], *keys[i].info))
            return keys[i].isDescending ? -order : order;
    }
    return 0;
}

// Returns how many of the sorted groups make up that percentage of their sum. If there are negative totals, all are
// counted from the lowest.
std::size_t countGroupsForPercentage(std::span<const RankedGroup> groups, double percentage)
{
    // Only the first sort key counts here. Starting at 0 means that totals are shifted only if one
    // is negative: 30, 10 and -10 count as 40, 20 and 0.
    double lowest = 0;
    for (const RankedGroup& group : groups)
        lowest = std::min(lowest, group.totals.front().number);
    auto shareOf = [&](const RankedGroup& group) {
        // A group without a value must add nothing, even when the others are shifted.
        return group.totals.front().hasValue ? group.totals.front().number - lowest : 0;
    };
    double sum = 0;
    for (const RankedGroup& group : groups)
        sum += shareOf(group);

    std::size_t count = 0;
    // The group that reaches the percentage is still counted. For totals of 50, 30 and 20 and 60
    // percent, the first brings 50, which is too little, and the second 80, so the count is 2.
    for (double reached = 0; sum != 0 && count < groups.size() && reached * 100 < percentage * sum; ++count)
        reached += shareOf(groups[count]);
    return count;
}

std::size_t countGroupsToKeep(
    std::span<const RankedGroup> groups, std::span<const RankKey> keys, const RDGroupOptions& options)
{
    std::size_t count = groups.size();
    if (options.getTopN() > 0)
        count = std::min(count, static_cast<std::size_t>(options.getTopN()));
    else if (options.getTopPercent() > 0)
        count = countGroupsForPercentage(groups, options.getTopPercent());
    // Each step compares the last kept group with the next. Totals of 9, 7, 7 and 5 with a top 2
    // thus keep three groups.
    while (options.includesTies() && count > 0 && count < groups.size()
        && compareRanks(groups[count - 1], groups[count], keys) == 0)
        ++count;
    return count;
}

} // namespace

// Whether the whole of which the groups below `parent` are shares is negative.
bool DSCrossTabTotaller::isWholeNegative(const Summary& summary, const DSCrossTabGroup& parent)
{
    // Climbs from the parent to the row at the percentage level. If the parent already lies
    // further out than that, its groups have no common whole, and no total is fetched.
    const DSCrossTabGroup* whole = &parent;
    while (whole->node.level > summary.percentageLevel)
        whole = whole->parent;
    DSSummaryValue total;
    if (whole->node.level == summary.percentageLevel)
        whole->cells.back().values.getResult(*summary.index, total);
    return total.number < 0;
}

void DSCrossTabTotaller::applyGroupSelection(DSCrossTabGroup& parent)
{
    constexpr std::uint32_t descending = 1;
    if (parent.children.empty())
        return;
    const RDGroupOptions& options =
        m_crossTab.getDefinition().getGroup(RDGridAxis::rows, parent.node.level + std::size_t {1}).options;
    std::vector<RankKey> keys;
    for (const RDGroupOptions::SortKey& key : options.getSortKeys()) {
        // A key that points past the fields, or to one without a summary, is passed over. If no
        // key is left, the groups keep their order and none are cut.
        const Summary* summary = key.summaryIndex < m_fields.size() ? &m_fields[key.summaryIndex] : nullptr;
        if (summary && summary->index) {
            keys.push_back({*summary->index, &m_summaries[*summary->index], key.direction == descending,
                summary->percentageAxis == RDGridAxis::rows && isWholeNegative(*summary, parent)});
        }
    }

    if (!keys.empty()) {
        std::vector<RankedGroup> ranked;
        for (DSCrossTabGroup* group : parent.children) {
            ranked.push_back({group, std::vector<DSSummaryValue>(keys.size())});
            for (std::size_t i = 0; i < keys.size(); ++i) { // the last cell is the row's total
                DSSummaryValue& total = ranked.back().totals[i];
                group->cells.back().values.getResult(keys[i].summary, total);
                // Dividing by a negative whole turns the order round. Of a whole of -200, the
                // totals -150 and -50 are 75 and 25 percent, so -150 has to rank higher, as 150
                // does against 50.
                if (keys[i].isShareOfNegative)
                    total.number = -total.number;
            }
        }
        // The sort has to be stable, so that tied groups stay in the order that the axis gave
        // them.
        std::ranges::stable_sort(ranked, [&](const auto& a, const auto& b) { return compareRanks(a, b, keys) < 0; });
        std::ranges::transform(ranked, parent.children.begin(), &RankedGroup::group);
        keepFirstGroups(parent, countGroupsToKeep(ranked, keys, options), options);
    }
    // This runs after the cut, so no work goes into discarded groups. The group of the others has
    // no children and returns at once.
    for (DSCrossTabGroup* child : parent.children)
        applyGroupSelection(*child);
}

// The totals of the parent still include what is discarded.
void DSCrossTabTotaller::keepFirstGroups(DSCrossTabGroup& parent, std::size_t count, const RDGroupOptions& options)
{
    // The first group beyond the limit is reused for the others. With five groups and a count of
    // 3, the cells of the last two are merged into the fourth, and four groups remain. The merging
    // must be finished before that group's own cells are replaced.
    if (count < parent.children.size() && !options.discardsOthers()) {
        for (const DSCrossTabGroup* group : std::span(parent.children).subspan(count))
            m_sum.add(group->cells);
        DSCrossTabGroup& others = *parent.children[count++];
        others.cells = m_sum.take();
        others.children.clear();
        others.node.isOthers = true;
        others.node.groupingValue = others.node.secondaryValue = others.node.formulaName = RDValueBytes();
    }
    parent.children.resize(count);
}
