#pragma once

#include "print/totaller/DSGroupNodeRef.h"
#include "print/totaller/DSTotallerInfo.h"

// A group while its records are being added, and while groups are put in order.
struct DSSubtotaller {
    using List = std::vector<std::unique_ptr<DSSubtotaller>>;

    struct HierarchyEntry {
        std::string parentID; // as sort keys; empty for a null
        std::string instanceID;
        std::uint32_t level = 0; // these two are set when the hierarchy is arranged
        std::uint32_t childCount = 0;
    };

    explicit DSSubtotaller(const DSSubtotalInfo& info)
        : values(info.summaries)
    {
    }

    std::string key;
    std::optional<std::int16_t> lastBoolean; // in place of the key; see DSSubtotalInfo::comparesBooleanChanges
    std::uint32_t flags = 0; // DSSpillLevel::Flags
    std::uint32_t viewPosition = 0; // of its first record
    std::uint32_t recordCount = 0;
    DSSummaryValueArray values;
    std::vector<DSSummaryValue> restoredTotals; // in place of these, for a level whose totals were computed before
    List children;
    std::vector<DSRecordRun> runs; // only for a group of the deepest level that was merged from several
    std::unique_ptr<HierarchyEntry> hierarchy; // on a hierarchical level
};

// A group behind all those that it is part of, from the report inwards.
using DSSubtotallerPath = std::vector<DSSubtotaller*>;

// These work on the finished groups in the last one of the path, and on all levels below them.

// Sorts by totals and cuts to top N or to a percentage. What is cut off is merged into an others group, or dropped.
void sortAndCut(DSSubtotallerPath&, const DSTotallerInfo&);
// Makes each group follow the one whose instance ID is its parent ID, and totals across the hierarchy.
void arrangeHierarchy(DSSubtotallerPath&, const DSTotallerInfo&);

// Orders the groups in the last one of the path by the totals of their level's sort keys, and then by their first
// records. They are named by their index there.
class DSGroupOrder {
public:
    DSGroupOrder(const DSSubtotallerPath&, const DSSubtotalInfo&);

    bool operator()(std::uint32_t a, std::uint32_t b) const;
    const DSSummaryValue& getFirstKey(std::uint32_t group) const { return m_totals[group * m_info.sortKeys.size()]; }

private:
    const DSSubtotalInfo& m_info;
    std::vector<DSSummaryValue> m_totals; // by group and key
    std::vector<std::uint32_t> m_positions;
};
