#include "query/sql/QECommandWriter.h"

#include "platform/com/SafeArray.h"
#include "query/QETable.h"
#include "query/base/QESQLScanner.h"

// Writes a marker whose type the database knows before it has seen the value.
static void writeTypedValue(QESQLWriter& out, plat::Variant value, QEType type)
{
    const KTString& dateTime = out.getDialect().dateTimeType;
    const std::pair<QEType, std::u16string_view> names[] = {{QEType::int16, u"SMALLINT"}, {QEType::int32, u"INTEGER"},
        {QEType::int64, u"BIGINT"}, {QEType::decimal, u"NUMERIC"}, {QEType::date, u"DATE"}, {QEType::time, u"TIME"},
        {QEType::dateTime, dateTime}};
    auto name = std::ranges::find(names, type, [](const auto& each) { return each.first; });
    if (dateTime.isEmpty() || name == std::end(names))
        return out.writeValue(std::move(value), type);
    out << u"CAST(";
    out.writeValue(std::move(value), type);
    out << u" AS " << name->second << u")";
}

namespace {

// A text with the values in place of its parameters.
struct FilledText {
    KTString text;
    bool hasValue; // false if all of them are null

    plat::Variant orNull() const { return hasValue ? plat::Variant(text.view()) : plat::Variant(); }
};

// SQLite makes "5.0" of the number 5.0 where that becomes a text or is compared with one, and "5" of an integer. But it
// divides integers as such, also those in texts.
enum class Wholes : std::uint8_t { asGiven, integers, decimals };

// It compares dates as texts, too. There "2026-12-31" is less than "2026-12-31 00:00:00", and that is less than the
// same with parts of seconds. So where a range of moments begins, it gets the shortest form, and where it ends, the
// longest.
enum class Bound : std::uint8_t { none, low, high };

// Walks through a command's text. Text in quotes or in a comment isn't SQL: a marker there would be text.
class CommandWriter {
public:
    CommandWriter(QESQLWriter& out, const QETable& table, const QEParameterValues* values)
        : m_out(out)
        , m_table(table)
        , m_values(values)
        , m_isDivided(out.getText().find(u'/') != std::u16string_view::npos)
        , m_rest(table.getCommandText())
        , m_tokens(QEScanSQL(m_rest, out.getDialect()))
    {
    }

    QECode run();

private:
    // Copies the text up to the first of these tokens, and passes over them.
    void replace(const QESQLToken& first, const QESQLToken& last);
    QEResult<const QEParameter*> takeParameter(std::u16string_view& text) const;
    QEResult<std::vector<plat::Variant>> getValues(const QEParameter&) const;
    std::vector<std::size_t> findUses(std::size_t place) const;
    Wholes findWholes(std::size_t place, bool isColumn = false) const;
    Bound findBound(std::size_t place) const;
    QECode writeParameter(const QEParameter&, QEType, std::size_t place, Wholes = Wholes::asGiven);
    QEResult<FilledText> fillIn(std::u16string_view literal) const;
    QECode writeLiteral(std::size_t place);
    QECode writeText(std::size_t place);
    QECode writeMoment(std::u16string_view literal, QEType);
    QECode writeInterval(std::size_t place);

    QESQLWriter& m_out;
    const QETable& m_table;
    const QEParameterValues* m_values;
    bool m_isDivided; // perhaps, by an SQL expression of the report, which stands before the command
    std::u16string_view m_rest; // what isn't written yet
    std::vector<QESQLToken> m_tokens;
};

} // namespace

void CommandWriter::replace(const QESQLToken& first, const QESQLToken& last)
{
    m_out << std::u16string_view(m_rest.data(), first.text.data());
    m_rest = {last.text.data() + last.text.size(), m_rest.data() + m_rest.size()};
}

// "{?Name}" at the beginning of the text.
QEResult<const QEParameter*> CommandWriter::takeParameter(std::u16string_view& text) const
{
    const std::size_t end = std::min(text.find(u'}'), text.size());
    KTString name = text.substr(QESQLToken::parameterStart.size(), end - QESQLToken::parameterStart.size());
    name.trim();
    text.remove_prefix(std::min(end + 1, text.size()));
    const QEParameter* parameter = m_table.findParameter(name);
    if (!parameter)
        return QEFail(plat::E_INVALIDARG, KTString(u"The command has no parameter ") + name + u".");
    return parameter;
}

static plat::Variant withShortDecimal(plat::Variant value)
{
    if (const auto* amount = value.getIf<plat::Currency>())
        value = static_cast<double>(amount->tenThousandths) / 10'000;
    const double* number = value.getIf<double>();
    const std::optional<double> decimal = number ? QEToShortDecimal(*number) : std::nullopt;
    return decimal ? plat::Variant(*decimal) : value;
}

QEResult<std::vector<plat::Variant>> CommandWriter::getValues(const QEParameter& parameter) const
{
    const plat::Variant* value = m_values ? m_values->find(parameter) : nullptr;
    if (!value)
        value = &parameter.getValue();
    const plat::SafeArray* array = value->getArray();
    const auto* several = array ? array->getIf<plat::Variant>() : nullptr;
    std::vector<plat::Variant> values = several ? *several : std::vector {*value};
    if (values.empty())
        values.emplace_back();
    std::ranges::transform(values, values.begin(), withShortDecimal);
    if (std::ranges::any_of(values, [](const plat::Variant& each) { return QEObjectIn(each) != nullptr; }))
        return QEFail(
            plat::E_INVALIDARG, KTString(u"A command takes no range for its parameter ") + parameter.getName() + u".");
    return values;
}

// Returns the SELECT whose list has the token in one of its columns, within as many parentheses as the depth says.
static std::optional<std::size_t> findSelect(std::span<const QESQLToken> tokens, std::size_t place, int depth)
{
    for (std::size_t i = place; i-- > 0 && tokens[i].depth >= depth;) {
        if (tokens[i].depth == depth && tokens[i].isKeyword("SELECT"))
            return i;
        if (tokens[i].depth == depth && tokens[i].isKeyword("FROM"))
            return {};
    }
    return {};
}

// Returns where the columns are used that select lists make of this value, as "select {?Year} as y" does.
std::vector<std::size_t> CommandWriter::findUses(std::size_t place) const
{
    std::vector<std::size_t> names;
    for (int depth = m_tokens[place].depth; depth >= 0; --depth) {
        const std::optional<std::size_t> select = findSelect(m_tokens, place, depth);
        if (!select)
            continue;
        auto isSign = [&](const QESQLToken& token, std::u16string_view sign) {
            return token.depth == depth && token.text == sign;
        };
        std::size_t end = place + 1; // of the column
        while (end < m_tokens.size() && !isSign(m_tokens[end], u",") && !isSign(m_tokens[end], u")")
            && (m_tokens[end].depth != depth || !m_tokens[end].isKeyword("FROM")))
            ++end;
        const bool endsWithName = m_tokens[end - 1].isName() && !m_tokens[end - 1].isKeyword("END");
        if (endsWithName && (m_tokens[end - 2].kind != QESQLToken::Kind::sign || m_tokens[end - 2].text == u")"))
            names.push_back(end - 1);
        // Their names can also stand before the list, as in "with p(y) as (select {?Year})".
        if (*select < 4 || !m_tokens[*select - 2].isKeyword("AS") || m_tokens[*select - 3].text != u")")
            continue;
        std::size_t list = *select - 3;
        while (list > 0 && m_tokens[list].depth >= depth)
            --list;
        auto isComma = [&](const QESQLToken& token) { return isSign(token, u","); };
        names.push_back(
            list + 1 + 2 * std::ranges::count_if(std::span(m_tokens).subspan(*select, place - *select), isComma));
    }
    std::vector<std::size_t> uses;
    for (std::size_t i = 0; i < m_tokens.size(); ++i) {
        auto isSame = [&](std::size_t name) {
            return name != i && m_tokens[i].getName().equalsNoCase(m_tokens[name].getName());
        };
        if (m_tokens[i].isName() && std::ranges::any_of(names, isSame))
            uses.push_back(i);
    }
    return uses;
}

Wholes CommandWriter::findWholes(std::size_t place, bool isColumn) const
{
    if (m_out.getDialect().numberFunction.isEmpty())
        return Wholes::asGiven;
    auto hasDivision = [](std::span<const QESQLToken> tokens) {
        return std::ranges::count(tokens, std::u16string_view(u"/"), &QESQLToken::text) > 0;
    };
    if (!m_isDivided && !hasDivision(m_tokens))
        return Wholes::integers;
    // Of the value, then of the parentheses around it.
    std::size_t first = isColumn && place > 1 && m_tokens[place - 1].text == u"." ? place - 2 : place;
    std::size_t last = place;
    auto isBeside = [&](std::u16string_view signs) {
        auto isSign = [&](std::size_t i) {
            return i < m_tokens.size() && signs.find(m_tokens[i].text[0]) != signs.npos;
        };
        return isSign(first - 1) || isSign(last + 1);
    };
    auto isComparison = [&](std::size_t i) {
        static constexpr std::string_view words[] = {"IN", "LIKE", "GLOB", "BETWEEN", "AND", "IS", "NOT", "CASE"};
        return i < m_tokens.size()
            && std::ranges::any_of(words, [&](auto word) { return m_tokens[i].isKeyword(word); });
    };
    // In "case Code when {?Code} then {?Rate} when", only the first is compared.
    auto followsWord = [&] { return isComparison(first - 1) || (first > 0 && m_tokens[first - 1].isKeyword("WHEN")); };
    auto makesText = [&] { // as "cast({?Year} as text)" does
        static constexpr std::string_view types[] = {"TEXT", "CHAR", "VARCHAR"};
        const auto tokens = std::span(m_tokens).subspan(first, last + 1 - first);
        auto isType = [](const QESQLToken& token) {
            return std::ranges::any_of(types, [&](auto type) { return token.isKeyword(type); });
        };
        static constexpr std::string_view functions[] = {"PRINTF", "FORMAT", "REPLACE", "CONCAT", "CONCAT_WS"};
        return std::ranges::any_of(functions, [&](auto function) { return tokens[0].isKeyword(function); })
            || (tokens[0].isKeyword("CAST") && std::ranges::any_of(tokens, isType));
    };
    bool isFactor = false;
    bool isDivided = false; // the argument that it is part of
    for (int depth = m_tokens[place].depth; first < m_tokens.size(); --depth) {
        isFactor |= isBeside(u"*/");
        const bool meetsText =
            !isBeside(u"+-*/%") && (isBeside(u"!=<>|") || followsWord() || isComparison(last + 1) || makesText());
        if (meetsText && !isDivided)
            return Wholes::integers;
        auto isInArgument = [&](std::size_t i) {
            return i < m_tokens.size() && m_tokens[i].depth >= depth
                && (m_tokens[i].depth > depth || m_tokens[i].text != u",");
        };
        std::size_t start = first, end = last + 1;
        while (isInArgument(start - 1))
            --start;
        while (isInArgument(end))
            ++end;
        isDivided |= hasDivision(std::span(m_tokens).subspan(start, end - start));
        // Next, "({?Year} + 1)" in "({?Year} + 1) || '-01-01'", and "cast({?Year} as text)".
        while (first < m_tokens.size() && m_tokens[first].depth >= depth)
            --first;
        while (last + 1 < m_tokens.size() && m_tokens[last + 1].depth >= depth)
            ++last;
        const bool isAfterName = first > 0 && first < m_tokens.size() && m_tokens[first - 1].isName();
        if (isAfterName && !followsWord() && !m_tokens[first - 1].isKeyword("FROM")) // as in "select * from ("
            --first;
    }
    if (isFactor || isColumn)
        return isFactor ? Wholes::decimals : Wholes::asGiven;
    std::vector<Wholes> uses;
    std::ranges::transform(findUses(place), std::back_inserter(uses), [&](auto use) { return findWholes(use, true); });
    const bool isText = !std::ranges::count(uses, Wholes::decimals) && std::ranges::count(uses, Wholes::integers);
    return isText ? Wholes::integers : Wholes::asGiven;
}

// Of which range the value is an end, as in "due >= {?From}" and "due between {?From} and {?To}".
Bound CommandWriter::findBound(std::size_t place) const
{
    auto isSign = [&](std::size_t i, std::u16string_view signs) {
        return i < m_tokens.size() && signs.find(m_tokens[i].text[0]) != signs.npos;
    };
    if (m_out.getDialect().dateFunction.isEmpty() || isSign(place + 1, u"|+-*/%")) // as in "{?To} || ' 23:59:59'"
        return Bound::none;
    std::u16string sign; // as it stands behind the column
    for (std::size_t i = place - 1; isSign(i, u"<>=!"); --i)
        sign.insert(0, 1, m_tokens[i].text[0]);
    for (std::size_t i = place + 1; isSign(i, u"<>=!"); ++i)
        sign += isSign(i, u"<") ? u'>' : isSign(i, u">") ? u'<' : m_tokens[i].text[0];
    if (!sign.empty())
        return sign == u"<" || sign == u">=" ? Bound::low : sign == u">" || sign == u"<=" ? Bound::high : Bound::none;

    auto isWord = [&](std::size_t i, std::initializer_list<std::string_view> words) {
        return i < m_tokens.size()
            && std::ranges::any_of(words, [&](auto word) { return m_tokens[i].isKeyword(word); });
    };
    if (isWord(place - 1, {"BETWEEN"}))
        return Bound::low;
    if (!isWord(place - 1, {"AND"}))
        return Bound::none;
    const int depth = m_tokens[place].depth;
    std::size_t start = place - 2; // of what the AND belongs to
    while (start < m_tokens.size() && m_tokens[start].depth >= depth
        && !(m_tokens[start].depth == depth
            && isWord(start, {"BETWEEN", "AND", "OR", "WHERE", "ON", "HAVING", "WHEN", "SELECT"})))
        --start;
    return isWord(start, {"BETWEEN"}) ? Bound::high : Bound::none;
}

static KTString writeBound(QEMoment moment, Bound bound)
{
    const bool isHigh = bound == Bound::high;
    if (isHigh || moment.time == 0)
        moment.time = isHigh ? std::max(moment.time, 0) : noTime;
    return KTString::fromUtf8(QEWriteMoment(moment) + (isHigh ? ".000000" : ""));
}

// Several values make a list, which is put in brackets: "IN {?Countries}". In "IN (0, {?Ids})" and "ARRAY[{?Ids}]" it
// has some.
QECode CommandWriter::writeParameter(const QEParameter& parameter, QEType type, std::size_t place, Wholes wholes)
{
    std::vector<plat::Variant> values = TRY(getValues(parameter));
    const Bound bound = findBound(place);
    const QESQLToken* before = place > 0 ? &m_tokens[place - 1] : nullptr;
    const bool isInList =
        before && (before->text == u"(" || before->text == u"[" || (before->text == u"," && before->depth > 0));
    const bool needsBrackets = !isInList && (values.size() > 1 || (before && before->isKeyword("IN")));

    std::u16string_view separator = needsBrackets ? u"(" : u"";
    const bool becomesText = type == QEType::string && parameter.getType() != QEType::string;
    for (plat::Variant& value : values) {
        m_out << separator;
        separator = u", ";
        const bool isEnd = bound != Bound::none && QEStorageOf(type) == QEStorage::moment;
        const QEPlainValue end = TRY(QEPlainValue::read({isEnd ? value : plat::Variant(), type}));
        if (const auto* moment = std::get_if<QEMoment>(&end.getContent()); moment && moment->date != noDate) {
            m_out.writeValue(writeBound(*moment, bound).view(), QEType::string);
            continue;
        }
        if (becomesText) { // in the form that SQL has, not in that of the user's country
            const QEPlainValue plain = TRY(QEPlainValue::read({value, parameter.getType()}));
            if (!std::holds_alternative<std::monostate>(plain.getContent()))
                value = plat::Variant(QETextOf(plain.getContent()).view());
        }
        const double* number = wholes == Wholes::integers ? value.getIf<double>() : nullptr;
        const bool isWhole = number && *number == std::trunc(*number) && std::abs(*number) < QEFirstInexact;
        plat::Variant read = wholes == Wholes::decimals ? QEReadText(value, QEType::number) : value;
        const bool wasText = read.getType() != value.getType();
        m_out.writeValue(std::move(read), isWhole ? QEType::int64 : wasText ? QEType::number : type);
    }
    if (needsBrackets)
        m_out << u")";
    return {};
}

// --- A text in quotes that holds parameters becomes a value as a whole.

// Returns the text between the quotes.
static std::u16string_view contentOf(std::u16string_view literal)
{
    const bool hasDollars = literal.front() == u'$';
    const std::size_t start = literal.find(literal.back(), hasDollars ? 1 : 0) + 1;
    return literal.substr(start, literal.size() - (hasDollars ? start : 1) - start);
}

static void appendEscaped(KTString& text, char16_t letter)
{
    static constexpr std::u16string_view letters = u"bnrt", meanings = u"\b\n\r\t";
    if (letter == u'%' || letter == u'_') // LIKE needs to see these.
        text += u'\\';
    const std::size_t place = letters.find(letter);
    text += place == letters.npos ? letter : meanings[place];
}

QEResult<FilledText> CommandWriter::fillIn(std::u16string_view literal) const
{
    const bool hasEscapes =
        m_out.getDialect().hasBackslashEscapes || literal.front() == u'E' || literal.front() == u'e';
    bool hasValue = false;
    KTString text;
    for (std::u16string_view rest = contentOf(literal); !rest.empty();) {
        if (rest.starts_with(QESQLToken::parameterStart)) {
            const QEParameter* parameter = TRY(takeParameter(rest));
            for (const plat::Variant& value : TRY(getValues(*parameter))) {
                const QEPlainValue plain = TRY(QEPlainValue::read({value, parameter->getType()}));
                hasValue |= !std::holds_alternative<std::monostate>(plain.getContent());
                text += QETextOf(plain.getContent());
            }
        } else if (hasEscapes && rest.front() == u'\\' && rest.size() > 1) {
            appendEscaped(text, rest[1]);
            rest.remove_prefix(2);
        } else {
            const bool isDoubled = rest.front() == literal.back() && literal.back() != u'$';
            text += rest.front();
            rest.remove_prefix(isDoubled && rest.size() > 1 ? 2 : 1);
        }
    }
    return FilledText {std::move(text), hasValue};
}

QECode CommandWriter::writeText(std::size_t place)
{
    const std::u16string_view literal = m_tokens[place].text;
    if (std::u16string_view rest = contentOf(literal); rest.starts_with(QESQLToken::parameterStart)) {
        const QEParameter* parameter = TRY(takeParameter(rest));
        const QEType type = parameter->getType();
        if (rest.empty())
            return writeParameter(*parameter, QEStorageOf(type) == QEStorage::moment ? type : QEType::string, place);
    }
    m_out.writeValue(TRY(fillIn(literal)).text.view(), QEType::string);
    return {};
}

QECode CommandWriter::writeMoment(std::u16string_view literal, QEType type)
{
    writeTypedValue(m_out, TRY(fillIn(literal)).orNull(), type);
    return {};
}

// "INTERVAL '{?n} days'" or "INTERVAL '{?n}' DAY"
QECode CommandWriter::writeInterval(std::size_t place)
{
    static constexpr std::string_view units[] = {"YEAR", "MONTH", "DAY", "HOUR", "MINUTE", "SECOND"};
    FilledText filled = TRY(fillIn(m_tokens[place].text));
    auto isUnit = [&](std::string_view unit) { return m_tokens[place + 1].isKeyword(unit); };
    const bool hasUnit = place + 1 < m_tokens.size() && std::ranges::any_of(units, isUnit);
    if (hasUnit)
        filled.text += KTString(u" ") + m_tokens[place + 1].text;
    replace(m_tokens[place - 1], m_tokens[place + hasUnit]);
    m_out << u"CAST(";
    m_out.writeValue(filled.orNull(), QEType::string);
    m_out << u" AS INTERVAL)";
    return {};
}

// No marker may follow the name of a type, so the name is replaced together with the text.
QECode CommandWriter::writeLiteral(std::size_t place)
{
    static constexpr struct {
        std::string_view keyword;
        std::string_view escape; // as in {d '2024-01-31'}
        QEType type;
    } moments[] = {{"DATE", "D", QEType::date}, {"TIME", "T", QEType::time}, {"TIMESTAMP", "TS", QEType::dateTime}};

    const QESQLToken& literal = m_tokens[place];
    auto follows = [&](std::string_view keyword) { return place > 0 && m_tokens[place - 1].isKeyword(keyword); };
    const std::size_t braces = place > 1 && place + 1 < m_tokens.size() && m_tokens[place - 2].text == u"{"
        && m_tokens[place + 1].text == u"}";
    for (const auto& [keyword, escape, type] : moments) {
        if (follows(braces ? escape : keyword)) {
            replace(m_tokens[place - 1 - braces], m_tokens[place + braces]);
            return writeMoment(literal.text, type);
        }
    }
    if (follows("INTERVAL") && m_out.getDialect().syntax == QEDialect::Syntax::ofPostgreSQL)
        return writeInterval(place);
    replace(literal, literal);
    return writeText(place);
}

QECode CommandWriter::run()
{
    m_out.noteCommand();
    // Nothing could follow a semicolon at the end, not even the bracket after a subquery.
    while (!m_tokens.empty() && m_tokens.back().text == u";" && QEIsSelect(m_rest)) {
        m_rest = {m_rest.data(), m_tokens.back().text.data()};
        m_tokens.pop_back();
    }
    for (std::size_t place = 0; place < m_tokens.size(); ++place) {
        std::u16string_view text = m_tokens[place].text;
        if (m_tokens[place].kind == QESQLToken::Kind::parameter) {
            replace(m_tokens[place], m_tokens[place]);
            const QEParameter* parameter = TRY(takeParameter(text));
            TRY(writeParameter(*parameter, parameter->getType(), place, findWholes(place)));
        } else if (m_tokens[place].kind == QESQLToken::Kind::literal
            && text.find(QESQLToken::parameterStart) != text.npos && text.back() == text[text.find_first_of(u"'\"$")]) {
            TRY(writeLiteral(place));
        }
    }
    m_out << m_rest;
    return {};
}

// "{call "sales"."Turnover"(?, ?)}"
static QECode writeCall(QESQLWriter& out, const QETable& table, const QEParameterValues* values)
{
    const bool hasOverloads = out.getDialect().hasOverloads;
    out << u"{call ";
    out.writePlace(table.getPlace());
    std::u16string_view separator = u"(";
    for (const QEParameter* parameter : table.getParameters()) {
        const QEDirection direction = parameter->getDirection();
        if (direction == QEDirection::returned || (hasOverloads && direction == QEDirection::output))
            continue;
        const plat::Variant* given = values ? values->find(*parameter) : nullptr;
        plat::Variant value = withShortDecimal(given ? *given : parameter->getValue());
        out << separator;
        if (hasOverloads)
            writeTypedValue(out, std::move(value), parameter->getType());
        else
            out.writeValue(std::move(value), parameter->getType());
        separator = u", ";
    }
    out << (separator == u"(" ? u"()}" : u")}");
    return {};
}

QECode QEWriteCommand(QESQLWriter& out, const QETable& table, const QEParameterValues* values)
{
    if (table.getKind() == QETableKind::procedure)
        return writeCall(out, table, values);
    return CommandWriter(out, table, values).run();
}

bool QEIsSubquery(const QETable& command)
{
    // Columns of one name can't be told apart from outside.
    auto hasTwin = [&command](const QETableField* field) {
        return std::ranges::any_of(command.getFields(), [field](const QETableField* other) {
            return other != field && other->getSourceName().equalsNoCase(field->getSourceName());
        });
    };
    // Not every database takes an order there.
    const bool hasOrder = command.getCommandText().findIgnoringCase(u"ORDER BY") != KTString::notFound;
    return QEIsSelect(command.getCommandText()) && !hasOrder && std::ranges::none_of(command.getFields(), hasTwin);
}
