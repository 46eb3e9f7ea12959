/*
 * Finds out what a data source's run would send to the database, for showing, editing and checking
 * the SQL and for deciding whether the selection can be applied. Functions that need a query build
 * a new one on the report's database definition, pass it through setUpQuery and then read the
 * returned plan or the query itself. An invalid report state is turned away before the query is
 * set up where statements are wanted.
 */
#include "print/datasource/DSSourceQuery.h"

#include "data/DBDatabaseDefinition.h"
#include "data/reading/DBDatabaseQuery.h"
#include "ktlib/base/KTError.h"
#include "messages/datasource.h"
#include "messages/ktlib.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/DSFormulaContexts.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "print/state/DSReportState.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"

static DBDatabaseQuery makeQuery(const DSDataSource& source)
{
    return DBDatabaseQuery(DBDatabaseDefinition::of(source.getDefinitionInterface().getDefinition()));
}

KTResult<DSQueryPlan> setUpQuery(DSDataSource& source, DBDatabaseQuery& query)
{
    DSQueryRequest request {source.getParameters(), &source.getContexts().getReadingContext()};
    // Its own drill-down view also asks for the conditions of its group path, which have to be in
    // the request before it is moved away below.
    if (source.isOwnDrillDownView())
        request.groupConditions = TRY(source.getDataSourceManager().buildGroupPathSelections(source));
    return source.getReportState()->setUpQuery(query, std::move(request));
}

bool canApplySelection(const DSDataSource& source, const DSQueryPlan& plan)
{
    // False needs all three: there is a query, it doesn't carry the selection, and the fields to
    // test the selection afterwards aren't available.
    return !plan.hasQuery || plan.isSelected || source.getReportState()->selectionFieldsAvailable();
}

KTResult<bool> canApplySelection(DSDataSource& source)
{
    // Setting the query up may log on, so the answers that need no query come first.
    if (source.getReportState()->selectionFieldsAvailable() || source.isReadingRows() || source.getParent())
        return true;
    DBDatabaseQuery query = makeQuery(source);
    return canApplySelection(source, TRY(setUpQuery(source, query)));
}

KTResult<std::vector<KTString>> getSQLStatements(DSDataSource& source)
{
    std::vector<KTString> statements;
    if (!source.getReportState()->isValid())
        return statements;
    DBDatabaseQuery query = makeQuery(source);
    if (!TRY(setUpQuery(source, query)).hasQuery)
        return statements;
    if (!query.nothingToRead)
        return query.getSQLStatements();
    // The message stands in the list as its only entry; an empty list means that there is no query
    // at all.
    statements.emplace_back().loadString(codes::noQueryIsUsed);
    return statements;
}

static KTString joinStatements(const std::vector<KTString>& statements)
{
    KTString text;
    // The last statement gets the blank line too: "A" and "B" give "A\r\n\r\nB\r\n\r\n". editSQL
    // compares against text of this form.
    for (const KTString& statement : statements)
        text += statement + u"\r\n\r\n";
    return text;
}

KTResult<KTString> getSQLQueryText(DSDataSource& source) { return joinStatements(TRY(getSQLStatements(source))); }

KTCode editSQL(DSDataSource& source, const KTString& statement)
{
    DBDatabaseQuery query = makeQuery(source);
    query.getDefinition().sqlOverrides = {}; // The edit is compared with what would be sent without any.
    if (!source.getReportState()->isValid() || !TRY(setUpQuery(source, query)).hasQuery)
        return KTRStoreError(codes::notSupported); // There is no statement yet that could be edited.
    const KTString own = joinStatements(TRY(query.getSQLStatements()));
    // With a single command as the source, the edit goes to that command; otherwise the edited
    // text is compared with the generated one.
    if (const QETable* command = query.findOnlyCommand())
        return query.getDefinition().editCommand(*command, statement, own);
    return query.getDefinition().compareSQLStatements(statement, own);
}

KTCode checkSQL(DSDataSource& source)
{
    DBDatabaseQuery query = makeQuery(source);
    // The order keeps an invalid state from setting up a query. When nothing is to be asked, the
    // result is success.
    const bool isAsked =
        source.getReportState()->isValid() && TRY(setUpQuery(source, query)).hasQuery && !query.nothingToRead;
    return isAsked ? query.check() : success;
}
