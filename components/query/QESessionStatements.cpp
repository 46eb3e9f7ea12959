#include "query/QESession.h"

static constexpr std::size_t statementsKept = 16;

std::unique_ptr<QEStatement> QESession::takeStatement(const KTString& sql)
{
    // Comparing the units of two strings one by one would take a tenth of a small query.
    const std::span wanted = std::as_bytes(std::span(sql.view()));
    auto place = std::ranges::find_if(m_statements, [&](const auto& kept) {
        const std::span own = std::as_bytes(std::span(kept.first.view()));
        return own.size() == wanted.size() && std::memcmp(own.data(), wanted.data(), own.size()) == 0;
    });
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
