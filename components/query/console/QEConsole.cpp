#include "query/console/QEConsole.h"

#include "platform/com/SafeArray.h"
#include "platform/files/Text.h"
#include "query/QEConnectionInfo.h"
#include "query/QEQuery.h"
#include "query/QERoot.h"

static constexpr const char* usage = R"(Usage: query CONNECTION [TABLE...] [OPTION...]

CONNECTION is the path of an SQLite file, or a text like "DSN=sales;UID=joe;PWD=secret" for ODBC. Without tables the
answer names those that there are. A TABLE that begins with "select" is a command. Fields are "Orders.Amount", or just
"Amount" where one table has it.

  --field FIELD        a column of the answer; all columns of all tables when there is none. With sum(FIELD), average,
                       maximum, minimum, count or distinctcount the rows are grouped by the others
  --link "A.x = B.y"   also with <>, <, <=, > and >=, and with left, right or full before it
  --where "FIELD = 5"  also with <>, <, <=, >, >=, like and starts, each of them after "not", and "FIELD is null". Several
                       values stand with "|" between them, a range as 1..5. Rows must obey each --where
  --sort FIELD         -FIELD for descending
  --value NAME=VALUE   for a parameter of a command, which is {?NAME} in its text
  --from CONNECTION    tables named after it are in this database
  --distinct, --ignore-case, --limit N
)";

namespace {

class Console {
public:
    explicit Console(std::span<const QEDriver* const> drivers)
        : m_root(plat::makeObject<QERoot>(drivers))
    {
        m_query->getOptions().isExact = true;
    }
    QECode run(std::span<const std::string_view> words);

    KTString text;

private:
    QECode takeOption(std::string_view option, const KTString& value);
    QECode openConnection(const KTString& text);
    QECode addTable(const KTString& name);
    QECode addLink(KTString text);
    QECode addCondition(const KTString& text);
    QECode addParameterValue(const KTString& text);
    QEResult<QERef<QEField>> findField(KTString name) const;
    QEResult<QERef<QETableField>> findColumn(KTString name) const;
    QECode listTables();
    QECode showRows();

    QERef<QERoot> m_root;
    QERef<QEConnectionInfo> m_connection;
    std::vector<QERef<QETable>> m_tables;
    QERef<QEQuery> m_query = plat::makeObject<QEQuery>();
    QERef<QESelection> m_selection = plat::makeObject<QESelection>(QESelection::Kind::all);
};

} // namespace

static QECode wrongWord(std::u16string_view word)
{
    return QEFail(plat::E_INVALIDARG, KTString(u"What is this: ") + word);
}

// --- Fields

QEResult<QERef<QETableField>> Console::findColumn(KTString name) const
{
    name.trim();
    QETableField* found = nullptr;
    for (const auto& table : m_tables) {
        for (QETableField* field : table->getFields()) {
            if (field->getLongName().equalsNoCase(name))
                return QERef<QETableField>(field);
            if (field->getName().equalsNoCase(name)) {
                if (found)
                    return QEFail(plat::E_INVALIDARG, KTString(u"Several tables have a field ") + name);
                found = field;
            }
        }
    }
    if (!found)
        return QEFail(plat::E_INVALIDARG, KTString(u"There is no field ") + name);
    return QERef<QETableField>(found);
}

QEResult<QERef<QEField>> Console::findField(KTString name) const
{
    static constexpr struct {
        std::u16string_view name;
        QEAggregate aggregate;
    } aggregates[] = {
        {u"sum(", QEAggregate::sum},
        {u"average(", QEAggregate::average},
        {u"maximum(", QEAggregate::maximum},
        {u"minimum(", QEAggregate::minimum},
        {u"count(", QEAggregate::count},
        {u"distinctcount(", QEAggregate::distinctCount},
    };
    for (const auto& [start, aggregate] : aggregates) {
        if (name.startsWith(start, KTCase::ignore) && name.view().ends_with(u')')) {
            auto length = static_cast<std::int32_t>(start.size());
            const QERef<QETableField> column = TRY(findColumn(name.mid(length, name.getCharCount() - length - 1)));
            return QERef<QEField>(plat::makeObject<QESummary>(aggregate, column));
        }
    }
    return QERef<QEField>(TRY(findColumn(std::move(name))));
}

// --- Links and conditions

namespace {

// A text around a sign: the parts before and after it.
struct Comparison {
    KTString left;
    std::size_t sign = 0; // its place in the list
    KTString right;
};

} // namespace

static std::optional<Comparison> splitAtSign(const KTString& text, std::span<const std::u16string_view> signs)
{
    std::optional<Comparison> first;
    std::int32_t place = INT32_MAX;
    for (std::size_t i = 0; i < signs.size(); ++i) {
        const std::int32_t found = text.findIgnoringCase(signs[i]);
        if (found != KTString::notFound && found < place) {
            place = found;
            const std::int32_t end = found + static_cast<std::int32_t>(signs[i].size());
            first = {KTString(plat::trim(text.left(found))), i, KTString(plat::trim(text.mid(end)))};
        }
    }
    return first;
}

QECode Console::addLink(KTString text)
{
    static constexpr std::u16string_view signs[] = {u" = ", u" <> ", u" < ", u" <= ", u" > ", u" >= "};
    static constexpr QELinkOperator operators[] = {QELinkOperator::equal, QELinkOperator::notEqual,
        QELinkOperator::less, QELinkOperator::lessOrEqual, QELinkOperator::greater, QELinkOperator::greaterOrEqual};
    static constexpr struct {
        std::u16string_view word;
        QEJoin join;
    } joins[] = {{u"left ", QEJoin::leftOuter}, {u"right ", QEJoin::rightOuter}, {u"full ", QEJoin::fullOuter}};

    QEJoin join = QEJoin::inner;
    for (const auto& [word, each] : joins) {
        if (text.startsWith(word, KTCase::ignore)) {
            join = each;
            text = text.mid(static_cast<std::int32_t>(word.size()));
        }
    }
    std::optional<Comparison> parts = splitAtSign(text, signs);
    if (!parts)
        return wrongWord(text);
    const QERef<QETableField> from = TRY(findColumn(parts->left));
    const QERef<QETableField> to = TRY(findColumn(parts->right));
    m_query->addLink(plat::makeObject<QETableLink>(from, to, operators[parts->sign], join));
    return {};
}

// "1|2..5|9" becomes an array of values and ranges. The driver reads texts as the type of the field.
static plat::Variant readValues(std::u16string_view text)
{
    std::vector<plat::Variant> values;
    for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find(u'|', start), text.size());
        const std::u16string_view value = text.substr(start, end - start);
        const std::size_t dots = value.find(u"..");
        auto bound = [](std::u16string_view text) { return text.empty() ? plat::Variant() : plat::Variant(text); };
        if (dots == value.npos)
            values.emplace_back(value);
        else
            values.push_back(QEVariantOf(
                *plat::makeObject<QERange>(bound(value.substr(0, dots)), true, bound(value.substr(dots + 2)), true)));
        start = end + 1;
    }
    return values.size() == 1 ? values.front() : plat::Variant(plat::SafeArray(std::move(values)));
}

QECode Console::addCondition(const KTString& text)
{
    static constexpr std::u16string_view signs[] = {u" = ", u" <> ", u" < ", u" >= ", u" > ", u" <= ", u" like ",
        u" not like ", u" starts ", u" not starts ", u" is null", u" is not null"};
    std::optional<Comparison> parts = splitAtSign(text, signs);
    if (!parts)
        return wrongWord(text);
    const QERef<QEField> field = TRY(findField(parts->left));
    auto comparison = static_cast<QEComparison>(parts->sign + 1);
    m_selection->add(plat::makeObject<QESelection>(field, comparison, readValues(parts->right)));
    return {};
}

QECode Console::addParameterValue(const KTString& text)
{
    static constexpr std::u16string_view signs[] = {u"="};
    std::optional<Comparison> parts = splitAtSign(text, signs);
    if (!parts || m_tables.empty())
        return wrongWord(text);
    QETable& table = *m_tables.back();
    QEParameter* parameter = table.findParameter(parts->left);
    if (!parameter)
        parameter = &table.addParameter(parts->left, QEType::string);
    parameter->setValue(readValues(parts->right));
    return {};
}

// --- Connections and tables

QECode Console::openConnection(const KTString& text)
{
    m_connection = m_root->makeConnectionInfo();
    if (text.find(u"=") == KTString::notFound) {
        m_connection->getLogonProperties().set(u"Data File", text.view());
    } else {
        m_connection->setConnectionText(text);
        m_connection->setDriverName(u"odbc");
    }
    return m_connection->logOn();
}

QECode Console::addTable(const KTString& name)
{
    if (name.startsWith(u"select ", KTCase::ignore)) {
        m_tables.push_back(m_connection->makeCommandTable(u"Command", name));
        return {};
    }
    m_tables.push_back(TRY(m_connection->findTable(name)));
    return {};
}

QECode Console::listTables()
{
    for (const auto& table : TRY(m_connection->getTables()))
        text += table->getPlace().getQualifiedName() + u"\n";
    return {};
}

// --- The answer

QECode Console::showRows()
{
    std::vector<QERef<QEField>> fields = m_query->getResultFields();
    if (fields.empty()) {
        for (const auto& table : m_tables) {
            for (QETableField* field : table->getFields())
                m_query->addResultField(field);
        }
    }
    const bool isGrouped =
        std::ranges::any_of(fields, [](const auto& field) { return QEFieldAs<QESummary>(field.get()); });
    for (const auto& field : fields) {
        if (isGrouped && !QEFieldAs<QESummary>(field.get()))
            m_query->addGroupField(field);
    }
    if (!m_selection->getChildren().empty())
        m_query->setSelection(m_selection);

    for (KTString statement : TRY(m_query->getSQL())) {
        statement.replace(u"\n", u"\n-- ");
        text += KTString(u"-- ") + statement + u"\n";
    }
    QERef<QERowset> rows = TRY(m_query->execute());
    auto addLine = [&](auto getText) {
        for (const auto& column : rows->getColumns())
            text += (column == rows->getColumns().front() ? KTString() : KTString(u"\t")) + getText(*column);
        text += u'\n';
    };
    addLine([](const QERowsetColumn& column) { return column.getName(); });
    for (; !rows->isAtEnd(); TRY(rows->moveNext()))
        addLine([](const QERowsetColumn& column) { return column.isNull() ? KTString(u"null") : column.getText(); });
    return {};
}

QECode Console::takeOption(std::string_view option, const KTString& value)
{
    if (option == "--link")
        return addLink(value);
    if (option == "--where")
        return addCondition(value);
    if (option == "--field") {
        m_query->addResultField(TRY(findField(value)));
    } else if (option == "--sort") {
        const bool isDescending = value.view().starts_with(u'-');
        const QERef<QEField> field = TRY(findField(isDescending ? value.mid(1) : value));
        m_query->addSort(field, isDescending ? QESortOrder::descending : QESortOrder::ascending);
    } else if (option == "--limit") {
        m_query->getOptions().maximumRows = static_cast<std::uint32_t>(std::max(0, std::atoi(value.toUtf8().c_str())));
    } else {
        return wrongWord(KTString::fromUtf8(option));
    }
    return {};
}

QECode Console::run(std::span<const std::string_view> words)
{
    // Options name fields, so they are applied after all tables were added.
    std::vector<std::pair<std::string_view, KTString>> options;
    TRY(openConnection(KTString::fromUtf8(words.front())));
    for (std::size_t i = 1; i < words.size(); ++i) {
        const std::string_view word = words[i];
        if (!word.starts_with("--")) {
            TRY(addTable(KTString::fromUtf8(word)));
        } else if (word == "--distinct") {
            m_query->getOptions().isDistinct = true;
        } else if (word == "--ignore-case") {
            m_query->getOptions().textCase = KTCase::ignore;
        } else if (++i == words.size()) {
            return wrongWord(KTString::fromUtf8(word));
        } else if (KTString value = KTString::fromUtf8(words[i]); word == "--from") {
            TRY(openConnection(value));
        } else if (word == "--value") {
            TRY(addParameterValue(value));
        } else {
            options.emplace_back(word, std::move(value));
        }
    }
    if (m_tables.empty())
        return listTables();
    for (const auto& table : m_tables)
        TRY(table->verify());
    for (const auto& [option, value] : options)
        TRY(takeOption(option, value));
    return showRows();
}

// Returns the thread's error records as text.
static KTString describeFailure(QECode code)
{
    char number[16];
    std::snprintf(number, sizeof number, "0x%08X", static_cast<unsigned>(code.value()));
    KTString text = KTString::fromUtf8(number) + u"\n";
    const plat::Ref<plat::IErrorInfo> error = plat::getErrorInfo();
    if (auto records = plat::query<QEErrorRecords>(error.get())) {
        for (const QEErrorRecord& record : records->getRecords())
            text += record.text + u"\n";
    }
    return text;
}

QEConsoleAnswer QERunConsole(std::span<const std::string_view> words, std::span<const QEDriver* const> drivers)
{
    if (words.empty() || words.front() == "--help")
        return {usage, words.empty()};
    Console console(drivers);
    const QECode code = console.run(words);
    if (code.failed())
        return {describeFailure(code).toUtf8(), true};
    return {console.text.toUtf8()};
}
