// Comparing the report's tables with the database.
#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "data/tables/DBStructureChange.h"
#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "ktlib/module/KTAlert.h"
#include "messages/database.h"
#include "query/run/QEQueryBurst.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

// Reports loaded from an old version are verified whatever their options say. Plain tables then
// follow verifyOnEveryPrint, while commands and stored procedures follow verifyStoredProcedures,
// unless the connection's driver or query builder support forces the check.
static bool isVerifiedBeforePrinting(const DBDatabaseTable& table)
{
    const RDReportDefinition& report = table.getOwner().getOwner();
    if (report.settings.loadedFromOldVersion)
        return true;
    if (!table.isCommand() && !table.isStoredProcedure())
        return report.options.verifyOnEveryPrint;
    const DBConnectionInfo connection = table.getConnectionInfo();
    return report.options.verifyStoredProcedures || connection.usesDriver(db::queryDriver)
        || connection.supportsCustomQueryBuilder();
}

// Folds the engine's flags into the vxTD bits that callers see. Fields and parameters count alike,
// and a change of precision alone sets no bit: fieldsAdded with precisionChanged gives just
// vxTDNumberFieldChanged.
static std::uint32_t toDifferences(const QETableChanges& changes)
{
    constexpr std::uint32_t countChanged = QETableChanges::fieldsRemoved | QETableChanges::fieldsAdded;
    const std::uint32_t ofFields = (changes.fields | changes.parameters) & ~QETableChanges::precisionChanged;
    return (changes.table & QETableChanges::tableGone ? vxTDDatabaseNotFound : 0)
        | (changes.indexes ? vxTDIndexesChanged : 0) | (ofFields & countChanged ? vxTDNumberFieldChanged : 0)
        | (ofFields & ~countChanged ? vxTDFieldOtherChanges : 0);
}

// Runs the engine's check on the copy, with the parameter values it needs. The caller's values are
// set after those built from the report, and a value is skipped if its field is missing, isn't
// asked by the database or has no parameter in this table.
static KTResult<QETableChanges> verifyCopy(const DBDatabaseTable& table, QETable& copy, const DBVerifyOptions& options)
{
    const QERef<QEParameterValues> values = TRY(buildParameterValues(table.getOwner(), copy, {}));
    for (const DSPromptingVarValue* value : options.parameterValues) {
        const RDPromptingVarFieldDefinition* field = value->getPromptingVarField();
        QEParameter* parameter =
            field && field->isAskedByDatabase() ? copy.findParameter(field->getCreationName()) : nullptr;
        if (parameter)
            values->set(parameter, parameterValueToVariant(*value));
    }
    return mapped(copy.verify(values.get(), options.isPrinting ? QETable::Indexes::keep : QETable::Indexes::read,
        &table.getOwner().getCancellation()));
}

// Works on a copy of the engine table, so the report's own table keeps its structure until
// change.replace() is reached. Differences are added with |=, because one result gathers those of
// all the tables.
static KTCode verifyTable(
    DBStructureChange& change, DBDatabaseTable& table, const DBVerifyOptions& options, DBVerifyResult& result)
{
    if (change.repairAlias(table) != table.getName())
        result.differences |= vxTDAliasChanged;
    const QERef<QETable> copy = table.getEngineTable().copy();
    KTResult<QETableChanges> changes = verifyCopy(table, *copy, options);
    // TRY would return too early here: the flag has to be in the result before the code goes back.
    if (changes.failed()) {
        result.differences |= vxTDDatabaseNotFound;
        return changes.code();
    }
    const bool isGone = changes->table & QETableChanges::tableGone;
    // Merged before toDifferences() and isEmpty(), so that what checkTableFields() finds counts as
    // a change too. A table that is gone has no fields to compare.
    if (!isGone)
        changes->fields |= checkTableFields(table, DBDatabaseTable(table.getOwner(), copy));
    result.differences |= toDifferences(*changes);
    if (options.checkOnly || changes->isEmpty())
        return success;

    // A missing table is never replaced. If the report uses it the caller gets tableNotFound,
    // which verify() may put off; otherwise it is passed over.
    if (isGone) // perhaps only for the moment
        return table.isUsed() ? KTRStoreError(codes::tableNotFound, {}, table.getName()) : success;
    return change.replace(table, copy->copy(), DBStructureChange::Mapping::byName); // without the removed columns
}

KTCode DBDatabaseDefinition::checkTablesInUse() const
{
    for (const auto& table : m_tables) {
        if (!table->isUsed() || table->isCommand())
            continue;
        // The logon comes first because findTable() asks the database. The first failure ends the
        // loop and is returned.
        TRY(table->getConnectionInfo().logOn(this));
        TRY(table->getConnectionInfo().findTable(table->getSubLocation(), table->getKind()));
    }
    return success;
}

KTCode DBDatabaseDefinition::verify(const DBVerifyOptions& options, DBVerifyResult& result)
{
    DiagnosticLogger log;
    if (log.isLoggingEnabled())
        log.InitDiagnosticLogger(u"Verifying database connections");
    // Nothing has been compared yet, so the flag is assigned, not added. A refused logon is told
    // apart from a server that can't be reached.
    if (KTCode code = logon.openConnections(); code.failed()) {
        result.differences = code == codes::logonFailed ? vxTDServerNotOpened : vxTDServerNotFound;
        return code;
    }

    const DBConnectionUseGuard guard(*this);
    // One change collects the replacements of all tables and is committed after the loop, so a
    // failure that returns early leaves them uncommitted.
    DBStructureChange change;
    change.isForRun = options.isPrinting;
    std::size_t index = 0;
    KTCode firstMissing;
    KTErrorChain errors;
    // Optional so that it can end before commit() rather than at the end of the function.
    std::optional<QELookUps> lookUps(std::in_place);
    for (const auto& table : m_tables) {
        // Tables with a parent take no number, so tableIndex counts the others only. With A, B
        // under A, and C, index 1 means C.
        if (table->findParentTable(DBDatabaseTable::Relation::any))
            continue;
        // Without a tableIndex, value_or() yields the current index and every table matches.
        const bool isChosen = options.tableIndex.value_or(index) == index;
        ++index;
        if (!isChosen || !table->needsConnection() || (options.isPrinting && !isVerifiedBeforePrinting(*table)))
            continue;
        const KTCode code = verifyTable(change, *table, options, result);
        // Only a missing table lets the loop go on, and not when isWhole is set.
        if (code.failed() && (code != codes::tableNotFound || options.isWhole))
            return code;
        if (code.failed() && firstMissing.succeeded()) { // The report still follows its other tables.
            firstMissing = code;
            errors = GetKTErrorChain(code);
        }
    }
    lookUps.reset();
    // Committed even if a table was missing, so the changes to the others are kept before the
    // error is returned.
    if (!options.checkOnly)
        TRY(change.commit());
    if (firstMissing.failed()) {
        // Later tables and the commit may have recorded errors of their own, so the chain saved
        // with the first missing table is put back to match the returned code.
        SetKTErrorChain(errors);
        return firstMissing;
    }
    if (!options.isQuiet)
        KTAlert(codes::verifyDatabaseTitle, codes::databaseUpToDate);
    return success;
}
