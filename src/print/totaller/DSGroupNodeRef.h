#pragma once

#include "print/records/DSGroupPath.h"
#include "print/totaller/DSSummaryValueArray.h"

class DSSpillLevel;
class DSTotaller;
struct DSSubtotalInfo;

// The totals of a complete group, for a drill-down data source that reads only the records inside it.
struct DSRestoredGroup {
    std::vector<std::pair<DSSummaryInfo, DSSummaryValue>> totals;
    bool isOthersGroup = false;
};

// Records that follow each other in the data view.
struct DSRecordRun {
    std::uint32_t viewPosition;
    std::uint32_t count;
    bool operator==(const DSRecordRun&) const = default;
};

// Refers to one group of a totaller, or to the whole report (level 0). It is a small value, valid as long as the
// totaller. While records are still being added, the last group of each level is incomplete and may grow.
class DSGroupNodeRef {
public:
    // What a drill-down needs to select the group's records again. Others groups and the report have no fields.
    struct GroupingValue {
        RDFieldDefinition* field = nullptr;
        RDValueBytes value;
    };

    DSGroupNodeRef(DSTotaller& totaller, std::uint16_t level, std::uint32_t index)
        : m_totaller(&totaller)
        , m_level(level)
        , m_index(index)
    {
    }
    bool operator==(const DSGroupNodeRef&) const = default;

    std::uint16_t getLevel() const { return m_level; }
    std::uint32_t getIndexInLevel() const { return m_index; }
    DSGroupPath getGroupPath() const;
    bool isComplete() const;
    bool isOthersGroup() const; // it holds the groups that top N left over

    // --- Records, numbered in the order in which the report presents them
    std::uint32_t getFirstRecordNumber() const;
    std::uint32_t getRecordCount() const;
    std::vector<DSRecordRun> getRecordRuns() const; // where they are in the data view

    // --- Name and value. They are read from the group's first record.
    KTResult<KTString> getGroupName() const;
    KTResult<RDValueBytes> getGroupValue() const; // a period by its first moment; empty for ranges and others
    KTResult<std::array<GroupingValue, 2>> getGroupingValues() const; // of the grouping and the secondary field

    // --- Totals. An incomplete group has none.
    KTCode copySummaryValuesToRecord(SRRecord&) const; // leaves the record unchanged for an incomplete group
    KTResult<RDValueBytes> getGroupFieldValue(const RDFieldDefinition& summaryField) const; // empty: none
    KTResult<std::vector<DSRestoredGroup>> collectPathSummaryValues() const; // by level, from the report to this group

    // --- Other groups
    std::optional<DSGroupNodeRef> getParent() const;
    std::uint32_t getChildCount() const;
    bool hasChildren() const { return getChildCount() > 0; }
    KTResult<DSGroupNodeRef> getChild(std::uint32_t index) const;
    // The children's names are compared exactly, but without their trailing blanks.
    KTResult<std::optional<DSGroupNodeRef>> findChildGroupByName(const KTString&) const;
    std::optional<DSGroupNodeRef> getNextInLevel() const;

    // --- Hierarchy. Within its level, a group is followed by its descendants in the hierarchy.
    std::optional<std::uint32_t> getHierarchyLevel() const; // 0 for a root; none when the level is not hierarchical
    std::uint32_t getHierarchyChildCount() const;
    std::uint32_t getDescendantCount() const;
    std::uint32_t getRecordCountWithDescendants() const;
    DSGroupNodeRef getHierarchyAncestor(std::uint32_t hierarchyLevel) const; // itself when it isn't deeper than that

    // --- For designers
    bool isMarkedByOrderFormula() const; // it holds the other values of a specified order, and its level marks them
    KTResult<std::optional<DSGroupNodeRef>> getChildForRecord(std::uint32_t recordNumber) const;
    std::optional<DSGroupNodeRef> getNextSibling() const;
    std::optional<DSGroupNodeRef> getPreviousSibling() const;
    std::optional<DSGroupNodeRef> getPreviousInLevel() const;

private:
    std::optional<DSGroupNodeRef> keepIfSibling(std::optional<DSGroupNodeRef>) const;
    KTResult<bool> getSummaryValue(std::size_t index, DSSummaryValue&) const;
    DSGroupNodeRef findGroup(std::uint16_t level, std::uint32_t recordNumber) const;
    DSSpillLevel& getSpillLevel() const;
    const DSSubtotalInfo& getInfo() const;
    const RDGroupOptions* getOptions() const;
    std::uint32_t getEndRecord() const;

    DSTotaller* m_totaller;
    std::uint16_t m_level;
    std::uint32_t m_index;
};
