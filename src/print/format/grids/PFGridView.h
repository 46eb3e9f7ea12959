#pragma once

#include "print/crosstab/DSValueGrid.h"
#include "print/format/Forward.h"

class DSOLAPGrid;

// Returns whether a value counts as nothing: a null, a zero, an empty text, or no date and no time.
bool isEmptyValue(RDValueType, const void* value);

// Says which rows and columns of a computed grid are shown. Pages and exports both go by it.
class PFGridView {
public:
    enum class Hiding : std::uint8_t { none, subtotal, empty, grandTotal };

    explicit PFGridView(std::shared_ptr<const DSValueGrid>);
    // Returns the view of the object's grid for the context's record, or null if there is no grid.
    static KTResult<std::shared_ptr<const PFGridView>> fetch(const RDGridObject&, DSDataContext&);

    const DSValueGrid& getGrid() const { return *m_grid; }
    Hiding getHiding(const DSGridHeaderNode&) const;
    std::span<const DSGridHeaderNode* const> getShown(RDGridAxis axis) const { return m_shown[axis]; } // in order
    // An OLAP grid has the cells of a row only after one of these was called.
    KTCode readCells(std::span<const DSGridHeaderNode* const> rows) const;
    KTCode readAllCells() const;

private:
    void findFilledNodes();

    std::shared_ptr<const DSValueGrid> m_grid;
    DSOLAPGrid* m_olapGrid = nullptr; // the same grid, if it is one
    RDPerAxis<bool> m_hidesEmpty;
    RDPerAxis<std::vector<bool>> m_isFilled; // by the index of the node; only if empty ones are hidden
    RDPerAxis<std::vector<const DSGridHeaderNode*>> m_shown;
};
