// The values of charts and maps that show an OLAP grid.

#include "charts/valuegrid/DSValueGrids.h"
#include "cube/OlapResult.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "print/crosstab/DSValueGrid.h"
#include "print/olap/DSOlapGridManager.h"
#include "print/olap/DSOlapPlace.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

namespace {

using ValueIndex = DSGridValueBase::Index;
using ChartSelection = RDOlapValueGridDefinition::Selection;

// A filter or sort of the grid's axis acts on the innermost dimension of the other axis. Returns the axis on which it
// does the same in the chart, even if that doesn't show the dimension of its target; null when there is none.
OlapAxis* findAxisForHeadings(OlapView& chart, const OlapView& grid, OlapAxisNumber ofGrid)
{
    // The first dimension of an axis is its innermost. If a filter on the grid's rows acts on its
    // innermost column dimension, and the chart has that dimension innermost on its rows, the
    // filter belongs on the chart's columns.
    const std::vector<OlapDimension>& chosen = grid.getAxis(otherAxis(ofGrid)).dimensions;
    const std::optional<OlapView::Place> place = chosen.empty() ? std::nullopt : chart.locate(chosen.front().name);
    const bool isInnermost = place && place->axis != OlapAxisNumber::pages && place->index == 0;
    return isInnermost ? &chart.getAxis(otherAxis(place->axis)) : nullptr;
}

// Hidden positions are taken over only for an axis that the chart shows as a whole.
void copyFiltersAndSorts(OlapView& chart, const OlapView& grid, const RDOlapValueGridDefinition& definition)
{
    for (const OlapAxisNumber number : {OlapAxisNumber::rows, OlapAxisNumber::columns}) {
        const OlapAxis& axis = grid.getAxis(number);
        OlapAxis* target = findAxisForHeadings(chart, grid, number);
        // Without a matching axis, the view itself is left to place the filter or sort.
        for (const OlapFilter& filter : axis.filters)
            target ? target->filters.push_back(filter) : chart.addFilter(filter);
        for (const OlapSortEntry& sort : axis.sorts)
            target ? target->sorts.push_back(sort) : chart.addSort(sort);
        const ChartSelection whole =
            number == OlapAxisNumber::rows ? ChartSelection::allRows : ChartSelection::allColumns;
        if (definition.hasSelection(whole)) {
            // The first condition of a chart fills the columns of its query and the second the
            // rows, whichever axis of the grid they were taken from.
            const bool isFirst = definition.conditions[0].selection == whole;
            chart.getAxis(isFirst ? OlapAxisNumber::columns : OlapAxisNumber::rows).visibility = axis.visibility;
        }
    }
}

// Where a condition names a level of the link's dimension, only members of that level are opened.
std::optional<OlapLevels> findLevelsToOpen(
    const RDOlapValueGridDefinition& chart, const RDOlapGridDefinition& grid, const RDOlapGridFieldLink& link)
{
    const auto all = grid.findLevelRange(link.isOnRows() ? RDGridAxis::rows : RDGridAxis::columns, link.dimensionName);
    // A chart that takes the whole axis opens members on the same levels as the grid does.
    if (chart.hasSelection(link.isOnRows() ? ChartSelection::allRows : ChartSelection::allColumns))
        return all;
    const OlapDimension* dimension = grid.view->findDimension(link.dimensionName);
    for (const RDOlapValueGridDefinition::Condition& condition : chart.conditions) {
        // Level 0 stands for no particular level and gives the whole range; a value of 2 gives
        // just {2, 2}.
        const auto level = static_cast<std::uint16_t>(condition.value);
        if (condition.selection != ChartSelection::none && dimension && dimension->isNamed(condition.dimensionName))
            return level == 0 ? all : OlapLevels {level, level};
    }
    // The chart doesn't use this dimension, and an empty result makes applyDimensionStates() skip
    // the link.
    return {};
}

// Copies the labels and figures of a query's result into the value grid of a chart or map. It only
// refers to both, so they have to outlive it. One of the two read methods is called, depending on
// whether the chart shows one dimension on two levels.
class OlapValueReader {
public:
    OlapValueReader(DSGridValueBase& grid, OlapResult& result, bool qualifiesDimensions)
        : m_grid(grid)
        , m_result(result)
        , m_rows(result.getAxis(OlapAxisNumber::rows))
        , m_columns(result.getAxis(OlapAxisNumber::columns))
        , m_qualifiesDimensions(qualifiesDimensions)
    {
    }

    // The columns of the result become the groups, and its rows the series.
    KTCode readTable(bool hasFigures);
    // Each column of the result becomes a series in the group of its ancestor.
    KTCode readTwoLevels(const RDOlapValueGridDefinition::Condition& ofGroups, bool hasFigures);

private:
    void setLabels(const OlapResultAxis&, void (DSGridValueBase::*setLabel)(ValueIndex, const KTString&));
    KTResult<std::span<const OlapResult::Cell>> readRow(std::uint64_t row);

    DSGridValueBase& m_grid;
    OlapResult& m_result;
    const OlapResultAxis& m_rows;
    const OlapResultAxis& m_columns;
    const bool m_qualifiesDimensions;
    std::vector<OlapResult::Cell> m_cells;
};

// The labels are those of the innermost dimension. An axis without positions gets one empty label.
void OlapValueReader::setLabels(
    const OlapResultAxis& axis, void (DSGridValueBase::*setLabel)(ValueIndex, const KTString&))
{
    if (axis.getNPositions() == 0)
        return (m_grid.*setLabel)(0, {});
    const OlapDisplayKind kind = getMemberDisplayKind(axis.getDimensions().front(), m_qualifiesDimensions);
    for (ValueIndex index = 0; const OlapPosition& position : axis.getPositions())
        (m_grid.*setLabel)(index++, formatMemberText(*position.members.front(), kind));
}

// The span looks into m_cells, so the next call overwrites it. Cells are numbered row by row: with
// 4 columns, row 2 starts at cell 8.
KTResult<std::span<const OlapResult::Cell>> OlapValueReader::readRow(std::uint64_t row)
{
    m_cells.resize(m_result.getNCellColumns());
    TRY(m_result.readCells(row * m_cells.size(), m_cells));
    return std::span<const OlapResult::Cell>(m_cells);
}

KTCode OlapValueReader::readTable(bool hasFigures)
{
    setLabels(m_rows, &DSGridValueBase::setRowLabel);
    setLabels(m_columns, &DSGridValueBase::setColumnLabel);
    // The rows are counted by cells: 12 cells in 4 columns give rows 0 to 2. Without figures the
    // labels stay and no cell is read.
    for (std::uint64_t row = 0; hasFigures && row * m_result.getNCellColumns() < m_result.getNCells(); ++row) {
        const auto cells = TRY(readRow(row));
        for (std::size_t column = 0; column < cells.size(); ++column) {
            // An empty cell adds no number, which keeps it distinct from a zero.
            if (cells[column])
                m_grid.addNumber(static_cast<ValueIndex>(row), static_cast<ValueIndex>(column), *cells[column]);
        }
    }
    return success;
}

KTCode OlapValueReader::readTwoLevels(const RDOlapValueGridDefinition::Condition& ofGroups, bool hasFigures)
{
    const auto dimensions = m_columns.getDimensions();
    const auto dimension =
        std::ranges::find_if(dimensions, [&](const OlapDimension& one) { return one.isNamed(ofGroups.dimensionName); });
    // The index of the dimension found here also picks the member out of each position below, so
    // there is no going on without it.
    if (dimension == dimensions.end())
        return KTRStoreError(codes::olapMetaDataFailed, {}, ofGroups.dimensionName);
    const OlapDisplayKind kind = getMemberDisplayKind(*dimension, m_qualifiesDimensions);
    // Everything lies on the columns here, so the first row of cells holds all the figures that
    // are used.
    const auto cells = hasFigures && m_result.getNCells() > 0 ? TRY(readRow(0)) : std::span<const OlapResult::Cell>();

    if (m_columns.getNPositions() == 0)
        m_grid.setColumnLabel(0, {});
    std::unordered_map<KTString, ValueIndex> groups; // by the identifying text of the ancestor
    for (std::size_t i = 0; const OlapPosition& position : m_columns.getPositions()) {
        const OlapMember& member = *position.members[static_cast<std::size_t>(dimension - dimensions.begin())];
        const OlapMemberTexts ancestor =
            TRY(getAncestorTexts(member, static_cast<std::uint16_t>(ofGroups.value), kind));
        // A new ancestor takes the next free column, a known one keeps its own. This relies on the
        // labels set below raising the counts of the grid. January 2001, February 2001 and January
        // 2002, grouped by year, become series 0, 1 and 2 in groups 0, 0 and 1.
        const ValueIndex group = groups.try_emplace(ancestor.identifyingText, m_grid.getNColumns()).first->second;
        const ValueIndex series = m_grid.getNRows();
        // Groups are told apart by the identifying text, so ancestors that merely look alike stay
        // separate.
        m_grid.setColumnLabel(group, m_qualifiesDimensions ? ancestor.displayText : ancestor.identifyingText);
        m_grid.setRowLabel(series, formatMemberText(member, kind));
        // The span is empty when there are no figures, hence the check of the index.
        if (i < cells.size() && cells[i])
            m_grid.addNumber(series, group, *cells[i]);
        ++i;
    }
    return success;
}

} // namespace

// Builds the chart's own query, brings it to the state of the grid at this record, runs it and
// reads the result. An incomplete place still runs the query, but yields labels without figures.
KTCode computeOlapValueGrid(DSGridValueBase& grid, const RDOlapValueGridDefinition& chart, FLRecordContext& context)
{
    if (!chart.getGridObject()) // it was deleted
        return success;
    const auto& object = *chart.getGridObject();
    const RDOlapGridDefinition& source = object.getDefinition();
    const DSOlapPlace place = TRY(DSOlapPlace::find(object, context));
    OlapView view = TRY(chart.buildQuery());
    TRY(place.applyPageMembers(view));
    TRY(place.applyDimensionStates(
        view, [&](const RDOlapGridFieldLink& link) { return findLevelsToOpen(chart, source, link); }));
    copyFiltersAndSorts(view, *source.view, chart);

    const std::shared_ptr<OlapResult> result = TRY(view.run());
    // The size is checked before anything is read, so a result that is too large leaves the value
    // grid untouched.
    for (const OlapAxisNumber axis : {OlapAxisNumber::rows, OlapAxisNumber::columns}) {
        if (result->getAxis(axis).getNPositions() > DSValueGrid::maxNodes)
            return storeGridTooLarge();
    }
    OlapValueReader reader(grid, *result, source.qualifiesDimensions);
    return chart.showsOneDimensionTwice() ? reader.readTwoLevels(chart.conditions[0], place.isComplete())
                                          : reader.readTable(place.isComplete());
}
