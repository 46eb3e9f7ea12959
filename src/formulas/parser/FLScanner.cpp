/*
 * Turns the text of a formula into tokens, one at a time and on request. nextToken() skips blanks
 * and comments, lets scan() choose a reader by the first unit, and leaves the result in m_token,
 * with a ready-made node in its leaf where the token stands for a value or a name. Names are
 * classified at the moment they are read, so declare() affects only the tokens scanned after it.
 * The scanners share m_position, which may run one past the end of the text because of the line
 * end that at() adds there. The first error is kept in m_error, and later ones don't replace it.
 */
#include "formulas/parser/FLScanner.h"

#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/base/FLUserFunctionManager.h"
#include "ktlib/calendar/KTCalendar.h"
#include "messages/formulas.h"
#include "platform/files/Text.h"
#include "platform/locale/DateText.h"

#include <charconv>

// The longest formula that is compiled.
static constexpr std::uint32_t maxTokenCount = 200'000;

static bool isLineEnd(char16_t unit) { return unit == u'\n' || unit == u'\r'; }

// The units of the line end with which the text begins. Both orders of a pair are one line end.
static std::uint32_t measureLineEnd(std::u16string_view text)
{
    if (text.empty() || !isLineEnd(text[0]))
        return 0;
    // "\r\n" and "\n\r" measure 2, but "\n\n" measures 1, because two equal units are two line
    // ends with an empty line between them.
    return text.size() > 1 && isLineEnd(text[1]) && text[1] != text[0] ? 2 : 1;
}

FLScanner::FLScanner(
    FLFormulaInterface& formulaInterface, const FLFormula* formula, FLSyntax syntax, std::u16string_view text)
    : m_interface(formulaInterface)
    , m_formula(formula)
    , m_syntax(syntax)
    , m_text(text.substr(0, text.find(u'\0')))
{
    // Every text ends with one line end, whether it is written or not; see at().
    const std::size_t size = m_text.size();
    // Just one line end is taken off, since at() supplies one in its place. A text that ends with
    // "\n\n" therefore still has an empty last line.
    if (size > 1 && measureLineEnd(m_text.substr(size - 2)) == 2)
        m_text.remove_suffix(2);
    else if (size > 0 && isLineEnd(m_text.back()))
        m_text.remove_suffix(1);
}

// --- Characters

char16_t FLScanner::at(std::uint32_t position) const
{
    if (position < m_text.size())
        return m_text[position];
    // The position just behind the text reads as a line end and those after it as zero. Loops that
    // stop at a line end thus stop at the end of the text too, without a test of their own. The
    // constructor cuts the text at its first zero unit, so a zero here can only mean the end.
    return position == m_text.size() ? u'\n' : u'\0';
}

void FLScanner::skipLineEnd()
{
    // The added line end isn't part of m_text and can't be measured there, so it counts as one
    // unit. Afterwards m_position is m_text.size() + 1, where current() returns zero.
    m_position += m_position < m_text.size() ? measureLineEnd(m_text.substr(m_position)) : 1;
}

void FLScanner::skipToLineEnd()
{
    while (current() && !isLineEnd(current()))
        ++m_position;
}

// In the Basic syntax an underscore behind a blank carries the line on, if there is another one.
void FLScanner::skipContinuation()
{
    if (current() != u'_')
        return;
    std::uint32_t end = m_position + 1;
    while (plat::isBlank(at(end)))
        ++end;
    // The test against the size leaves out the added line end: an underscore on the last line has
    // nothing to continue with and stays where it is, to be scanned as a token.
    if (end >= m_text.size() || !isLineEnd(at(end)))
        return;
    m_position = end;
    skipLineEnd();
}

void FLScanner::skipBlanks()
{
    const bool isBasic = m_syntax == FLSyntax::basic;
    for (;;) {
        if (plat::isBlank(current())) {
            ++m_position;
            // Continuations are tried only here, directly behind a blank, so an underscore that
            // follows another character is never taken for one.
            if (isBasic)
                skipContinuation();
        } else if (isBasic ? current() == u'\'' : current() == u'/' && at(m_position + 1) == u'/') {
            // The line end behind the comment is left in place. In the Basic syntax it becomes a
            // token of its own; otherwise the next round of this loop skips it.
            skipToLineEnd();
        } else if (!isBasic && isLineEnd(current())) {
            skipLineEnd();
        } else {
            return;
        }
    }
}

// --- Tokens

void FLScanner::nextToken()
{
    // This must be saved before m_token is replaced. Parsers use it to end a node at the last
    // token taken, without the blanks that follow.
    m_previousEnd = m_token.textEnd;
    skipBlanks();
    // Outside the Basic syntax skipBlanks() also passes the added line end, so m_position can be
    // one more than the size. The limit keeps the positions of tokens inside the text.
    m_token = {.textStart = std::min(m_position, static_cast<std::uint32_t>(m_text.size()))};
    // The count grows with each call, so once the limit is passed no later call scans anything:
    // each gives an invalid token and m_position stays within reach of where it was.
    m_token.kind = ++m_tokenCount > maxTokenCount ? fail(codes::formulaTooLong) : scan();
    m_token.textEnd = std::min(m_position, static_cast<std::uint32_t>(m_text.size()));
    if (m_token.leaf)
        m_token.leaf->textEnd = m_token.textEnd;
}

bool FLScanner::accept(FLTokenKind kind)
{
    if (!is(kind))
        return false;
    nextToken();
    return true;
}

FLTokenKind FLScanner::scan()
{
    const char16_t unit = current();
    if (!unit)
        return FLTokenKind::end;
    if (isLineEnd(unit)) {
        skipLineEnd();
        return FLTokenKind::lineEnd;
    }
    // A point begins a number only if a digit follows, so ".5" is a number while a point alone
    // falls through to the symbols.
    if (plat::isAsciiDigit(unit) || (unit == u'.' && plat::isAsciiDigit(at(m_position + 1))))
        return scanNumber();
    // A single quote gets here only outside the Basic syntax, where skipBlanks() has not already
    // taken it as the start of a comment.
    if (unit == u'"' || unit == u'\'')
        return scanString(unit);
    if (unit == u'{')
        return scanField();
    if (unit == u'#')
        return scanDateTime();
    if (const std::size_t length = measureName(m_text.substr(m_position)); length > 0)
        return scanName(length);
    return scanSymbol();
}

FLTokenKind FLScanner::scanSymbol()
{
    const char16_t unit = current();
    const char16_t next = at(m_position + 1);
    // The first unit is passed before the switch; this passes the second one of pairs such as
    // "<=".
    auto two = [this](FLTokenKind kind) {
        ++m_position;
        return kind;
    };
    ++m_position;
    switch (unit) {
    case u'(':
        return FLTokenKind::openParenthesis;
    case u')':
        return FLTokenKind::closeParenthesis;
    case u',':
        return FLTokenKind::comma;
    case u'*':
        return FLTokenKind::multiply;
    case u'/':
        return FLTokenKind::divide;
    case u'^':
        return FLTokenKind::power;
    case u'\\':
        return FLTokenKind::integerDivide;
    case u'&':
        return FLTokenKind::concatenate;
    case u'+':
        return FLTokenKind::plus;
    case u'-':
        return FLTokenKind::minus;
    case u'=':
        return FLTokenKind::equal;
    case u'<':
        return next == u'=' ? two(FLTokenKind::lessOrEqual)
            : next == u'>'  ? two(FLTokenKind::notEqual)
                            : FLTokenKind::less;
    case u'>':
        return next == u'=' ? two(FLTokenKind::greaterOrEqual) : FLTokenKind::greater;
    default:
        break;
    }
    if (m_syntax == FLSyntax::basic)
        return unit == u':' ? FLTokenKind::colon : FLTokenKind::invalid;
    switch (unit) {
    case u':':
        return next == u'=' ? two(FLTokenKind::assign) : FLTokenKind::colon;
    case u';':
        return FLTokenKind::semicolon;
    case u'[':
        return FLTokenKind::openBracket;
    case u']':
        return FLTokenKind::closeBracket;
    case u'%':
        return FLTokenKind::percent;
    case u'$':
        return FLTokenKind::currencySign;
    default:
        return FLTokenKind::invalid;
    }
}

FLTokenKind FLScanner::scanNumber()
{
    std::string digits;
    auto takeDigits = [&] {
        for (; plat::isAsciiDigit(current()); ++m_position)
            digits += static_cast<char>(current());
    };
    takeDigits();
    // Tells overflow from underflow when the conversion is out of range: without a nonzero digit
    // before the point, the value can only have been too small.
    const bool hasWholePart = digits.find_first_not_of('0') != std::string::npos;
    if (current() == u'.') {
        digits += '.';
        ++m_position;
        takeDigits();
    }
    // Putting the factor in the exponent rounds once instead of twice. "1.5" becomes "1.5e2" and
    // is read as 150.
    digits += "e2"; // numbers are held as hundredths

    double hundredths = 0; // stays 0 when the fraction is too small for a double
    // Out of range, from_chars leaves its target untouched, which is why hundredths begins at 0.
    // It also ignores the locale, so the point is the decimal sign everywhere.
    auto result = std::from_chars(digits.data(), digits.data() + digits.size(), hundredths);
    if (result.ec != std::errc() && hasWholePart)
        return fail(codes::numberTooLong);
    m_token.leaf = newNumberLiteral(hundredths, false, m_token.textStart, m_position);
    return FLTokenKind::number;
}

std::optional<KTString> FLScanner::scanEnclosed(char16_t close, const Enclosed& rules)
{
    const std::uint32_t start = ++m_position;
    // Finds the longest piece that can be copied at once. The loop below goes on from there, unit
    // by unit, and handles doubled closing characters, a missing one and the limit.
    while (current() != close && !isLineEnd(current()) && m_position - start < rules.maxLength)
        ++m_position;
    std::u16string text(m_text.substr(start, m_position - start)); // usually the whole text
    for (;;) {
        const char16_t unit = current();
        if (isLineEnd(unit)) {
            fail(rules.unclosed);
            return {};
        }
        ++m_position;
        if (unit == close) {
            // For 'it''s' the copied piece is "it". The next quote is followed by another, so one
            // of the two is passed and the other appended; then comes "s", and the last quote ends
            // the text.
            if (!rules.mayDouble || current() != close)
                return KTString(std::move(text));
            ++m_position;
        }
        // Tested after the closing character, so a text of exactly maxLength units is accepted. A
        // doubled closing character counts as one unit.
        if (text.size() == rules.maxLength) {
            fail(rules.tooLong);
            return {};
        }
        text += unit;
    }
}

FLTokenKind FLScanner::scanString(char16_t quote)
{
    const KTCode unclosed = quote == u'"' ? codes::doubleQuoteMissing : codes::singleQuoteMissing;
    std::optional<KTString> text =
        scanEnclosed(quote, {.tooLong = codes::stringTooLong, .unclosed = unclosed, .maxLength = 65534});
    if (!text)
        return FLTokenKind::invalid;
    m_token.leaf = newStringLiteral(std::move(*text), m_token.textStart, m_position);
    return FLTokenKind::string;
}

FLTokenKind FLScanner::scanField()
{
    std::optional<KTString> name = scanEnclosed(u'}',
        {.tooLong = codes::fieldNameTooLong, .unclosed = codes::braceMissing, .maxLength = 256, .mayDouble = false});
    if (!name)
        return FLTokenKind::invalid;
    KTResult<FLField*> field = m_interface.findFieldByName(*name);
    if (field.failed() || !*field)
        return fail(codes::fieldNameUnknown);
    m_token.leaf = newFieldReference(*field, m_token.textStart, m_position);
    return FLTokenKind::field;
}

// The same day in the year of the run.
static FLNodePtr newDayOfRunsYear(FLNodePtr day, std::int32_t year)
{
    // The range is read before day is moved away. All the new nodes get it, so the whole
    // calculation is placed where the literal is written.
    const std::uint32_t start = day->textStart, end = day->textEnd;
    auto makeNode = [&](FLNodeKind kind, FLNodePtr first, FLNodePtr second) {
        auto node = std::make_unique<FLNode>(kind, start, end);
        node->first = std::move(first);
        node->second = std::move(second);
        std::ignore = updateHeight(*node); // never more than 6
        return node;
    };
    auto makeCall = [&](FLFunctionId id, FLNodePtr arguments) {
        auto name = std::make_unique<FLNode>(FLNodeKind::functionName, start, end);
        name->function = id;
        return makeNode(FLNodeKind::functionCall, std::move(name), std::move(arguments));
    };
    std::vector<FLNodePtr> arguments;
    arguments.push_back(newStringLiteral(u"yyyy", start, end));
    // Builds DateAdd("yyyy", Year(CurrentDate) - year, day). With a day in 2024 and a run in 2026,
    // two years are added. The factor 100 is there because number literals hold hundredths.
    arguments.push_back(
        makeNode(FLNodeKind::subtract, makeCall(FLFunctionId::Year, makeCall(FLFunctionId::CurrentDate, nullptr)),
            newNumberLiteral(100.0 * year, false, start, end)));
    arguments.push_back(std::move(day));
    return makeCall(FLFunctionId::DateAdd, makeList(FLNodeKind::listCell, std::move(arguments)));
}

// Dates are read as people in the United States write them, wherever the formula is opened.
FLTokenKind FLScanner::scanDateTime()
{
    constexpr plat::LocaleId englishUnitedStates = 1033;
    std::optional<KTString> text = scanEnclosed(
        u'#', {.tooLong = codes::dateTimeLiteralTooLong, .unclosed = codes::hashMissing, .maxLength = 254});
    if (!text)
        return FLTokenKind::invalid;
    KTDate date = noDate;
    KTTime time = noTime;
    auto readIn = [&](std::optional<plat::Date> today) {
        const std::optional<double> days =
            plat::parseDate(*text, englishUnitedStates, plat::dateflags::noUserOverrides, today);
        if (days)
            COleToDateTime(*days, date, time);
        return days.has_value();
    };
    // Reads the text as if today were in the given year and checks that the result falls into that
    // year.
    auto takesYear = [&](std::int32_t year) {
        return readIn(plat::Date {year, 1, 1}) && date >= YearMonthDayToDate(year, 1, 1)
            && date <= YearMonthDayToDate(year, 12, 31);
    };
    // Custom functions don't see the day of the run.
    const bool isCustomFunction = m_formula && m_formula->getFormulaKind() == FLFormulaKind::customFunction;
    constexpr std::int32_t leapYear = 2024;
    // A text that follows two different years names none itself. "March 5" gives a day in 2028 and
    // then one in 2024, while "March 5, 2024" fails the first test. Both years are leap years, so
    // that February 29 can be read. 2024 must come last, because date and time keep what the last
    // reading stored and newDayOfRunsYear() counts from that year.
    const bool lacksYear = !isCustomFunction && takesYear(leapYear + 4) && takesYear(leapYear);
    if (!lacksYear && !readIn({}))
        return fail(codes::dateTimeLiteralInvalid);

    // A time alone comes as one of the calendar's origin.
    if (date == oleOrigin && text->find(u"1899") == KTString::notFound)
        date = noDate;
    m_token.leaf = newDateTimeLiteral(date, time, m_token.textStart, m_position);
    if (lacksYear)
        m_token.leaf = newDayOfRunsYear(std::move(m_token.leaf), leapYear);
    return FLTokenKind::dateTime;
}

FLTokenKind FLScanner::scanName(std::size_t length)
{
    const std::u16string_view name = m_text.substr(m_position, length);
    if (name.size() > maxNameLength) {
        // Stops one unit beyond the limit, which is still inside the name, so the error marks just
        // enough to show the excess.
        m_position += maxNameLength + 1;
        return fail(codes::nameTooLong);
    }
    m_position += static_cast<std::uint32_t>(name.size());

    // The order of the lookups decides what a name means: keywords, Booleans, variables, custom
    // functions, built-in functions, then functions of user libraries. A declared variable thus
    // hides a function of the same name.
    if (std::optional<FLTokenKind> keyword = lookUpKeyword(name, m_syntax))
        return *keyword;
    if (std::optional<bool> value = lookUpBoolean(name)) {
        m_token.leaf = newBooleanLiteral(*value, m_token.textStart, m_position);
        return FLTokenKind::boolean;
    }
    if (auto found = m_variables.find(name); found != m_variables.end()) {
        m_token.leaf = newVariable(name, found->second.type, found->second.scope, m_token.textStart, m_position);
        return FLTokenKind::variable;
    }

    auto takeFunction = [this](FLFunctionId id) {
        m_token.leaf = std::make_unique<FLNode>(FLNodeKind::functionName, m_token.textStart, m_position);
        m_token.leaf->function = id;
        return FLTokenKind::functionName;
    };
    // Custom functions are found among the fields under their name with "!" in front. A failed
    // lookup is no error here; the name is tried as something else.
    KTResult<FLField*> custom = m_interface.findFieldByName(u"!" + KTString(name));
    if (custom.succeeded() && *custom && (*custom)->getFieldKind() == FLFieldKind::customFunction
        && (*custom)->getFormula() != m_formula) { // custom functions can't call themselves
        takeFunction(FLFunctionId::CustomFunction);
        m_token.leaf->field = FLFieldUse(*custom);
        return FLTokenKind::functionName;
    }
    if (std::optional<FLFunctionId> id = lookUpFunctionName(name, m_syntax))
        return takeFunction(*id);
    if (std::optional<std::uint16_t> index = m_interface.getUserFunctions().lookUpFunction(name)) {
        takeFunction(FLFunctionId::UserFunction);
        m_token.leaf->userFunction = *index;
        return FLTokenKind::functionName;
    }
    // Not reported here, because a new name is valid in a declaration. The text is kept for
    // reportError(), which looks for a library that has such a function.
    m_token.leaf = std::make_unique<FLNode>(FLNodeKind::unknownName, m_token.textStart, m_position);
    m_token.leaf->low.text = name;
    return FLTokenKind::unknownName;
}

void FLScanner::declare(std::u16string_view name, Variable variable)
{
    m_variables.insert_or_assign(std::u16string(name), variable);
}

// --- Errors

FLTokenKind FLScanner::fail(KTCode code)
{
    // nextToken() sets the end only after scan() returns, but reportError() needs it now for the
    // range of the error.
    m_token.textEnd = std::min(m_position, static_cast<std::uint32_t>(m_text.size()));
    std::ignore = reportError(code);
    return FLTokenKind::invalid;
}

KTCode FLScanner::reportError(KTCode code, const KTString& argument, std::source_location location)
{
    // Later errors are mostly consequences of the first, so callers get that one back whatever
    // they report.
    if (m_error.failed())
        return m_error;

    KTString insert = argument;
    const bool mayBeMissingFunction =
        code == codes::valueExpected || code == codes::remainingText || code == codes::functionNameExpected;
    // An unknown name where a value or an operator should be is often a function whose library
    // isn't there. If one is known for it, the error names the library instead of the syntax.
    if (mayBeMissingFunction && is(FLTokenKind::unknownName)) {
        const KTString library = m_interface.getUserFunctions().findLibraryOfFunction(m_token.leaf->low.text);
        if (library.equalsNoCase(u"eqlcom")) {
            code = codes::componentUserLibraryMissing;
        } else if (!library.isEmpty()) {
            code = codes::userLibraryMissing;
            insert = library;
        }
    }
    m_error = recordFormulaError(code, m_formula, m_token.textStart, m_token.textEnd, {}, insert, {}, location);
    return m_error;
}
