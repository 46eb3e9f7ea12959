#include "query/base/QEPlainSQL.h"

#include "ktlib/base/KTScope.h"
#include "platform/files/Text.h"
#include "query/base/QEPostgreSQLFunctions.h"
#include "query/base/QEStatementGuard.h"

using Syntax = QEDialect::Syntax;
using TokenKind = QESQLToken::Kind;
using Tokens = std::span<const QESQLToken>;

namespace {

class PlainWriter {
public:
    PlainWriter(std::u16string_view source, const QEDialect& dialect)
        : m_source(source)
        , m_dialect(dialect)
        , m_isForPostgreSQL(dialect.syntax == Syntax::ofPostgreSQL)
        , m_written(source.data())
    {
    }

    QEResult<QEPlainStatement> write(Tokens statement);
    QECode checkEnd(); // of the source

private:
    static constexpr std::u16string_view usualReason = u"This can be read in several ways: ";
    QECode refuse(std::u16string_view start, std::u16string_view reason = usualReason) const;
    QECode append(Tokens);
    QECode appendComment(std::u16string_view space, bool isInSelect);
    QECode appendSpace(Tokens before, const QESQLToken&);
    QECode appendQuoted(const QESQLToken&);
    QECode appendTextOfPostgreSQL(const QESQLToken&);
    QECode appendCall(Tokens);
    QECode appendEscape(Tokens);
    QECode appendFunction(Tokens);

    std::u16string_view m_source;
    const QEDialect& m_dialect;
    bool m_isForPostgreSQL;
    const char16_t* m_written; // the end of the source's last token that was written
    std::u16string m_text;
    std::size_t m_markerCount = 0;
    bool m_hadEscapes = false; // in the last text
    int m_escapeDepth = 0;
};

} // namespace

QECode PlainWriter::refuse(std::u16string_view start, std::u16string_view reason) const
{
    constexpr std::size_t longestInMessage = 40;
    return QEFail(
        qe::databaseError, KTString(reason) + m_source.substr(start.data() - m_source.data(), longestInMessage));
}

// --- Between tokens

// Some servers read hints in comments. MariaDB and MySQL run "/*!50000 …*/" if they have that version.
static bool isPlainComment(std::u16string_view text)
{
    auto isPlain = [](char16_t unit) {
        return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') || (unit >= u'0' && unit <= u'9')
            || std::u16string_view(u" \t\r\n_(),.=@!+").find(unit) != std::u16string_view::npos;
    };
    constexpr std::size_t signs = 4;
    return text.size() > signs && text.starts_with(u"/*") && text.ends_with(u"*/")
        && std::ranges::all_of(text.substr(2, text.size() - signs), isPlain);
}

// Comments go, unless they are plain. In those with a version, there may be the words by which a statement is judged. A
// SELECT has but one.
QECode PlainWriter::appendComment(std::u16string_view space, bool isInSelect)
{
    const std::u16string_view comment = plat::trim(space, u" \t\r\n\v\f");
    const bool isPlain = isPlainComment(comment);
    const bool mayRun =
        m_dialect.syntax == Syntax::ofMySQL && (space.find(u"/*!") != space.npos || space.find(u"/*M!") != space.npos);
    if (mayRun && !(isPlain && isInSelect))
        return refuse(comment);
    if (isPlain)
        (m_text += u' ') += comment;
    return {};
}

QECode PlainWriter::checkEnd() { return appendComment({m_written, m_source.data() + m_source.size()}, false); }

// Whether two tokens without a blank could be taken for something else.
static bool needBlank(const QESQLToken& first, const QESQLToken& second, Syntax syntax)
{
    if (syntax == Syntax::ofMySQL)
        return first.text == u"-" && second.text == u"-"; // The third sign decides whether they begin a comment.
    if (first.text == u"}" || second.text == u"{") // which go, so that signs on both sides could begin a comment
        return true;
    // PostgreSQL's driver takes the letter before a quote for that of "E'…'". It also replaces "@@identity" and
    // "() VALUES ()".
    const bool isPrefix = first.kind != TokenKind::word || first.isKeyword("B") || first.isKeyword("X");
    return (second.text.starts_with(u'\'') && !isPrefix) || (first.text == u"@" && second.kind == TokenKind::word)
        || (first.text == u"(" && second.text == u")");
}

QECode PlainWriter::appendSpace(Tokens before, const QESQLToken& token)
{
    const std::u16string_view space(m_written, token.text.data());
    if (!space.empty())
        TRY(appendComment(space, !before.empty() && before.front().isKeyword("SELECT")));
    const bool isSplit = !before.empty() && needBlank(before.back(), token, m_dialect.syntax);
    if (!m_text.empty() && (!space.empty() || isSplit))
        m_text += space.find(u'\n') != space.npos ? u'\n' : u' ';
    return {};
}

// --- Texts and names in quotes

// Returns what stands between the quotes, where a quote is doubled, or nothing if the last one is missing.
static std::optional<std::u16string> readQuoted(std::u16string_view quoted, bool hasEscapes)
{
    const char16_t quote = quoted.front();
    std::u16string content;
    std::size_t i = 1;
    for (; i < quoted.size() && (quoted[i] != quote || i + 1 < quoted.size()); ++i) {
        const bool isEscape = hasEscapes && quoted[i] == u'\\';
        if ((isEscape || quoted[i] == quote) && ++i == quoted.size())
            return {};
        if (quoted[i] == quote)
            content.append(2, quote);
        else
            (isEscape ? content += u'\\' : content) += quoted[i];
    }
    return i < quoted.size() ? std::optional(std::move(content)) : std::nullopt;
}

static constexpr std::u16string_view withoutEnd = u"This text has no end: ";

static void replaceAll(std::u16string& text, std::u16string_view what, std::u16string_view by)
{
    for (std::size_t i = text.find(what); i != text.npos; i = text.find(what, i + by.size()))
        text.replace(i, what.size(), by);
}

// Before a quote, it depends on the server's settings what a backslash means, unless the text is written as "E'…'".
QECode PlainWriter::appendTextOfPostgreSQL(const QESQLToken& token)
{
    const bool isNational = token.text.starts_with(u'N') || token.text.starts_with(u'n');
    const bool hasPrefix = isNational || token.text.starts_with(u'E') || token.text.starts_with(u'e');
    const bool hasEscapes = (hasPrefix && !isNational) || (m_dialect.hasBackslashEscapes && token.text.front() != u'$');
    std::u16string content;
    if (token.text.front() == u'$') {
        const std::size_t tag = token.text.find(u'$', 1) + 1;
        if (token.text.size() < 2 * tag || !token.text.ends_with(token.text.substr(0, tag)))
            return refuse(token.text, withoutEnd);
        content = token.text.substr(tag, token.text.size() - 2 * tag);
        replaceAll(content, u"'", u"''");
    } else if (auto read = readQuoted(token.text.substr(hasPrefix), hasEscapes)) {
        content = std::move(*read);
    } else {
        return refuse(token.text, withoutEnd);
    }
    const bool hasBackslash = content.find(u'\\') != content.npos;
    const bool hidesQuote = content.ends_with(u'\\') || content.find(u"\\''") != content.npos;
    const bool continuesEscapes = m_hadEscapes && m_text.ends_with(u"'\n"); // as PostgreSQL joins them
    m_hadEscapes = hasEscapes ? hasBackslash : hidesQuote;
    // Of "B'…'", "X'…'" and "U&'…'", the beginning is written already.
    constexpr std::u16string_view ends = u"bBxX&";
    const bool hasOtherPrefix = isNational || (!m_text.empty() && ends.find(m_text.back()) != ends.npos);
    if ((m_hadEscapes && hasOtherPrefix) || (continuesEscapes && hasBackslash))
        return refuse(token.text);
    if (m_hadEscapes && !hasEscapes)
        replaceAll(content, u"\\", u"\\\\");
    m_text += isNational ? u"N'" : m_hadEscapes ? u"E'" : u"'";
    (m_text += content) += u'\'';
    return {};
}

QECode PlainWriter::appendQuoted(const QESQLToken& token)
{
    if (token.kind == TokenKind::literal && m_isForPostgreSQL)
        return appendTextOfPostgreSQL(token);
    const std::size_t start = token.text.find_first_of(u"'\"`");
    const std::u16string_view quoted = token.text.substr(start);
    const auto content = readQuoted(quoted, token.kind == TokenKind::literal && m_dialect.hasBackslashEscapes);
    if (!content)
        return refuse(token.text, withoutEnd);
    ((m_text += token.text.substr(0, start + 1)) += *content) += quoted.back();
    return {};
}

// --- What ODBC puts in braces

// "{call f(1)}" is a whole statement.
QECode PlainWriter::appendCall(Tokens statement)
{
    constexpr std::size_t shortest = 4;
    if (statement.size() < shortest || statement.back().text != u"}")
        return refuse(statement.front().text);
    const Tokens call = statement.subspan(2, statement.size() - 3);
    m_written = call.front().text.data();
    m_text = m_isForPostgreSQL ? u"SELECT * FROM " : u"CALL ";
    TRY(append(call));
    if (m_isForPostgreSQL && std::ranges::find(call, std::u16string_view(u"("), &QESQLToken::text) == call.end())
        m_text += u"()";
    return {};
}

// Gets the braces, too. MariaDB and MySQL know these forms themselves.
QECode PlainWriter::appendEscape(Tokens braces)
{
    constexpr std::size_t shortest = 4;
    constexpr int deepest = 50;
    if (braces.size() < shortest || m_escapeDepth == deepest)
        return refuse(braces.front().text);
    const KTValueScope depth(m_escapeDepth, m_escapeDepth + 1);
    const QESQLToken& kind = braces[1];
    const Tokens content = braces.subspan(2, braces.size() - 3);
    m_written = content.front().text.data();
    static constexpr std::pair<std::string_view, std::u16string_view> moments[] = {
        {"D", u"DATE "}, {"T", u"TIME "}, {"TS", u"TIMESTAMP "}};
    for (const auto& [letters, type] : moments) {
        const std::u16string_view literal = content.front().text;
        const bool isMoment = content.size() == 1 && literal.find_first_not_of(u"'0123456789-:. ") == literal.npos;
        if (kind.isKeyword(letters) && isMoment) {
            m_text += type;
            return append(content);
        }
    }
    if (kind.isKeyword("FN"))
        return appendFunction(content);
    const bool isJoin = kind.isKeyword("OJ");
    if (!isJoin && !kind.isKeyword("ESCAPE"))
        return refuse(braces.front().text);
    m_text += isJoin ? u"(" : u"ESCAPE ";
    TRY(append(content));
    m_text += isJoin ? u")" : u"";
    return {};
}

// Calls `take` for what stands between these signs.
template <typename Take>
static QECode split(Tokens tokens, const std::function<bool(const QESQLToken&)>& isSign, Take take)
{
    for (auto start = tokens.begin(); start != tokens.end();) {
        const auto end = std::find_if(start, tokens.end(), isSign);
        if (start != end)
            TRY(take(Tokens(start, end)));
        start = end == tokens.end() ? end : end + 1;
    }
    return {};
}

QECode PlainWriter::appendFunction(Tokens function)
{
    const Tokens rest = function.subspan(1);
    const int depth = function.front().depth + 1; // within the brackets
    auto isEnd = [&](const QESQLToken& token) { return token.text == u")" && token.depth == depth; };
    const bool hasBrackets =
        !rest.empty() && rest.front().text == u"(" && isEnd(rest.back()) && std::ranges::count_if(rest, isEnd) == 1;
    if (function.front().kind != TokenKind::word || (!rest.empty() && !hasBrackets)) // "schema.f(1)"
        return append(function);
    std::vector<std::u16string> arguments;
    const Tokens inner = rest.empty() ? rest : rest.subspan(1, rest.size() - 2);
    auto isComma = [&](const QESQLToken& token) { return token.text == u"," && token.depth == depth; };
    TRY(split(inner, isComma, [&](Tokens argument) -> QECode {
        std::u16string before = std::exchange(m_text, {});
        m_written = argument.front().text.data();
        TRY(append(argument));
        arguments.push_back(std::exchange(m_text, std::move(before)));
        return {};
    }));
    const std::optional<std::u16string> sql = QEWritePostgreSQLFunction(function.front().text, arguments);
    if (!sql)
        return refuse(function.front().text);
    m_text += *sql;
    return {};
}

// --- Statements

// PostgreSQL's driver takes some words with a "$" for markers, or for the beginning of a text.
static bool hasMarkerOfServer(const QESQLToken& word)
{
    const std::size_t start = word.text.find_first_not_of(u'_');
    const std::size_t sign = word.text.find(u'$');
    return sign != word.text.npos && (start == sign || (word.text[0] >= u'0' && word.text[0] <= u'9'));
}

QECode PlainWriter::append(Tokens tokens)
{
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const QESQLToken& token = tokens[i];
        TRY(appendSpace(tokens.first(i), token));
        if (token.kind == TokenKind::literal || token.kind == TokenKind::quotedName) {
            TRY(appendQuoted(token));
        } else if (m_isForPostgreSQL && token.text == u"{") {
            int depth = 0;
            const std::size_t start = i;
            for (; i < tokens.size(); ++i) {
                depth += (tokens[i].text == u"{") - (tokens[i].text == u"}");
                if (depth == 0)
                    break;
            }
            if (depth > 0)
                return refuse(token.text);
            TRY(appendEscape(tokens.subspan(start, i + 1 - start)));
        } else if (token.kind == TokenKind::parameter
            || (m_isForPostgreSQL && (token.text == u"}" || hasMarkerOfServer(token)))) {
            return refuse(token.text);
        } else {
            m_text += token.text;
            m_markerCount += token.text == u"?";
        }
        m_written = tokens[i].text.data() + tokens[i].text.size();
    }
    return {};
}

static bool isEndOfStatement(const QESQLToken& token) { return token.text == u";"; }

QEResult<QEPlainStatement> PlainWriter::write(Tokens statement)
{
    static constexpr std::string_view ofTransactions[] = {
        "BEGIN", "START", "COMMIT", "END", "ROLLBACK", "SAVEPOINT", "RELEASE"};
    TRY(QERefuseUnlistedStatement(statement, m_dialect));
    const QESQLToken& first = statement.front();
    TRY(first.text == u"{" ? appendCall(statement) : append(statement));
    if (std::ranges::any_of(QEScanSQL(m_text, m_dialect), isEndOfStatement)) // The source has none there.
        return refuse(first.text);
    return QEPlainStatement {.sql = std::exchange(m_text, {}),
        .markerCount = std::exchange(m_markerCount, 0),
        .isOfTransaction = std::ranges::any_of(ofTransactions, [&](auto verb) { return first.isKeyword(verb); })};
}

// A backslash may hide the end of a text, or not. No statement begins with a text, so there it is wrong.
static QECode checkForUnknownServer(std::u16string_view sql, QEDialect dialect)
{
    for (const bool hasEscapes : {false, true}) {
        dialect.hasBackslashEscapes = hasEscapes;
        TRY(split(QEScanSQL(sql, dialect), isEndOfStatement, [&](Tokens statement) {
            return statement.front().kind == TokenKind::literal ? QECode()
                                                                : QERefuseUnlistedStatement(statement, dialect);
        }));
    }
    return {};
}

QEResult<std::vector<QEPlainStatement>> QEWritePlainSQL(std::u16string_view sql, const QEDialect& dialect)
{
    std::vector<QEPlainStatement> statements;
    if (dialect.syntax == Syntax::standard) {
        TRY(checkForUnknownServer(sql, dialect));
        statements.push_back({.sql = sql});
        return statements;
    }
    PlainWriter writer(sql, dialect);
    TRY(split(QEScanSQL(sql, dialect), isEndOfStatement, [&](Tokens statement) -> QECode {
        statements.push_back(TRY(writer.write(statement)));
        return {};
    }));
    TRY(writer.checkEnd());
    if (statements.empty())
        return QEFail(qe::databaseError, KTString(u"This is no statement: ") + sql);
    return statements;
}
