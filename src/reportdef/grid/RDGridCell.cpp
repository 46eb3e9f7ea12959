/*
 * Sizes a cell around its content, adds summary fields to it, and stores and loads the record that
 * cells share. A cell reaches its grid through its row group, so the groups must be set before
 * getOffsetOf(), addSummary() or store() is called. Loading resolves them from stored indexes,
 * which means that the groups of the definition have to be there first.
 */
#include "reportdef/grid/RDGridCell.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/format/RDNewObjectDefaults.h"
#include "reportdef/grid/RDGridFonts.h"
#include "reportdef/grid/RDGridLengths.h"
#include "reportdef/grid/RDGridObject.h"

TwipPoint RDGridCell::getOffsetOf(std::size_t object) const
{
    const RDGridObject& grid = groups.rows->getGrid();
    TwipPoint offset;
    for (const RDGridAxis axis : bothAxes) {
        // The object is measured from where the grid is now, the cell from where the grid was
        // arranged. With a grid arranged at 1000 and now at 1500, an object at 1850 and a cell at
        // 1200 give 350 - 200 = 150.
        const RDGridLength inGrid = along(axis, content[object].getPosition()) - along(axis, grid.getPosition());
        setAlong(axis, offset, inGrid - (along(axis, position) - along(axis, grid.getArrangedPosition())));
    }
    return offset;
}

void RDGridCell::recomputeSize()
{
    // measure() may also change the objects, since it gives a stack one common width. Content 480
    // high in margins of 100 makes a cell 680 high.
    const TwipSize inner = content.measure();
    for (const RDGridAxis axis : bothAxes)
        setAlong(axis, size, along(axis, inner) + 2 * along(axis, margins));
}

KTCode RDGridCell::addSummary(RDFieldDefinition& field)
{
    RDGridObject& grid = groups.rows->getGrid();
    RDReportDefinition* report = grid.getReport();
    // The count of objects is stored in 16 bits, so the cell takes no more than that can hold.
    if (!report || content.size() >= UINT16_MAX)
        return KTRStoreError(codes::notSupported);
    const RDReportObjectFormatInstance* formatDefaults = getObjectFormatDefaults(field.getValueType());
    const RDAdornmentTypeInstance* borderDefaults = getBorderDefaults(field.getValueType());
    if (!formatDefaults || !borderDefaults)
        return KTRStoreError(codes::memoryFull);
    RDReportObjectFormat format;
    format.change() = *formatDefaults;
    RDAdornmentType border;
    border.change() = *borderDefaults;

    auto object = std::make_unique<RDFieldObjectInCrossTab>(grid, *grid.getSection(), field, &format, &border, nullptr,
        findGridFont(*report, RDNewObjectFont::summaryField, KTFontDesc::normalWeight), 0);
    grid.adopt(*object);
    // An object without a preferred size starts at 0 by 0.
    setOwnSize(*object, object->getPreferredSize().value_or(TwipSize()));
    // Comes after the last check that can fail, so a failure leaves the cell as it was. The object
    // goes to the end, so each cell must receive the fields in the same order.
    content.add(std::move(object));
    return success;
}

namespace {

struct CellRecord {
    TwipSize margins;
    TwipPoint position;
    TwipSize size;
    std::uint16_t row = 0; // both count only active groups
    std::uint16_t column = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&CellRecord::margins>("margins"),
            stored<&CellRecord::position>("position"),
            stored<&CellRecord::size>("size"),
            stored<&CellRecord::row>("row"),
            stored<&CellRecord::column>("column"),
        };
        return {RecordType::gridCell, 0x0700, 1, fields};
    }
};

} // namespace

KTCode RDGridCell::store(KTRecordArchive& archive) const
{
    // Written as a place among the active groups, the same count by which load() looks the group
    // up.
    auto indexOf = [](const RDGridGroup* group) {
        return static_cast<std::uint16_t>(group->getGrid().getDefinition().getActiveIndex(*group));
    };
    return storeRecord(archive, CellRecord {margins, position, size, indexOf(groups.rows), indexOf(groups.columns)});
}

KTCode RDGridCell::load(KTRecordArchive& archive, const RDGridObjectDefinition& definition)
{
    CellRecord record;
    TRY(loadRecord(archive, record));
    // Negative margins in a file count as 0, as they would make the cell smaller than its content.
    margins = {std::max(record.margins.width, 0), std::max(record.margins.height, 0)};
    position = record.position;
    size = record.size;
    groups = {definition.getActiveGroup(RDGridAxis::rows, record.row),
        definition.getActiveGroup(RDGridAxis::columns, record.column)};
    // An index without an active group gives null, and the cell is refused because other methods
    // use both groups unchecked.
    return groups.rows && groups.columns ? success : KTRStoreError(codes::notSupported);
}
