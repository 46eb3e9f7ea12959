#include "data/reading/DBSQLNames.h"

#include "query/base/QESQLScanner.h"

using Tokens = std::span<const QESQLToken>;

static bool isOneOf(const QESQLToken& token, std::span<const std::string_view> keywords)
{
    return std::ranges::any_of(keywords, [&](std::string_view keyword) { return token.isKeyword(keyword); });
}

// The names by which a subquery knows the tables after its FROM. The tokens begin with its first one.
static std::vector<KTString> findTablesOfSubquery(Tokens tokens)
{
    static constexpr std::string_view afterFrom[] = {
        "WHERE", "GROUP", "HAVING", "WINDOW", "ORDER", "LIMIT", "OFFSET", "FETCH", "UNION", "INTERSECT", "EXCEPT"};
    static constexpr std::string_view afterTable[] = {
        "ON", "USING", "NATURAL", "LEFT", "RIGHT", "FULL", "INNER", "OUTER", "CROSS"};
    std::vector<KTString> tables;
    bool isInFrom = false;
    bool isInTable = false;
    const int depth = tokens.front().depth;
    for (std::size_t i = 0; i < tokens.size() && tokens[i].depth >= depth; ++i) {
        const QESQLToken& token = tokens[i];
        if (token.depth > depth)
            continue;
        const bool beginsFrom = token.isKeyword("FROM") && !(i > 0 && tokens[i - 1].isKeyword("DISTINCT"));
        isInFrom = (isInFrom || beginsFrom) && !isOneOf(token, afterFrom);
        if (beginsFrom || (isInFrom && (token.text == u"," || token.isKeyword("JOIN")))) {
            tables.emplace_back();
            isInTable = true;
        } else if (!isInFrom || isOneOf(token, afterTable)) {
            isInTable = false;
        } else if (isInTable && token.isName() && !token.isKeyword("AS")) {
            tables.back() = token.getName(); // An alias comes last.
        }
    }
    return tables;
}

std::vector<DBSQLName> findNamesInSQL(std::u16string_view expression, const QEDialect& dialect)
{
    static constexpr std::string_view queryStarts[] = {"SELECT", "WITH"};
    struct Subquery {
        int depth;
        std::vector<KTString> tables;
    };
    const std::vector<QESQLToken> all = QEScanSQL(expression, dialect);
    const Tokens tokens = all;
    auto hasText = [&](std::size_t index, std::u16string_view text) {
        return index < tokens.size() && tokens[index].text == text;
    };
    std::vector<DBSQLName> names;
    std::vector<Subquery> subqueries; // around the present token
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        while (!subqueries.empty() && tokens[i].depth < subqueries.back().depth)
            subqueries.pop_back();
        if (isOneOf(tokens[i], queryStarts) && i > 0 && hasText(i - 1, u"("))
            subqueries.push_back({tokens[i].depth, findTablesOfSubquery(tokens.subspan(i))});
        if (!tokens[i].isName())
            continue;
        const bool isType = i > 0 && (tokens[i - 1].isKeyword("AS") || hasText(i - 1, u":"));
        DBSQLName name {{}, tokens[i].getName(), tokens[i].kind == QESQLToken::Kind::quotedName};
        while (hasText(i + 1, u".") && i + 2 < tokens.size() && tokens[i + 2].isName()) {
            i += 2;
            name.table = std::exchange(name.column, tokens[i].getName());
        }
        auto isOfSubquery = [&](const Subquery& subquery) {
            return std::ranges::any_of(
                subquery.tables, [&](const KTString& table) { return table.equalsNoCase(name.table); });
        };
        if (!isType && !hasText(i + 1, u"(")
            && (name.table.isEmpty() || std::ranges::none_of(subqueries, isOfSubquery)))
            names.push_back(std::move(name));
    }
    return names;
}
