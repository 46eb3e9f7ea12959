/*
 * Turns the pieces of a formatted grid into page records. storeFormattedGrid opens a formattedGrid
 * record for a wanted piece, lets a PieceWriter add the content and closes it with an end mark.
 * Within a piece the order is strips, headings, cell objects, lines. Objects of headings and cells
 * go through storeAsGridCell, which shares its code with objects outside grids. The labels of an
 * OLAP grid come after its first piece, as a group with an end mark of its own.
 */
#include "print/format/encapsulation/PFGridWriter.h"

#include "print/format/encapsulation/PFObjectWriter.h"
#include "print/format/grids/PFFormattedOlapGridObject.h"
#include "print/pageformat/PageGridRecords.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

namespace {

// Holds references only, so the archive, the report and the piece must outlive it. It serves one
// piece; storeFormattedGrid makes a temporary for each piece it writes.
class PieceWriter {
public:
    PieceWriter(PFEncapsulationArchive& archive, PFEncapsulationArchive::Report& report, const PFGridPiece& piece)
        : m_archive(archive)
        , m_report(report)
        , m_piece(piece)
    {
    }

    KTCode store(const PFGridInfo&);

private:
    KTCode storeStrips(RDGridAxis);
    KTCode storeHeading(RDGridAxis, const PFGridHeading&);

    PFEncapsulationArchive& m_archive;
    PFEncapsulationArchive::Report& m_report;
    const PFGridPiece& m_piece;
};

KTCode PieceWriter::store(const PFGridInfo& info)
{
    for (const RDGridAxis axis : bothAxes)
        TRY(storeStrips(axis));
    // Two passes put the summary labels behind the other headings: first the other headings of
    // rows and columns, then the summary labels of rows and columns.
    for (const bool ofSummaries : {false, true}) {
        for (const RDGridAxis axis : bothAxes) {
            for (const PFGridHeading& heading : m_piece.getHeadings(axis)) {
                if (heading.isSummaryLabel() == ofSummaries)
                    TRY(storeHeading(axis, heading));
            }
        }
    }
    // The strip positions count within the piece. getNumber turns them into the same numbers that
    // storeStrips writes, which ties a cell to its row and column.
    for (const auto& [object, strip] : m_piece.getCellObjects()) {
        TRY(storeAsGridCell(m_archive, m_report, *object,
            {m_piece.getNumber(RDGridAxis::rows, strip.rows), m_piece.getNumber(RDGridAxis::columns, strip.columns)}));
    }
    for (const PFGridLine& line : m_piece.collectLines()) {
        TwipRect rect = line.getRect();
        // Viewers get this line extended by the width of the top border at both ends.
        if (line.kind == RDGridLine::rowLabelsLeft)
            rect.bottom += info.axes.rows.lines.start - info.axes.rows.lines.end;
        TRY(storeRecord(m_archive,
            PageGridLineRecord {{rect.left, rect.top}, {rect.right, rect.bottom},
                m_archive.getIndex(info.object.style.lineStyles.getLineStyle(line.kind))}));
    }
    return success;
}

KTCode PieceWriter::storeStrips(RDGridAxis axis)
{
    using Record = PageGridStripRecord;
    // Position within getStrips, as getNumber expects it. It has to advance once for each strip,
    // or the numbers no longer match those of headings and cells.
    std::size_t index = 0;
    for (const PFGridStrip& strip : m_piece.getStrips(axis)) {
        const TwipRect rect = m_piece.getRect(axis, strip);
        const RDGridGroup& group = *strip.level->group;
        const Record record {{rect.left, rect.top}, {rect.width(), rect.height()}, group.backgroundColour,
            m_piece.getNumber(axis, index++), group.getConditionField() ? Record::Flag() : Record::isGrandTotal};
        // Rows and columns fill the same record; only the layout with which it is written differs.
        TRY(storeRecord(m_archive, axis == RDGridAxis::rows ? Record::rowLayout() : Record::columnLayout(), &record));
    }
    return success;
}

KTCode PieceWriter::storeHeading(RDGridAxis axis, const PFGridHeading& heading)
{
    using Record = PageGridHeadingRecord;
    const bool isOfRow = axis == RDGridAxis::rows;
    // The strip number belongs to the heading's own axis and the lane to the other one. With strip
    // number 5 and lane 1, a row heading gets row 5, column 1, and a column heading row 1, column
    // 5.
    auto getPlace = [&](std::size_t strip, std::int32_t lane) {
        const std::int32_t number = m_piece.getNumber(axis, strip);
        return isOfRow ? PageGridPlace {number, lane} : PageGridPlace {lane, number};
    };
    const PageGridPlace first = getPlace(heading.firstStrip, heading.lane.firstNumber);
    const PageGridPlace last = getPlace(heading.lastStrip, heading.lane.lastNumber);
    // An indented heading has neither a heading record nor an end mark, just the cell of its
    // object. Both depend on this one flag, so that they stay paired.
    const bool isFramed = heading.role != PFGridHeading::Role::indented;
    if (isFramed) {
        const TwipRect rect = m_piece.getRect(axis, heading);
        const bool isEmpty = !heading.object && isA<RDOlapGridObject>(heading.level->group->getGrid());
        const int flags = (isOfRow ? Record::isOfRow : Record::isOfColumn) | (isEmpty ? Record::isEmpty : 0)
            | (heading.hasStartLine() ? Record::hasLine : 0);
        TRY(storeRecord(m_archive,
            Record {{rect.left, rect.top}, {rect.width(), rect.height()}, heading.level->group->backgroundColour,
                first.row, first.column, last.row, last.column, static_cast<std::uint8_t>(flags)}));
    }
    // A hidden object is still written if heading.shown has a field. The cell stands at the first
    // strip and lane, also when the heading spans several.
    if (heading.object && (heading.object->isVisible() || heading.shown->field))
        TRY(storeAsGridCell(m_archive, m_report, *heading.object, first));
    return isFramed ? storePageMark(m_archive, PageRecordType::endOfGridHeading) : success;
}

const PFFormattedOlapGridSectionHeadingObject* findOlapLabels(const PFFormattedGridObject& grid)
{
    // The cast gives null for a grid that isn't an OLAP grid, so callers need a single check for
    // that and for an OLAP grid without labels.
    const auto* olap = dynamic_cast<const PFFormattedOlapGridObject*>(&grid);
    return olap ? olap->getLabels() : nullptr;
}

// The record of an OLAP grid leaves out the room of its labels, which follow it as an object of their own.
void leaveOutLabels(PageObjectRecord& record, const PFFormattedGridObject& grid)
{
    // This check also guards the static_cast below: labels are found only in a
    // PFFormattedOlapGridObject.
    if (!findOlapLabels(grid))
        return;
    const TwipSize room = static_cast<const PFFormattedOlapGridObject&>(grid).getBodyOffset();
    record.flags |= PageObjectRecord::isMoved;
    // With a room 40 wide, x 100 and width 300 become 140 and 260. A grid narrower than the room
    // gets width 0 rather than a negative one.
    record.position = {record.position.x + room.width, record.position.y + room.height};
    record.size = {std::max(record.size.width - room.width, 0), std::max(record.size.height - room.height, 0)};
}

KTCode storeOlapLabels(
    PFEncapsulationArchive& archive, PFEncapsulationArchive::Report& report, const PFFormattedGridObject& grid)
{
    const PFFormattedOlapGridSectionHeadingObject* labels = findOlapLabels(grid);
    if (!labels)
        return success;
    TRY(archive.storeObject(describeFormattedObject(archive, report, *labels), PageRecordType::formattedOlapLabels));
    for (const auto& [object, line, place] : labels->getLabels()) {
        if (object->isVisible())
            TRY(storeAsGridCell(archive, report, *object, {line, place}));
    }
    return storePageMark(archive, PageRecordType::endOfFormattedOlapLabels, PageObjectRecord::gridLevel);
}

} // namespace

// The first piece that is written stands for the whole object, and has its border.
KTCode storeFormattedGrid(PFEncapsulationArchive& archive, PFEncapsulationArchive::Report& report,
    const PFFormattedGridObject& grid, const std::function<bool(const TwipRect&)>& isWanted)
{
    static const RDAdornmentTypeInstance noBorder;
    PageObjectRecord record = describeFormattedObject(archive, report, grid);
    leaveOutLabels(record, grid);
    bool hasPieces = false;
    for (const PFGridPiece& piece : grid.getPieces()) {
        const TwipRect rect = piece.getRect();
        if (!isWanted(rect))
            continue;
        // False just for the first piece that is written, which keeps the position, size and
        // border of the whole grid. Later ones reuse the record, with the rectangle of their piece
        // and the default border.
        if (std::exchange(hasPieces, true)) {
            record.flags |= PageObjectRecord::isMoved;
            record.borderIndex = archive.getIndex(noBorder);
            record.position = {rect.left, rect.top};
            record.size = {rect.width(), rect.height()};
        }
        TRY(archive.storeObject(record, PageRecordType::formattedGrid));
        TRY(PieceWriter(archive, report, piece).store(grid.getGridInfo()));
        TRY(storePageMark(archive, PageRecordType::endOfFormattedGrid, PageObjectRecord::gridLevel));
        // Compares addresses, so the labels follow the grid's first piece and not simply the first
        // one that is wanted. If that piece isn't wanted, they are left out.
        if (&piece == &grid.getPieces().front())
            TRY(storeOlapLabels(archive, report, grid));
    }
    if (hasPieces)
        return success;
    // Without a written piece the grid still gets its record and end mark, with nothing between
    // them. Labels follow here only if the grid has no pieces at all.
    TRY(archive.storeObject(record, PageRecordType::formattedGrid));
    TRY(storePageMark(archive, PageRecordType::endOfFormattedGrid, PageObjectRecord::gridLevel));
    return grid.getPieces().empty() ? storeOlapLabels(archive, report, grid) : success;
}
