#pragma once

#include "export/interface/QPRecords.h"
#include "plugins/pagereader/Page.h"

// The rows of a section in a sheet with one cell for each object.
namespace worksheet {

using Objects = std::vector<const pages::Object*>;

// Returns the rows from top to bottom, and the objects of each from left to right.
std::vector<Objects> sortIntoRows(Objects, pages::Section::Kind, bool keepsPositions);

Twips getLastTop(const Objects& row); // of the object that begins lowest
struct HeadingRows {
    Twips top = std::numeric_limits<Twips>::max(); // of the first row, as getLastTop() returns it
    bool underlay = false;
};
// Returns those of the page header. It is its last row, and those above it that have headings of several columns each.
// A mark that underlays the page is none, unless there is nothing else.
HeadingRows findHeadingRows(std::span<const pages::Section* const>, bool keepsPositions);

bool beginsLower(const pages::Object&, const Objects& row); // than others of it

struct ColumnsOfRow {
    const Objects& objects;
    std::vector<std::size_t> columns; // of these
};

// The objects that have a column each.
struct TableColumns {
    std::span<const QPFObjectRecord* const> objects;
    std::size_t first = 0;
    Twips origin = 0;
};
// Rates how well an object lies over or under the one that has a column.
std::pair<bool, Twips> rate(const pages::Object&, const QPFObjectRecord& column, Twips origin);
// Among objects that it covers alike, a right-aligned one takes the last. Without an overlap it takes the nearest.
std::optional<std::size_t> findOverlapped(const pages::Object&, const TableColumns&);
// Returns the columns of a row of values that all have a heading in the row above, and otherwise nothing.
std::vector<std::size_t> findHeadingColumns(const ColumnsOfRow& above, const Objects& row);
// Returns which column of the table each heading or total of a row has for itself. Texts beside values and below the
// table have none, and neither has what reaches over several columns, unless it is a total that ends with its figures.
std::vector<std::optional<std::size_t>> findOwnColumns(const Objects& row, pages::Section::Kind, const TableColumns&);

// A text that has cells in several rows.
struct HighText {
    std::size_t firstColumn, lastColumn;
    std::size_t rowCount; // that it still has
    Twips height; // that it needs in them
};
// Returns how many of the rows have nothing in these columns, until they are as high as needed.
std::size_t countFreeRows(
    std::span<const ColumnsOfRow>, std::size_t firstColumn, std::size_t lastColumn, Twips neededHeight);
// Raises a row in which texts end that need more height, and removes them.
void takeRow(std::vector<HighText>&, Twips& height);

void insertByPlace(std::vector<const QPFObjectRecord*>& columns, const QPFObjectRecord*); // from left to right
// Returns the objects that have a column each, from left to right. So a field of a record's second line stands behind
// the one that it lies under. The objects of a shorter row share the columns of a longer one.
std::vector<const QPFObjectRecord*> joinColumns(std::vector<std::vector<const QPFObjectRecord*>> rows);

} // namespace worksheet
