#include "print/totaller/DSSubtotaller.h"

#include <numeric>
#include <ranges>

namespace {

// Arranges one list of groups, which it names by their index. A chain of groups may be as long as the list, so nothing
// here is recursive.
class Hierarchy {
public:
    Hierarchy(DSSubtotaller::List& groups, const DSSubtotalInfo& info)
        : m_groups(groups)
        , m_info(info)
        , m_byParentID(groups.size())
        , m_children(groups.size())
    {
    }

    void arrange()
    {
        link();
        totalAcrossHierarchy();
        sortByTotals();

        std::vector<bool> isPlaced(m_groups.size());
        std::vector<std::uint32_t> order;
        for (const std::uint32_t root : m_roots)
            appendTree(root, isPlaced, order);
        // What is left hangs in cycles. Each is broken at the first group that is met.
        for (const std::uint32_t group : m_byParentID) {
            if (!isPlaced[group])
                appendTree(group, isPlaced, order);
        }
        DSSubtotaller::List arranged;
        for (const std::uint32_t group : order)
            arranged.push_back(std::move(m_groups[group]));
        m_groups = std::move(arranged);
    }

private:
    DSSubtotaller::HierarchyEntry& getEntry(std::uint32_t group) { return *m_groups[group]->hierarchy; }

    // Of groups with the same instance ID, the first in the order of their own parent IDs gets the children.
    void link()
    {
        std::iota(m_byParentID.begin(), m_byParentID.end(), 0u);
        std::ranges::stable_sort(
            m_byParentID, {}, [&](std::uint32_t group) -> auto& { return getEntry(group).parentID; });
        std::unordered_map<std::string_view, std::uint32_t> byInstanceID;
        for (const std::uint32_t group : m_byParentID) {
            if (const std::string& id = getEntry(group).instanceID; !id.empty())
                byInstanceID.emplace(id, group);
        }
        for (std::uint32_t group = 0; group < m_groups.size(); ++group) {
            auto parent = byInstanceID.find(getEntry(group).parentID);
            const bool isRoot = parent == byInstanceID.end() || parent->second == group;
            (isRoot ? m_roots : m_children[parent->second]).push_back(group);
        }
    }

    void totalAcrossHierarchy()
    {
        std::vector<std::uint32_t> parentsFirst = m_roots;
        for (std::size_t i = 0; i < parentsFirst.size(); ++i)
            std::ranges::copy(m_children[parentsFirst[i]], std::back_inserter(parentsFirst));
        for (std::size_t summary = 0; summary < m_info.summaries.size(); ++summary) {
            if (!m_info.summaries[summary].isAcrossHierarchy)
                continue;
            for (const std::uint32_t group : parentsFirst | std::views::reverse) {
                for (const std::uint32_t child : m_children[group])
                    m_groups[group]->values.mergeValue(summary, m_groups[child]->values);
            }
        }
    }

    // The groups were sorted by their own totals already. They are sorted again when those now include descendants.
    void sortByTotals()
    {
        auto includesDescendants = [&](DSSubtotalInfo::SortKey key) {
            return m_info.summaries[key.summary].isAcrossHierarchy;
        };
        if (std::ranges::none_of(m_info.sortKeys, includesDescendants))
            return;
        const DSGroupOrder order(m_groups, m_info);
        std::ranges::sort(m_roots, std::cref(order));
        for (std::vector<std::uint32_t>& children : m_children)
            std::ranges::sort(children, std::cref(order));
    }

    void appendTree(std::uint32_t root, std::vector<bool>& isPlaced, std::vector<std::uint32_t>& order)
    {
        isPlaced[root] = true;
        for (std::vector<std::uint32_t> waiting {root}; !waiting.empty();) {
            const std::uint32_t group = order.emplace_back(waiting.back());
            waiting.pop_back();
            for (const std::uint32_t child : m_children[group] | std::views::reverse) {
                if (isPlaced[child])
                    continue;
                isPlaced[child] = true;
                getEntry(child).level = getEntry(group).level + 1;
                ++getEntry(group).childCount;
                waiting.push_back(child);
            }
        }
    }

    DSSubtotaller::List& m_groups;
    const DSSubtotalInfo& m_info;
    std::vector<std::uint32_t> m_byParentID;
    std::vector<std::vector<std::uint32_t>> m_children;
    std::vector<std::uint32_t> m_roots;
};

} // namespace

void arrangeHierarchy(DSSubtotaller& parent, std::uint16_t level, const DSTotallerInfo& totaller)
{
    if (level == totaller.getNLevels())
        return;
    if (const DSSubtotalInfo& info = totaller.getSubtotalInfo(level); info.isHierarchical())
        Hierarchy(parent.children, info).arrange();
    for (const auto& child : parent.children)
        arrangeHierarchy(*child, level + 1, totaller);
}
