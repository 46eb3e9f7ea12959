#include "print/crosstab/DSGridRecord.h"

#include "ktlib/base/KTError.h"
#include "messages/grids.h"
#include "print/crosstab/DSCrossTabGrid.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/fieldmgr/RDValueTypes.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/report/RDReport.h"

#include <bit>
#include <cfloat>
#include <cmath>

namespace {

enum NodeFlags : std::uint16_t { othersFlag = 1, suppressedFlag = 2 };

// Each value of a cell has two bits, which precede the values.
enum class PackedState : std::uint8_t { full = 0, absent = 1, null = 2, compact = 3 };
constexpr std::size_t statesPerByte = 4;

constexpr RDGridAxis recordOrder[] = {RDGridAxis::columns, RDGridAxis::rows};

bool isDoubleType(RDValueType type) { return type == RDValueType::number || type == RDValueType::currency; }

KTCode damaged(std::source_location location = std::source_location::current())
{
    return KTRStoreError(codes::damagedGrid, {}, {}, location);
}

// --- Writing

PackedState chooseState(RDValueType type, const void* value)
{
    if (!value)
        return PackedState::absent;
    bool isCompact = type == RDValueType::int32u && *static_cast<const std::uint32_t*>(value) <= UINT16_MAX;
    if (isDoubleType(type)) {
        double number = *static_cast<const double*>(value);
        isCompact = std::abs(number) <= FLT_MAX && static_cast<float>(number) == number;
    }
    return isCompact ? PackedState::compact : PackedState::full;
}

KTCode writePackedCell(KTRecordArchive& archive, const DSGridCell& cell, std::span<const RDValueType> types)
{
    for (std::size_t first = 0; first < types.size(); first += statesPerByte) {
        unsigned bits = 0;
        for (std::size_t i = first; i < std::min(first + statesPerByte, types.size()); ++i)
            bits |= static_cast<unsigned>(chooseState(types[i], cell.getValue(i))) << 2 * (i - first);
        TRY(archive.store(static_cast<std::uint8_t>(bits)));
    }
    for (std::size_t i = 0; i < types.size(); ++i) {
        const void* value = cell.getValue(i);
        PackedState state = chooseState(types[i], value);
        if (state == PackedState::compact) {
            TRY(isDoubleType(types[i])
                    ? archive.store(
                        std::bit_cast<std::uint32_t>(static_cast<float>(*static_cast<const double*>(value))))
                    : archive.store(static_cast<std::uint16_t>(*static_cast<const std::uint32_t*>(value))));
        } else if (state == PackedState::full) {
            std::size_t length = getValueLength(types[i], value);
            if (isTextType(types[i]))
                TRY(archive.store(static_cast<std::uint32_t>(length)));
            TRY(archive.storeBlock(value, length));
        }
    }
    return success;
}

KTCode writeNodeValue(KTRecordArchive& archive, const RDValueBytes& value, const RDFieldDefinition* field)
{
    TRY(archive.store(static_cast<std::uint32_t>(value.size())));
    if (value.empty())
        return success;
    TRY(archive.storeBlock(value.data(), value.size()));
    TRY(archive.store(field == nullptr));
    return field ? storeFieldRef(archive, field) : success;
}

KTCode writeNode(KTRecordArchive& archive, const DSCrossTabGrid& grid, const DSGridHeaderNode& node)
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
    for (std::uint16_t column : grid.getFilledColumns(node)) {
        TRY(archive.store(column));
        DSGridCell cell = grid.getCell(node, grid.getNode(RDGridAxis::columns, column, DSValueGrid::Order::build));
        TRY(writePackedCell(archive, cell, grid.getValueTypes()));
    }
    return success;
}

// --- Reading

class GridReader {
public:
    GridReader(KTRecordArchive& archive, DSCrossTabGrid& grid)
        : m_archive(archive)
        , m_grid(grid)
    {
    }

    KTCode read()
    {
        RDPerAxis<std::uint16_t> counts {TRY(readPlain<std::uint16_t>()), TRY(readPlain<std::uint16_t>())};
        for (RDGridAxis axis : recordOrder)
            TRY(readAxis(axis, counts[axis]));
        for (int i = 0; i < counts.rows + counts.columns; ++i)
            TRY(readPlain<std::uint16_t>());
        for (RDGridAxis axis : recordOrder) {
            for (std::uint16_t i = 0; i < counts[axis]; ++i) {
                const DSGridHeaderNode& node = m_grid.getNode(axis, i, DSValueGrid::Order::build);
                m_grid.setFormulaName(node, TRY(readNodeValue(m_grid.getGroupOptions(node).getGroupNameField())));
            }
        }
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
        bool isText = isTextType(type);
        if (length == 0 || (isText ? length % sizeof(char16_t) != 0 : length != getFixedValueSize(type)))
            return damaged();
        value.resize(length);
        TRY(m_archive.loadBlock(value.data(), length));
        return isText && (value[length - 1] | value[length - 2]) != std::byte {} ? damaged() : success;
    }

    KTResult<RDValueBytes> readNodeValue(const RDFieldDefinition* expected)
    {
        RDValueBytes value;
        std::uint32_t length = 0;
        TRY(m_archive.loadCount(length, 1));
        if (length == 0)
            return value;
        if (!expected)
            return damaged();
        TRY(readBytes(expected->getValueType(), length, value));
        RDFieldHold<> field;
        if (!TRY(readPlain<bool>()))
            TRY(loadFieldRef(m_archive, field, RDFieldDefinition::runtimeClass));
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
            if (node.level >= levelCount || node.level < previousLevel - 1 || (node.level == 0) != (i == count - 1))
                return damaged();
            previousLevel = node.level;
            auto [groupingField, secondaryField] = getGroupingFields(m_grid.getGroupOptions(node));
            node.groupingValue = TRY(readNodeValue(groupingField));
            node.secondaryValue = TRY(readNodeValue(secondaryField));
            node.isOthers = TRY(readPlain<std::uint16_t>()) & othersFlag;
            m_grid.appendNode(std::move(node));
            if (axis == RDGridAxis::rows)
                TRY(readCells());
        }
        return count > 0 ? success : damaged();
    }

    KTCode readCells()
    {
        std::span<const RDValueType> types = m_grid.getValueTypes();
        std::vector<std::uint8_t> states((types.size() + statesPerByte - 1) / statesPerByte);
        int previous = -1;
        for (std::uint16_t count = TRY(readPlain<std::uint16_t>()); count > 0; --count) {
            std::uint16_t column = TRY(readPlain<std::uint16_t>());
            if (column <= std::exchange(previous, column) || column >= m_grid.getNColumns())
                return damaged();
            m_grid.appendCell(column);
            TRY(m_archive.loadBlock(states.data(), states.size()));
            for (std::size_t i = 0; i < types.size(); ++i)
                TRY(readCellValue(
                    types[i], static_cast<PackedState>(states[i / statesPerByte] >> 2 * (i % statesPerByte) & 3)));
        }
        return success;
    }

    KTCode readCellValue(RDValueType type, PackedState state)
    {
        if (state == PackedState::absent || state == PackedState::null) {
            m_grid.appendValue(nullptr);
        } else if (state == PackedState::full) {
            std::uint32_t length = getFixedValueSize(type);
            if (isTextType(type))
                TRY(m_archive.loadCount(length, 1));
            TRY(readBytes(type, length, m_value));
            m_grid.appendValue(m_value.data());
        } else if (isDoubleType(type)) {
            double number = std::bit_cast<float>(TRY(readPlain<std::uint32_t>()));
            m_grid.appendValue(&number);
        } else if (type == RDValueType::int32u) {
            std::uint32_t number = TRY(readPlain<std::uint16_t>());
            m_grid.appendValue(&number);
        } else {
            return damaged();
        }
        return success;
    }

    KTRecordArchive& m_archive;
    DSCrossTabGrid& m_grid;
    RDValueBytes m_value;
};

} // namespace

std::uint16_t getGridObjectNumber(const RDCrossTabObject& crossTab)
{
    std::span<RDCrossTab* const> all = crossTab.getReport()->getCrossTabs();
    return static_cast<std::uint16_t>(std::ranges::find(all, &crossTab) - all.begin());
}

KTCode writeGridRecord(KTRecordArchive& archive, const DSCrossTabGrid& grid)
{
    auto forAllNodes = [&](const auto& write) {
        for (RDGridAxis axis : recordOrder) {
            for (std::size_t i = 0; i < grid.getNNodes(axis); ++i)
                TRY(write(grid.getNode(axis, i, DSValueGrid::Order::build)));
        }
        return success;
    };
    TRY(archive.store(getGridObjectNumber(grid.getCrossTab())));
    TRY(archive.store(static_cast<std::uint16_t>(grid.getNRows())));
    TRY(archive.store(static_cast<std::uint16_t>(grid.getNColumns())));
    TRY(forAllNodes([&](const DSGridHeaderNode& node) { return writeNode(archive, grid, node); }));
    TRY(forAllNodes([&](const DSGridHeaderNode&) { return archive.store(std::uint16_t {0}); })); // reserved
    return forAllNodes([&](const DSGridHeaderNode& node) {
        return writeNodeValue(archive, node.formulaName, grid.getGroupOptions(node).getGroupNameField());
    });
}

KTResult<std::unique_ptr<DSCrossTabGrid>> readGridRecord(KTRecordArchive& archive, const RDReport& report)
{
    std::uint16_t number = 0;
    TRY(archive.load(number));
    if (number >= report.getCrossTabs().size() || report.getCrossTabs()[number]->getNSummarizedFields() == 0)
        return damaged();
    auto grid = std::make_unique<DSCrossTabGrid>(static_cast<RDCrossTabObject&>(*report.getCrossTabs()[number]));
    TRY(GridReader(archive, *grid).read());
    return grid;
}
