#include "query/sql/QEMarkerTypes.h"

#include "query/base/QESQLScanner.h"

namespace {

// Where the types of markers come from, unless they are those that the values should have.
enum class Source : std::uint8_t {
    database, // It infers them.
    values, // as SQL has them for values that are written out; a text in quotes has none
    valuesAndTexts,
    valuesAndArguments, // which are texts in "concat({?vat}, '%')" but not in "price * {?vat}"
    // Those of the values, but a text without a value becomes something else, since a parameter may get its type later:
    days, // whole numbers where they are added: "day > current_date - {?days}"
    dates, // the same, but dates before the sign and in functions of dates: "day < {?first} + interval '1 month'"
    numbers, // whole ones everywhere: "generate_series({?from}, {?to})"
};

class Marker {
public:
    Marker(std::span<const QESQLToken> tokens, std::size_t place, const QEBoundValue& value, bool isInList)
        : m_tokens(tokens)
        , m_place(place)
        , m_value(value)
        , m_storage(QEStorageOf(value.type))
        , m_isInList(isInList)
    {
    }

    KTString getBestType() const;
    KTString getLateType() const;
    KTString getOlderType(std::u16string_view signsOfFactors) const;
    KTString getTypeFrom(Source) const;
    KTString getExactType(bool isForWholeNumbers) const;

private:
    bool isWord(int distance, std::string_view word) const { return isWordAt(m_place + distance, word); }
    bool isWordAt(std::size_t place, std::string_view word) const
    {
        return place < m_tokens.size() && m_tokens[place].isKeyword(word);
    }
    bool isAnyOf(std::size_t place, std::u16string_view signs) const
    {
        return place < m_tokens.size() && signs.find(m_tokens[place].text[0]) != signs.npos;
    }
    bool isTested() const { return isWord(1, "IS"); }
    bool isCount() const;
    bool isKey() const;
    bool isCompared() const;
    bool isComparedWithText() const;
    bool isInDateFunction() const;
    std::size_t findFunction(std::size_t place) const;
    bool isOfAnyType() const;
    bool isEndOfSeries() const;
    bool isFactor(std::u16string_view signs = u"*/") const;
    std::u16string_view getTypeWithoutValue(Source) const;

    std::span<const QESQLToken> m_tokens;
    std::size_t m_place;
    const QEBoundValue& m_value;
    QEStorage m_storage;
    bool m_isInList; // of IN, with perhaps thousands of markers
};

} // namespace

// --- What stands beside a marker

// Of rows, as an integer.
bool Marker::isCount() const
{
    return isWord(-1, "LIMIT") || isWord(-1, "OFFSET") || isWord(-3, "LIMIT") || isWord(-2, "FETCH");
}

// Of a JSON object, as in "plan->{?year}->>'sales'", where an integer would be an index.
bool Marker::isKey() const
{
    std::size_t before = m_place - 1;
    while (isAnyOf(before, u">"))
        --before;
    return before != m_place - 1 && isAnyOf(before, u"-");
}

// With something that has a type. PostgreSQL takes two markers for texts, and "7" for more than "13". So it does with a
// marker and a text in quotes.
bool Marker::isCompared() const
{
    std::size_t before = m_place - 1, after = m_place + 1;
    if (isAnyOf(before, u"+-*/%") || isAnyOf(after, u"+-*/%") || isWord(1, "AT"))
        return false;
    while (isAnyOf(before, u"<>=!"))
        --before;
    while (isAnyOf(after, u"<>=!"))
        ++after;
    if (isAnyOf(before, u"@") || isAnyOf(after, u"@")) // "numrange(low, high) @> {?price}"
        return false;
    return (before != m_place - 1 && !isAnyOf(before, u"?'")) || (after != m_place + 1 && !isAnyOf(after, u"?'"))
        || isWord(-1, "BETWEEN") || (isWord(-1, "AND") && isWord(-3, "BETWEEN"));
}

// "{?now} <= '2026-12-31'" and "{?now} between '2026-07-01' and '2026-12-31'"
bool Marker::isComparedWithText() const
{
    std::size_t before = m_place - 1, after = m_place + 1;
    while (isAnyOf(before, u"<>=!"))
        --before;
    while (isAnyOf(after, u"<>=!(") || isWordAt(after, "BETWEEN") || isWordAt(after, "IN") || isWordAt(after, "WHEN"))
        ++after;
    return (before != m_place - 1 && isAnyOf(before, u"'")) || (after != m_place + 1 && isAnyOf(after, u"'"));
}

// "date_trunc('month', ?)", "extract(month from ?)" and "to_char(?, 'YYYY')" also take other types. So does "? at time
// zone 'Europe/Berlin'", which would take a time of the session's zone.
bool Marker::isInDateFunction() const
{
    return isWord(1, "AT") || isWord(-4, "TIMEZONE") || isWord(-4, "DATE_TRUNC") || isWord(-4, "DATE_PART")
        || isWord(-4, "EXTRACT") || isWord(-2, "TO_CHAR");
}

// The place of its name, if the token stands in an argument of a function.
std::size_t Marker::findFunction(std::size_t place) const
{
    std::size_t before = place;
    while (before < m_tokens.size() && m_tokens[before].depth >= m_tokens[place].depth)
        --before;
    return before - 1;
}

// An argument of a function that takes all types, so that the database infers none.
bool Marker::isOfAnyType() const
{
    if (m_isInList || !isAnyOf(m_place - 1, u"(,") || !isAnyOf(m_place + 1, u"),"))
        return false;
    static constexpr std::string_view functions[] = {"CONCAT", "CONCAT_WS", "FORMAT", "JSON_BUILD_ARRAY",
        "JSON_BUILD_OBJECT", "JSONB_BUILD_ARRAY", "JSONB_BUILD_OBJECT"};
    const std::size_t function = findFunction(m_place);
    return std::ranges::any_of(functions, [&](std::string_view name) { return isWordAt(function, name); });
}

// "generate_series(1, {?days}) n" gives whole numbers, so that "n / 7" counts weeks. Only its step may be a decimal.
bool Marker::isEndOfSeries() const
{
    std::size_t place = m_place, function = findFunction(place);
    auto keepsType = [&] { // as "least({?days}, 31)" and "2 * ({?days} + 1)" do
        return (isAnyOf(function, u"(,+-*/") && !isWordAt(function + 2, "SELECT")) || isWordAt(function, "COALESCE")
            || isWordAt(function, "GREATEST") || isWordAt(function, "LEAST");
    };
    while (keepsType()) {
        place = function + 1;
        function = findFunction(place);
    }
    if (!isWordAt(function, "GENERATE_SERIES"))
        return false;
    return std::ranges::count_if(m_tokens.subspan(function, place - function), [&](const QESQLToken& token) {
        return token.text == u"," && token.depth == m_tokens[place].depth;
    }) < 2;
}

// Whether it must be a decimal there, also deeper in a factor: "(100 - {?discount}) / 100". A text only counts as a
// number beside the sign.
bool Marker::isFactor(std::u16string_view signs) const
{
    std::size_t before = m_place - 1, after = m_place + 1;
    auto isBesideSign = [&] { return isAnyOf(before, signs) || isAnyOf(after, signs); };
    if (m_storage == QEStorage::text)
        return isBesideSign();
    for (int depth = m_tokens[m_place].depth; !isBesideSign(); --depth) {
        // Next, what stands beside the parentheses around it, or beside the function that they belong to.
        while (before < m_tokens.size() && m_tokens[before].depth >= depth)
            --before;
        while (after < m_tokens.size() && m_tokens[after].depth >= depth)
            ++after;
        if (before >= m_tokens.size() || isWordAt(before + 1, "SELECT")) // There are none, or a subquery.
            return false;
        --before;
        if (before < m_tokens.size() && m_tokens[before].isName() && !m_tokens[before].isKeyword("FROM"))
            --before;
    }
    return true;
}

// --- Types

// Each number is a decimal: as an integer, 19 / 100 would be 0 while 5.5 / 100 isn't. Beside a column, a value is what
// the column is: a text, or a number that an index finds. So is a date-time nearly everywhere, since
// "coalesce(paid, {?now}) - due" are days only between dates.
KTString Marker::getBestType() const
{
    if (m_isInList || isCount() || isKey() || isCompared())
        return {};
    switch (m_storage) {
    case QEStorage::text:
        return isFactor() ? u"NUMERIC" : isTested() ? u"TEXT" : u"";
    case QEStorage::moment:
        if (m_value.type != QEType::dateTime)
            return m_value.type == QEType::date ? u"DATE" : u"TIME";
        return isTested() || isInDateFunction() || isComparedWithText() ? u"TIMESTAMP" : u"";
    case QEStorage::real:
    case QEStorage::decimal:
        return isEndOfSeries() ? u"" : u"NUMERIC";
    default:
        return m_value.type == QEType::boolean ? u"BOOLEAN" : u"";
    }
}

// A parameter may become a number once it gets its value.
KTString Marker::getLateType() const
{
    const bool isLate = m_storage == QEStorage::text && m_value.isNull();
    return isLate && !m_isInList && !isCount() && !isCompared() && !isEndOfSeries() ? u"NUMERIC" : u"";
}

// Leaves integers to "coalesce(quantity, {?least})", but neither to "quantity * (1 + {?vat} / 100)" nor to
// "{?month} < {?until}", which would compare texts.
KTString Marker::getOlderType(std::u16string_view signsOfFactors) const
{
    const KTString best = getBestType();
    const bool isBesideMarker = isAnyOf(m_place - 1, u"<>=!") || isAnyOf(m_place + 1, u"<>=!") || isWord(1, "BETWEEN");
    return best != u"NUMERIC" || isBesideMarker || isFactor(signsOfFactors) ? best : KTString();
}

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

std::u16string_view Marker::getTypeWithoutValue(Source source) const
{
    const bool isBeforeSign = isAnyOf(m_place + 1, u"+-");
    if (source == Source::dates && (isInDateFunction() || isBeforeSign))
        return u"DATE";
    const bool isAdded = isAnyOf(m_place - 1, u"+-") || isAnyOf(m_place + 1, u"+");
    return source == Source::numbers || (source >= Source::days && isAdded) ? u"INTEGER" : u"";
}

KTString Marker::getTypeFrom(Source source) const
{
    const bool isText =
        source == Source::valuesAndTexts || (source == Source::valuesAndArguments && isOfAnyType()) || isTested();
    const std::u16string_view typeOfText = isText ? u"TEXT" : u"";
    if (source == Source::database)
        return m_storage == QEStorage::text ? typeOfText : u"";
    if (m_value.type == QEType::boolean)
        return u"BOOLEAN";
    if (m_storage == QEStorage::text && m_value.isNull()) {
        const std::u16string_view type = getTypeWithoutValue(source);
        return type.empty() ? typeOfText : type;
    }
    QEResult<QEPlainValue> value = QEPlainValue::read(m_value);
    const std::u16string_view name = value.failed() ? std::u16string_view() : typeNameOf(value->getContent());
    if (!name.empty() || m_storage == QEStorage::text)
        return name.empty() ? typeOfText : name;
    return m_storage == QEStorage::moment ? u"DATE" : u"INTEGER"; // of a null
}

// The decimal that a number is when it is written out, or may get with its next value. Empty for one with an exponent,
// and for other values.
KTString Marker::getExactType(bool isForWholeNumbers) const
{
    const double* number = m_value.value.getIf<double>();
    const bool isWhole = number ? *number == std::trunc(*number) : m_value.isNull() && m_storage == QEStorage::real;
    if (m_isInList || isCount() || (isWhole ? !isForWholeNumbers : !number))
        return {};
    if (!number)
        return u"DECIMAL(38, 0)";
    QEResult<QEPlainValue> value = QEPlainValue::read(m_value);
    if (value.failed())
        return {};
    const KTString digits = QETextOf(value->getContent());
    if (digits.find(u"e") != KTString::notFound)
        return {};
    const std::int32_t point = digits.find(u".");
    const std::int32_t scale = point == KTString::notFound ? 0 : digits.getCharCount() - point - 1;
    return KTString(u"DECIMAL(38, ") + KTString::fromInteger(scale) + u")";
}

// --- A statement

static std::vector<Marker> findMarkers(const QEStatementText& text, std::span<const QESQLToken> tokens)
{
    std::vector<Marker> markers;
    int listDepth = -1;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        if (listDepth >= 0 && tokens[i].depth <= listDepth)
            listDepth = -1;
        if (listDepth < 0 && i > 0 && tokens[i - 1].isKeyword("IN")
            && !(i + 1 < tokens.size() && tokens[i + 1].isKeyword("SELECT")))
            listDepth = tokens[i].depth;
        if (tokens[i].text == u"?")
            markers.emplace_back(tokens, i, text.values[markers.size()], listDepth >= 0);
    }
    return markers;
}

static std::vector<KTString> splitAtMarkers(std::u16string_view sql, std::span<const QESQLToken> tokens)
{
    std::vector<KTString> parts;
    for (const QESQLToken& token : tokens) {
        if (token.text != u"?")
            continue;
        const std::size_t length = token.text.data() - sql.data();
        parts.emplace_back(sql.substr(0, length));
        sql.remove_prefix(length + 1);
    }
    parts.emplace_back(sql);
    return parts;
}

KTString QEStatementText::writeWith(const Types& markerTypes) const
{
    KTString typed = parts.front();
    for (std::size_t i = 0; const KTString& type : markerTypes) {
        typed += type.isEmpty() ? KTString(u"?") : KTString(u"CAST(? AS ") + type + u")";
        typed += parts[++i];
    }
    return typed;
}

void QEAddMarkerTypes(QEStatementText& text, const QEDialect& dialect)
{
    const KTString sql = text.sql; // The tokens are parts of it.
    const std::vector<QESQLToken> tokens = QEScanSQL(sql, dialect);
    auto count = [&](std::u16string_view sign) { return std::ranges::count(tokens, sign, &QESQLToken::text); };
    const bool endsWithSemicolon = !tokens.empty() && tokens.back().text == u";";
    if (count(u"?") != std::ssize(text.values) || count(u";") > endsWithSemicolon)
        return; // There is an operator of that name, or another statement.

    const std::vector<Marker> markers = findMarkers(text, tokens);
    auto getTypes = [&](auto getType) {
        QEStatementText::Types types;
        std::ranges::transform(markers, std::back_inserter(types), getType);
        return types;
    };
    text.parts = splitAtMarkers(sql, tokens);
    if (dialect.hasInexactMarkers) {
        // MariaDB takes "case when ... then ? else 0 end" for an integer, and its driver cuts off the value's decimals.
        text.sql = text.writeWith(getTypes([](const Marker& marker) { return marker.getExactType(true); }));
        text.olderTypes = {getTypes([](const Marker& marker) { return marker.getExactType(false); })};
        return;
    }
    auto getTypesFrom = [&](Source source) {
        return getTypes([source](const Marker& marker) { return marker.getTypeFrom(source); });
    };
    text.sql = text.writeWith(text.types = getTypes(&Marker::getBestType));
    text.lateTypes = getTypes(&Marker::getLateType);
    for (const std::u16string_view signs : {u"*/", u"/"}) // "quantity * {?packs}" may have been a whole number, too.
        text.olderTypes.push_back(getTypes([signs](const Marker& marker) { return marker.getOlderType(signs); }));
    for (const Source source : {Source::database, Source::values, Source::valuesAndTexts, Source::days, Source::dates,
             Source::numbers, Source::valuesAndArguments})
        text.otherTypes.push_back(getTypesFrom(source));
}
