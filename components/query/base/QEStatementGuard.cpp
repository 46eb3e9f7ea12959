#include "query/base/QEStatementGuard.h"

#include "platform/files/Text.h"

using Statement = std::span<const QESQLToken>;
using Syntax = QEDialect::Syntax;

// With its comments.
static std::u16string_view sourceOf(Statement statement)
{
    const std::u16string_view last = statement.back().text;
    return {statement.front().text.data(), last.data() + last.size()};
}

static bool beginsWith(Statement statement, std::u16string_view phrase)
{
    for (std::size_t i = 0; !phrase.empty(); ++i) {
        const std::u16string_view word = phrase.substr(0, phrase.find(u' '));
        if (i == statement.size() || !plat::equalsIgnoreCase(statement[i].text, word))
            return false;
        phrase.remove_prefix(std::min(word.size() + 1, phrase.size()));
    }
    return true;
}

// MariaDB and MySQL have a procedure that runs any text. They find it by its letters, whatever accents these have.
static constexpr std::u16string_view runner = u"execute_prepared_stmt";

// Letters of other alphabets are equal to none of these, and many a table has names like "название_продукта_полное".
static bool isOfOtherAlphabet(char16_t unit)
{
    return (unit >= 0x370 && unit < 0x1D00) || (unit >= 0x2E80 && unit < 0xA700) || (unit >= 0xAC00 && unit < 0xD800);
}

static bool runsText(std::u16string_view sql)
{
    auto canBe = [](char16_t unit, char16_t sign) {
        return unit < 0x80 ? plat::toLower(unit) == sign : sign != u'_' && !isOfOtherAlphabet(unit);
    };
    return !std::ranges::search(sql, runner, canBe).empty();
}

// Variables don't count. An earlier command may have changed what a backslash means to the server, or how it reads
// letters. So where these are, words in quotes count, too.
static bool hasWord(Statement statement, std::initializer_list<std::string_view> words)
{
    std::u16string text(sourceOf(statement));
    std::vector<QESQLToken> tokens(statement.begin(), statement.end());
    if (std::ranges::any_of(text, [](char16_t unit) { return unit == u'\\' || unit >= 0x80; })) {
        constexpr std::u16string_view signs = u"'\"`[/*-#\\"; // of texts and comments
        std::ranges::replace_if(
            text, [signs](char16_t unit) { return signs.find(unit) != signs.npos; }, u' ');
        tokens = QEScanSQL(text);
    }
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const bool isVariable = i > 0 && tokens[i - 1].text == u"@";
        if (!isVariable && std::ranges::any_of(words, [&](auto word) { return tokens[i].isKeyword(word); }))
            return true;
    }
    return false;
}

// Whether what is set belongs to the session alone. "SET STATEMENT … FOR" runs another statement.
static bool setsOnlySession(Statement statement)
{
    return !hasWord(statement, {"PASSWORD", "STATEMENT"})
        && !(hasWord(statement, {"DEFAULT"}) && hasWord(statement, {"ROLE"}));
}

// MariaDB shows each user the own password's hash, which a stranger could try to guess from.
static bool showsNoPassword(Statement statement) { return !hasWord(statement, {"GRANTS", "USER"}); }

static bool isListed(Statement statement, Syntax syntax)
{
    static constexpr std::u16string_view verbs[] = {u"SELECT", u"WITH", u"VALUES", u"TABLE", u"DESC", u"DESCRIBE",
        u"EXPLAIN", u"ANALYZE", u"CALL", u"{ CALL", u"INSERT", u"REPLACE", u"UPDATE", u"DELETE", u"MERGE", u"TRUNCATE",
        u"CREATE TABLE", u"CREATE OR REPLACE TABLE", u"CREATE TEMPORARY TABLE", u"CREATE TEMP TABLE",
        u"CREATE OR REPLACE TEMPORARY TABLE", u"CREATE UNLOGGED TABLE", u"CREATE VIEW", u"CREATE OR REPLACE VIEW",
        u"CREATE TEMPORARY VIEW", u"CREATE TEMP VIEW", u"CREATE INDEX", u"CREATE UNIQUE INDEX", u"DROP TABLE",
        u"DROP TEMPORARY TABLE", u"DROP VIEW", u"DROP INDEX", u"USE", u"RESET", u"LOCK", u"UNLOCK",
        u"START TRANSACTION", u"BEGIN TRANSACTION", u"BEGIN ISOLATION", u"BEGIN READ", u"BEGIN WORK", u"COMMIT",
        u"ROLLBACK", u"SAVEPOINT", u"RELEASE", u"REFRESH MATERIALIZED VIEW"};
    // A server of another kind can be reached only if the machine's settings name it. Many need no ";" between
    // statements, so that nothing but the rights of the user holds there.
    static constexpr std::u16string_view verbsOfOthers[] = {
        u"DECLARE", u"EXEC", u"EXECUTE", u"IF", u"WHILE", u"BEGIN", u"PRINT"};
    auto begins = [statement](std::u16string_view phrase) { return beginsWith(statement, phrase); };
    return std::ranges::any_of(verbs, begins)
        || (syntax == Syntax::standard && std::ranges::any_of(verbsOfOthers, begins))
        || (begins(u"SET") && setsOnlySession(statement)) || (begins(u"SHOW") && showsNoPassword(statement))
        || (statement.size() == 1 && (begins(u"BEGIN") || begins(u"END")));
}

QECode QERefuseUnlistedStatement(Statement statement, const QEDialect& dialect)
{
    constexpr std::size_t longestInMessage = 40;
    const std::u16string_view source = sourceOf(statement);
    const auto start = std::ranges::find_if(statement, [](const QESQLToken& token) { return token.text != u"("; });
    const bool isRunner = runsText(source);
    if (!isRunner && isListed({start, statement.end()}, dialect.syntax))
        return {};
    return QEFail(qe::databaseError,
        KTString(u"A report may read and change data, but not run this: ")
            + (isRunner ? runner : source.substr(0, longestInMessage)));
}
