#pragma once

#include "print/records/DSFieldLayout.h"
#include "print/totaller/DSSummaryInfo.h"

// What a totaller is to compute, taken from the report by the report state.
struct DSTotallerDefinition {
    std::vector<const RDGroupOptions*> groups; // from level 1 on
    std::vector<RDSummaryFieldDefinition*> summaries; // those in use; any that belong to none of the levels are ignored
    std::vector<const RDSortField*> groupSortFields;
    KTCase letterCase = KTCase::exact;
    // The server has grouped the records, which carry the summaries of the deepest level in place of details.
    bool recordsAreGroupSummaries = false;
    std::uint16_t firstTotalledLevel = 0; // the totals of outer levels come from another data source
    std::vector<std::uint32_t> largeTopNs = {}; // by level: an N from a formula that the options can't hold, else 0

    // The summaries of a chart belong to no group of the report, so the chart lists them for each level.
    struct OwnLevel {
        std::vector<RDSummaryFieldDefinition*> summaries;
        std::vector<const RDSortField*> sortFields;
    };
    std::vector<OwnLevel> ownLevels; // from level 0 on; empty for the report
};

// One level of a totaller: the report (0) or a group.
struct DSSubtotalInfo {
    struct SortKey {
        std::size_t summary; // index
        bool isDescending;
    };

    bool isHierarchical() const { return !parentID.isEmpty(); }
    bool reordersGroups() const { return !sortKeys.empty() || isHierarchical(); }

    std::uint16_t level = 0;
    bool accumulatesFromRecords = true;
    DSSummaryInfoList summaries;

    // --- How records are divided into groups
    DSBoundField groupingField; // the condition field, or the order formula of specified order
    DSBoundField secondaryField; // the condition field, when other values keep groups of their own
    DSBoundField groupNameField;
    DSFieldLayout key; // equal for the records of one group, and in the order of the groups
    std::uint32_t condition = 0;
    bool isSpecifiedOrder = false;
    bool keepsArrivalOrder = false;
    bool comparesBooleanChanges = false; // in place of the key
    bool marksOthers = false; // see SRRecord::markedLevel

    // --- Sorting by summaries. Without keys nothing is cut.
    std::vector<SortKey> sortKeys;
    std::uint32_t topN = 0; // 0: no limit
    double topPercent = 0;
    bool discardsOthers = true;
    bool includesTies = false;

    // --- Hierarchy. Both are empty without one.
    DSFieldLayout parentID;
    DSFieldLayout instanceID;
};

// The description of a totaller. It never changes, and holds its fields without using them.
class DSTotallerInfo {
public:
    // Fails with notSupported when the records carry group summaries and a summary can't be made from them, or when
    // the base level of a percentage doesn't exist.
    static KTResult<std::shared_ptr<const DSTotallerInfo>> create(const DSTotallerDefinition&);

    // One for each group, and one for the report.
    std::uint16_t getNLevels() const { return static_cast<std::uint16_t>(m_levels.size()); }
    const DSSubtotalInfo& getSubtotalInfo(std::size_t level) const { return m_levels[level]; }
    bool reordersGroups() const; // then no group is known before the last record is

private:
    KTCode addSummary(RDSummaryFieldDefinition&, DSSubtotalInfo&, const DSTotallerDefinition&);

    std::vector<DSSubtotalInfo> m_levels;
};
