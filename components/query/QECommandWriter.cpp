#include "query/QECommandWriter.h"

#include "ktlib/base/KTText.h"
#include "platform/com/SafeArray.h"
#include "query/QETable.h"

static constexpr std::u16string_view parameterStart = u"{?";
static constexpr std::u16string_view blanks = u" \t\r\n";

namespace {

// Walks through a command's text. Text in quotes or in a comment isn't SQL: a marker there would be text.
class CommandWriter {
public:
    CommandWriter(QESQLWriter& out, const QETable& table, const QEParameterValues* values)
        : m_out(out)
        , m_table(table)
        , m_values(values)
        , m_rest(table.getCommandText())
    {
    }

    QECode run();

private:
    std::u16string_view takeUntil(std::u16string_view end); // with the end, or all that is left
    std::u16string_view takeQuoted(); // up to the quote that isn't doubled, both quotes included
    QEResult<const QEParameter*> takeParameter(std::u16string_view& text) const;
    QEResult<std::vector<plat::Variant>> getValues(const QEParameter&) const;
    QECode writeParameter(const QEParameter&, QEType);
    QECode writeLiteral(std::u16string_view content);

    QESQLWriter& m_out;
    const QETable& m_table;
    const QEParameterValues* m_values;
    std::u16string_view m_rest;
};

} // namespace

std::u16string_view CommandWriter::takeUntil(std::u16string_view end)
{
    std::size_t place = m_rest.find(end);
    std::u16string_view taken = m_rest.substr(0, place == m_rest.npos ? place : place + end.size());
    m_rest.remove_prefix(taken.size());
    return taken;
}

std::u16string_view CommandWriter::takeQuoted()
{
    char16_t quote = m_rest.front();
    std::size_t end = 1;
    while (end < m_rest.size() && (m_rest[end] != quote || m_rest.substr(end + 1).starts_with(quote)))
        end += m_rest[end] == quote ? 2 : 1;
    std::u16string_view taken = m_rest.substr(0, end + 1);
    m_rest.remove_prefix(taken.size());
    return taken;
}

// "{?Name}" at the beginning of the text.
QEResult<const QEParameter*> CommandWriter::takeParameter(std::u16string_view& text) const
{
    std::size_t end = std::min(text.find(u'}'), text.size());
    KTString name = text.substr(parameterStart.size(), end - parameterStart.size());
    name.trim();
    text.remove_prefix(std::min(end + 1, text.size()));
    const QEParameter* parameter = m_table.findParameter(name);
    if (!parameter)
        return QEFail(plat::E_INVALIDARG, KTString(u"The command has no parameter ") + name + u".");
    return parameter;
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
    if (std::ranges::any_of(values, [](const plat::Variant& each) { return QEObjectIn(each) != nullptr; }))
        return QEFail(
            plat::E_INVALIDARG, KTString(u"A command takes no range for its parameter ") + parameter.getName() + u".");
    return values;
}

static bool endsWithWord(std::u16string_view text, std::u16string_view word)
{
    return text.size() > word.size() && blanks.find(text[text.size() - word.size() - 1]) != blanks.npos
        && StringStartsWith(text.substr(text.size() - word.size()), word, KTCase::ignore);
}

// Several values make a list, which is put in brackets: "IN {?Countries}" or "IN ({?Countries})".
QECode CommandWriter::writeParameter(const QEParameter& parameter, QEType type)
{
    std::vector<plat::Variant> values = TRY(getValues(parameter));
    std::u16string_view before = m_out.getText();
    before = before.substr(0, before.find_last_not_of(blanks) + 1);
    bool needsBrackets = !before.ends_with(u'(') && (values.size() > 1 || endsWithWord(before, u"IN"));

    std::u16string_view separator = needsBrackets ? u"(" : u"";
    for (plat::Variant& value : values) {
        m_out << separator;
        m_out.writeValue(std::move(value), type);
        separator = u", ";
    }
    if (needsBrackets)
        m_out << u")";
    return {};
}

// A text in quotes that holds parameters becomes a value as a whole.
QECode CommandWriter::writeLiteral(std::u16string_view content)
{
    std::u16string_view rest = content;
    if (rest.starts_with(parameterStart)) {
        const QEParameter* parameter = TRY(takeParameter(rest));
        QEType type = parameter->getType();
        bool isMoment = type == QEType::date || type == QEType::time || type == QEType::dateTime;
        if (rest.empty())
            return writeParameter(*parameter, isMoment ? type : QEType::string);
        rest = content;
    }

    KTString text;
    while (!rest.empty()) {
        if (!rest.starts_with(parameterStart)) {
            text += rest.front();
            rest.remove_prefix(rest.starts_with(u"''") ? 2 : 1);
            continue;
        }
        const QEParameter* parameter = TRY(takeParameter(rest));
        for (const plat::Variant& value : TRY(getValues(*parameter)))
            text += QETextOf(TRY(QEPlainValue::read({value, parameter->getType()})).getContent());
    }
    m_out.writeValue(text.view(), QEType::string);
    return {};
}

QECode CommandWriter::run()
{
    while (!m_rest.empty()) {
        if (m_rest.starts_with(u"--")) {
            m_out << takeUntil(u"\n");
        } else if (m_rest.starts_with(u"/*")) {
            m_out << takeUntil(u"*/");
        } else if (m_rest.starts_with(u'\'')) {
            std::u16string_view literal = takeQuoted();
            if (literal.find(parameterStart) == literal.npos || !literal.ends_with(u'\''))
                m_out << literal;
            else
                TRY(writeLiteral(literal.substr(1, literal.size() - 2)));
        } else if (m_rest.starts_with(u'"')) {
            m_out << takeQuoted(); // A name. No value can take its place.
        } else if (m_rest.starts_with(parameterStart)) {
            const QEParameter* parameter = TRY(takeParameter(m_rest));
            TRY(writeParameter(*parameter, parameter->getType()));
        } else {
            std::size_t end = std::min(m_rest.find_first_of(u"-/'\"{", 1), m_rest.size());
            m_out << m_rest.substr(0, end);
            m_rest.remove_prefix(end);
        }
    }
    return {};
}

// "{call "sales"."Turnover"(?, ?)}"
static QECode writeCall(QESQLWriter& out, const QETable& table, const QEParameterValues* values)
{
    out << u"{call ";
    out.writePlace(table.getPlace());
    std::u16string_view separator = u"(";
    for (const QEParameter* parameter : table.getParameters()) {
        if (parameter->getDirection() == QEDirection::returned)
            continue;
        const plat::Variant* value = values ? values->find(*parameter) : nullptr;
        out << separator;
        out.writeValue(value ? *value : parameter->getValue(), parameter->getType());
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
    std::u16string_view text = command.getCommandText();
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    bool isSelect =
        StringStartsWith(text, u"SELECT", KTCase::ignore) || StringStartsWith(text, u"WITH", KTCase::ignore);
    // Columns of one name can't be told apart from outside.
    auto hasTwin = [&command](const QETableField* field) {
        return std::ranges::any_of(command.getFields(), [field](const QETableField* other) {
            return other != field && other->getSourceName().equalsNoCase(field->getSourceName());
        });
    };
    // Not every database takes an order there.
    bool hasOrder = command.getCommandText().findIgnoringCase(u"ORDER BY") != KTString::notFound;
    return isSelect && !hasOrder && text.find(u';') == text.npos && std::ranges::none_of(command.getFields(), hasTwin);
}
