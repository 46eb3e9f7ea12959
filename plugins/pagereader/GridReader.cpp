/*
 * Builds a Grid of cells, headings and lines from the records of a formatted grid. read() takes
 * the rows, then the columns, and makes the data cells from them first, because the objects that
 * follow are put into cells that must already exist. Headings are appended to the same list after
 * the data cells, so its last element is the newest heading while that heading's objects arrive.
 * The labels of an OLAP grid go into no cell and become separate objects beside the grid.
 */
#include "plugins/pagereader/GridReader.h"

#include "print/pageformat/PageGridRecords.h"

namespace pages {

namespace {

// Serves for one grid only, as read() moves m_grid out at the end. The reader, the tables and the
// designed objects are only referred to and must outlive it.
class GridReader {
public:
    GridReader(RecordReader& reader, const SharedTables& tables, std::span<const DesignedObject> designedObjects,
        TwipPoint origin)
        : m_reader(reader)
        , m_tables(tables)
        , m_designedObjects(designedObjects)
        , m_origin(origin)
    {
    }

    KTResult<std::shared_ptr<const Grid>> read();

private:
    using Strip = PageGridStripRecord;

    KTCode readRecord(PageRecordType);
    KTCode makeCells();
    KTCode readHeading();
    KTCode readInnerObject(PageRecordType);
    KTCode readLine();
    Grid::Cell* findCell(PageGridPlace, const TwipRect& object);

    RecordReader& m_reader;
    const SharedTables& m_tables;
    std::span<const DesignedObject> m_designedObjects;
    const TwipPoint m_origin;
    std::vector<Strip> m_rows;
    std::vector<Strip> m_columns;
    bool m_isInHeading = false;
    Grid m_grid;
};

KTResult<std::shared_ptr<const Grid>> GridReader::read()
{
    // The record that ends one loop is the first that the next loop tests, so `type` is carried
    // over and no record is lost between them.
    PageRecordType type = TRY(m_reader.next());
    for (; type == PageRecordType::gridRow; type = TRY(m_reader.next()))
        TRY(m_reader.load(m_rows.emplace_back(), Strip::rowLayout()));
    for (; type == PageRecordType::gridColumn; type = TRY(m_reader.next()))
        TRY(m_reader.load(m_columns.emplace_back(), Strip::columnLayout()));
    TRY(makeCells());
    for (; type != PageRecordType::endOfFormattedGrid; type = TRY(m_reader.next()))
        TRY(readRecord(type));
    return std::make_shared<const Grid>(std::move(m_grid));
}

KTCode GridReader::readRecord(PageRecordType type)
{
    using enum PageRecordType;
    switch (type) {
    case gridHeading:
        m_isInHeading = true;
        return readHeading();
    case endOfGridHeading:
        m_isInHeading = false;
        return success;
    case gridValue:
    case gridLines:
    case gridConstantText:
        return readInnerObject(type);
    case gridLine:
        return readLine();
    default:
        return success;
    }
}

// The colour of a column lies over that of a row, and those of the grand totals over both.
KTCode GridReader::makeCells()
{
    constexpr std::size_t mostCells = 4'000'000; // a hundred rows of very many columns
    if (m_rows.size() * m_columns.size() > mostCells)
        return storeDamageError();
    // The rank is 0 without a colour, 1 with one and 2 for a coloured grand total. The row needs
    // the higher rank to win: a grand total row beats an ordinary column by 2 to 1, but two grand
    // totals tie and the column's colour is taken.
    auto getRank = [](const Strip& strip) {
        return strip.background == noColour ? 0 : strip.flags & Strip::isGrandTotal ? 2 : 1;
    };
    // The cells are stored row by row, and findCell() computes its index from this order.
    for (const Strip& row : m_rows) {
        for (const Strip& column : m_columns) {
            m_grid.cells.push_back(
                {.rect = makeRect(m_origin, {column.position.x, row.position.y}, {column.size.width, row.size.height}),
                    .background = getRank(row) > getRank(column) ? row.background : column.background,
                    .firstRow = row.number,
                    .firstColumn = column.number,
                    .lastRow = row.number,
                    .lastColumn = column.number});
        }
    }
    return success;
}

KTCode GridReader::readHeading()
{
    PageGridHeadingRecord record;
    TRY(m_reader.load(record));
    m_grid.cells.push_back({.rect = makeRect(m_origin, record.position, record.size),
        .background = record.background,
        .isHeading = true,
        .firstRow = record.firstRow,
        .firstColumn = record.firstColumn,
        .lastRow = record.lastRow,
        .lastColumn = record.lastColumn});
    return success;
}

// An object that lies before the cells is an indented label, and belongs to the heading before it.
Grid::Cell* GridReader::findCell(PageGridPlace place, const TwipRect& object)
{
    if (m_rows.empty() || m_columns.empty())
        return nullptr;
    const TwipRect& first = m_grid.cells.front().rect;
    if (m_isInHeading || object.left < first.left || object.top < first.top)
        return &m_grid.cells.back();
    // Row and column numbers needn't start at 0, but they are taken as consecutive. With 3
    // columns, a first row 5 and a first column 2, the place in row 6 and column 4 gives the
    // offsets 1 and 2 and so the index 1 * 3 + 2 = 5.
    const std::int64_t row = std::int64_t {place.row} - m_rows.front().number;
    const std::int64_t column = std::int64_t {place.column} - m_columns.front().number;
    if (row < 0 || row >= std::ssize(m_rows) || column < 0 || column >= std::ssize(m_columns))
        return nullptr;
    return &m_grid.cells[static_cast<std::size_t>(row * std::ssize(m_columns) + column)];
}

KTCode GridReader::readInnerObject(PageRecordType type)
{
    Object object;
    const ObjectReferences references = TRY(readObject(m_reader, type, m_tables, m_designedObjects, m_origin, object));
    // The place is known only once the object has been read. The pointer must be used at once,
    // since the next heading may reallocate the cells.
    Grid::Cell* cell = findCell(references.place, object.rect);
    if (!cell)
        return storeDamageError();
    cell->objects.push_back(std::move(object));
    return success;
}

KTCode GridReader::readLine()
{
    PageGridLineRecord record;
    TRY(m_reader.load(record));
    const GridLineStyle& style = *TRY(getEntry(m_tables.gridLineStyles, record.styleIndex));
    const TwipSize size {limit(record.end.x) - limit(record.start.x), limit(record.end.y) - limit(record.start.y)};
    // The longer side gives the direction and the shorter one the thickness. A line from 0,100 to
    // 2000,120 is horizontal and 20 wide, and is kept as a rectangle of height 0 with a top
    // border.
    const bool isHorizontal = size.width >= size.height;
    Drawing& line = m_grid.lines.emplace_back();
    line.rect = makeRect(m_origin, record.start, isHorizontal ? TwipSize {size.width, 0} : TwipSize {0, size.height});
    line.border = {.colour = style.colour, .lineWidth = limit(isHorizontal ? size.height : size.width)};
    (isHorizontal ? line.border.top : line.border.left) =
        style.style == vxLSDashLine || style.style == vxLSDotLine ? style.style : vxLSSingleLine;
    return success;
}

} // namespace

KTResult<std::shared_ptr<const Grid>> readGrid(
    RecordReader& reader, const SharedTables& tables, std::span<const DesignedObject> designedObjects, TwipPoint origin)
{
    return GridReader(reader, tables, designedObjects, origin).read();
}

KTCode readOlapLabels(RecordReader& reader, const SharedTables& tables, std::span<const DesignedObject> designedObjects,
    TwipPoint origin, std::vector<Object>& objects)
{
    using enum PageRecordType;
    if (objects.empty() || objects.back().kind != Object::Kind::grid)
        return storeDamageError();
    // A new label goes in just before the grid, so that A, grid becomes A, first, second, grid.
    // The labels keep their order and the grid stays last.
    for (PageRecordType type; (type = TRY(reader.next())) != endOfFormattedOlapLabels;) {
        if (type == gridValue || type == gridLines || type == gridConstantText)
            TRY(readObject(reader, type, tables, designedObjects, origin, *objects.emplace(objects.end() - 1)));
    }
    return success;
}

} // namespace pages
