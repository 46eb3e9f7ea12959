#include "query/base/QESQLScanner.h"

using TokenKind = QESQLToken::Kind;
using Syntax = QEDialect::Syntax;

bool QESQLToken::isKeyword(std::string_view upperCase) const
{
    auto isSame = [](char16_t unit, char letter) { return unit == letter || unit == letter - 'A' + 'a'; };
    return kind == TokenKind::word && std::ranges::equal(text, upperCase, isSame);
}

bool QESQLToken::isName() const
{
    const bool isNumber = text.front() >= u'0' && text.front() <= u'9';
    return kind == TokenKind::quotedName || (kind == TokenKind::word && !isNumber);
}

bool QESQLToken::isAnd(const QEDialect& dialect) const
{
    return isKeyword("AND") || (dialect.syntax == Syntax::ofMySQL && text == u"&&");
}

bool QESQLToken::isOr(const QEDialect& dialect) const
{
    const bool isSign = dialect.syntax == Syntax::ofMySQL && !dialect.joinsTextsByPipes && text == u"||";
    return isKeyword("OR") || isKeyword("XOR") || isSign;
}

KTString QESQLToken::getName() const
{
    if (kind != TokenKind::quotedName || text.size() < 2)
        return text;
    KTString name = text.substr(1, text.size() - 2);
    name.replace(std::u16string(2, text.back()), text.substr(text.size() - 1));
    return name;
}

static bool isWordUnit(char16_t unit)
{
    return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') || (unit >= u'0' && unit <= u'9')
        || unit == u'_' || unit == u'$' || unit >= 0x80;
}

// These return the length of what the text begins with. Without its end it takes the whole text.
static std::size_t lengthUntil(std::u16string_view text, std::u16string_view end)
{
    const std::size_t place = text.find(end, 2);
    return place == text.npos ? text.size() : place + end.size();
}

static std::size_t lengthOfQuoted(std::u16string_view text, char16_t closing, bool hasEscapes = false)
{
    for (std::size_t i = 1; i < text.size(); ++i) {
        if (hasEscapes && text[i] == u'\\')
            ++i;
        else if (text[i] == closing && (++i == text.size() || text[i] != closing))
            return i;
    }
    return text.size();
}

static std::size_t lengthOfComment(std::u16string_view text, bool areNested)
{
    int depth = 0;
    for (std::size_t i = 0; i + 1 < text.size(); ++i) {
        const std::u16string_view sign = text.substr(i, 2);
        if (sign != u"/*" && sign != u"*/")
            continue;
        ++i;
        if (sign == u"/*")
            depth = areNested ? depth + 1 : 1;
        else if (--depth == 0)
            return i + 1;
    }
    return text.size();
}

// Of $$a$$ or $name$a$name$; 0 if the text begins with neither.
static std::size_t lengthOfDollarText(std::u16string_view text)
{
    const std::size_t length = text.find(u'$', 1);
    if (!text.starts_with(u'$') || length == text.npos)
        return 0;
    const std::u16string_view name = text.substr(1, length - 1), quote = text.substr(0, length + 1);
    const bool isNumber = !name.empty() && name.front() >= u'0' && name.front() <= u'9';
    if (isNumber || !std::ranges::all_of(name, isWordUnit))
        return 0;
    const std::size_t end = text.find(quote, quote.size());
    return end == text.npos ? text.size() : end + quote.size();
}

static std::size_t lengthOfSpace(std::u16string_view text, const QEDialect& dialect)
{
    if (text.starts_with(u"--") && !(dialect.syntax == Syntax::ofMySQL && text.size() > 2 && text[2] > u' '))
        return lengthUntil(text, u"\n");
    if (dialect.syntax == Syntax::ofMySQL && text.starts_with(u'#'))
        return std::min(text.find(u'\n'), text.size());
    if (text.starts_with(u"/*"))
        return lengthOfComment(text, dialect.syntax == Syntax::ofPostgreSQL);
    return text.front() <= u' ' ? 1 : 0;
}

static std::pair<TokenKind, std::size_t> readToken(std::u16string_view text, const QEDialect& dialect)
{
    const char16_t first = text.front();
    if (first == u'\'' || (first == u'"' && dialect.hasDoubleQuotedTexts))
        return {TokenKind::literal, lengthOfQuoted(text, first, dialect.hasBackslashEscapes)};
    if (const std::size_t length = dialect.syntax == Syntax::ofPostgreSQL ? lengthOfDollarText(text) : 0)
        return {TokenKind::literal, length};
    // A letter before a text tells its character set, or that it has escapes.
    const bool hasEscapes = first == u'E' || first == u'e';
    if ((hasEscapes || first == u'N' || first == u'n') && text.substr(1).starts_with(u'\''))
        return {
            TokenKind::literal, 1 + lengthOfQuoted(text.substr(1), u'\'', hasEscapes || dialect.hasBackslashEscapes)};
    // Square brackets around a parameter or a text belong to an array.
    constexpr std::size_t longestName = 300; // so that many open brackets are read in linear time
    const bool canBeName = first == u'[' && dialect.syntax == Syntax::standard;
    const std::size_t bracketed = canBeName ? lengthOfQuoted(text.substr(0, longestName), u']') : 0;
    if (bracketed > 0 && text.substr(0, bracketed).find_first_of(u"{'") == text.npos)
        return {TokenKind::quotedName, bracketed};
    if (first == u'"' || (first == u'`' && dialect.syntax != Syntax::ofPostgreSQL))
        return {TokenKind::quotedName, lengthOfQuoted(text, first)};
    if (text.starts_with(QESQLToken::parameterStart))
        return {TokenKind::parameter, lengthUntil(text, u"}")};
    if (isWordUnit(first))
        return {TokenKind::word, static_cast<std::size_t>(std::ranges::find_if_not(text, isWordUnit) - text.begin())};
    return {TokenKind::sign, text.starts_with(u"||") || text.starts_with(u"&&") ? 2 : 1};
}

std::vector<QESQLToken> QEScanSQL(std::u16string_view text, const QEDialect& dialect)
{
    std::vector<QESQLToken> tokens;
    int depth = 0;
    while (!text.empty()) {
        if (const std::size_t space = lengthOfSpace(text, dialect)) {
            text.remove_prefix(space);
            continue;
        }
        auto [kind, length] = readToken(text, dialect);
        tokens.push_back({kind, text.substr(0, length), depth});
        depth = std::max(depth + (text.front() == u'(') - (text.front() == u')'), 0);
        text.remove_prefix(length);
    }
    return tokens;
}

std::vector<KTString> QEFindCommandParameters(std::u16string_view command, const QEDialect& dialect)
{
    std::vector<KTString> names;
    for (const QESQLToken& token : QEScanSQL(command, dialect)) {
        std::u16string_view text = token.text;
        if (token.kind == TokenKind::quotedName) // No value can take the place of a name.
            continue;
        for (std::size_t start = text.find(QESQLToken::parameterStart); start != text.npos;
             start = text.find(QESQLToken::parameterStart)) {
            text.remove_prefix(start + QESQLToken::parameterStart.size());
            KTString name = text.substr(0, text.find(u'}'));
            name.trim();
            if (std::ranges::none_of(names, [&](const KTString& other) { return other.equalsNoCase(name); }))
                names.push_back(std::move(name));
        }
    }
    return names;
}

bool QEMayDescribeLate(std::u16string_view sql, const QEDialect& dialect)
{
    std::vector<QESQLToken> tokens = QEScanSQL(sql, dialect);
    if (tokens.empty())
        return false;
    const QESQLToken& first = tokens.front();
    return first.text == u"{" || first.isKeyword("CALL") || first.isKeyword("EXEC") || first.isKeyword("EXECUTE")
        || std::any_of(tokens.begin(), tokens.end() - 1, [](const QESQLToken& token) { return token.text == u";"; });
}
