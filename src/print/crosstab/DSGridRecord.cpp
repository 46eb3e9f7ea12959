/*
 * Converts a computed cross-tab to a flat run of values in an archive and back. Writing passes
 * over the nodes three times, columns before rows: for the groups with the cells of the rows, for
 * a reserved number, and for the names. Reading repeats these steps in the same order, checks them
 * against the report's current cross-tab and fills a new grid. CellPacker handles the values of
 * one cell at a time. No marks separate the parts, so both directions must change together.
 */
#include "print/crosstab/DSGridRecord.h"

#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "print/totaller/DSPackedValues.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"
#include "reportdef/grid/RDCrossTabObject.h"

namespace {

enum NodeFlags : std::uint16_t { othersFlag = 1, suppressedFlag = 2 };

// Columns come first because readCells checks the column number of a cell against the columns that
// the grid already has.
constexpr RDGridAxis recordOrder[] = {RDGridAxis::columns, RDGridAxis::rows};

// The default argument is evaluated where damaged is called, so the error carries the place of the
// check that failed.
KTCode damaged(std::source_location location = std::source_location::current())
{
    return KTRStoreError(codes::damagedGrid, {}, {}, location);
}

// Cells are stored like the totals of a group. The placeholder has no value in them.
class CellPacker {
public:
    // Must run once, before pack or unpack. A placeholder, or a field of another kind, gets false
    // in m_isStored and no entry in m_summaries. If the second of three fields is a placeholder,
    // m_isStored is true, false, true, and field 2 goes with entry 1 of m_summaries.
    KTCode describe(const RDCrossTabObject& crossTab)
    {
        for (std::size_t i = 0; i < crossTab.getNSummarizedFields(); ++i) {
            auto* field = castTo<RDSummaryFieldDefinition>(crossTab.getSummarizedField(i));
            m_isStored.push_back(field && !crossTab.getDefinition().isPlaceholder(i));
            if (m_isStored.back())
                TRY(m_summaries.add(DSSummaryInfo(*field, KTCase::exact)));
        }
        m_values.resize(m_summaries.size());
        return success;
    }

    std::span<const std::byte> pack(const DSGridCell& cell)
    {
        for (std::size_t field = 0, i = 0; field < m_isStored.size(); ++field) {
            if (!m_isStored[field])
                continue;
            const void* bytes = cell.getValue(field);
            const RDValueType type = m_summaries[i].resultType;
            DSSummaryValue& value = m_values[i++];
            value.hasValue = bytes != nullptr;
            if (bytes && isTextType(type))
                value.text = textOfValue(bytes);
            else if (bytes)
                value.number = toOrderedNumber(type, bytes);
        }
        writePackedValues(m_summaries, m_values, m_packed);
        return m_packed;
    }

    // Gives the grid's last cell its values, and returns how many bytes they took.
    KTResult<std::size_t> unpack(std::span<const std::byte> packed, DSValueGrid& grid)
    {
        const std::size_t length = TRY(readFirstPackedValues(m_summaries, packed, DSTextForm::counted, m_values));
        // A field that isn't stored still gets a null value, because appendValue finds the type of
        // a value from the number of values added before it. Leaving one out would shift all later
        // values. appendValue copies the bytes, so m_bytes can serve the next value.
        for (std::size_t field = 0, i = 0; field < m_isStored.size(); ++field)
            grid.appendValue(m_isStored[field] ? m_values[i++].toBytes(grid.getValueTypes()[field], m_bytes) : nullptr);
        return length;
    }

private:
    DSSummaryInfoList m_summaries;
    std::vector<bool> m_isStored; // by summarised field
    std::vector<DSSummaryValue> m_values;
    std::vector<std::byte> m_packed;
    RDValueBytes m_bytes;
};

// --- Writing

KTCode writeNodeValue(KTRecordArchive& archive, const RDValueBytes& value, const RDFieldDefinition* field)
{
    TRY(storeCount(archive, value.size(), UINT16_MAX));
    if (value.empty())
        return success;
    TRY(archive.storeBlock(value.data(), value.size()));
    TRY(archive.store(field == nullptr));
    return field ? storeFieldRef(archive, field) : success;
}

KTCode writeNode(KTRecordArchive& archive, const DSCrossTabGrid& grid, const DSGridHeaderNode& node, CellPacker& cells)
{
    auto [groupingField, secondaryField] = getGroupingFields(grid.getGroupOptions(node));
    TRY(archive.store(node.level));
    TRY(writeNodeValue(archive, node.groupingValue, groupingField));
    TRY(writeNodeValue(archive, node.secondaryValue, secondaryField));
    TRY(archive.store(
        static_cast<std::uint16_t>((node.isOthers ? othersFlag : 0) | (node.isSuppressed ? suppressedFlag : 0))));
    if (node.axis == RDGridAxis::columns)
        return success;

    TRY(archive.store(static_cast<std::uint16_t>(grid.getFilledColumns(node).size())));
    for (const std::uint16_t column : grid.getFilledColumns(node)) {
        TRY(archive.store(column));
        // The filled columns are build-order indexes, and the default display order could find
        // another column when totals come first. The result is a view of the packer's buffer, so
        // it must be stored before the next cell is packed.
        const std::span<const std::byte> packed =
            cells.pack(grid.getCell(node, grid.getNode(RDGridAxis::columns, column, DSValueGrid::Order::build)));
        TRY(archive.storeBlock(packed.data(), packed.size()));
    }
    return success;
}

// --- Reading

class GridReader {
public:
    GridReader(KTRecordArchive& archive, std::span<const std::byte> content, DSCrossTabGrid& grid)
        : m_archive(archive)
        , m_content(content)
        , m_grid(grid)
    {
    }

    KTCode read()
    {
        TRY(m_cells.describe(m_grid.getCrossTab()));
        RDPerAxis<std::uint16_t> counts {TRY(readPlain<std::uint16_t>()), TRY(readPlain<std::uint16_t>())};
        for (const RDGridAxis axis : recordOrder)
            TRY(readAxis(axis, counts[axis]));
        // Skips the reserved numbers. The sum is an int, since two full axes have 131070 nodes,
        // more than 16 bits can count.
        for (int i = 0; i < counts.rows + counts.columns; ++i)
            TRY(readPlain<std::uint16_t>());
        for (const RDGridAxis axis : recordOrder) {
            for (std::uint16_t i = 0; i < counts[axis]; ++i) {
                const DSGridHeaderNode& node = m_grid.getNode(axis, i, DSValueGrid::Order::build);
                m_grid.setFormulaName(node, TRY(readNodeValue(m_grid.getGroupOptions(node).getGroupNameField())));
            }
        }
        // Parents are pointers to nodes of the grid, so this has to wait until the last node has
        // been appended.
        m_grid.buildTrees();
        return success;
    }

private:
    template <typename T>
    KTResult<T> readPlain()
    {
        T value {};
        TRY(m_archive.load(value));
        return value;
    }

    // Reads a value of that many bytes, which must be one of the type.
    KTCode readBytes(RDValueType type, std::uint32_t length, RDValueBytes& value)
    {
        const bool isText = isTextType(type);
        // A text must have whole 16-bit units, and any other value exactly the size of its type.
        // An even length other than 0 is at least 2, which the check of the last two bytes relies
        // on.
        if (length == 0 || (isText ? length % sizeof(char16_t) != 0 : length != getFixedValueSize(type)))
            return damaged();
        value.resize(length);
        TRY(m_archive.loadBlock(value.data(), length));
        // A text must end with a zero unit: three characters take 8 bytes, of which the last two
        // are zero.
        return isText && (value[length - 1] | value[length - 2]) != std::byte {} ? damaged() : success;
    }

    // A stored length of 0 gives an empty value. Otherwise the field stored with the value must be
    // the one that the cross-tab uses in this place now; when none was stored, the null field
    // differs from it as well.
    KTResult<RDValueBytes> readNodeValue(const RDFieldDefinition* expected)
    {
        RDValueBytes value;
        std::uint16_t length = 0;
        TRY(m_archive.loadCount(length, 1));
        if (length == 0)
            return value;
        if (!expected)
            return damaged();
        TRY(readBytes(expected->getValueType(), length, value));
        RDFieldHold<> field;
        if (!TRY(readPlain<bool>()))
            TRY(loadFieldRef(m_archive, field, &isA<RDFieldDefinition>));
        if (field.get() != expected)
            return damaged();
        return value;
    }

    // The grand total must come last, and each other group must be followed by a deeper one, a sibling or its parent.
    KTCode readAxis(RDGridAxis axis, std::uint16_t count)
    {
        const std::size_t levelCount = m_grid.getCrossTab().getDefinition().getNLevels(axis);
        for (int i = 0, previousLevel = 0; i < count; ++i) {
            DSGridHeaderNode node;
            node.axis = axis;
            node.level = TRY(readPlain<std::uint16_t>());
            // With two levels below the grand total, the levels 2, 2, 1, 2, 1, 0 pass. In 1, 2, 0
            // the group of level 2 has no parent after it, so the data counts as damaged.
            // buildTrees needs this order to find the parents.
            if (node.level >= levelCount || node.level < previousLevel - 1 || (node.level == 0) != (i == count - 1))
                return damaged();
            previousLevel = node.level;
            auto [groupingField, secondaryField] = getGroupingFields(m_grid.getGroupOptions(node));
            node.groupingValue = TRY(readNodeValue(groupingField));
            node.secondaryValue = TRY(readNodeValue(secondaryField));
            node.isOthers = TRY(readPlain<std::uint16_t>()) & othersFlag;
            // The row must be in the grid before its cells are read, because appendCell adds to
            // the row that was appended last.
            m_grid.appendNode(std::move(node));
            if (axis == RDGridAxis::rows)
                TRY(readCells());
        }
        return count > 0 ? success : damaged();
    }

    KTCode readCells()
    {
        int previous = -1;
        for (std::uint16_t count = TRY(readPlain<std::uint16_t>()); count > 0; --count) {
            const std::uint16_t column = TRY(readPlain<std::uint16_t>());
            // Columns must rise strictly, since getCell does a binary search in them; after column
            // 2, another 2 or a 1 is refused. The exchange compares with the earlier column and
            // keeps the new one for the next turn.
            if (column <= std::exchange(previous, column) || column >= m_grid.getNColumns())
                return damaged();
            m_grid.appendCell(column);
            // Unpacks straight from content, at the place that the archive has reached: with 100
            // bytes of content and 40 left, from byte 60 on. If the cell takes 12 bytes, the
            // archive then loads 12 into m_skipped merely to move past them.
            m_skipped.resize(TRY(m_cells.unpack(m_content.last(m_archive.getNBytesLeftInRecord()), m_grid)));
            TRY(m_archive.loadBlock(m_skipped.data(), m_skipped.size()));
        }
        return success;
    }

    KTRecordArchive& m_archive;
    const std::span<const std::byte> m_content;
    DSCrossTabGrid& m_grid;
    CellPacker m_cells;
    std::vector<std::byte> m_skipped;
};

} // namespace

// A cross-tab that isn't in the list gives the length of the list, a number that readGridRecord
// refuses.
std::uint16_t getGridObjectNumber(const RDCrossTabObject& crossTab)
{
    const std::span<RDCrossTabObject* const> all = crossTab.getReport()->crossTabs;
    return static_cast<std::uint16_t>(std::ranges::find(all, &crossTab) - all.begin());
}

KTCode writeGridRecord(KTRecordArchive& archive, const DSCrossTabGrid& grid)
{
    auto forAllNodes = [&](const auto& write) {
        for (const RDGridAxis axis : recordOrder) {
            for (std::size_t i = 0; i < grid.getNNodes(axis); ++i)
                TRY(write(grid.getNode(axis, i, DSValueGrid::Order::build)));
        }
        return success;
    };
    CellPacker cells;
    TRY(cells.describe(grid.getCrossTab()));
    // The number must stay in front, because readGridSpill takes it from the first two bytes of a
    // record when the index is an older one.
    TRY(archive.store(getGridObjectNumber(grid.getCrossTab())));
    TRY(archive.store(static_cast<std::uint16_t>(grid.getNRows())));
    TRY(archive.store(static_cast<std::uint16_t>(grid.getNColumns())));
    TRY(forAllNodes([&](const DSGridHeaderNode& node) { return writeNode(archive, grid, node, cells); }));
    TRY(forAllNodes([&](const DSGridHeaderNode&) { return archive.store(std::uint16_t {0}); })); // reserved
    return forAllNodes([&](const DSGridHeaderNode& node) {
        return writeNodeValue(archive, node.formulaName, grid.getGroupOptions(node).getGroupNameField());
    });
}

KTResult<std::unique_ptr<DSCrossTabGrid>> readGridRecord(
    KTRecordArchive& archive, std::span<const std::byte> content, const RDReportDefinition& report)
{
    std::uint16_t number = 0;
    TRY(archive.load(number));
    if (number >= report.crossTabs.size() || report.crossTabs[number]->getNSummarizedFields() == 0)
        return damaged();
    auto grid = std::make_unique<DSCrossTabGrid>(*report.crossTabs[number]);
    TRY(GridReader(archive, content, *grid).read());
    return grid;
}
