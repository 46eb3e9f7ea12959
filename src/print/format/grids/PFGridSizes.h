#pragma once

#include "print/format/grids/PFGridPiece.h"

#include <unordered_map>

// How large the rows, the columns and the label areas of a computed grid must be to show all names whole. The sizes of
// the design are the least ones. If nobody chose them, a label area or a column is as wide as its longest word or
// value. Further words take more lines, for which rows and the labels of the columns grow, unless the page has room
// beside the grid. A cross-tab that is too wide for its page gives up the room that its values don't need, if it then
// fits.
//
// The first page measures the names and the values. Page starts carry this object, so that all pages of a grid agree.
class PFGridSizes {
public:
    // The columns of one horizontal page.
    struct Part {
        Twips left; // in the section
        std::span<const PFGridSlot> columns;
        PFGridPiece::RowLabels rowLabels;
        RDGridLength pageEnd; // where the horizontal page ends in the section
    };

    static KTResult<std::shared_ptr<const PFGridSizes>> create(
        const PFGridInfo&, std::shared_ptr<const PFGridView>, DSDataContext&, RDGridLength pageWidth);

    const PFGridView& getView() const { return *m_view; }
    KTString getName(const DSGridHeaderNode&) const; // as its heading shows it
    const PFObjectLook& getLook(const PFGridHeading&) const; // as far as the room that it needs depends on it
    std::span<const PFGridSlot> getColumns() const { return m_columns; } // those that are shown
    const PFGridLaneGrowth& getRowLabelGrowth() const { return m_rowLabelGrowth; }
    bool hasLongNames() const { return m_hasLongNames; } // that exceeded their headings as these were designed

    // Returns how much higher the labels of the columns must be, when the columns are divided like this.
    PFGridLaneGrowth measureColumnLabels(const PFGridInfo&, std::span<const Part>) const;
    // Makes these rows of a page higher where their names need it, and leaves out those that then exceed the height.
    void fitRows(const PFGridInfo&, std::vector<PFGridSlot>& rows, RDGridLength height) const;

private:
    using TallNames = std::unordered_map<const DSGridHeaderNode*, Twips>; // the lengths that their rows need

    explicit PFGridSizes(std::shared_ptr<const PFGridView> view)
        : m_view(std::move(view))
    {
    }
    KTCode measure(const PFGridInfo&, DSDataContext&, RDGridLength pageWidth);
    std::vector<PFGridSlot> fitValues(const PFGridInfo&);
    void findTallValues(const PFGridInfo&);
    template <typename Handle>
    void visitValues(const PFGridInfo&, Handle) const;
    void fitNames(const PFGridInfo&, std::span<const PFGridSlot> rows);
    void useRoomForNames(const PFGridInfo&, std::span<const PFGridSlot> rows, RDGridLength pageWidth);
    RDGridLength getWidth(const PFGridInfo&) const;
    KTCode evaluateLooks(const PFGridPiece& whole, DSDataContext&);
    void fitWidths(const PFGridPiece& whole);
    Twips getNeededLength(const PFGridHeading&) const; // 0 for a name of one line
    void findTallNames(const PFGridPiece& whole);

    std::shared_ptr<const PFGridView> m_view;
    RDPerAxis<std::vector<KTString>> m_names; // by the index of the node; those that were measured
    std::map<std::pair<const DSGridHeaderNode*, const PFReportObjectInfo*>, std::shared_ptr<const PFObjectLook>>
        m_looks; // those that differ from the designed ones
    std::vector<PFGridSlot> m_columns;
    PFGridLaneGrowth m_rowLabelGrowth;
    TallNames m_tallNames; // those of several lines
    TallNames m_tallTotalLabels;
    TallNames m_growthOfValues; // of the rows with texts of several lines
    bool m_hasLongNames = false;
    bool m_mayNeedHigherColumnLabels = false;
};
