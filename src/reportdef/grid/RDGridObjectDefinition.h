#pragma once

#include "reportdef/grid/RDGridCell.h"
#include "reportdef/grid/RDGridGroup.h"

// What a cross-tab sends when one of its summarised fields was added, removed or replaced.
struct SummarizedFieldChanged {
    static constexpr auto changeCode = KTChange::summarizedFieldChanged;
    std::uint16_t index;
};

// The rows, columns and cells of a grid. Every active row meets every active column in exactly one cell, and all cells
// show the same summarised fields in the same order. Each change ends with a new layout of the grid.
class RDGridObjectDefinition {
public:
    static constexpr std::size_t maxGroups = 256; // on each axis
    static constexpr std::size_t atEnd = SIZE_MAX;

    explicit RDGridObjectDefinition(RDGridObject&);
    virtual ~RDGridObjectDefinition();

    // --- Groups, from the outermost inwards. Those of a cross-tab begin with the grand total.
    std::span<const std::unique_ptr<RDGridGroup>> getGroups(RDGridAxis axis) const { return m_groups[axis]; }
    std::size_t getNLevels(RDGridAxis axis) const { return m_groups[axis].size(); }
    RDGridGroup& getGroup(RDGridAxis axis, std::size_t level) const { return *m_groups[axis][level]; }
    std::vector<RDGridGroup*> getAllGroups() const; // the rows, then the columns
    RDGridGroup* getActiveGroup(RDGridAxis, std::size_t activeIndex) const; // null when there is none
    std::size_t getActiveIndex(const RDGridGroup&) const;
    RDGridGroup* findGroup(std::u16string_view name, KTCase) const; // rows first; null when there is none
    std::optional<RDValueType> findGroupValueType(std::u16string_view name) const;

    KTCode insertGroup(std::unique_ptr<RDGridGroup>, std::size_t level = atEnd);
    virtual void deleteGroup(RDGridAxis, std::size_t level);
    virtual KTCode pivot(); // exchanges rows and columns

    // The levels of an axis may belong to several dimensions. Only those of the last one have cells.
    virtual std::size_t getFirstLevelOfLastDimension(RDGridAxis) const { return 0; }

    // --- The label area of an axis
    virtual std::size_t getNLabelLevels(RDGridAxis) const = 0; // columns of row labels, or rows of column labels
    virtual bool hasSummaryLabels(RDGridAxis) const { return false; }
    enum class SummaryLabels : bool { excluded, included };
    std::size_t getNHeaderLevels(RDGridAxis, SummaryLabels) const;

    // --- Cells
    std::span<const std::unique_ptr<RDGridCell>> getCells() const { return m_cells; } // in no particular order
    RDGridCell* getCell(std::size_t rowLevel, std::size_t columnLevel) const; // null when there is none
    RDGridCell* getBodyCell() const; // that of the innermost levels
    RDGridCell* findCellOfObject(const RDReportObject&) const;

    // --- Summarised fields
    std::size_t getNSummarizedFields() const { return m_cells.empty() ? 0 : m_cells.front()->content.size(); }
    RDFieldDefinition* getSummarizedField(std::size_t index) const; // null past the end
    KTCode addSummarizedField(RDFieldDefinition&);
    virtual void deleteSummarizedField(std::size_t index);

    // --- Storage: the columns, the rows and the cells. Loading fails if the cells don't fit the groups.
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&, RDPerAxis<std::uint16_t> groupCounts, std::uint16_t cellCount);

    // --- For designers
    RDGridGroup* findGroupByField(const RDFieldDefinition& groupNameField) const;
    bool anyGroupUsesSpecifiedOrder() const;
    KTCode changeSummarizedField(std::size_t index, RDFieldDefinition&);
    RDGridLength getHeaderContentExtent(RDGridAxis) const; // of the last dimension, with the summary labels

protected:
    virtual std::unique_ptr<RDGridGroup> createGroup(RDGridAxis) = 0; // for loading
    virtual KTCode storeCell(KTRecordArchive&, const RDGridCell&) const = 0;
    virtual KTCode loadCell(KTRecordArchive&, RDGridCell&) = 0;
    void renumberGroups();
    void evenOutCells();
    KTCode finishChange(); // brings the summary labels and the layout up to date

    RDGridObject& m_grid;

private:
    KTResult<std::unique_ptr<RDGridCell>> createCell(RDGridGroup&, RDGridGroup& crossing) const;
    void linkCells();
    void removeFromCells(std::size_t index);
    bool areCellsComplete() const;

    RDPerAxis<std::vector<std::unique_ptr<RDGridGroup>>> m_groups;
    std::vector<std::unique_ptr<RDGridCell>> m_cells;
};
