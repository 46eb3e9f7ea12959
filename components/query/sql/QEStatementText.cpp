#include "query/base/QESQLScanner.h"
#include "query/sql/QECommandWriter.h"
#include "query/sql/QESelectWriter.h"

QEResult<QEStatementText> QEWriteCommand(
    const QETable& table, const QEParameterValues* values, const QEDialect& dialect)
{
    QESQLWriter out(dialect);
    TRY(QEWriteCommand(out, table, values));
    return out.take();
}

QEResult<QEStatementText> QEWriteExpressionCheck(const QESQLExpression& expression, const QEDialect& dialect)
{
    QESQLWriter out(dialect);
    auto query = plat::makeObject<QEQuery>();
    QESelectWriter select(out, *query);
    out << u"SELECT ";
    select.writeField(expression);
    std::u16string_view separator = u"\nFROM ";
    for (const auto& table : expression.getTables()) {
        out << separator;
        TRY(select.writeTable(*table));
        separator = u", ";
    }
    // Where any column can hold any value, only the first one that isn't null tells the type.
    const bool hasTypes = dialect.numberFunction.isEmpty();
    out << (!dialect.takesLimit ? u"\nWHERE 1 = 0" : hasTypes ? u"\nLIMIT 1" : u"");
    return out.take();
}

// --- Types of computed columns

using Tokens = std::span<const QESQLToken>;

// Returns what must hold together after a WHERE or HAVING: more than one test, unless there is an OR.
static std::vector<Tokens> cutIntoTests(Tokens conditions, int depth, const QEDialect& dialect)
{
    auto isSplit = [&](const QESQLToken& token) {
        return token.depth == depth && (token.isOr(dialect) || token.isKeyword("CASE"));
    };
    if (std::ranges::any_of(conditions, isSplit))
        return {conditions};
    std::vector<Tokens> tests;
    std::size_t first = 0;
    bool isInRange = false; // The next AND is that of "BETWEEN 1 AND 9".
    for (std::size_t i = 0; i < conditions.size(); ++i) {
        if (conditions[i].depth != depth)
            continue;
        if (conditions[i].isKeyword("BETWEEN")) {
            isInRange = true;
        } else if (conditions[i].isAnd(dialect) && !std::exchange(isInRange, false)) {
            tests.push_back(conditions.subspan(first, i - first));
            first = i + 1;
        }
    }
    tests.push_back(conditions.subspan(first));
    return tests;
}

static std::vector<Tokens> findTests(Tokens tokens, const QEDialect& dialect)
{
    std::vector<Tokens> tests;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        if (!tokens[i].isKeyword("WHERE") && !tokens[i].isKeyword("HAVING"))
            continue;
        const int depth = tokens[i].depth;
        auto isEnd = [&](const QESQLToken& token) {
            constexpr std::string_view next[] = {
                "GROUP", "HAVING", "WINDOW", "ORDER", "LIMIT", "UNION", "EXCEPT", "INTERSECT"};
            return token.depth == depth
                && (token.text == u")" || token.text == u";"
                    || std::ranges::any_of(next, [&](std::string_view word) { return token.isKeyword(word); }));
        };
        const Tokens rest = tokens.subspan(i + 1);
        const Tokens conditions(rest.begin(), std::ranges::find_if(rest, isEnd));
        std::ranges::move(cutIntoTests(conditions, depth, dialect), std::back_inserter(tests));
        i += conditions.size();
    }
    return tests;
}

QEStatementText QELeaveOutTests(const QEStatementText& text, const QEDialect& dialect)
{
    const std::vector<QESQLToken> tokens = QEScanSQL(text.sql, dialect);
    auto countMarkers = [](Tokens part) { return std::ranges::count(part, u"?", &QESQLToken::text); };
    if (countMarkers(tokens) != std::ssize(text.values))
        return text;
    QEStatementText rest;
    const char16_t* written = text.sql.view().data();
    const QESQLToken* reached = tokens.data();
    auto value = text.values.begin();
    for (const Tokens test : findTests(tokens, dialect)) {
        const auto count = countMarkers(test);
        if (count == 0)
            continue;
        const auto countBefore = countMarkers({reached, test.data()});
        rest.values.insert(rest.values.end(), value, value + countBefore);
        value += countBefore + count;
        rest.sql += std::u16string_view(written, test.front().text.data()) + u"1";
        written = test.back().text.data() + test.back().text.size();
        reached = test.data() + test.size();
    }
    rest.values.insert(rest.values.end(), value, text.values.end());
    rest.sql += std::u16string_view(written, text.sql.view().data() + text.sql.getCharCount());
    return rest;
}
