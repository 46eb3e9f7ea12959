#pragma once

#include "export/interface/QPGridRecords.h"
#include "export/records/ExportJobContext.h"
#include "print/format/grids/PFGridInfo.h"
#include "print/format/grids/PFGridView.h"

// Describes the values of a grid to a format plug-in. The records live as long as this object.
class ExportGridTable {
public:
    enum class SummaryLabels : bool { omitted, included };

    ExportGridTable(std::shared_ptr<const PFGridView>, SummaryLabels);

    KTResult<const QPFGridTableRecord*> makeTableRecord(DSDataContext&); // fails above 65,535 rows or columns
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

    std::size_t getGroupCount(RDGridAxis axis) const { return m_info.axes[axis].levels.size() - m_firstGroup; }
    std::size_t getHeadingCount(RDGridAxis axis) const { return std::max<std::size_t>(getGroupCount(axis), 1); }
    const RDGridGroup& getGroup(RDGridAxis axis, std::size_t level) const // the outermost group is 1
    {
        return *m_info.axes[axis].levels[level + m_firstGroup - 1].group;
    }
    std::size_t getFirstDataColumn() const { return getHeadingCount(RDGridAxis::rows) + m_hasLabels.rows; }
    std::size_t getColumnCount() const { return getFirstDataColumn() + m_strips.columns.size(); }

    static TwipRect placeAlong(RDGridAxis, const RDReportObject&, RDGridLength start, RDGridLength end);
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
    // ExportOlapGridTable.cpp
    Cell& makeOlapHeading(const Strip&, std::size_t level);
    KTCode completeOlapTable(QPFGridTableRecord&, DSDataContext&);
    KTCode hideSuppressedValues(DSDataContext&);

    const std::shared_ptr<const PFGridView> m_view;
    const DSValueGrid& m_grid;
    const PFGridInfo m_info;
    const std::size_t m_summaryCount;
    const bool m_isOlap;
    const std::size_t m_firstGroup = m_isOlap ? 0 : 1; // the level of the definition that follows the grand total
    RDPerAxis<bool> m_hasLabels; // of the summaries
    RDPerAxis<std::vector<Strip>> m_strips; // in display order, with the hidden ones
    RDPerAxis<std::vector<std::pair<RDGridLength, RDGridLength>>> m_spans; // of each group's strips, by node index

    ExportJobContext m_records;
    ExportArena m_arena;
    std::map<std::pair<const RDReportObject*, std::uint32_t>, const QPFObjectRecord*> m_objects; // by background
    std::unordered_map<const void*, Nodes> m_nodesByContent;
    std::vector<std::pair<Cell*, Nodes>> m_olapValues;
    std::vector<std::shared_ptr<const RDTextContent>> m_labelTexts;
};
