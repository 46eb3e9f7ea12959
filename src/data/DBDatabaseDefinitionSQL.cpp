// The query engine's objects for the report's fields, and SQL that the report's author wrote.
#include "data/DBDatabaseDefinition.h"
#include "data/DBErrors.h"
#include "data/DBValues.h"
#include "data/reading/DBSQLNames.h"
#include "data/reading/DBSQLStatement.h"
#include "ktlib/base/KTError.h"
#include "messages/database.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/formulas/RDSQLExpressionFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

std::optional<DBConnectionInfo> DBDatabaseDefinition::findConnectionForSQL(
    std::span<const DBDatabaseField> columns) const
{
    if (!columns.empty())
        return DBConnectionInfo(&columns.front().getEngineTable().getConnection());
    const std::optional<DBConnectionInfo> read = findAnsweringConnection({.usedFieldsOnly = true});
    return read ? read : logon.getFirstTableConnectionInfo();
}

static const QEDialect& getDialect(const std::optional<DBConnectionInfo>& connection)
{
    static const QEDialect usual;
    const QESession* session = connection ? connection->getConnection().getSession() : nullptr;
    return session ? session->getDatabase().getDialect() : usual;
}

KTResult<QERef<QESQLExpression>> DBDatabaseDefinition::makeSQLExpression(
    const KTString& name, const KTString& text, std::span<const DBDatabaseField> columns) const
{
    std::optional<DBConnectionInfo> connection = findConnectionForSQL(columns);
    if (!connection || !connection->supportsExpressions())
        return KTRStoreError(codes::sqlExpressionsNotAllowed);
    QERef<QESQLExpression> expression = connection->getConnection().makeExpression(name, text);
    for (const DBDatabaseField& column : columns)
        expression->addTable(&column.getEngineTable());
    return expression;
}

KTResult<RDColumnSource::Expression> DBDatabaseDefinition::tryExpression(
    const KTString& text, std::vector<DBDatabaseField> columns)
{
    const QERef<QESQLExpression> expression = TRY(makeSQLExpression({}, text, columns));
    TRY(mapped(expression->check(&getCancellation())));
    Expression result = describeValue(*expression, expression->getConnection(), *this);
    for (const DBDatabaseField& column : columns)
        result.columns.push_back(std::make_shared<DBDatabaseField>(column));
    return result;
}

// A name alone can also be a keyword, a type or a column of a subquery. So it only brings in a table without which the
// database doesn't understand the expression: each further table changes which records the report has.
KTResult<RDColumnSource::Expression> DBDatabaseDefinition::checkSQLExpression(const KTString& text)
{
    if (!m_owner.getReportDocument().isRunning()) // otherwise the job has done so
        TRY(beginQuestion());
    TRY(logon.openConnections());
    const DBConnectionUseGuard guard(*this);
    const std::vector<DBDatabaseField> used = getUsedFields();
    auto findColumn = [&](const KTString& name) -> std::optional<DBDatabaseField> {
        std::optional<DBDatabaseField> found;
        for (const auto& table : m_tables) {
            auto isHere = [&](const DBDatabaseField& each) {
                return &each.getEngineTable() == &table->getEngineTable();
            };
            const bool isRead = std::ranges::any_of(used, isHere);
            if (const std::optional<DBDatabaseField> column = table->findField(name); column && (isRead || !found)) {
                found = column;
                if (isRead)
                    break;
            }
        }
        return found;
    };
    std::vector<DBDatabaseField> named;
    std::vector<DBDatabaseField> possible;
    for (const DBSQLName& name : findNamesInSQL(text, getDialect(findConnectionForSQL()))) {
        const auto column = name.table.isEmpty() ? findColumn(name.column) : findField(name.column, name.table);
        if (column)
            (name.isQuoted || !name.table.isEmpty() ? named : possible).push_back(*column);
    }

    const KTErrorChain errors = GetKTErrorChain();
    KTResult<Expression> result = tryExpression(text, named);
    auto attempt = [&](std::span<const DBDatabaseField> further) {
        std::vector<DBDatabaseField> columns = named;
        columns.insert(columns.end(), further.begin(), further.end());
        SetKTErrorChain(errors);
        result = tryExpression(text, std::move(columns));
        return result.succeeded() || result.code() == codes::userCancelled;
    };
    if (result.succeeded() || result.code() == codes::userCancelled)
        return result;
    if (named.empty() && possible.empty() && !m_tables.empty()) // such as "rowid"
        possible = used.empty() ? m_tables.front()->getAllFields() : used;
    for (const DBDatabaseField& column : possible) {
        if (attempt({&column, 1}))
            return result;
    }
    if (possible.size() > 1)
        attempt(possible);
    return result;
}

// An expression is made anew each time. The engine compares expressions by their texts, not by their objects.
KTResult<QERef<QEField>> DBDatabaseDefinition::getEngineField(const RDFieldDefinition& field) const
{
    if (const auto* own = castTo<RDDatabaseFieldDefinition>(&field)) {
        if (const DBDatabaseField* column = DBDatabaseField::of(*own))
            return QERef<QEField>(&column->getEngineField());
    } else if (const auto* definition = castTo<RDSQLExpressionFieldDefinition>(&field)) {
        std::vector<DBDatabaseField> columns;
        for (const auto& referenced : definition->getReferencedFields()) {
            if (const DBDatabaseField* column = DBDatabaseField::of(*referenced))
                columns.push_back(*column);
        }
        const QERef<QESQLExpression> expression =
            TRY(makeSQLExpression(field.getName(), definition->getText(), columns));
        // A report whose only field is an expression without columns still has one row for each row of its table.
        if (columns.empty() && getUsedFields().empty())
            expression->addTable(&m_tables.front()->getEngineTable());
        const bool mayBeMoment = getDateTimeConversion() == vxConvertDateTimeToString
            && field.getValueType() == RDValueType::string && field.getValueSize() == momentTextSize;
        const bool isDayOfMoment =
            getDateTimeConversion() == vxConvertDateTimeToDate && field.getValueType() == RDValueType::date;
        // Only the database knows whether such a text is a date-time that the report reads as a string.
        expression->setType(mayBeMoment ? QEType::unknown
                : isDayOfMoment         ? QEType::dateTime
                                        : valueTypeToEngineType(field.getValueType()));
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

KTCode DBDatabaseDefinition::compareSQLStatements(const KTString& edited, const KTString& generated)
{
    if (edited.isEmpty() || generated.isEmpty())
        return success;
    const QEDialect& dialect = getDialect(findConnectionForSQL());
    const SQLStatementParts now = splitSQLStatement(edited, dialect);
    const SQLStatementParts own = splitSQLStatement(generated, dialect);
    KTString lost = findLostPart(now, own, dialect);
    if (now.isDistinct && !own.isDistinct && !TRY(checkCapability(DBCapability::selectDistinct)))
        lost = u"DISTINCT";
    if (!lost.isEmpty())
        return KTRStoreError(codes::sqlWithoutEffect, {}, lost);
    const KTString loose = findLooseCondition(now.whereClause, own.whereClause, sqlOverrides.where.text, dialect);
    if (!loose.isEmpty())
        return KTRStoreError(codes::selectionLoosenedInSQL, {}, loose);
    if (now.isDistinct != own.isDistinct)
        m_owner.options.enableSelectDistinctRecords = now.isDistinct;

    auto keepIfChanged = [&](KTString SQLStatementParts::*clause) {
        return now.*clause == own.*clause ? DBSQLOverride() : DBSQLOverride {.isSet = true, .text = now.*clause};
    };
    sqlOverrides.from = keepIfChanged(&SQLStatementParts::fromClause);
    sqlOverrides.orderBy = keepIfChanged(&SQLStatementParts::orderByClause);
    const KTString added = findAddedConditions(now.whereClause, own.whereClause, dialect);
    sqlOverrides.where = {.isSet = !added.isEmpty(), .text = added};
    return success;
}

KTCode DBDatabaseDefinition::refuseIfFromIsEdited() const
{
    return sqlOverrides.from.isSet ? KTRStoreError(codes::fromClauseEdited) : success;
}
