#include "print/format/grids/PFGridView.h"

#include "print/crosstab/DSCrossTabGrid.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/olap/DSOLAPGrid.h"
#include "print/olap/DSOlapGridManager.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "values/PFFormattedValue.h"

bool isEmptyValue(RDValueType type, const void* value)
{
    constexpr std::array<std::int32_t, 2> noDateTime {0, -1};
    if (!value)
        return true;
    if (isNumericType(type))
        return valueToDouble(type, value) == 0;
    if (isTextType(type))
        return *static_cast<const char16_t*>(value) == u'\0';
    if (type == RDValueType::boolean)
        return readValue<std::int16_t>(value) == 0;
    if (type == RDValueType::date || type == RDValueType::time)
        return readValue<std::int32_t>(value) == 0;
    return type == RDValueType::dateTime && readValue<std::array<std::int32_t, 2>>(value) == noDateTime;
}

PFGridView::PFGridView(std::shared_ptr<const DSValueGrid> grid)
    : m_grid(std::move(grid))
{
    // An OLAP grid leaves out members without values when it asks its cube; a row of zeros stays.
    if (!castTo<RDOlapGridObject>(&m_grid->getGridObject()))
        m_hidesEmpty = m_grid->getGridObject().style.suppressEmpty;
    if (m_hidesEmpty != RDPerAxis<bool>())
        findFilledNodes();
    for (const RDGridAxis axis : bothAxes) {
        for (std::size_t position = 0; position < m_grid->getNNodes(axis); ++position) {
            const DSGridHeaderNode& node = m_grid->getNode(axis, position);
            if (!node.isSuppressed && getHiding(node) == Hiding::none)
                m_shown[axis].push_back(&node);
        }
    }
}

KTResult<std::shared_ptr<const PFGridView>> PFGridView::fetch(const RDGridObject& object, DSDataContext& context)
{
    if (const auto* olap = castTo<RDOlapGridObject>(&object)) {
        DSOlapGridManager& grids =
            DataSourceManager::of(RDReportDocument::of(*olap->getDocument())).getOlapGridManager();
        const std::shared_ptr<DSOLAPGrid> grid = TRY(grids.getGrid(context, *olap));
        auto view = std::make_shared<PFGridView>(grid);
        view->m_olapGrid = grid.get();
        return std::shared_ptr<const PFGridView>(std::move(view));
    }
    std::shared_ptr<const DSValueGrid> grid =
        TRY(context.getCrossTabGrid(static_cast<const RDCrossTabObject&>(object)));
    return grid ? std::make_shared<const PFGridView>(std::move(grid)) : nullptr;
}

KTCode PFGridView::readCells(std::span<const DSGridHeaderNode* const> rows) const
{
    return m_olapGrid ? m_olapGrid->readCells(rows) : success;
}

KTCode PFGridView::readAllCells() const { return m_olapGrid ? m_olapGrid->readAllCells() : success; }

void PFGridView::findFilledNodes()
{
    constexpr auto inBuildOrder = DSValueGrid::Order::build;
    const std::span<const RDValueType> types = m_grid->getValueTypes();
    for (const RDGridAxis axis : bothAxes)
        m_isFilled[axis].resize(m_grid->getNNodes(axis));
    for (std::size_t row = 0; row < m_grid->getNRows(); ++row) {
        const DSGridHeaderNode& rowNode = m_grid->getNode(RDGridAxis::rows, row, inBuildOrder);
        for (const std::uint16_t column : m_grid->getFilledColumns(rowNode)) {
            if (m_isFilled.rows[row] && m_isFilled.columns[column])
                continue;
            const DSGridCell cell =
                m_grid->getCell(rowNode, m_grid->getNode(RDGridAxis::columns, column, inBuildOrder));
            for (std::size_t summary = 0; summary < types.size(); ++summary) {
                if (!isEmptyValue(types[summary], cell.getValue(summary)))
                    m_isFilled.rows[row] = m_isFilled.columns[column] = true;
            }
        }
    }
}

PFGridView::Hiding PFGridView::getHiding(const DSGridHeaderNode& node) const
{
    const RDGridStyle& style = m_grid->getGridObject().style;
    const RDGridGroup& group = m_grid->getDefinitionGroup(node);
    if (node.level == 0 && style.hidesGrandTotal(node.axis))
        return Hiding::grandTotal;
    // The others have no subgroups, so their total is all that shows them.
    if (node.level > 0 && group.isTotalGroup() && group.suppressesSubtotal() && !node.isOthers)
        return Hiding::subtotal;
    return m_hidesEmpty[node.axis] && !m_isFilled[node.axis][node.index] ? Hiding::empty : Hiding::none;
}
