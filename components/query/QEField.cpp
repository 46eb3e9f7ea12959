#include "query/QEField.h"

#include "query/QEConnectionInfo.h"
#include "query/sql/QEStatementText.h"

std::uint32_t QETableField::addRef() { return m_table.addRef(); }
std::uint32_t QETableField::release() { return m_table.release(); }

KTString QETableField::getLongName() const { return m_table.getName() + u"." + getName(); }

QESummary::QESummary(QEAggregate aggregate, QERef<QEField> summarized)
    : m_aggregate(aggregate)
    , m_summarized(std::move(summarized))
{
    switch (aggregate) {
    case QEAggregate::count:
    case QEAggregate::distinctCount:
        setType(QEType::int32);
        break;
    case QEAggregate::maximum:
    case QEAggregate::minimum:
        setType(m_summarized->getType());
        setLength(m_summarized->getLength());
        break;
    case QEAggregate::sum:
        setType(m_summarized->getType() == QEType::currency ? QEType::currency : QEType::number);
        break;
    case QEAggregate::average:
    case QEAggregate::sampleDeviation:
    case QEAggregate::populationDeviation:
    case QEAggregate::sampleVariance:
    case QEAggregate::populationVariance:
        setType(QEType::number);
        break;
    }
    setName(m_summarized->getName());
}

QESQLExpression::QESQLExpression(QEConnectionInfo& connection, KTString name, KTString text)
    : m_connection(&connection)
    , m_text(std::move(text))
{
    setName(std::move(name));
}

QESQLExpression::~QESQLExpression() = default;

void QESQLExpression::addTable(QERef<QETable> table)
{
    if (std::ranges::find(m_tables, table) == m_tables.end())
        m_tables.push_back(std::move(table));
}

QECode QESQLExpression::check()
{
    return QEAsk(*m_connection, nullptr, [this] { return askForType(); });
}

QECode QESQLExpression::askForType()
{
    TRY(m_connection->logOn());
    const QERef<QESession> session = m_connection->getSession();
    const std::scoped_lock lock(session->getMutex());
    QEDatabase& database = session->getDatabase();
    QEStatementText text = TRY(QEWriteExpressionCheck(*this, database.getDialect()));
    std::unique_ptr<QEStatement> statement = TRY(database.prepare(text.sql));
    TRY(statement->execute(text.values)); // Some databases know the type only then.
    const std::span<const QEColumnInfo> columns = statement->getColumns();
    if (columns.size() != 1)
        return QEFail(qe::databaseError, u"The expression gives no value.");
    setMadeText(columns.front().isMadeText);
    if (getType() == QEType::unknown) {
        setType(columns.front().type);
        setLength(columns.front().length);
    }
    return {};
}
