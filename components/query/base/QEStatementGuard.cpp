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

bool QEIsOfMySQL(std::u16string_view database)
{
    return plat::equalsIgnoreCase(database, u"sys") || plat::equalsIgnoreCase(database, u"mysql");
}

// Whether a procedure of such a database is called, or would be found by its name alone from now on.
static bool reachesMySQL(Statement statement, const QEDialect& dialect)
{
    if (statement.front().text == u"{")
        statement = statement.subspan(1);
    const bool isCall = beginsWith(statement, u"CALL");
    if (dialect.syntax != Syntax::ofMySQL || statement.size() < 2 || !(isCall || beginsWith(statement, u"USE")))
        return false;
    const bool isNameAlone = isCall && (statement.size() == 2 || statement[2].text != u".");
    return isNameAlone ? dialect.isInDatabaseOfMySQL : QEIsOfMySQL(plat::trim(statement[1].text, u"'\"`"));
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
        const bool isVariable = i > 0 && tokens[i - 1].text == u"@" && (i == 1 || tokens[i - 2].text != u"@");
        if (!isVariable && std::ranges::any_of(words, [&](auto word) { return tokens[i].isKeyword(word); }))
            return true;
    }
    return false;
}

// Whether what is set belongs to the session alone. "SET STATEMENT … FOR" runs another statement.
static bool setsOnlySession(Statement statement)
{
    return !hasWord(statement, {"PASSWORD", "STATEMENT", "GLOBAL", "PERSIST", "PERSIST_ONLY"})
        && !(hasWord(statement, {"DEFAULT"}) && hasWord(statement, {"ROLE"}));
}

// MariaDB and MySQL get all texts in UTF-8. In another character set they would read other ones than those that are
// checked here.
static bool keepsCharacterSet(Statement statement)
{
    constexpr std::u16string_view name = u"character_set_client";
    static constexpr std::u16string_view sets[] = {u"utf8", u"utf8mb3", u"utf8mb4"};
    for (const std::u16string_view phrase : {u"SET NAMES", u"SET CHARSET", u"SET CHARACTER SET", u"SET CHAR SET"}) {
        const std::size_t place = std::ranges::count(phrase, u' ') + 1;
        const bool hasCollation = statement.size() == place + 3 && statement[place + 1].isKeyword("COLLATE");
        if (beginsWith(statement, phrase) && (hasCollation || statement.size() == place + 1))
            return std::ranges::any_of(
                sets, [&](auto set) { return plat::equalsIgnoreCase(plat::trim(statement[place].text, u"'\""), set); });
    }
    // Servers may find a setting whatever accents its letters have.
    auto canBe = [](char16_t unit, char16_t sign) {
        return plat::toLower(unit) == sign || (unit >= 0x80 && sign != u'_');
    };
    return !hasWord(statement, {"NAMES", "CHARSET"})
        && !(hasWord(statement, {"CHARACTER", "CHAR"}) && hasWord(statement.subspan(1), {"SET"}))
        && std::ranges::search(sourceOf(statement), name, canBe).empty();
}

// MariaDB shows each user the own password's hash, which a stranger could try to guess from.
static bool showsNoPassword(Statement statement) { return !hasWord(statement, {"GRANTS", "USER"}); }

// In MariaDB's mode for another server's SQL, a block of statements can begin as a transaction does.
static bool hasOnlyNames(Statement statement)
{
    return std::ranges::all_of(statement, [](const QESQLToken& token) { return token.isName() || token.text == u","; });
}

static bool isListed(Statement statement, Syntax syntax)
{
    static constexpr std::u16string_view verbs[] = {u"SELECT", u"WITH", u"VALUES", u"TABLE", u"DESC", u"DESCRIBE",
        u"EXPLAIN", u"ANALYZE", u"CALL", u"{ CALL", u"INSERT", u"REPLACE", u"UPDATE", u"DELETE", u"MERGE", u"TRUNCATE",
        u"CREATE TABLE", u"CREATE OR REPLACE TABLE", u"CREATE TEMPORARY TABLE", u"CREATE TEMP TABLE",
        u"CREATE OR REPLACE TEMPORARY TABLE", u"CREATE UNLOGGED TABLE", u"CREATE VIEW", u"CREATE OR REPLACE VIEW",
        u"CREATE TEMPORARY VIEW", u"CREATE TEMP VIEW", u"CREATE INDEX", u"CREATE UNIQUE INDEX", u"DROP TABLE",
        u"DROP TEMPORARY TABLE", u"DROP VIEW", u"DROP INDEX", u"USE", u"LOCK", u"UNLOCK", u"REFRESH MATERIALIZED VIEW"};
    static constexpr std::u16string_view verbsOfTransactions[] = {u"START TRANSACTION", u"BEGIN TRANSACTION",
        u"BEGIN ISOLATION", u"BEGIN READ", u"BEGIN WORK", u"COMMIT", u"ROLLBACK", u"SAVEPOINT", u"RELEASE"};
    // A server of another kind can be reached only if the machine's settings name it. Many need no ";" between
    // statements, so that nothing but the rights of the user holds there.
    static constexpr std::u16string_view verbsOfOthers[] = {
        u"DECLARE", u"EXEC", u"EXECUTE", u"IF", u"WHILE", u"BEGIN", u"PRINT"};
    const bool isKnown = syntax != Syntax::standard;
    const bool isMySQL = syntax == Syntax::ofMySQL; // where RESET deletes logs
    auto begins = [statement](std::u16string_view phrase) { return beginsWith(statement, phrase); };
    return std::ranges::any_of(verbs, begins) || (!isKnown && std::ranges::any_of(verbsOfOthers, begins))
        || (std::ranges::any_of(verbsOfTransactions, begins) && (!isKnown || hasOnlyNames(statement)))
        || (begins(u"SET") && setsOnlySession(statement) && (!isMySQL || keepsCharacterSet(statement)))
        || (begins(u"RESET") && !isMySQL) || (begins(u"SHOW") && showsNoPassword(statement))
        || (statement.size() == 1 && (begins(u"BEGIN") || begins(u"END")));
}

QECode QERefuseUnlistedStatement(Statement statement, const QEDialect& dialect)
{
    constexpr std::size_t longestInMessage = 40;
    const auto start = std::ranges::find_if(statement, [](const QESQLToken& token) { return token.text != u"("; });
    if (isListed({start, statement.end()}, dialect.syntax) && !reachesMySQL(statement, dialect))
        return {};
    return QEFail(qe::databaseError,
        KTString(u"A report may read and change data, but not run this: ")
            + sourceOf(statement).substr(0, longestInMessage));
}
