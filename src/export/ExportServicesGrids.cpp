// The services for grids.

#include "export/ExportServices.h"
#include "export/records/ExportGridTable.h"
#include "reportdef/grid/RDGridObject.h"

using SummaryLabels = ExportGridTable::SummaryLabels;

static KTResult<QPStatus> makeGridTable(std::shared_ptr<ExportGridTable>& table, const QPFGridRecord& grid,
    SummaryLabels labels, DSDataContext& context, const QPFGridTableRecord*& result)
{
    table = nullptr;
    result = nullptr;
    const auto& object = static_cast<const RDGridObject&>(*sourceOf(grid).object);
    if (object.getDefinition().getCells().empty()) // an OLAP grid with nothing on one of its axes
        return QPStatus::ok;
    if (auto view = TRY(PFGridView::fetch(object, context))) {
        TRY(view->readAllCells());
        table = std::make_shared<ExportGridTable>(std::move(view), labels);
        result = TRY(table->makeTableRecord(context));
    }
    return QPStatus::ok;
}

KTResult<QPStatus> ExportServices::getGridRecord(const QPFGridRecord* record, const QPFGridTableRecord** result)
{
    return makeGridTable(m_gridTable, *record, SummaryLabels::omitted, *m_context, *result);
}

KTResult<QPStatus> ExportServices::getGridRecordWithLabels(
    const QPFGridRecord* record, const QPFGridTableRecord** result)
{
    return makeGridTable(m_gridTable, *record, SummaryLabels::included, *m_context, *result);
}
