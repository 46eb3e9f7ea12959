#include "ktlib/base/KTScope.h"
#include "query/base/QEPlainSQL.h"
#include "query/drivers/QEODBC.h"

namespace {

// Several statements of a command, which the driver gets one by one, each with its own values. The first result that
// has columns counts.
class Batch final : public QEStatement {
public:
    explicit Batch(QEODBCDatabase& database)
        : m_database(database)
    {
    }

    ~Batch() override
    {
        if (hasTransaction()) // in which later statements would see the data of that moment
            m_database.endOwnTransaction();
    }

    QECode add(QEPlainStatement);

    std::span<const QEColumnInfo> getColumns() const override
    {
        return (m_shown ? *m_shown : *m_parts.front().statement).getColumns();
    }

    bool suits(std::span<const QEBoundValue> values) const override
    {
        return std::ranges::all_of(m_parts,
            [values](const Part& part) { return !part.isPrepared || part.statement->suits(part.findOwn(values)); });
    }

    bool takesWholeNumber(std::size_t parameter) const override
    {
        return std::ranges::any_of(m_parts, [parameter](const Part& part) {
            const std::size_t place = parameter - part.firstValue; // a very large one if it belongs to an earlier part
            return part.isPrepared && place < part.text.markerCount && part.statement->takesWholeNumber(place);
        });
    }

    QECode execute(std::span<const QEBoundValue>, std::span<const QEType>) override;

    QECode fetch(QEBlock& block) override
    {
        block.rowCount = 0;
        return m_shown ? m_shown->fetch(block) : QECode();
    }

    void close() override
    {
        for (const Part& part : m_parts)
            part.statement->close();
        m_shown = nullptr;
    }

    void cancel() override
    {
        for (const Part& part : m_parts)
            part.statement->cancel();
        m_database.cancel(); // which may be preparing one
    }

private:
    struct Part {
        QEPlainStatement text;
        std::unique_ptr<QEODBCStatement> statement;
        std::size_t firstValue;
        bool isPrepared = false;

        std::span<const QEBoundValue> findOwn(std::span<const QEBoundValue> ofAll) const
        {
            const auto rest = ofAll.subspan(std::min(firstValue, ofAll.size()));
            return rest.first(std::min(text.markerCount, rest.size()));
        }
    };

    bool hasTransaction() const // of its own
    {
        return std::ranges::any_of(m_parts, [](const Part& part) { return part.text.isOfTransaction; });
    }

    QECode executeAll(std::span<const QEBoundValue>, std::span<const QEType>);

    QEODBCDatabase& m_database;
    std::vector<Part> m_parts;
    QEODBCStatement* m_shown = nullptr; // gives the rows
};

} // namespace

// The first statement may tell the columns, and the types of markers can be wrong, so these are prepared at once. But a
// statement may need what others make before it runs.
QECode Batch::add(QEPlainStatement text)
{
    const std::size_t firstValue = m_parts.empty() ? 0 : m_parts.back().firstValue + m_parts.back().text.markerCount;
    auto statement = std::make_unique<QEODBCStatement>(
        m_database, TRY(m_database.makeHandle()), text.sql, QEODBCStatement::Place::inBatch);
    m_parts.push_back({.text = std::move(text), .statement = std::move(statement), .firstValue = firstValue});
    Part& part = m_parts.back();
    const bool isFirst = m_parts.size() == 1;
    if (part.text.isOfTransaction || (!isFirst && part.text.markerCount == 0))
        return {};
    const QECode code = part.statement->prepare();
    part.isPrepared = code.succeeded();
    return isFirst || !part.statement->lacksName() ? code : QECode();
}

QECode Batch::execute(std::span<const QEBoundValue> values, std::span<const QEType> types)
{
    const plat::ServerWait wait;
    close();
    if (!m_database.getServer().isPostgreSQL || hasTransaction())
        return executeAll(values, types);
    // PostgreSQL undoes all if one of them fails.
    m_database.holdTransaction();
    const KTAtEnd end([this] { m_database.releaseTransaction(); });
    TRY(m_database.ask(u"SAVEPOINT kt_command").code());
    const QECode code = executeAll(values, types);
    if (code.failed())
        (void)m_database.askAtEnd(u"ROLLBACK TO SAVEPOINT kt_command");
    return code;
}

QECode Batch::executeAll(std::span<const QEBoundValue> values, std::span<const QEType> types)
{
    for (const Part& part : m_parts) {
        if (part.text.isOfTransaction) { // PostgreSQL's driver doesn't notice it if the statement is prepared.
            TRY(m_database.ask(part.text.sql).code());
            continue;
        }
        if (&part != &m_parts.front())
            TRY(part.statement->prepare());
        TRY(part.statement->execute(part.findOwn(values), m_shown ? std::span<const QEType>() : types));
        if (!m_shown && !part.statement->getColumns().empty())
            m_shown = part.statement.get();
        else
            part.statement->close();
    }
    return {};
}

QEResult<std::unique_ptr<QEStatement>> QEODBCPrepareBatch(
    QEODBCDatabase& database, std::vector<QEPlainStatement> statements)
{
    auto batch = std::make_unique<Batch>(database);
    for (QEPlainStatement& statement : statements)
        TRY(batch->add(std::move(statement)));
    return batch;
}
