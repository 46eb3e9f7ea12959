#include "query/QESession.h"

static constexpr std::size_t statementsKept = 16;

std::unique_ptr<QEStatement> QESession::takeStatement(const KTString& sql)
{
    using Kept = std::pair<KTString, std::unique_ptr<QEStatement>>;
    auto place = std::ranges::find(m_statements, sql, &Kept::first);
    if (place == m_statements.end())
        return nullptr;
    std::unique_ptr<QEStatement> statement = std::move(place->second);
    m_statements.erase(place);
    return statement;
}

void QESession::keepStatement(const KTString& sql, std::unique_ptr<QEStatement> statement)
{
    statement->close();
    if (m_statements.size() == statementsKept)
        m_statements.erase(m_statements.begin());
    m_statements.emplace_back(sql, std::move(statement));
}
