#include "job/RDExportSettings.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/SafeArray.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/context/DSDataContext.h"
#include "print/state/DSReportState.h"
#include "print/state/DSUsedFields.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDFieldVariant.h"

static std::vector<RDFieldDefinition*> getColumns(
    RDReportDefinition& definition, std::span<RDFieldDefinition* const> fields)
{
    std::vector<RDFieldDefinition*> columns(fields.begin(), fields.end());
    for (RDFormulaFieldDefinition* formula : definition.getFieldManager().getFormulaFields(false)) {
        const RDValueType type = formula->getValueType();
        if (formula->getFormulaKind() == FLFormulaKind::formulaField && formula->isUsed() && !isMemoType(type)
            && !isBinaryType(type) && type != RDValueType::none)
            columns.push_back(formula);
    }
    return columns;
}

namespace {

// Walks the records that the report shows, which are the rows.
class RowCursor {
public:
    RowCursor(DSDataSourceBase& source, std::span<RDFieldDefinition* const> columns)
        : m_source(source)
        , m_context(DSDataContext::create(source))
        , m_formulas(orderByDependency(columns, [](const RDFormulaFieldDefinition& formula) {
            return formula.isPrintTime() && !formula.hasNoSpecialDependencies();
        }))
    {
    }

    KTCode moveTo(std::uint32_t row);
    KTCode moveToNext()
    {
        TRY(m_context->moveToNextRecord());
        return computeFormulas();
    }
    bool isAtEnd() const { return m_context->isEndOfData(); }
    KTResult<const void*> getValue(RDFieldDefinition& field) { return m_context->getValueBytes(field); }

private:
    KTResult<bool> isEachRecordARow() const;
    KTCode computeFormulas();

    DSDataSourceBase& m_source;
    KTRef<DSDataContext> m_context;
    std::vector<RDFormulaFieldDefinition*> m_formulas; // computed once for each record, in this order
};

KTResult<bool> RowCursor::isEachRecordARow() const
{
    const DSTotaller* totaller = TRY(m_source.getReader().getTotaller());
    for (std::uint16_t level = 0; totaller && level < totaller->getTotallerInfo().getNLevels(); ++level) {
        if (totaller->getTotallerInfo().getSubtotalInfo(level).marksOthers) // of which only the totals are shown
            return false;
    }
    return !m_source.mayHideRecords();
}

// Running totals, and formulas that remember something, are right only when all records before were visited.
KTCode RowCursor::moveTo(std::uint32_t row)
{
    const bool hasTotals =
        !m_source.getDefinitionInterface().getFieldManagerInterface().getFields(RDFieldKind::runningTotal).empty();
    if (m_formulas.empty() && !hasTotals && TRY(isEachRecordARow()))
        return m_context->moveTo({.current = {.recordNumber = row}});
    if (hasTotals) {
        m_context->setRecordObserver(
            std::make_shared<DSRunningTotalObserver>(TRY(m_source.getReportState()->getRunningTotalInfoList())));
    }
    TRY(m_context->moveTo({}));
    TRY(m_context->notifyRecordObserver());
    TRY(computeFormulas());
    for (; row > 0 && !isAtEnd(); --row)
        TRY(moveToNext());
    return success;
}

KTCode RowCursor::computeFormulas()
{
    for (RDFormulaFieldDefinition* formula : m_formulas) {
        if (!isAtEnd())
            m_context->setFieldValue(*formula, TRY(DSFormulaContexts::evaluateIn(*m_context, *formula)));
    }
    return success;
}

} // namespace

KTCode RDExportSettings::getNextRows(
    std::int32_t startRow, std::int32_t& rowCount, plat::Variant& rowset, std::span<RDFieldDefinition* const> fields)
{
    if (startRow < 0 || rowCount < 0)
        return KTCode(static_cast<std::uint32_t>(plat::E_INVALIDARG));
    TRY(refuseWhileRunning());
    auto wanted = static_cast<std::uint32_t>(std::exchange(rowCount, 0));
    KTCode code = runJob([&]() -> KTCode {
        DSDataSourceBase& source = *TRY(obtainDataSource(FirstPass::read)).source;
        std::vector<RDFieldDefinition*> columns = getColumns(m_document.getDefinition(), fields);
        RowCursor cursor(source, columns);
        TRY(cursor.moveTo(static_cast<std::uint32_t>(startRow)));

        auto array = plat::SafeArray::of<plat::Variant>(wanted, static_cast<std::uint32_t>(columns.size()));
        std::vector<plat::Variant>& cells = *array.getIf<plat::Variant>(); // the row varies fastest
        std::uint32_t row = 0;
        for (; row < wanted; ++row) {
            if (row > 0)
                TRY(cursor.moveToNext());
            if (cursor.isAtEnd())
                break;
            for (std::size_t column = 0; column < columns.size(); ++column) {
                RDFieldDefinition& field = *columns[column];
                if (field.isUsed())
                    cells[column * wanted + row] =
                        fieldValueToVariant(field.getValueType(), TRY(cursor.getValue(field)));
            }
        }
        rowCount = static_cast<std::int32_t>(row);
        rowset = std::move(array);
        return success;
    });
    if (code.succeeded() || code == codes::memoryFull)
        return code;
    KTRIgnoreError(); // Hosts expect the same result for every failure of the data.
    return KTCode(static_cast<std::uint32_t>(plat::E_FAIL));
}
