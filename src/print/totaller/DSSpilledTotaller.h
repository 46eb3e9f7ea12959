#pragma once

#include "print/records/SRTempStorage.h"
#include "print/totaller/DSGroupNodeRef.h"
#include "print/totaller/DSTotallerInfo.h"

// The groups of one level, in the order of the report. Each begins where the one before it ends. A group takes 16 bytes
// of memory; its totals are packed into a temporary stream when it is complete.
class DSSpillLevel {
public:
    enum Flags : std::uint32_t { othersGroup = 1, markedByOrderFormula = 2 };
    struct Node {
        std::uint32_t firstRecord;
        std::uint32_t flags;
        std::uint64_t valuesEnd; // its totals begin where those of the node before it end
    };
    struct HierarchyNode {
        static constexpr std::uint32_t none = UINT32_MAX;

        std::uint32_t level;
        std::uint32_t childCount;
        std::uint32_t parent = none; // these three follow from the levels
        std::uint32_t shortcut = none; // leads to a more distant ancestor, so that any of them is a few steps away
        std::uint32_t descendantCount = 0;
    };

    DSSpillLevel(const DSSubtotalInfo&, const std::shared_ptr<SRTempStorage>&);

    std::span<const Node> getNodes() const { return m_nodes; }
    std::uint64_t getSize() const { return getNodes().size_bytes() + m_values.getLength(); }
    bool isComplete(std::uint32_t index) const { return index < m_completeCount; }
    const HierarchyNode* getHierarchyNode(std::uint32_t index) const
    {
        return index < m_hierarchy.size() ? &m_hierarchy[index] : nullptr;
    }
    std::uint32_t findNode(std::uint32_t recordNumber); // which must exist; the next one in order is found at once
    KTResult<std::span<const DSSummaryValue>> readValues(std::uint32_t index); // valid until another node is read
    const KTString* findStoredName(std::uint32_t index) const
    {
        return index < m_storedNames.size() && m_storedNames[index] ? &*m_storedNames[index] : nullptr;
    }
    void addFlags(std::uint32_t index, std::uint32_t flags) { m_nodes[index].flags |= flags; }

private:
    friend class DSSpilledTotaller;
    friend class DSSpillReader;
    friend class DSSpillWriter;

    KTCode writeValues(std::span<const DSSummaryValue>);
    void linkHierarchy();
    std::uint32_t findShortcut(std::uint32_t index) const; // once the parent is known

    const DSSubtotalInfo& m_info;
    std::vector<Node> m_nodes;
    std::vector<HierarchyNode> m_hierarchy; // by node; empty unless the level is hierarchical
    std::vector<std::optional<KTString>> m_storedNames; // by node; the short ones of a loaded level 1
    std::uint32_t m_completeCount = 0;
    std::uint32_t m_lastFound = 0;
    SROptionalStream m_values;
    std::vector<std::byte> m_packed;
    std::vector<DSSummaryValue> m_unpacked;
    std::optional<std::uint32_t> m_unpackedNode;
};

// The groups of a totaller in the form that all queries read.
// It is built depth first in the order of the report.
class DSSpilledTotaller {
public:
    DSSpilledTotaller(const DSTotallerInfo&, const std::shared_ptr<SRTempStorage>&);

    // --- Building
    void openGroup(std::uint16_t level, std::uint32_t flags);
    void setHierarchy(std::uint16_t level, std::uint32_t hierarchyLevel, std::uint32_t childCount); // of the open group
    void addRecords(DSRecordRun); // to the open groups of all levels
    KTCode closeGroup(std::uint16_t level, std::span<const DSSummaryValue>);
    void finish();

    // --- Reading
    std::uint32_t getRecordCount() const { return m_recordCount; }
    DSSpillLevel& getLevel(std::uint16_t level) { return *m_levels[level]; }
    std::uint32_t getEndRecord(std::uint16_t level, std::uint32_t index) const; // one past the group's last
    std::uint32_t getViewPosition(std::uint32_t recordNumber);
    std::optional<std::uint32_t> findRecordNumber(std::uint32_t viewPosition); // none for a discarded record
    std::vector<DSRecordRun> getRuns(std::uint32_t firstRecord, std::uint32_t endRecord);

    // --- Storage
    using NameSource = std::function<std::optional<KTString>(std::uint32_t index)>; // of the groups of level 1
    // Returns false, and writes nothing, when the groups exceed what the stored form can say.
    KTResult<bool> store(KTFileBase&, const NameSource&, const std::shared_ptr<SRTempStorage>&);
    KTCode load(SRTempStream&);

private:
    friend class DSSpillReader;
    friend class DSSpillWriter;

    struct Run {
        std::uint32_t firstRecord;
        std::uint32_t viewPosition;
    };

    std::uint32_t getRunEnd(std::size_t index) const; // as a record number

    std::vector<std::unique_ptr<DSSpillLevel>> m_levels;
    std::vector<Run> m_runs; // a single one unless groups were reordered
    std::vector<std::uint32_t> m_runsByPosition; // made on first use
    std::uint32_t m_lastRun = 0;
    std::uint32_t m_recordCount = 0;
};
