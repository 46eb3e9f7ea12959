#pragma once

#include "plugins/pagereader/Page.h"
#include "plugins/workbook/Workbook.h"

namespace worksheet {

// A piece of a cross-tab as a plain table, in which each summary of a cell has a row or a column of its own.
struct GridTable {
    struct Place {
        xls::Range range; // only a heading covers several rows or columns
        const pages::Object* object; // null when nothing is shown there
        pages::Colour background;
    };

    explicit GridTable(const pages::Grid&);

    std::vector<Place> places;
    // Where the rows and columns begin on the page, and where the last one ends. Both are empty without places.
    std::vector<Twips> rowEdges;
    std::vector<Twips> columnEdges;
    std::size_t headingRowCount = 0;
    std::size_t headingColumnCount = 0;
};

// Returns whether an object shows further columns of the same cross-tab as the object before it.
bool isFurtherPiece(const pages::Section&, const pages::Object&);

} // namespace worksheet
