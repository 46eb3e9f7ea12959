#include "data/reading/DBSQLStatement.h"

#include "query/base/QESQLScanner.h"
#include "query/sql/QESQLWriter.h"

namespace {

struct Clause {
    std::string_view keyword;
    bool hasBy;
    KTString SQLStatementParts::*text;
};

constexpr Clause clauses[] = {
    {"SELECT", false, &SQLStatementParts::selectList},
    {"FROM", false, &SQLStatementParts::fromClause},
    {"WHERE", false, &SQLStatementParts::whereClause},
    {"GROUP", true, &SQLStatementParts::groupByClause},
    {"ORDER", true, &SQLStatementParts::orderByClause},
};

} // namespace

static bool begins(const Clause& clause, std::span<const QESQLToken> tokens, std::size_t index)
{
    // "Orders.From" is a column, and "IS DISTINCT FROM" an operator.
    if (index > 0 && (tokens[index - 1].text == u"." || tokens[index - 1].isKeyword("DISTINCT")))
        return false;
    return tokens[index].depth == 0 && tokens[index].isKeyword(clause.keyword)
        && (!clause.hasBy || (index + 1 < tokens.size() && tokens[index + 1].isKeyword("BY")));
}

SQLStatementParts splitSQLStatement(std::u16string_view text)
{
    std::vector<QESQLToken> tokens = QEScanSQL(text);
    tokens.erase(std::ranges::find(tokens, std::u16string_view(u";"), &QESQLToken::text), tokens.end());

    SQLStatementParts parts;
    const Clause* current = nullptr;
    std::size_t first = 0;
    auto endClause = [&](std::size_t end) {
        if (current && first < end)
            parts.*current->text = std::u16string_view(tokens[first].text.begin(), tokens[end - 1].text.end());
    };
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const Clause* next = std::find_if(current ? current + 1 : clauses, std::end(clauses),
            [&](const Clause& clause) { return begins(clause, tokens, i); });
        if (next == std::end(clauses))
            continue;
        endClause(i);
        current = next;
        first = i + (next->hasBy ? 2 : 1);
    }
    endClause(tokens.size());
    return parts;
}

std::optional<KTString> renameTableInSQL(
    std::u16string_view text, const QEDialect& dialect, const KTString& oldName, const KTString& newName)
{
    const std::vector<QESQLToken> tokens = QEScanSQL(text, dialect);
    auto isDot = [&](std::size_t index) { return index < tokens.size() && tokens[index].text == u"."; };
    const bool hasQuery = std::ranges::any_of(tokens, [](const auto& token) { return token.isKeyword("SELECT"); });
    QESQLWriter renamed(dialect);
    const char16_t* done = text.data();
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const QESQLToken& token = tokens[i];
        const bool isName = token.kind == QESQLToken::Kind::word || token.kind == QESQLToken::Kind::quotedName;
        if (!isName || !isDot(i + 1) || !oldName.equalsNoCase(token.getName()))
            continue;
        if (hasQuery || isDot(i - 1)) // a table of the query or of the database, which may have that name too
            return std::nullopt;
        renamed << std::u16string_view(done, token.text.data());
        renamed.writeName(newName);
        done = token.text.data() + token.text.size();
    }
    renamed << std::u16string_view(done, text.data() + text.size());
    return renamed.getText();
}
