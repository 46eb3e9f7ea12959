/*
 * Puts the children of a group in the order of their totals, keeps the top ones and gathers the
 * rest in an Others group unless they are discarded. sortAndCut handles a parent before its
 * children, so that the children of a merged Others group are combined before they are sorted and
 * cut themselves. DSGroupOrder copies the totals it needs when it is built, which lets the groups
 * be moved out of their parent while the order is still in use.
 */
#include "print/totaller/DSSpilledTotaller.h"
#include "print/totaller/DSSubtotaller.h"

#include <numeric>

// The shares of a negative whole have the opposite order of what they are shares of.
static bool isShareOfNegative(const DSSummaryInfo& summary, const DSSubtotallerPath& path)
{
    if (!summary.isPercentage || summary.baseLevel >= path.size())
        return false;
    const DSSubtotaller& whole = *path[summary.baseLevel];
    DSSummaryValue total;
    if (whole.restoredTotals.empty())
        whole.values.getResult(summary.baseIndex, total);
    else
        total = whole.restoredTotals[summary.baseIndex];
    return total.number < 0;
}

DSGroupOrder::DSGroupOrder(const DSSubtotallerPath& path, const DSSubtotalInfo& info)
    : m_info(info)
{
    const DSSubtotaller::List& groups = path.back()->children;
    // One flat table: key i of group g is at g * keyCount + i, so with two keys the second key of
    // group 3 is at 7.
    m_totals.reserve(groups.size() * info.sortKeys.size());
    std::vector<bool> areReversed;
    for (const DSSubtotalInfo::SortKey& key : info.sortKeys)
        areReversed.push_back(isShareOfNegative(info.summaries[key.summary], path));
    for (const auto& group : groups) {
        m_positions.push_back(group->viewPosition);
        for (std::size_t i = 0; i < info.sortKeys.size(); ++i) {
            DSSummaryValue& total = m_totals.emplace_back();
            group->values.getResult(info.sortKeys[i].summary, total);
            // For a whole of -200, the totals -150 and -50 are shares of 75 and 25 percent.
            // Negated, 150 and 50 sort as the shares do.
            if (areReversed[i])
                total.number = -total.number;
        }
    }
}

bool DSGroupOrder::operator()(std::uint32_t a, std::uint32_t b) const
{
    const std::size_t keyCount = m_info.sortKeys.size();
    for (std::size_t i = 0; i < keyCount; ++i) {
        auto [summary, isDescending] = m_info.sortKeys[i];
        if (const int order = m_totals[a * keyCount + i].compare(m_totals[b * keyCount + i], m_info.summaries[summary]))
            return isDescending ? order > 0 : order < 0;
    }
    // Groups that tie in the keys keep their order in the data view. The sort isn't stable, so
    // this line is what makes the result definite.
    return m_positions[a] < m_positions[b];
}

// --- The cut

// Negative totals are all raised until the lowest is 0.
static std::size_t countTopPercentage(
    std::span<const std::uint32_t> sorted, const DSGroupOrder& order, const DSSubtotalInfo& info)
{
    if (!isNumericType(info.summaries[info.sortKeys.front().summary].resultType))
        return sorted.size();
    // Starting at 0 leaves totals as they are when none is negative. With 50, 30 and -20 the
    // shares become 70, 50 and 0 of 120, and for 50 percent the first group is enough, since 7000
    // >= 6000.
    double lowest = 0;
    for (const std::uint32_t group : sorted)
        lowest = std::min(lowest, order.getFirstKey(group).number);
    auto getShare = [&](std::uint32_t group) {
        // A group without a value adds nothing, even when the others are raised.
        return order.getFirstKey(group).hasValue ? order.getFirstKey(group).number - lowest : 0;
    };
    double whole = 0;
    for (const std::uint32_t group : sorted)
        whole += getShare(group);

    double reached = 0;
    // The group that crosses the limit is kept too. With a whole of 0 there are no shares to add
    // up, so the list stays uncut.
    for (std::size_t i = 0; whole != 0 && i < sorted.size(); ++i) {
        reached += getShare(sorted[i]);
        if (reached * 100 >= info.topPercent * whole)
            return i + 1;
    }
    return sorted.size();
}

static std::size_t countKeptGroups(
    std::span<const std::uint32_t> sorted, const DSGroupOrder& order, const DSSubtotalInfo& info)
{
    std::size_t count = sorted.size();
    if (info.topN > 0)
        count = std::min<std::size_t>(count, info.topN);
    else if (info.topPercent > 0)
        count = countTopPercentage(sorted, order, info);

    const DSSummaryInfo& summary = info.summaries[info.sortKeys.front().summary];
    // For a top 2 of 9, 7, 7 and 5 the count grows to 3. It is at least 1 whenever groups are left
    // over, so count - 1 is a valid index.
    while (info.includesTies && count < sorted.size()
        && order.getFirstKey(sorted[count]).compare(order.getFirstKey(sorted[count - 1]), summary) == 0)
        ++count;
    return count;
}

// --- Merging

static std::unique_ptr<DSSubtotaller> mergeGroups(
    std::span<std::unique_ptr<DSSubtotaller>>, std::uint16_t level, const DSTotallerInfo&);

// The children of merged groups become one list, in which those with equal values are merged in turn.
static void combineChildren(DSSubtotaller::List& children, std::uint16_t level, const DSTotallerInfo& totaller)
{
    if (totaller.getSubtotalInfo(level).keepsArrivalOrder)
        return;
    // A stable sort brings equal keys together and keeps them in the order in which they came,
    // which mergeGroups relies on.
    std::ranges::stable_sort(children, {}, &DSSubtotaller::key);
    DSSubtotaller::List combined;
    for (auto first = children.begin(); first != children.end();) {
        auto end = std::find_if(first, children.end(), [&](const auto& child) { return child->key != (*first)->key; });
        combined.push_back(mergeGroups({first, end}, level, totaller));
        first = end;
    }
    children = std::move(combined);
}

// The groups must be in the order of their records. The first one takes over the others.
static std::unique_ptr<DSSubtotaller> mergeGroups(
    std::span<std::unique_ptr<DSSubtotaller>> groups, std::uint16_t level, const DSTotallerInfo& totaller)
{
    std::unique_ptr<DSSubtotaller> merged = std::move(groups.front());
    if (groups.size() == 1)
        return merged;
    const bool isDeepest = level + 1 == totaller.getNLevels();
    // A deepest group without runs stands for one run from its view position. It must be written
    // down before recordCount grows below.
    if (isDeepest && merged->runs.empty())
        merged->runs.push_back({merged->viewPosition, merged->recordCount});
    for (std::unique_ptr<DSSubtotaller>& group : groups.subspan(1)) {
        merged->values.mergeAll(group->values);
        merged->recordCount += group->recordCount;
        if (isDeepest && group->runs.empty())
            merged->runs.push_back({group->viewPosition, group->recordCount});
        merged->runs.insert(merged->runs.end(), group->runs.begin(), group->runs.end());
        std::ranges::move(group->children, std::back_inserter(merged->children));
        group.reset();
    }
    // The runs of the merged groups may interleave, so they are put in view order.
    if (isDeepest)
        std::ranges::sort(merged->runs, {}, &DSRecordRun::viewPosition);
    else
        combineChildren(merged->children, level + 1, totaller);
    return merged;
}

static std::unique_ptr<DSSubtotaller> makeOthersGroup(
    std::span<std::unique_ptr<DSSubtotaller>> groups, std::uint16_t level, const DSTotallerInfo& totaller)
{
    // The leftover groups arrive in the order of their totals, but merging needs that of their
    // records.
    std::ranges::sort(groups, {}, &DSSubtotaller::viewPosition);
    std::unique_ptr<DSSubtotaller> others = mergeGroups(groups, level, totaller);
    others->flags = DSSpillLevel::othersGroup;
    if (others->hierarchy)
        *others->hierarchy = {};
    return others;
}

void sortAndCut(DSSubtotallerPath& path, const DSTotallerInfo& totaller)
{
    const auto level = static_cast<std::uint16_t>(path.size());
    if (level == totaller.getNLevels())
        return;
    DSSubtotaller& parent = *path.back();
    const DSSubtotalInfo& info = totaller.getSubtotalInfo(level);
    if (!info.sortKeys.empty()) {
        // This must be built while the children are still in place. The sorted numbers are
        // positions in that old list, and the order still understands them after the move.
        const DSGroupOrder order(path, info);
        std::vector<std::uint32_t> sorted(parent.children.size());
        std::iota(sorted.begin(), sorted.end(), 0u);
        std::ranges::sort(sorted, std::cref(order));

        DSSubtotaller::List groups;
        for (const std::uint32_t index : sorted)
            groups.push_back(std::move(parent.children[index]));
        std::size_t count = countKeptGroups(sorted, order, info);
        if (count < groups.size() && !info.discardsOthers) {
            // Of ten groups with three kept, the last seven are merged into slot 3 and the count
            // becomes 4. A single leftover becomes an Others group as well. When others are
            // discarded, the resize below destroys them.
            groups[count] = makeOthersGroup(std::span(groups).subspan(count), level, totaller);
            ++count;
        }
        groups.resize(count);
        parent.children = std::move(groups);
    }
    for (const auto& child : parent.children) {
        path.push_back(child.get());
        sortAndCut(path, totaller);
        path.pop_back();
    }
}
