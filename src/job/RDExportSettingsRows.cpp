#include "job/RDExportSettings.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/SafeArray.h"
#include "print/datasource/context/DSDataContext.h"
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

KTCode RDExportSettings::getNextRows(
    std::int32_t startRow, std::int32_t& rowCount, plat::Variant& rowset, std::span<RDFieldDefinition* const> fields)
{
    if (startRow < 0 || rowCount < 0)
        return KTCode(static_cast<std::uint32_t>(plat::E_INVALIDARG));
    TRY(refuseWhileRunning());
    auto wanted = static_cast<std::uint32_t>(std::exchange(rowCount, 0));
    KTCode code = runJob([&]() -> KTCode {
        const KTRef<DSDataContext> context = DSDataContext::create(*TRY(obtainDataSource(FirstPass::read)).source);
        TRY(context->moveTo({.current = {.recordNumber = static_cast<std::uint32_t>(startRow)}}));

        std::vector<RDFieldDefinition*> columns = getColumns(m_document.getDefinition(), fields);
        auto array = plat::SafeArray::of<plat::Variant>(wanted, static_cast<std::uint32_t>(columns.size()));
        std::vector<plat::Variant>& cells = *array.getIf<plat::Variant>(); // the row varies fastest
        std::uint32_t row = 0;
        for (; row < wanted && !context->isEndOfData(); ++row) {
            for (std::size_t column = 0; column < columns.size(); ++column) {
                RDFieldDefinition& field = *columns[column];
                if (field.isUsed())
                    cells[column * wanted + row] =
                        fieldValueToVariant(field.getValueType(), TRY(context->getValueBytes(field)));
            }
            TRY(context->moveToNextRecord());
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
