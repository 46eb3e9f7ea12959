#include "print/totaller/DSSubtotaller.h"

#include <numeric>
#include <ranges>

namespace {

// Arranges one list of groups, which it names by their index. A chain of groups may be as long as the list, so nothing
// here is recursive.
class Hierarchy {
public:
    Hierarchy(const DSSubtotallerPath& path, const DSSubtotalInfo& info)
        : m_path(path)
        , m_groups(path.back()->children)
        , m_info(info)
        , m_children(m_groups.size())
        , m_isReached(m_groups.size())
    {
    }

    void arrange()
    {
        link();
        totalAcrossHierarchy();
        sortByTotals();

        std::vector<std::uint32_t> order;
        for (const std::vector<std::uint32_t>* roots : {&m_roots, &m_rootsOfCycles}) {
            for (const std::uint32_t root : *roots)
                appendTree(root, order);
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
        std::vector<std::uint32_t> sorted(m_groups.size());
        std::iota(sorted.begin(), sorted.end(), 0u);
        std::ranges::stable_sort(
            sorted, {}, [&](std::uint32_t group) -> auto& { return getEntry(group).parentID; });
        std::unordered_map<std::string_view, std::uint32_t> byInstanceID;
        for (const std::uint32_t group : sorted) {
            if (const std::string& id = getEntry(group).instanceID; !id.empty())
                byInstanceID.emplace(id, group);
        }
        for (std::uint32_t group = 0; group < m_groups.size(); ++group) {
            auto parent = byInstanceID.find(getEntry(group).parentID);
            const bool isRoot = parent == byInstanceID.end() || parent->second == group;
            (isRoot ? m_roots : m_children[parent->second]).push_back(group);
        }

        for (const std::uint32_t root : m_roots) {
            m_totalled.push_back(root);
            reachDescendants(root);
        }
        // What is left hangs in cycles. Each is broken at the first group that is met, which keeps its own totals.
        for (const std::uint32_t group : sorted) {
            if (!m_isReached[group]) {
                m_rootsOfCycles.push_back(group);
                reachDescendants(group);
            }
        }
    }

    void reachDescendants(std::uint32_t root)
    {
        auto reachChildren = [&](std::uint32_t group) {
            m_isReached[group] = true;
            std::erase_if(m_children[group], [&](std::uint32_t child) { return m_isReached[child]; }); // ends a cycle
            std::ranges::copy(m_children[group], std::back_inserter(m_totalled));
        };
        std::size_t next = m_totalled.size();
        for (reachChildren(root); next < m_totalled.size(); ++next)
            reachChildren(m_totalled[next]);
    }

    void totalAcrossHierarchy()
    {
        for (std::size_t summary = 0; summary < m_info.summaries.size(); ++summary) {
            if (!m_info.summaries[summary].isAcrossHierarchy)
                continue;
            for (const std::uint32_t group : m_totalled | std::views::reverse) {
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
        const DSGroupOrder order(m_path, m_info);
        std::ranges::sort(m_roots, std::cref(order));
        for (std::vector<std::uint32_t>& children : m_children)
            std::ranges::sort(children, std::cref(order));
    }

    void appendTree(std::uint32_t root, std::vector<std::uint32_t>& order)
    {
        for (std::vector<std::uint32_t> waiting {root}; !waiting.empty();) {
            const std::uint32_t group = order.emplace_back(waiting.back());
            waiting.pop_back();
            getEntry(group).childCount = static_cast<std::uint32_t>(m_children[group].size());
            for (const std::uint32_t child : m_children[group] | std::views::reverse) {
                getEntry(child).level = getEntry(group).level + 1;
                waiting.push_back(child);
            }
        }
    }

    const DSSubtotallerPath& m_path;
    DSSubtotaller::List& m_groups;
    const DSSubtotalInfo& m_info;
    std::vector<std::vector<std::uint32_t>> m_children;
    std::vector<std::uint32_t> m_roots;
    std::vector<std::uint32_t> m_rootsOfCycles;
    std::vector<bool> m_isReached; // from a root
    std::vector<std::uint32_t> m_totalled; // the groups whose totals include their descendants, parents first
};

} // namespace

void arrangeHierarchy(DSSubtotallerPath& path, const DSTotallerInfo& totaller)
{
    if (path.size() == totaller.getNLevels())
        return;
    if (const DSSubtotalInfo& info = totaller.getSubtotalInfo(path.size()); info.isHierarchical())
        Hierarchy(path, info).arrange();
    for (const auto& child : path.back()->children) {
        path.push_back(child.get());
        arrangeHierarchy(path, totaller);
        path.pop_back();
    }
}
