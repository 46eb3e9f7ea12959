#include "query/QEField.h"

#include "query/QEConnectionInfo.h"
#include "query/run/QERun.h"
#include "query/sql/QEStatementText.h"

std::uint32_t QETableField::addRef() { return m_table.addRef(); }
std::uint32_t QETableField::release() { return m_table.release(); }

// Reports and queries find columns by it.
KTString QETableField::getLongName() const
{
    const std::u16string_view table = m_table.getName();
    const std::u16string_view column = getName();
    std::u16string name;
    name.reserve(table.size() + 1 + column.size());
    name.append(table).append(1, u'.').append(column);
    return name;
}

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
    m_connection->noteOwnSQL();
}

QESQLExpression::~QESQLExpression() = default;

void QESQLExpression::addTable(QERef<QETable> table)
{
    if (std::ranges::find(m_tables, table) == m_tables.end())
        m_tables.push_back(std::move(table));
}

QECode QESQLExpression::check(QECancellation* cancellation)
{
    return QEAsk(*m_connection, cancellation, [&] { return askForType(cancellation); });
}

QECode QESQLExpression::askForType(QECancellation* cancellation)
{
    TRY(m_connection->logOn());
    const QERef<QESession> session = m_connection->getSession();
    QEStatementText text = TRY(QEWriteExpressionCheck(*this, session->getDatabase().getDialect()));
    QERun run({.steps = {{.session = session, .text = std::move(text)}}}, cancellation);
    const std::vector<QEColumnInfo> columns = TRY(run.describe()); // Some databases know the type only then.
    if (columns.size() != 1)
        return QEFail(qe::databaseError, u"The expression gives no value.");
    setMadeText(columns.front().isMadeText);
    if (getType() == QEType::unknown) {
        setType(columns.front().type);
        setLength(columns.front().length);
    }
    return {};
}
