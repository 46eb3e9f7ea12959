#include "query/sql/QESQLWriter.h"

#include "query/base/QESQLScanner.h"

// Without quotes a name may hold only what no database takes for anything else.
static bool isPlainName(std::u16string_view name)
{
    auto isPlain = [](char16_t unit) {
        return (unit >= u'a' && unit <= u'z') || (unit >= u'A' && unit <= u'Z') || (unit >= u'0' && unit <= u'9')
            || unit == u'_';
    };
    return !name.empty() && std::ranges::all_of(name, isPlain);
}

void QESQLWriter::writeName(std::u16string_view name)
{
    if (m_dialect.quotePrefix.isEmpty() || m_dialect.quoteSuffix.isEmpty()) {
        m_hasBadName |= !isPlainName(name);
        m_sql += name;
        return;
    }
    m_hasBadName |= name.find(u'\0') != name.npos; // where some databases stop reading
    const char16_t end = m_dialect.quoteSuffix[0];
    m_sql += m_dialect.quotePrefix;
    for (std::size_t quote; (quote = name.find(end)) != name.npos; name.remove_prefix(quote + 1))
        m_sql.append(name.substr(0, quote + 1)).append(1, end);
    m_sql.append(name);
    m_sql += m_dialect.quoteSuffix;
}

void QESQLWriter::writePlace(const QETableInfo& place)
{
    for (const KTString& qualifier : place.qualifiers) {
        if (qualifier.isEmpty())
            continue;
        writeName(qualifier);
        m_sql += m_dialect.qualifierSeparator;
    }
    writeName(place.name);
}

// --- Values

KTString QETextOf(const QEPlainValue::Content& value)
{
    struct {
        KTString operator()(std::monostate) const { return {}; }
        KTString operator()(std::int64_t number) const { return KTString::fromInteger(number); }
        KTString operator()(double number) const { return KTString::fromUtf8(QEWriteNumber(number)); }
        KTString operator()(const plat::Decimal& number) const
        {
            std::string text = QEWriteDecimal(number);
            if (text.find('.') != text.npos)
                text.resize(text.find_last_not_of("0") + 1);
            return KTString::fromUtf8(text.ends_with('.') ? text.substr(0, text.size() - 1) : text);
        }
        KTString operator()(const QEMoment& moment) const { return KTString::fromUtf8(QEWriteMoment(moment)); }
        KTString operator()(std::u16string_view text) const { return text; }
        KTString operator()(std::span<const std::byte> bytes) const
        {
            static constexpr std::u16string_view digits = u"0123456789ABCDEF";
            KTString text;
            for (const std::byte byte : bytes) {
                text += digits[static_cast<std::size_t>(byte >> 4)];
                text += digits[static_cast<std::size_t>(byte & std::byte {15})];
            }
            return text;
        }
    } writer;
    return std::visit(writer, value);
}

static KTString show(const QEBoundValue& bound, const QEDialect& dialect)
{
    QEResult<QEPlainValue> value = QEPlainValue::read(bound);
    if (value.failed() || std::holds_alternative<std::monostate>(value->getContent()))
        return u"NULL";
    KTString text = QETextOf(value->getContent());
    if (bound.type == QEType::boolean)
        return text == u"0" ? u"FALSE" : u"TRUE";
    const auto& content = value->getContent();
    if (std::holds_alternative<QEMoment>(content) || std::holds_alternative<std::u16string_view>(content)) {
        text.replace(u"'", u"''");
        if (dialect.hasBackslashEscapes)
            text.replace(u"\\", u"\\\\");
        return KTString(u"'") + text + u"'";
    }
    return text;
}

void QESQLWriter::writeValue(plat::Variant value, QEType type)
{
    QEBoundValue bound {std::move(value), type};
    ++m_valueCount;
    if (m_form == Values::shown) {
        m_sql += show(bound, m_dialect);
    } else {
        m_sql += u'?';
        m_values.push_back(std::move(bound));
    }
}

void QESQLWriter::cutBackTo(Mark mark)
{
    m_sql.resize(mark.length);
    m_valueCount = mark.valueCount;
    m_values.resize(std::min(m_values.size(), m_valueCount));
}

// --- Types of values

// As SQL has them for values that are written out. A text in quotes has none.
static std::u16string_view typeNameOf(const QEPlainValue::Content& value)
{
    struct {
        std::u16string_view operator()(std::int64_t number) const
        {
            return std::in_range<std::int32_t>(number) ? u"INTEGER" : u"BIGINT";
        }
        std::u16string_view operator()(double number) const
        {
            const bool isWhole = number == std::trunc(number) && std::abs(number) < QEFirstInexact;
            return isWhole ? (*this)(static_cast<std::int64_t>(number)) : u"NUMERIC";
        }
        std::u16string_view operator()(const plat::Decimal&) const { return u"NUMERIC"; }
        std::u16string_view operator()(const QEMoment& moment) const
        {
            return moment.time == noTime ? u"DATE" : moment.date == noDate ? u"TIME" : u"TIMESTAMP";
        }
        std::u16string_view operator()(std::monostate) const { return {}; }
        std::u16string_view operator()(std::u16string_view) const { return {}; }
        std::u16string_view operator()(std::span<const std::byte>) const { return {}; }
    } finder;
    return std::visit(finder, value);
}

static std::u16string_view typeNameOf(const QEBoundValue& bound, bool hasText)
{
    if (bound.type == QEType::boolean)
        return u"BOOLEAN";
    QEResult<QEPlainValue> value = QEPlainValue::read(bound);
    const std::u16string_view name = value.failed() ? std::u16string_view() : typeNameOf(value->getContent());
    if (!name.empty())
        return name;
    const QEStorage storage = QEStorageOf(bound.type); // of a null, or of a text
    return storage == QEStorage::moment ? u"DATE" : storage != QEStorage::text ? u"INTEGER" : hasText ? u"TEXT" : u"";
}

namespace {

// Which factors are decimals. As an integer, 19 / 100 would be 0 while 5.5 / 100 isn't. So would (100 - 19) / 100.
enum class Factors : std::uint8_t { none, ofQuotients, besideSign, all };

// Which numbers are decimals, whatever a command does with them.
enum class Decimals : std::uint8_t {
    none,
    notCompared, // Beside a column, they are what the column is: a text, or a number that an index finds.
    fractions, // with their own number of decimals, as the next ones
    all,
};

// What a text without a value becomes, since a parameter may get its type later.
enum class Nulls : std::uint8_t {
    texts,
    days, // whole numbers where they are added: "day > current_date - {?days}"
    dates, // the same, but dates before the sign and in functions of dates: "day < {?first} + interval '1 month'"
    numbers, // whole ones everywhere: "generate_series({?from}, {?to})"
};

// Which markers have a type. Without those of texts, only a text has one that is compared with null.
struct TypedMarkers {
    Factors factors = Factors::all;
    bool areAll = false;
    bool areTexts = false;
    Nulls nulls = Nulls::texts;
    Decimals decimals = Decimals::none;
};

} // namespace

static bool isFactor(std::span<const QESQLToken> tokens, std::size_t place, const QEBoundValue& value, Factors wanted)
{
    auto has = [&](std::size_t i, std::u16string_view text) { return i < tokens.size() && tokens[i].text == text; };
    auto isSign = [&](std::size_t i) { return has(i, u"/") || (has(i, u"*") && wanted != Factors::ofQuotients); };
    std::size_t before = place - 1, after = place + 1;
    const bool isInList = has(before, u",") && has(after, u","); // of perhaps thousands
    const QEStorage storage = QEStorageOf(value.type);
    const bool mayBeNumber = storage == QEStorage::text; // A parameter may get its type later.
    if (wanted == Factors::none || !(mayBeNumber || storage == QEStorage::real || storage == QEStorage::decimal))
        return false;
    const bool isText = mayBeNumber && !value.isNull();
    if (isInList || isText || wanted == Factors::besideSign)
        return isSign(before) || isSign(after);
    for (int depth = tokens[place].depth; !isSign(before) && !isSign(after); --depth) {
        // Next, what stands beside the parentheses around it, or beside the function that they belong to.
        while (before < tokens.size() && tokens[before].depth >= depth)
            --before;
        while (after < tokens.size() && tokens[after].depth >= depth)
            ++after;
        if (before >= tokens.size() || tokens[before + 1].isKeyword("SELECT")) // There are none, or a subquery.
            return false;
        --before;
        if (before < tokens.size() && tokens[before].isName() && !tokens[before].isKeyword("FROM"))
            --before;
    }
    return true;
}

// The decimal that a number is when it is written out. Empty for one with an exponent, and for other values.
static KTString exactTypeOf(const QEBoundValue& bound, bool onlyFractions)
{
    const double* number = bound.value.getIf<double>();
    if (!number || (onlyFractions && *number == std::trunc(*number)))
        return {};
    QEResult<QEPlainValue> value = QEPlainValue::read(bound);
    if (value.failed())
        return {};
    const KTString digits = QETextOf(value->getContent());
    if (digits.find(u"e") != KTString::notFound)
        return {};
    const std::int32_t point = digits.find(u".");
    const std::int32_t scale = point == KTString::notFound ? 0 : digits.getCharCount() - point - 1;
    return KTString(u"DECIMAL(38, ") + KTString::fromInteger(scale) + u")";
}

static std::u16string_view typeNameOfNull(std::span<const QESQLToken> tokens, std::size_t place, Nulls nulls)
{
    auto has = [&](std::size_t i, std::u16string_view sign) { return i < tokens.size() && tokens[i].text == sign; };
    auto isWord = [&](std::size_t i, std::string_view word) { return i < tokens.size() && tokens[i].isKeyword(word); };
    const bool isAdded = has(place - 1, u"+") || has(place - 1, u"-") || has(place + 1, u"+");
    // "date_trunc('month', ?)", "extract(month from ?)" and "to_char(?, 'YYYY')" also take other types.
    const bool isInDateFunction = isWord(place - 4, "DATE_TRUNC") || isWord(place - 4, "DATE_PART")
        || isWord(place - 4, "EXTRACT") || isWord(place - 2, "TO_CHAR");
    if (nulls == Nulls::dates && (isInDateFunction || has(place + 1, u"+") || has(place + 1, u"-")))
        return u"DATE";
    return nulls == Nulls::numbers || (nulls != Nulls::texts && isAdded) ? u"INTEGER" : u"";
}

static KTString writeTypes(const QEStatementText& text, std::span<const QESQLToken> tokens, TypedMarkers typedMarkers)
{
    std::u16string_view sql = text.sql;
    KTString typed;
    int listDepth = -1; // of a list that perhaps has thousands of markers
    auto isWord = [&](std::size_t i, std::string_view word) { return i < tokens.size() && tokens[i].isKeyword(word); };
    auto isPlain = [&](std::size_t i) {
        return listDepth >= 0 || isWord(i - 1, "LIMIT") || isWord(i - 1, "OFFSET") || isWord(i - 3, "LIMIT")
            || isWord(i - 2, "FETCH");
    };
    auto isAnyOf = [&](std::size_t sign, std::u16string_view signs) {
        return sign < tokens.size() && signs.find(tokens[sign].text[0]) != signs.npos;
    };
    auto findSides = [&](std::size_t i) { // of the comparisons beside it
        std::size_t before = i - 1, after = i + 1;
        while (isAnyOf(before, u"<>=!"))
            --before;
        while (isAnyOf(after, u"<>=!"))
            ++after;
        return std::pair(before, after);
    };
    // PostgreSQL takes two markers for texts, and "7" for more than "13". So only the type of something else counts.
    auto isCompared = [&](std::size_t i) {
        if (isAnyOf(i - 1, u"+-*/%") || isAnyOf(i + 1, u"+-*/%"))
            return false;
        const auto [before, after] = findSides(i);
        return (before != i - 1 && !isAnyOf(before, u"?")) || (after != i + 1 && !isAnyOf(after, u"?"))
            || isWord(i - 1, "BETWEEN") || (isWord(i - 1, "AND") && isWord(i - 3, "BETWEEN"));
    };
    auto isComparedWithMarker = [&](std::size_t i) {
        const auto [before, after] = findSides(i);
        return (before != i - 1 && isAnyOf(before, u"?")) || (after != i + 1 && isAnyOf(after, u"?"))
            || (isWord(i + 1, "BETWEEN") && isAnyOf(i + 2, u"?"));
    };
    for (std::size_t i = 0, number = 0; i < tokens.size(); ++i) {
        if (listDepth >= 0 && tokens[i].depth <= listDepth)
            listDepth = -1;
        if (listDepth < 0 && isWord(i - 1, "IN") && !isWord(i + 1, "SELECT"))
            listDepth = tokens[i].depth;
        if (tokens[i].text != u"?")
            continue;
        const QEBoundValue& value = text.values[number++];
        const bool isTested = isWord(i + 1, "IS");
        KTString type;
        const QEStorage storage = QEStorageOf(value.type);
        const bool isNumber = storage == QEStorage::real || storage == QEStorage::decimal;
        if (typedMarkers.decimals > Decimals::notCompared)
            type = isPlain(i) ? KTString() : exactTypeOf(value, typedMarkers.decimals == Decimals::fractions);
        else if (typedMarkers.decimals == Decimals::notCompared && isNumber && (isPlain(i) || isCompared(i)))
            type = {};
        else if (typedMarkers.decimals == Decimals::notCompared && isNumber)
            type = u"NUMERIC";
        else if (isFactor(tokens, i, value, typedMarkers.factors)
            || (isNumber && !typedMarkers.areAll && isComparedWithMarker(i)))
            type = u"NUMERIC";
        else if (value.isNull() && QEStorageOf(value.type) == QEStorage::text)
            type = typeNameOfNull(tokens, i, typedMarkers.nulls);
        if (type.isEmpty() && typedMarkers.areAll)
            type = typeNameOf(value, typedMarkers.areTexts || isTested);
        const std::size_t place = tokens[i].text.data() - sql.data();
        typed += sql.substr(0, place);
        typed += type.isEmpty() ? KTString(u"?") : KTString(u"CAST(? AS ") + type + u")";
        sql.remove_prefix(place + 1);
    }
    return typed + sql;
}

static void addTypes(QEStatementText& text, const QEDialect& dialect)
{
    const std::vector<QESQLToken> tokens = QEScanSQL(text.sql, dialect);
    auto count = [&](std::u16string_view sign) { return std::ranges::count(tokens, sign, &QESQLToken::text); };
    const bool endsWithSemicolon = !tokens.empty() && tokens.back().text == u";";
    if (count(u"?") != std::ssize(text.values) || count(u";") > endsWithSemicolon)
        return; // There is an operator of that name, or another statement.
    if (dialect.hasInexactMarkers) {
        // MariaDB takes "case when ... then ? else 0 end" for an integer, and its driver cuts off the value's decimals.
        KTString exact = writeTypes(text, tokens, {.decimals = Decimals::all});
        if (exact != text.sql) {
            text.olderForms.push_back(writeTypes(text, tokens, {.decimals = Decimals::fractions}));
            text.sql = std::move(exact);
        }
        return;
    }
    // What refuses decimals gets other types, such as a function of whole numbers. A date takes whole days alone:
    // "day + 7 * {?weeks}". That mustn't make whole numbers of all other factors.
    KTString decimals = writeTypes(text, tokens, {.decimals = Decimals::notCompared});
    const KTString sql = writeTypes(text, tokens, {});
    if (decimals != sql) {
        text.otherForms.push_back(sql);
        // "day < {?To} + 1" needs the type of the date, which is no reason to make whole numbers of the others.
        text.otherForms.push_back(writeTypes(text, tokens, {.areAll = true, .decimals = Decimals::notCompared}));
        text.olderForms.push_back(sql);
    }
    const bool hasFactors = sql != writeTypes(text, tokens, {Factors::none});
    for (const Factors factors : {Factors::all, Factors::besideSign, Factors::ofQuotients, Factors::none}) {
        if (!hasFactors && factors != Factors::none)
            continue;
        text.otherForms.push_back(writeTypes(text, tokens, {factors, true}));
        if (factors == Factors::all || factors == Factors::ofQuotients || !hasFactors)
            text.olderForms.push_back(text.otherForms.back());
        text.otherForms.push_back(writeTypes(text, tokens, {factors, true, true}));
    }
    for (const Nulls nulls : {Nulls::days, Nulls::dates, Nulls::numbers})
        text.otherForms.push_back(writeTypes(text, tokens, {.areAll = true, .nulls = nulls}));
    text.otherForms.push_back(text.sql); // "code || {?a} = {?b}" compares texts.
    text.sql = std::move(decimals);
}

QEResult<QEStatementText> QESQLWriter::take()
{
    if (m_hasBadName)
        return QEFail(plat::E_INVALIDARG, u"The database has no way to write a name.");
    QEStatementText text {std::move(m_sql), std::move(m_values)};
    if (m_hasCommand && (m_dialect.hasStrictTypes || m_dialect.hasInexactMarkers) && !text.values.empty())
        addTypes(text, m_dialect);
    return text;
}
