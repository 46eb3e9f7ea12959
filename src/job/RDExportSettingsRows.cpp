/*
 * Hands the rows of a report's data to a host in blocks, as a two-dimensional array of variants.
 * The columns are the caller's fields followed by the formulas in use. A cursor kept with the
 * document lets a later call go on from an earlier one, as long as the source and the columns
 * still match. rowCount carries the wanted number in and the delivered number out.
 */
#include "job/RDExportSettings.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/SafeArray.h"
#include "print/datasource/context/DSRowCursor.h"
#include "print/format/PFInfo.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDFieldVariant.h"

// The caller's fields keep their order and come first, so their column numbers don't depend on the
// formulas. Memo, binary and typeless formulas are left out.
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
    // Cleared at once, so that a failure while reading rows leaves a count of 0.
    const auto wanted = static_cast<std::uint32_t>(std::exchange(rowCount, 0));
    KTCode code = runJob(startRow > 0 ? JobKind::laterRows : JobKind::ofHost, [&]() -> KTCode {
        DSDataSourceBase& source = *TRY(obtainDataSource(FirstPass::read)).source;
        const std::vector<RDFieldDefinition*> columns = getColumns(m_document.getDefinition(), fields);
        std::unique_ptr<DSRowCursor>& kept = PFInfoList::of(m_document).rowCursor;
        // The cursor is taken out of its place and put back only at the end. After a failure it is
        // dropped, and the next call makes a new one.
        std::unique_ptr<DSRowCursor> cursor = std::exchange(kept, nullptr);
        if (!cursor || !cursor->isFor(source, columns))
            cursor = std::make_unique<DSRowCursor>(source, columns);
        TRY(cursor->moveTo(static_cast<std::uint32_t>(startRow)));

        std::vector<plat::Variant> found; // row by row
        std::uint32_t rows = 0;
        for (; rows < wanted; ++rows) {
            // moveTo already stands on the first row, so three wanted rows take two moves, and the
            // cursor isn't moved beyond the last one delivered.
            if (rows > 0)
                TRY(cursor->moveToNext());
            if (cursor->isAtEnd())
                break;
            for (RDFieldDefinition* field : columns) {
                // An unused field still gets an empty cell, which keeps each row as wide as
                // columns.
                const bool hasValue = field->isUsed();
                found.push_back(hasValue ? fieldValueToVariant(field->getValueType(), TRY(cursor->getValue(*field)))
                                         : plat::Variant());
            }
        }
        auto array = plat::SafeArray::of<plat::Variant>(rows, static_cast<std::uint32_t>(columns.size()));
        std::vector<plat::Variant>& cells = *array.getIf<plat::Variant>(); // the row varies fastest
        // Turns rows into columns. With 2 rows of 3 columns, found[4] is row 1, column 1 and goes
        // to cell 1 * 2 + 1 = 3. Without columns found is empty, so nothing is divided by 0.
        for (std::size_t i = 0; i < found.size(); ++i)
            cells[i % columns.size() * rows + i / columns.size()] = std::move(found[i]);
        rowCount = static_cast<std::int32_t>(rows);
        rowset = std::move(array);
        TRY(cursor->pause());
        kept = std::move(cursor);
        return success;
    });
    // After a cancel, success would mean that there are no more rows.
    if ((code.succeeded() && m_state != vxPrintingCancelled) || code == codes::memoryFull)
        return code;
    // Hosts expect the same result for every failure of the data. The text says why.
    return KTRStoreError(KTCode(static_cast<std::uint32_t>(plat::E_FAIL)), code.failed() ? code : codes::userCancelled);
}
