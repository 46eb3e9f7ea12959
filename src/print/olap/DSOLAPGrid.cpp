/*
 * Fills, reads, stores and dumps the grid of one OLAP result. Nodes arrive through appendMember,
 * from the headers of a cube result or from load, and linkMembers then sets their parents. For a
 * cube result, takeCellsFrom notes which rows are unread, and readRow fetches them one by one
 * until the last lets the result go. A loaded grid gets its cells along with its rows and has no
 * such source. Numbers are held in hundredths, so those from the cube are multiplied by 100 and
 * the dump divides them again.
 */
#include "print/olap/DSOLAPGrid.h"

#include "cube/OlapResult.h"
#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "platform/locale/CodePages.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

#include <ranges>
#include <sstream>

DSOLAPGrid::DSOLAPGrid(const RDOlapGridObject& object)
    : DSValueGrid(object, {RDValueType::number})
{
}

const RDOlapGridObject& DSOLAPGrid::getOlapGrid() const
{
    return static_cast<const RDOlapGridObject&>(getGridObject());
}

KTString DSOLAPGrid::getGroupName(const DSGridHeaderNode& node) const { return textOfValue(getGroupValue(node)); }

// --- Filling

KTCode DSOLAPGrid::appendMember(DSGridHeaderNode node, const KTString& displayText, Member member)
{
    // The check comes before any change, so a full axis keeps its nodes and members in step.
    if (getNNodes(node.axis) == maxNodes)
        return storeGridTooLarge();
    node.groupingValue = textToValueBytes(displayText);
    // getMember looks a member up by the index of its node, so both lists must grow together and
    // in the same order.
    m_members[node.axis].push_back(std::move(member));
    appendNode(std::move(node));
    return success;
}

void DSOLAPGrid::appendNumber(std::uint16_t column, double hundredths)
{
    appendCell(column);
    appendValue(&hundredths);
}

// The cube decides on the order, so it is the same whatever the style says about totals.
void DSOLAPGrid::linkMembers()
{
    for (const RDGridAxis axis : bothAxes) {
        const DSGridHeaderNode* previous = nullptr;
        for (DSGridHeaderNode& node : m_nodes[axis]) {
            // The search starts at the node just before and climbs until it meets a lower level.
            // For levels 0, 1, 1, 0 the parents are none, the first, the first and none.
            node.parent = std::exchange(previous, &node);
            while (node.parent && node.parent->level >= node.level)
                node.parent = node.parent->parent;
            m_totalsFirst[axis].push_back(node.index);
        }
    }
}

// --- Reading cells

void DSOLAPGrid::takeCellsFrom(std::shared_ptr<OlapResult> result)
{
    CellSource source {std::move(result)};
    // A suppressed row gets an empty entry, because the result has no position for it. If rows 0
    // and 2 are shown and row 1 is suppressed, the entries are 0, unset and 1.
    for (const DSGridHeaderNode& row : m_nodes.rows) {
        source.unreadPositions.emplace_back();
        if (!row.isSuppressed)
            source.unreadPositions.back() = static_cast<std::uint32_t>(source.unreadCount++);
    }
    for (const DSGridHeaderNode& column : m_nodes.columns) {
        if (!column.isSuppressed)
            source.columnNodes.push_back(column.index);
    }
    source.cells.resize(source.columnNodes.size());
    if (source.unreadCount > 0 && !source.cells.empty())
        m_cellSource = std::move(source);
}

// A row counts as read only when all its cells are there.
KTCode DSOLAPGrid::readRow(std::size_t row)
{
    if (!m_cellSource || !m_cellSource->unreadPositions[row])
        return success;
    CellSource& source = *m_cellSource;
    // The result counts its cells row by row. With 3 shown columns, the row at position 2 starts
    // at cell 6.
    const std::uint64_t firstCell = std::uint64_t {*source.unreadPositions[row]} * source.cells.size();
    const KTCode code = source.result->readCells(firstCell, source.cells);
    // Set before TRY can leave, so that the manager's getGrid sees the failure and drops the grid.
    // The row keeps its position, so it can also be read again.
    source.hasFailed = code.failed();
    TRY(code);

    startCellsOf(row);
    for (std::size_t i = 0; i < source.cells.size(); ++i) {
        if (source.cells[i])
            appendNumber(source.columnNodes[i], *source.cells[i] * 100);
    }
    source.unreadPositions[row].reset();
    // After the last unread row the source goes, and its hold on the result with it. `source`
    // refers into it and must not be used after this.
    if (--source.unreadCount == 0)
        m_cellSource.reset();
    return success;
}

KTCode DSOLAPGrid::readCells(std::span<const DSGridHeaderNode* const> rows)
{
    for (const DSGridHeaderNode* row : rows)
        TRY(readRow(row->index));
    return success;
}

KTCode DSOLAPGrid::readAllCells()
{
    // The source is tested in each round, since readRow drops it after the last unread row.
    for (std::size_t row = 0; m_cellSource && row < getNRows(); ++row)
        TRY(readRow(row));
    return success;
}

// --- Storage. It follows that of a cross-tab's grid, with plain numbers in the cells, and three more texts for each
// node unless the object is of the older form.

namespace {

constexpr RDGridAxis storedAxes[] = {RDGridAxis::columns, RDGridAxis::rows};
constexpr std::uint16_t suppressedNodeFlag = 2;
constexpr std::uint16_t noStoredValue = 0; // in place of the length of a value

// The length includes the terminator.
KTCode storeCountedText(KTRecordArchive& archive, const KTString& text)
{
    // "ab" takes 6 bytes and an empty text 2, so the length is never 0, which loadCountedText
    // takes for a missing text.
    const std::size_t length = (text.view().size() + 1) * sizeof(char16_t);
    TRY(storeCount(archive, length, UINT16_MAX));
    return archive.storeBlock(text.c_str(), length);
}

KTResult<std::optional<KTString>> loadCountedText(KTRecordArchive& archive)
{
    std::uint16_t length = 0;
    TRY(archive.loadCount(length, 1));
    if (length == 0)
        return std::optional<KTString>();
    // The bytes are read before their width is known. "abc" with one zero byte has 4 bytes, an
    // even number, but doesn't end in two zeros, so it still counts as narrow.
    std::string bytes(length, '\0');
    TRY(archive.loadBlock(bytes.data(), length));
    // A text of an older report ends with one zero byte.
    if (bytes.size() % 2 != 0 || !bytes.ends_with(std::string_view("\0\0", 2)))
        return std::optional(KTString(plat::fromNarrow(bytes.c_str())));
    std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), bytes.data(), bytes.size());
    return std::optional(KTString(text.c_str()));
}

template <typename T>
KTResult<T> loadPlain(KTRecordArchive& archive)
{
    T value {};
    TRY(archive.loadBlock(&value, sizeof value));
    return value;
}

} // namespace

KTCode DSOLAPGrid::storeNode(KTRecordArchive& archive, const DSGridHeaderNode& node) const
{
    const RDFieldDefinition* field = getDefinitionGroup(node).getConditionField();
    TRY(archive.store(node.level));
    TRY(storeCountedText(archive, getGroupName(node)));
    TRY(archive.store(field == nullptr));
    if (field)
        TRY(storeFieldRef(archive, field));
    TRY(archive.store(noStoredValue));
    TRY(archive.store(node.isSuppressed ? suppressedNodeFlag : std::uint16_t {0}));
    if (!getOlapGrid().isInOlderForm()) {
        for (auto text : {&Member::identifyingText, &Member::filters, &Member::sorts})
            TRY(storeCountedText(archive, getMember(node).*text));
    }
    if (node.axis == RDGridAxis::columns)
        return success;

    TRY(archive.store(static_cast<std::uint16_t>(getFilledColumns(node).size())));
    for (const std::uint16_t column : getFilledColumns(node)) {
        TRY(archive.store(column));
        TRY(archive.storeBlock(getCell(node, m_nodes.columns[column]).getValue(0), sizeof(double)));
    }
    return success;
}

KTCode DSOLAPGrid::store(KTRecordArchive& archive) const
{
    TRY(archive.store(std::uint16_t {getOlapGrid().getGridId()}));
    TRY(archive.store(static_cast<std::uint16_t>(getNRows())));
    TRY(archive.store(static_cast<std::uint16_t>(getNColumns())));
    // Columns come first, because loadCells checks each column index against the number of columns
    // loaded by then.
    for (const RDGridAxis axis : storedAxes) {
        for (const DSGridHeaderNode& node : m_nodes[axis])
            TRY(storeNode(archive, node));
    }
    // Each node has a reserved word, and no name from a formula.
    const std::vector<std::byte> zeros((getNRows() + getNColumns()) * (sizeof(std::uint16_t) + sizeof noStoredValue));
    TRY(archive.storeBlock(zeros.data(), zeros.size()));
    if (getOlapGrid().isInOlderForm())
        return success;
    // 5 shown rows give 4. With none, the lower bound keeps -1 from becoming 65535 in the cast.
    const auto shownRows = std::ranges::count(m_nodes.rows, false, &DSGridHeaderNode::isSuppressed);
    return archive.store(static_cast<std::uint16_t>(std::max<std::ptrdiff_t>(shownRows - 1, 0))); // the last one read
}

KTCode DSOLAPGrid::loadNode(KTRecordArchive& archive, RDGridAxis axis)
{
    DSGridHeaderNode node;
    node.axis = axis;
    TRY(archive.load(node.level));
    // Must precede getDefinitionGroup, which needs a level that the definition has.
    if (node.level >= getGridObject().getDefinition().getNLevels(axis))
        return KTRStoreError(codes::damagedGrid);
    const std::optional<KTString> text = TRY(loadCountedText(archive));
    // A missing text means that the node has no field either, and that the archive has no flag for
    // it.
    bool lacksField = !text;
    RDFieldHold<> field;
    if (text)
        TRY(archive.load(lacksField));
    if (!lacksField)
        TRY(loadFieldRef(archive, field, &isA<RDFieldDefinition>));
    const auto secondValue = TRY(loadPlain<std::uint16_t>(archive));
    std::uint16_t flags = 0;
    TRY(archive.load(flags));
    node.isSuppressed = flags & suppressedNodeFlag;

    const RDGridGroup& group = getDefinitionGroup(node);
    // The stored field must be the one that the definition has at this level, or both must be
    // absent. Without a text no field was read, so there is nothing to compare. A shown node also
    // needs an active group, but a suppressed one doesn't.
    if ((text && field.get() != group.getConditionField()) || secondValue != noStoredValue
        || (!node.isSuppressed && !group.isActive))
        return KTRStoreError(codes::damagedGrid);
    Member member;
    for (auto part : {&Member::identifyingText, &Member::filters, &Member::sorts}) {
        if (!getOlapGrid().isInOlderForm())
            member.*part = TRY(loadCountedText(archive)).value_or(KTString());
    }
    return appendMember(std::move(node), text.value_or(KTString()), std::move(member));
}

KTCode DSOLAPGrid::loadCells(KTRecordArchive& archive)
{
    std::uint16_t count = 0;
    TRY(archive.load(count));
    // Starting at -1 lets column 0 come first. Indexes 0, 2, 5 pass, while 0, 2, 2 fails at the
    // second 2, so no cell is filled twice.
    for (int previous = -1; count > 0; --count) {
        std::uint16_t column = 0;
        TRY(archive.load(column));
        if (column <= std::exchange(previous, column) || column >= getNColumns())
            return KTRStoreError(codes::damagedGrid);
        appendNumber(column, TRY(loadPlain<double>(archive)));
    }
    return success;
}

KTResult<std::unique_ptr<DSOLAPGrid>> DSOLAPGrid::load(KTRecordArchive& archive, const RDOlapGridObject& object)
{
    std::uint16_t gridId = 0;
    RDPerAxis<std::uint16_t> counts;
    TRY(archive.load(gridId));
    TRY(archive.load(counts.rows));
    TRY(archive.load(counts.columns));
    if (gridId != object.getGridId())
        return KTRStoreError(codes::damagedGrid);
    auto grid = std::make_unique<DSOLAPGrid>(object);
    for (const RDGridAxis axis : storedAxes) {
        for (std::size_t i = 0; i < counts[axis]; ++i) {
            // Cells don't name their row, so they must be loaded before the next row node is
            // appended.
            TRY(grid->loadNode(archive, axis));
            if (axis == RDGridAxis::rows)
                TRY(grid->loadCells(archive));
        }
    }
    // The archive has no parents. They follow from the order and levels of the nodes.
    grid->linkMembers();
    return grid;
}

// --- Dump

std::string DSOLAPGrid::dump() const
{
    // Suppressed nodes get no column or line of their own, but their names still show as the outer
    // parts of a path, as in 2024/Shoes.
    auto pathOf = [&](const DSGridHeaderNode& node) {
        std::string path = getGroupName(node).toUtf8();
        for (const DSGridHeaderNode* outer = node.parent; outer; outer = outer->parent)
            path = getGroupName(*outer).toUtf8() + '/' + path;
        return path;
    };
    auto shown = std::views::filter([](const DSGridHeaderNode& node) { return !node.isSuppressed; });
    std::ostringstream out;
    out.imbue(std::locale::classic());
    out.precision(10);
    for (const char* between = ""; const DSGridHeaderNode& column : m_nodes.columns | shown)
        out << std::exchange(between, " ") << pathOf(column);
    for (const DSGridHeaderNode& row : m_nodes.rows | shown) {
        out << '\n' << pathOf(row) << ':';
        for (const DSGridHeaderNode& column : m_nodes.columns | shown) {
            const std::optional<double> number = getCell(row, column).getNumericValue(0);
            number ? out << ' ' << *number / 100 : out << " -";
        }
    }
    return out.str();
}
