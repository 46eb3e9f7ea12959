#pragma once

#include "export/interface/QPGridRecords.h"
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

    // A piece that shows only totals has no headings of inner groups. They keep their rows and columns if all are
    // wanted, so that the pieces of one cross-tab can be joined.
    enum class HeadingPlaces { used, all };
    GridTable(const pages::Grid&, const QPFGridRecord& design, HeadingPlaces);

    std::vector<Place> places;
    // Where the rows and columns begin on the page, and where the last one ends. Both are empty without places.
    std::vector<Twips> rowEdges;
    std::vector<Twips> columnEdges;
    std::size_t headingRowCount = 0;
    std::size_t headingColumnCount = 0;
};

// Finds the designs of a report's cross-tabs.
class GridDesigns {
public:
    explicit GridDesigns(const QPFReportRecord&);

    // The subreport is null for a cross-tab of the main report.
    const QPFGridRecord& find(const pages::Object* subreport, const pages::Object& grid) const;

private:
    void add(const QPFReportRecord&, std::u16string_view subreport);

    std::map<std::pair<std::u16string_view, std::u16string_view>, const QPFGridRecord*> m_designs; // by their names
};

// Returns whether an object shows further columns of the same cross-tab as the object before it.
bool isFurtherPiece(const pages::Section&, const pages::Object&);

// Returns where the columns of the first cross-tab lie on a page, with those of its further pieces. One that is wider
// than the page lies on it as if it were smaller.
std::vector<pages::Extent> findGridColumns(std::span<const pages::Section* const>, const GridDesigns&, Twips pageWidth);

} // namespace worksheet
