/*
 * Creates empty fields and fills them from their stored records. Each row of the table pairs a
 * field kind with a version and a function that makes such a field; loadField calls that function,
 * asks the new field for its layout and reads the record into it.
 */
#include "reportdef/fieldmgr/RDFieldRecords.h"

#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDOlapFieldDefinitions.h"
#include "reportdef/fieldmgr/RDSpecialVarFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// The arguments only tell the types of the further constructor parameters. Their values are
// dropped, and a default one is made for each new field, so the lambda captures nothing and fits a
// plain function pointer.
template <typename T, typename... Nothing>
static RDFieldRecordRow row(std::uint16_t newestVersion, const Nothing&...)
{
    return {T::kindCode, newestVersion, [](RDFieldManager& manager) -> std::unique_ptr<RDFieldDefinition> {
                return std::make_unique<T>(&manager, Nothing()...);
            }};
}

std::span<const RDFieldRecordRow> getFieldRecordRows()
{
    static const RDFieldRecordRow rows[] = {
        row<RDDatabaseFieldDefinition>(0x0700),
        row<RDFormulaFieldDefinition>(0x0700, KTString(), RDFormulaPurpose()),
        row<RDSpecialVarFieldDefinition>(0x0700),
        row<RDSummaryFieldDefinition>(0x0700, RDSummarySettings()),
        row<RDGroupNameFieldDefinition>(0x0700),
        row<RDPromptingVarFieldDefinition>(0x0900, KTString()),
        row<RDRunningTotalFieldDefinition>(0x0700, KTString(), RDRunningTotalSettings()),
        row<RDSQLExpressionFieldDefinition>(0x0700, KTString()),
        row<RDCustomFunctionFieldDefinition>(0x0700, KTString()),
        row<RDOlapDimensionFieldDefinition>(0x0700),
        row<RDOlapGenerationFieldDefinition>(0x0700),
        row<RDOlapGridSummaryFieldDefinition>(0x0700),
    };
    return rows;
}

KTResult<std::unique_ptr<RDFieldDefinition>> loadField(
    KTRecordArchive& archive, const RDFieldRecordRow& row, RDFieldManager& manager)
{
    auto field = row.create(manager);
    KTRecordLayout layout = field->getLayout();
    // The version comes from the row and replaces the one that the field gives in its layout.
    layout.version = row.newestVersion;
    // On failure TRY returns here, and the unique pointer destroys the half-loaded field.
    TRY(loadRecord(archive, layout, field.get()));
    return field;
}
