#pragma once

#include "export/interface/QPGridRecords.h"
#include "export/records/ExportJobContext.h"
#include "print/format/PFGridInfo.h"
#include "print/format/PFGridView.h"

#include <map>

// Describes the values of a grid to a format plug-in. The records live as long as this object.
class ExportGridTable {
public:
    enum class SummaryLabels : bool { omitted, included };

    ExportGridTable(std::shared_ptr<const PFGridView>, SummaryLabels);

    KTResult<const QPFGridTableRecord*> makeTableRecord(); // fails if its rows or columns can't be counted in 16 bits
    // Returns the groups of the cell or heading that has this content, if there are formulas that may ask for them.
    std::optional<DSGridRowColumnValues> findGroups(const void* content) const;

private:
    using Cell = QPFGridCellRecord;
    using Slots = std::span<const Cell*>;
    using Nodes = RDPerAxis<const DSGridHeaderNode*>;
    // A row or a column of the grid.
    struct Strip {
        const DSGridHeaderNode* node;
        RDGridLength start;
        RDGridLength end;
        QPFGridHideReason hideReason;
    };

    std::size_t getGroupCount(RDGridAxis axis) const { return m_info.axes[axis].levels.size() - 1; }
    std::size_t getHeadingCount(RDGridAxis axis) const { return std::max<std::size_t>(getGroupCount(axis), 1); }
    const RDGridGroup& getGroup(RDGridAxis axis, std::size_t level) const
    {
        return *m_info.axes[axis].levels[level].group;
    }
    std::size_t getFirstDataColumn() const { return getHeadingCount(RDGridAxis::rows) + m_hasLabels.rows; }
    std::size_t getColumnCount() const { return getFirstDataColumn() + m_strips.columns.size(); }

    void placeStrips(RDGridAxis);
    QPFGridRowRecord& makeRow(Slots, RDGridLength height, std::size_t level, QPFGridHideReason);
    const QPFGridRowRecord* makeHeadingRow(std::size_t index);
    const QPFGridRowRecord* makeLabelRow();
    const QPFGridRowRecord* makeDataRow(const Strip&);
    void addValues(Slots, const Strip& row, const Strip& column);
    void addSummaryLabels(Slots, const Strip&);
    Cell& makeHeading(const Strip&, std::size_t index);
    Cell& makeCell(RDReportObject&, const TwipRect&, std::uint32_t background);
    const QPFObjectRecord* getObjectRecord(RDReportObject&, std::uint32_t background);
    void setText(Cell&, const KTString&, const DSGridHeaderNode&);

    const std::shared_ptr<const PFGridView> m_view;
    const DSValueGrid& m_grid;
    const PFGridInfo m_info;
    const std::size_t m_summaryCount;
    RDPerAxis<bool> m_hasLabels; // of the summaries
    RDPerAxis<std::vector<Strip>> m_strips; // in display order, with the hidden ones
    RDPerAxis<std::vector<std::pair<RDGridLength, RDGridLength>>> m_spans; // of each group's strips, by node index

    ExportJobContext m_records;
    ExportArena m_arena;
    std::map<std::pair<const RDReportObject*, std::uint32_t>, const QPFObjectRecord*> m_objects; // by background
    std::unordered_map<const void*, Nodes> m_nodesByContent;
};
