// The query engine's objects for the report's fields, and SQL that the report's author wrote.
#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "data/DBValues.h"
#include "data/reading/DBSQLStatement.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

KTResult<QERef<QESQLExpression>> DBDatabaseDefinition::makeSQLExpression(
    const KTString& name, const KTString& text, std::span<RDDatabaseFieldDefinition* const> fields) const
{
    std::optional<DBConnectionInfo> connection = logon.getFirstTableConnectionInfo();
    if (!connection || !connection->supportsExpressions())
        return KTRStoreError(codes::sqlExpressionsNotAllowed);
    QERef<QESQLExpression> expression = connection->getConnection().makeExpression(name, text);
    for (const RDDatabaseFieldDefinition* field : fields) {
        if (const DBDatabaseField* column = DBDatabaseField::of(*field))
            expression->addTable(&column->getEngineTable());
    }
    // A report whose only field is an expression without columns still has one row for each row of its table.
    if (expression->getTables().empty() && getUsedFields().empty())
        expression->addTable(&m_tables.front()->getEngineTable());
    return expression;
}

KTResult<RDColumnSource::Expression> DBDatabaseDefinition::checkSQLExpression(
    const KTString& text, std::span<RDDatabaseFieldDefinition* const> fields)
{
    if (!m_owner.getReportDocument().isRunning()) // otherwise the job has done so
        TRY(beginQuestion());
    TRY(logon.openConnections());
    const DBConnectionUseGuard guard(*this);
    const QERef<QESQLExpression> expression = TRY(makeSQLExpression({}, text, fields));
    TRY(mapped(expression->check(&getCancellation())));
    return describeValue(*expression, *this);
}

// An expression is made anew each time. The engine compares expressions by their texts, not by their objects.
KTResult<QERef<QEField>> DBDatabaseDefinition::getEngineField(const RDFieldDefinition& field) const
{
    if (const auto* own = castTo<RDDatabaseFieldDefinition>(&field)) {
        if (const DBDatabaseField* column = DBDatabaseField::of(*own))
            return QERef<QEField>(&column->getEngineField());
    } else if (const auto* definition = castTo<RDSQLExpressionFieldDefinition>(&field)) {
        std::vector<RDDatabaseFieldDefinition*> columns;
        for (const auto& column : definition->getReferencedFields())
            columns.push_back(column.get());
        const QERef<QESQLExpression> expression =
            TRY(makeSQLExpression(field.getName(), definition->getText(), columns));
        const bool mayBeMoment = getDateTimeConversion() == vxConvertDateTimeToString
            && field.getValueType() == RDValueType::string && field.getValueSize() == momentTextSize;
        // Only the database knows whether such a text is a date-time that the report reads as a string.
        expression->setType(mayBeMoment ? QEType::unknown : valueTypeToEngineType(field.getValueType()));
        expression->setLength(field.getValueSize());
        return QERef<QEField>(expression);
    } else if (const auto* summary = castTo<RDSummaryFieldDefinition>(&field)) {
        std::optional<QEAggregate> aggregate = summaryTypeToEngineAggregate(summary->getOperation());
        if (aggregate && summary->getSummarizedField())
            return QERef<QEField>(
                plat::makeObject<QESummary>(*aggregate, TRY(getEngineField(*summary->getSummarizedField()))));
    }
    return KTRStoreError(codes::notSupported);
}

void DBDatabaseDefinition::compareSQLStatements(const KTString& edited, const KTString& generated)
{
    if (edited.isEmpty() || generated.isEmpty())
        return;
    SQLStatementParts now = splitSQLStatement(edited);
    SQLStatementParts before = splitSQLStatement(generated);
    auto keepIfChanged = [&](KTString SQLStatementParts::*clause, DBSQLOverride& kept) {
        if (now.*clause != before.*clause)
            kept = {.isSet = true, .text = now.*clause};
    };
    keepIfChanged(&SQLStatementParts::fromClause, sqlOverrides.from);
    keepIfChanged(&SQLStatementParts::whereClause, sqlOverrides.where);
    keepIfChanged(&SQLStatementParts::orderByClause, sqlOverrides.orderBy);
}
