/*
 * Compares report definitions with their databases and OLAP cubes, and adapts them to the
 * differences. The work on a database goes recursively from a report to its subreports, with one
 * Verification for each definition, which encloses the comparison in a change of the report
 * structure and afterwards updates the fields and discards outdated saved data. Errors of the
 * surrounding steps are noted at the definition, while that of the comparison is returned. Its
 * error chain is saved and put back, because later steps may store errors of their own. Cancelling
 * is a success that is remembered separately.
 */
#include "print/datasource/manager/DSVerifyDatabase.h"

#include "data/DBDatabaseDefinition.h"
#include "data/connections/DBConnectionInfo.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/module/KTAlert.h"
#include "messages/database.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "messages/pages.h"
#include "print/datasource/manager/DSDataSourceRef.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/parameters/DSDataSourceParameters.h"
#include "print/parameters/DSReportParameters.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

namespace {

// The verification of one definition. Errors of the steps around the comparison become the document's last error.
class Verification {
public:
    Verification(RDReportDefinition& definition, const DSVerifyOptions& options)
        : m_definition(definition)
        , m_document(definition.getReportDocument())
        , m_database(DBDatabaseDefinition::of(definition))
        , m_options(options)
    {
    }

    KTCode run();
    bool wasCancelled() const { return m_wasCancelled; }
    bool hasCompared() const { return m_hasCompared; } // and follows the tables that are there

private:
    void note(KTCode);
    KTResult<std::vector<const DSPromptingVarValue*>> updateParameters();
    KTCode compare(DBVerifyResult&);

    RDReportDefinition& m_definition;
    RDReportDocument& m_document;
    DBDatabaseDefinition& m_database;
    const DSVerifyOptions& m_options;
    // updateParameters returns pointers into this vector, so it is a member and lives until the
    // comparison is over.
    std::vector<DSPromptingVarValue> m_linkedValues; // what a subreport gets from parameters of the main report
    bool m_wasCancelled = false;
    bool m_hasCompared = false;
};

} // namespace

void Verification::note(KTCode code)
{
    // Cancelling is only remembered, not reported, because it is no error of the report.
    if (code == codes::userCancelled)
        m_wasCancelled = true;
    else if (code.failed())
        m_definition.reportError(code);
}

// Returns the values with which commands and stored procedures are run to find their columns.
KTResult<std::vector<const DSPromptingVarValue*>> Verification::updateParameters()
{
    // A subreport also uses the reference of its main report, whose parameters have an entry for
    // each document. Nothing is prompted for here; that is left to the update below.
    DSReportParameters* parameters = m_options.parameters;
    if (!parameters)
        parameters = &TRY(DataSourceManager::of(m_document.getMainReport()).obtainReference(false))->getParameters();
    // A failure is only noted. The comparison then goes on with the values that are there.
    note(parameters->update({
        .prompts = !m_options.keepParameters,
        .isDatabaseOnly = true,
        .withDatabaseParameters = true,
        .onlyDocument = &m_document,
    }));

    std::vector<const DSPromptingVarValue*> values;
    if (const DSDataSourceParameters* own = parameters->findDataSourceParameters(&m_document)) {
        for (const auto& value : own->getPromptingVarValues())
            values.push_back(value.get());
        if (const DSDataSourceParameters* main = parameters->findDataSourceParameters(&m_document.getMainReport()))
            m_linkedValues = own->collectLinkedPromptingValues(*main);
    }
    // Pointers are taken only now that the vector is filled, since they would dangle if it grew
    // afterwards.
    for (const DSPromptingVarValue& value : m_linkedValues)
        values.push_back(&value);
    return values;
}

KTCode Verification::compare(DBVerifyResult& result)
{
    // The stored sets are cleared before the refresh and the comparison, so that neither can use
    // them again.
    if (m_options.force)
        m_database.clearParameterValueSets();
    const bool wantsProcedures =
        m_definition.options.verifyStoredProcedures || m_definition.settings.loadedFromOldVersion;
    // Without `force`, the procedures are asked for their parameters only in a run, and only if
    // the report wants that or still carries the mark of an old version.
    if (m_options.force || (m_options.isPrinting && wantsProcedures))
        note(m_database.openAndRefreshParameterFields().code());

    // The values are gathered after the refresh, because that may have changed the parameter
    // fields they belong to.
    std::vector<const DSPromptingVarValue*> values = TRY(updateParameters());
    const DBVerifyOptions options {
        .isQuiet = m_options.isQuiet,
        .isPrinting = m_options.isPrinting,
        .isWhole = m_options.isPrinting || m_options.isWhole,
        .parameterValues = values,
    };
    const KTCode code = m_database.verify(options, result);
    // A missing table still counts as compared unless the comparison is whole. So tableNotFound
    // gives true for a plain check by the user, but false in a run, where isWhole is set for
    // printing.
    m_hasCompared = code.succeeded() || (code == codes::tableNotFound && !options.isWhole);
    return code;
}

KTCode Verification::run()
{
    // Without tables there is nothing to compare, and the structure isn't touched.
    if (m_database.getNTables() == 0)
        return success;
    m_definition.beginChangingReportStructure();
    // The guard acts if an exception leaves the function early. In the normal course the change is
    // ended below, and the guard finds nothing left to do.
    const KTAtEnd endAnyway([this] { // also if memory has ended
        if (m_definition.isChangingStructure())
            note(m_definition.endChangingReportStructure(RDReportDefinition::KeepPrinter::yes));
    });
    DBVerifyResult result;
    const KTCode code = compare(result);
    // The chain is kept because the next steps can store errors of their own over it.
    const KTErrorChain errors = GetKTErrorChain(code);
    // The fields follow the tables even if the comparison failed, and they do so while the
    // structure change is still open.
    note(m_definition.getFieldManager().updateDatabaseFields(true));
    note(m_definition.endChangingReportStructure(RDReportDefinition::KeepPrinter::yes));
    note(code);
    if (code == codes::userCancelled) {
        SetKTErrorChain(errors);
        return success;
    }
    // After a success, every difference counts. After a missing table in a comparison that wasn't
    // whole, the bit for that table is masked out, so if it is the only one, the result is 0 and
    // the saved data stay. After other failures nothing is followed.
    const std::uint32_t followed = code.succeeded() ? result.differences
        : m_hasCompared                             ? result.differences & ~vxTDDatabaseNotFound
                                                    : 0;
    if (followed != 0) {
        m_document.getMainReport().discardSavedData();
        m_definition.setModified();
    }
    // The mark of an old version stays after a failure, so the next run asks the stored procedures
    // again.
    if (code.succeeded())
        m_definition.settings.loadedFromOldVersion = false;
    else
        SetKTErrorChain(errors);
    return code;
}

// A user who declined to log on isn't asked again for the same connection.
static bool sharesRefusedConnection(const RDReportDefinition& subreport, const RDReportDefinition& main)
{
    std::vector<DBConnectionInfo> own = DBDatabaseDefinition::of(subreport).logon.collectConnections();
    // One connection is enough: it must be unconnected in the main report and be used by the
    // subreport too.
    return std::ranges::any_of(
        DBDatabaseDefinition::of(main).logon.collectConnections(), [&](const DBConnectionInfo& other) {
            return !other.isConnected()
                && std::ranges::any_of(own, [&](const auto& connection) { return connection.isSameConnection(other); });
        });
}

static KTResult<bool> verifyWithSubreports(RDReportDefinition& definition, const DSVerifyOptions& options)
{
    Verification verification(definition, options);
    const KTCode failure = verification.run();
    const KTErrorChain errors = GetKTErrorChain(failure);
    // Without a comparison there is no point in going on. A failure after one is held back, so
    // that the subreports still get their turn, and is returned at the end.
    if (failure.failed() && !verification.hasCompared())
        return failure;
    bool wasCancelled = verification.wasCancelled();

    // The subreports inherit the options but show no closing message of their own.
    DSVerifyOptions quiet = options;
    quiet.isQuiet = true;
    for (RDReportDefinition* subreport : definition.getSubreportDefinitions()) {
        if (wasCancelled && sharesRefusedConnection(*subreport, definition))
            continue;
        const KTCode code = verifyWithSubreports(*subreport, quiet).code();
        if (code.succeeded())
            continue;
        RDReportDocument& document = subreport->getReportDocument();
        const RDSubreportObject* object = definition.findSubreportObject(document);
        // In a run, a failing subreport ends the verification, unless it is one on demand. A
        // document without a subreport object is treated like one that gets printed. Outside a
        // run, the error is noted and the next subreport follows.
        if (options.isPrinting && !(object && object->isOnDemand)) // it would print blanks
            return KTRStoreErrorAt(KTString::fromMessage(codes::subreportPlace, {document.getSubreportName()}),
                codes::changeCheckFailed, code);
        definition.reportError(code);
    }
    if (failure.failed()) {
        SetKTErrorChain(errors);
        return failure;
    }
    return wasCancelled;
}

KTResult<bool> verifyDatabase(RDReportDefinition& definition, const DSVerifyOptions& options)
{
    if (!options.isPrinting) // otherwise the job has done so
        DBDatabaseDefinition::of(definition).getCancellation().clear();
    return verifyWithSubreports(definition, options);
}

KTCode verifyOlapGrids(RDReportDefinition& definition)
{
    // Cubes that no grid uses go first, so that their connections needn't be checked.
    definition.getCubeManager().purgeUnused();
    for (const RDOLAPCubeManager::Cube& cube : definition.getCubeManager().getCubes())
        TRY(cube->verifyConnection());

    // The findings are collected over the grids and become errors only after the loop. A grid
    // whose check itself fails still ends it at once.
    RDOlapVerification all;
    for (RDOlapGridObject* grid : definition.olapGrids) {
        const RDOlapVerification found = TRY(grid->verifyAgainstCube());
        all.lacksDimension |= found.lacksDimension;
        all.lostPageDimension |= found.lostPageDimension;
    }
    const KTCode missing = all.lacksDimension ? KTRStoreError(codes::olapDimensionsMissing) : success;
    // If both kinds occurred, the missing dimensions become the cause of the error about the page
    // dimension.
    return all.lostPageDimension ? KTRStoreError(codes::olapPageDimensionRemoved, missing) : missing;
}

KTCode checkOnOpen(RDReportDefinition& definition)
{
    struct OpenCheck {
        bool isDone = false;
    };
    // The mark is kept with the document and set before the other conditions are tested, so a
    // report that isn't concerned isn't examined again either.
    bool& isDone = definition.getReportDocument().attachments.get<OpenCheck>().isDone;
    if (std::exchange(isDone, true) || definition.settings.creationKind != RDCreationKind::levelled
        || definition.getReportDocument().getVersion().major >= 8 || !definition.usesGeneratedLevelFormulas())
        return success;
    const plat::Answer answer = KTAlert(codes::verifyDatabaseTitle, codes::verifyDatabaseTitle, plat::Icon::question,
        plat::Buttons::yesNo, plat::Answer::yes);
    if (answer != plat::Answer::yes)
        return KTRStoreError(codes::userCancelled);
    // Trouble with the grids is shown at once and doesn't keep the database from being verified.
    if (verifyOlapGrids(definition).failed())
        DisplayErrorChain(0);
    return verifyDatabase(definition, {.isQuiet = false, .keepParameters = false}).code();
}
