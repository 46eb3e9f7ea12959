/*
 * Fetches again the queries and linked custom functions that a report has from the repository. A
 * document's queries come first, then its functions, then its subreports in the same way. The two
 * kinds fail differently: trouble with a query is dropped and the walk goes on, while a failure
 * with functions ends the walk and is returned.
 */
#include "data/designers/DBRepositoryRefresh.h"

#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "query/stored/QEQueryDefinition.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/designers/repository/FLRepositoryContext.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"

static KTCode reloadQuery(const DBConnectionInfo& connection, const KTString& uri)
{
    const std::shared_ptr<RDRepository> repository = TRY(getRepositoryInterface());
    RDRepositoryObject query;
    TRY(storeRepositoryError(repository->fetchObject(uri, query)));
    // A damaged text must not replace the saved one.
    return connection.setUpQueryConnection(
        TRY(mapped(QEQueryDefinition::fromText(query.queryText, connection.getConnection().getRoot()))));
}

void refreshFromRepository(const DBDatabaseDefinition& database)
{
    for (const DBConnectionInfo& connection : database.logon.collectConnections()) {
        const KTString uri = connection.getAttributeValue(db::repositoryUri);
        // Both are needed: a repository address and the query driver. Other connections are left
        // alone.
        if (uri.isEmpty() || !connection.usesDriver(db::queryDriver))
            continue;
        KTCode code = reloadQuery(connection, uri);
        // This records whether the definition was reloaded, not whether the logon worked, and is
        // therefore set before the logon replaces the code.
        connection.setAttributeValue(
            u"Refreshed From Repository", std::int32_t {code.succeeded()}, qe::internalProperty);
        if (code.succeeded())
            code = connection.logOn(&database);
        if (code.succeeded())
            continue;
        KTRIgnoreError();
        // The code may come from the reload or from the logon. With these two codes the next
        // connection still gets its turn; any other code ends the loop.
        if (code != codes::dataObjectInaccessible && code != codes::logonFailed)
            return;
    }
}

static bool hasLinkedFunctions(const RDReportDefinition& definition)
{
    return std::ranges::any_of(definition.getFieldManager().getFields<RDCustomFunctionFieldDefinition>(),
        [](const RDCustomFunctionFieldDefinition* function) { return function->getInfo().isLinked; });
}

bool usesRepositoryObjects(const RDReportDocument& document)
{
    const RDReportDefinition& definition = document.getDefinition();
    return DBDatabaseDefinition::of(definition).logon.usesRepositoryQueries() || hasLinkedFunctions(definition)
        || std::ranges::any_of(
            document.getSubreports(), [](const RDReportDocument* each) { return usesRepositoryObjects(*each); });
}

KTCode refreshRepositoryObjects(RDReportDocument& document)
{
    RDReportDefinition& definition = document.getDefinition();
    refreshFromRepository(DBDatabaseDefinition::of(definition));
    // Without linked functions this step is left out, so it can't fail such a report.
    if (hasLinkedFunctions(definition))
        TRY(refreshRepositoryFunctions(definition));
    // The first failure returns at once, and the remaining subreports are then not refreshed.
    for (RDReportDocument* subreport : document.getSubreports())
        TRY(refreshRepositoryObjects(*subreport));
    return success;
}
