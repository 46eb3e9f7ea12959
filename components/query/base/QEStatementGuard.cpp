#include "query/base/QEStatementGuard.h"

#include "platform/files/Text.h"

using Syntax = QEDialect::Syntax;

static constexpr std::u16string_view whitespace = u" \t\r\n\v\f";
static constexpr std::size_t longestInMessage = 40;
static constexpr std::size_t longestMoment = 100; // with its braces
static constexpr int mostArguments = 15; // of a function in braces
static constexpr std::size_t mostFunctions = 50; // in braces, within each other

static bool isOfWord(char16_t unit)
{
    return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') || (unit >= u'0' && unit <= u'9')
        || unit >= 0x80 || unit == u'_';
}

static std::u16string_view skip(std::u16string_view text, std::u16string_view signs)
{
    return text.substr(std::min(text.find_first_not_of(signs), text.size()));
}

static std::u16string_view readWord(std::u16string_view text)
{
    return text.substr(0, std::ranges::find_if_not(text, isOfWord) - text.begin());
}

static bool isOneOf(std::u16string_view word, std::initializer_list<std::u16string_view> words)
{
    return std::ranges::any_of(words, [word](auto each) { return plat::equalsIgnoreCase(word, each); });
}

// Whether a backslash changes nothing about where a text ends, be it a sign of its own or not, and whatever character
// set takes it for the second half of a letter.
static bool endsAlike(std::u16string_view content)
{
    for (std::size_t i = content.find(u'\\'); i != content.npos; i = content.find(u'\\', i + 2)) {
        if (i + 1 == content.size() || content[i + 1] >= 0x80 || (i > 0 && content[i - 1] >= 0x80))
            return false;
    }
    return true;
}

// These return the length of what a text begins with, or 0 if a server, its driver or a setting may read it
// otherwise.

static std::size_t lengthOfQuoted(std::u16string_view text)
{
    const std::size_t end = text.find(text.front(), 1);
    const std::u16string_view content = text.substr(1, end - 1);
    // Some character sets take a "`" for the second half of the letter before it.
    const bool isSplit = text.front() == u'`' && !content.empty() && content.back() >= 0x80;
    return end == text.npos || isSplit || !endsAlike(content) ? 0 : end + 1;
}

static std::size_t lengthOfLine(std::u16string_view text)
{
    const std::size_t end = std::min(text.find_first_of(u"\r\n"), text.size());
    return text.substr(end, 1) != u"\r" || text.substr(end, 2) == u"\r\n" ? end : 0;
}

static std::size_t lengthOfComment(std::u16string_view text)
{
    const std::size_t end = text.find(u"*/", 2);
    const std::u16string_view content = text.substr(2, end - 2);
    // Some servers have comments within comments, or run "/*!50000 …*/" and "/*M!…*/". PostgreSQL's driver takes "/*/"
    // for a whole comment.
    const bool isReadAlike =
        content.find(u"/*") == content.npos && content.find(u'!') >= 2 && !content.starts_with(u'/');
    return end != text.npos && isReadAlike ? end + 2 : 0;
}

// PostgreSQL's driver puts quotes around what begins with a number in "{fn convert(…, SQL_CHAR)}", and so ends them
// where a text in it begins.
static bool canBeNumber(std::u16string_view argument)
{
    const bool isWord = !argument.empty() && isOfWord(argument.front());
    return isWord ? argument.front() >= u'0' && argument.front() <= u'9'
                  : argument.substr(0, 1).find_first_of(u"'\"({?") == argument.npos;
}

// Of "{d '2026-12-31'}", "{fn ucase(", "{call " or "{oj ". PostgreSQL's driver leaves out other braces, and joins what
// stands beside them. It cuts long dates, and takes what stands behind "{fn pi}" for a part of the name.
static std::size_t lengthOfEscape(std::u16string_view text)
{
    std::u16string_view rest = skip(text.substr(1), whitespace);
    const std::u16string_view kind = readWord(rest);
    rest = skip(rest.substr(kind.size()), whitespace);
    if (isOneOf(kind, {u"D", u"T", u"TS"}) && rest.starts_with(u'\'')) {
        rest = skip(rest.substr(1), u"0123456789-:. ");
        const std::size_t length = text.size() - rest.size() + 2;
        return rest.starts_with(u"'}") && length <= longestMoment ? length : 0;
    }
    const std::u16string_view name = readWord(rest);
    const std::u16string_view behind = skip(rest.substr(name.size()), whitespace);
    const bool isFunction = !name.empty() && !canBeNumber(name) && isOneOf(kind, {u"FN"})
        && (behind.starts_with(u'(') || (behind.starts_with(u'}') && behind.size() < rest.size() - name.size()))
        && !(isOneOf(name, {u"CONVERT"}) && canBeNumber(skip(behind.substr(1), whitespace)));
    const bool hasName = !name.empty() || rest.starts_with(u'"') || rest.starts_with(u'`');
    return isFunction || (hasName && isOneOf(kind, {u"CALL", u"OJ"})) ? text.size() - rest.size() : 0;
}

// Whether a driver that writes a value in quotes would join it with what stands before it. In "E?", and behind "E'a'"
// on the line before, the server would then read the value's backslashes as escapes.
static bool joinsValue(std::u16string_view before)
{
    const std::size_t last = before.find_last_not_of(whitespace);
    const auto word = std::ranges::find_if_not(before.rbegin(), before.rend(), isOfWord).base();
    return (last != before.npos && before[last] == u'\'')
        || isOneOf(skip({word, before.end()}, u"0123456789_"), {u"E"}); // Some servers read "1E" as a number and "E".
}

// Of the next comment, quoted text, escape or sign. "before" is the code before it.
static std::size_t lengthOfNext(std::u16string_view sql, std::u16string_view before, bool isMySQL)
{
    const char16_t first = sql.front();
    if (first == u'\'' || first == u'"' || (isMySQL && first == u'`'))
        return lengthOfQuoted(sql);
    if (sql.starts_with(u"--")) {
        // "5--3" is 8 to MariaDB, and 5 to its driver. A statement can't begin with a sign.
        const std::size_t last = before.find_last_not_of(whitespace);
        const bool isComment = !isMySQL || sql.substr(2, 1) <= u" " || last == before.npos || before[last] == u';';
        return isComment ? lengthOfLine(sql) : 0;
    }
    if (isMySQL && first == u'#')
        return lengthOfLine(sql);
    if (sql.starts_with(u"/*"))
        return lengthOfComment(sql);
    if (first == u'{')
        return lengthOfEscape(sql);
    if (first == u'?')
        return joinsValue(before) ? 0 : 1;
    const bool joins =
        first == u'}' && !before.ends_with(u')') && sql.substr(1, 1).find_first_not_of(u" \t\r\n\v\f,);") != sql.npos;
    return first == u'\\' || first == u'$' || joins ? 0 : 1;
}

namespace {

// A text without comments and what stands in quotes, of which "'" is left. From the first sign on that may be read in
// another way, all counts as code, whatever seems to be quoted.
struct Code {
    std::u16string text;
    std::size_t doubt = std::u16string::npos; // where that begins
};

} // namespace

static Code findCode(std::u16string_view sql, Syntax syntax)
{
    std::u16string code;
    while (!sql.empty()) {
        const std::size_t length = lengthOfNext(sql, code, syntax == Syntax::ofMySQL);
        if (length == 0) {
            const std::size_t doubt = code.size();
            return {.text = code.append(sql), .doubt = doubt};
        }
        if (length == 1 || sql.front() == u'{')
            code.append(sql.substr(0, length));
        else
            code += sql.front() == u'\'' ? u'\'' : u' ';
        sql.remove_prefix(length);
    }
    return {.text = std::move(code)};
}

static bool beginsWith(std::u16string_view code, std::u16string_view phrase)
{
    while (!phrase.empty()) {
        const std::u16string_view word = phrase.substr(0, phrase.find(u' '));
        code = skip(code, whitespace);
        if (!plat::equalsIgnoreCase(code.substr(0, word.size()), word))
            return false;
        code.remove_prefix(word.size());
        phrase = skip(phrase.substr(word.size()), u" ");
    }
    return code.empty() || !(isOfWord(code.front()) || code.starts_with(u'{') || code.starts_with(u'}'));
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

// Variables don't count, but the word of "/*!50000password" does.
static bool hasWord(std::u16string_view code, std::initializer_list<std::u16string_view> words)
{
    for (std::size_t i = 0; i < code.size();) {
        const std::u16string_view word = readWord(code.substr(i));
        if ((i == 0 || code[i - 1] != u'@') && isOneOf(skip(word, u"0123456789"), words))
            return true;
        i += std::max<std::size_t>(word.size(), 1);
    }
    return false;
}

// Whether what is set belongs to the session alone. "SET STATEMENT … FOR" runs another statement.
static bool setsOnlySession(std::u16string_view code)
{
    return !hasWord(code, {u"PASSWORD", u"STATEMENT"}) && !(hasWord(code, {u"DEFAULT"}) && hasWord(code, {u"ROLE"}));
}

// MariaDB shows each user the own password's hash, which a stranger could try to guess from.
static bool showsNoPassword(std::u16string_view code) { return !hasWord(code, {u"GRANTS", u"USER"}); }

static bool isListed(std::u16string_view code, Syntax syntax)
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
    auto begins = [code](std::u16string_view phrase) { return beginsWith(code, phrase); };
    return std::ranges::any_of(verbs, begins)
        || (syntax == Syntax::standard && std::ranges::any_of(verbsOfOthers, begins))
        || (begins(u"SET") && setsOnlySession(code)) || (begins(u"SHOW") && showsNoPassword(code))
        || isOneOf(plat::trim(code, whitespace), {u"BEGIN", u"END"});
}

// How many arguments PostgreSQL's driver takes from a function in braces, whether it has them or not.
static int countNeededArguments(std::u16string_view function)
{
    return isOneOf(function, {u"INSERT"}) ? 4 : isOneOf(function, {u"TIMESTAMPADD", u"TIMESTAMPDIFF"}) ? 3 : 0;
}

// Returns where PostgreSQL's driver can crash. It reads or writes beyond its memory if a function in braces has too few
// or too many arguments or stands within too many others, and also counts further pairs of brackets. Nothing is bound
// for the result of "{? = call f()}". For "@@identity", it reads beyond the columns of the table of the last INSERT. It
// also replaces the sign behind that, which may be a quote.
static std::size_t findCrash(const Code& code)
{
    constexpr std::u16string_view identity = u"@@identity";
    struct Function {
        std::size_t start;
        int needed;
        int depth = 0;
        int arguments = 0;
    };
    std::vector<Function> open;
    const std::u16string_view text = code.text;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == u'@' && plat::equalsIgnoreCase(text.substr(i, identity.size()), identity))
            return i;
        if (text[i] == u'{') {
            const std::u16string_view content = skip(text.substr(i + 1), whitespace);
            if (content.starts_with(u'?'))
                return i;
            if (const std::u16string_view kind = readWord(content); isOneOf(kind, {u"FN"})) {
                const std::u16string_view name = readWord(skip(content.substr(kind.size()), whitespace));
                open.push_back({.start = i, .needed = countNeededArguments(name)});
            }
        }
        if (open.empty())
            continue;
        Function& function = open.back();
        function.depth += (text[i] == u'(') - (text[i] == u')');
        function.arguments += (text[i] == u',' && function.depth == 1) || (text[i] == u')' && function.depth == 0);
        if (i >= code.doubt || function.arguments > mostArguments || open.size() > mostFunctions)
            return function.start;
        if (text[i] == u'}' && function.depth == 0) {
            if (function.arguments < function.needed)
                return function.start;
            open.pop_back();
        }
    }
    return open.empty() ? text.npos : open.front().start;
}

QECode QERefuseUnlistedStatements(std::u16string_view sql, Syntax syntax)
{
    auto refuse = [](std::u16string_view statement) {
        return QEFail(qe::databaseError,
            KTString(u"A report may read and change data, but not run this: ")
                + plat::trim(statement, whitespace).substr(0, longestInMessage));
    };
    if (runsText(sql))
        return refuse(runner);
    const Code code = findCode(sql, syntax);
    std::u16string_view rest = code.text;
    if (const std::size_t crash = findCrash(code); syntax == Syntax::ofPostgreSQL && crash != rest.npos)
        return refuse(rest.substr(crash));
    while (!rest.empty()) {
        const std::u16string_view statement = rest.substr(0, rest.find(u';'));
        rest.remove_prefix(std::min(statement.size() + 1, rest.size()));
        const std::u16string_view start = skip(statement, u"( \t\r\n\v\f");
        // In doubt, a ";" may stand in a text such as '; ', whose end follows. No statement begins with such a sign.
        if (!start.empty() && !start.starts_with(u'\'') && !isListed(start, syntax))
            return refuse(statement);
    }
    return {};
}

QECode QERefuseMisreadMarkers(std::u16string_view sql, Syntax syntax)
{
    const Code code = findCode(sql, syntax);
    if (code.text.find(u'?', code.doubt) == code.text.npos)
        return {};
    return QEFail(qe::databaseError,
        KTString(u"In this command, a parameter can't stand behind what can be read in several ways: ")
            + code.text.substr(code.doubt, longestInMessage));
}

QECode QERefuseNumberedMarkers(std::u16string_view sql, Syntax syntax)
{
    const std::u16string code = findCode(sql, syntax).text;
    for (std::size_t i = code.find(u'$'); i != code.npos; i = code.find(u'$', i + 1)) {
        if (const char16_t next = code[i + 1]; next >= u'0' && next <= u'9')
            return QEFail(qe::databaseError,
                KTString(u"On this connection, a command can have this only in quotes: ")
                    + code.substr(i, longestInMessage));
    }
    return {};
}
