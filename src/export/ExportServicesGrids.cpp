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
    if (auto view = TRY(PFGridView::fetch(static_cast<const RDGridObject&>(*sourceOf(grid).object), context))) {
        table = std::make_shared<ExportGridTable>(std::move(view), labels);
        result = TRY(table->makeTableRecord());
    }
    return QPStatus::ok;
}

KTResult<QPStatus> ExportServices::getGridRecord(const QPFGridRecord* record, const QPFGridTableRecord** result)
{
    return makeGridTable(m_gridTable, *record, SummaryLabels::omitted, m_context, *result);
}

KTResult<QPStatus> ExportServices::getGridRecordWithLabels(
    const QPFGridRecord* record, const QPFGridTableRecord** result)
{
    return makeGridTable(m_gridTable, *record, SummaryLabels::included, m_context, *result);
}
