#include "data/conversion/DBOlderQuery.h"

#include "data/DBErrors.h"
#include "data/conversion/DBOlderConnection.h"
#include "data/older/PreQEQueryFile.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/SafeArray.h"
#include "platform/files/Access.h"
#include "platform/files/Path.h"
#include "query/QERoot.h"
#include "query/drivers/QEValues.h"

#include <ranges>

namespace {

enum class OlderComparison : std::uint16_t {
    anyValue,
    equal,
    notEqual,
    less,
    greaterOrEqual,
    greater,
    lessOrEqual,
    between,
    notBetween,
    oneOf,
    notOneOf,
    startsWith = 13, // The meaning of 11 and 12 is unknown.
    notStartsWith,
    like,
    notLike,
    unrestricted,
};

constexpr std::pair<OlderComparison, QEComparison> plainComparisons[] = {
    {OlderComparison::equal, QEComparison::equal},
    {OlderComparison::notEqual, QEComparison::notEqual},
    {OlderComparison::less, QEComparison::less},
    {OlderComparison::greaterOrEqual, QEComparison::greaterOrEqual},
    {OlderComparison::greater, QEComparison::greater},
    {OlderComparison::lessOrEqual, QEComparison::lessOrEqual},
    {OlderComparison::oneOf, QEComparison::equal},
    {OlderComparison::notOneOf, QEComparison::notEqual},
    {OlderComparison::startsWith, QEComparison::startsWith},
    {OlderComparison::notStartsWith, QEComparison::notStartsWith},
    {OlderComparison::like, QEComparison::like},
    {OlderComparison::notLike, QEComparison::notLike},
};

KTCode refuseOlderQuery() { return mapQueryEngineError(plat::E_UNEXPECTED); }

KTResult<QEAggregate> mapSummaryOperation(const PreQEQueryFile::Item& item)
{
    using enum QEAggregate;
    const QEAggregate byCode[] = {sum, average, maximum, minimum, item.isDistinct ? distinctCount : count};
    if (item.summary > std::size(byCode))
        return refuseOlderQuery();
    return QEAggregate {byCode[item.summary - 1]};
}

// These drivers offered date-times as texts.
bool isDateTimeNativeType(const KTString& driver, std::uint16_t nativeType)
{
    constexpr std::pair<std::u16string_view, std::uint16_t> dateTimeTypes[] = {{u"WXDIFMX.DLL", 10},
        {u"WXDORA7.DLL", 12}, {u"WXDODBC.DLL", 11}, {u"WXDDB2.DLL", 11}, {u"WXDSYB10.DLL", 12}, {u"WXDSYB10.DLL", 13},
        {u"WXDSQL.DLL", 61}, {u"WXDSQL.DLL", 58}};
    return std::ranges::any_of(
        dateTimeTypes, [&](const auto& row) { return row.second == nativeType && driver.equalsNoCase(row.first); });
}

DBConnectionInfo convertQueryConnection(const PreQEQueryFile& file, QERoot& root)
{
    constexpr std::pair<std::u16string_view, std::u16string_view> driverOfServer[] = {
        {u"Oracle Server", u"oracle"},
        {u"DB2 Server", u"db2cli"},
        {u"Informix Online Server", u"wxsifmx"},
        {u"Sybase Server", u"wxssyb10"},
    };
    if (!file.connection)
        return DBConnectionInfo(root.makeConnectionInfo());
    DBConnectionInfo connection = convertOlderConnection(*file.connection, root);
    for (auto [server, driver] : driverOfServer) {
        if (getDriverBaseName(*file.connection).equalsNoCase(server))
            connection.setDllName(driver);
    }
    return connection;
}

class OlderQueryConverter {
public:
    OlderQueryConverter(const PreQEQueryFile& file, QERoot& root)
        : m_file(file)
        , m_connection(&convertQueryConnection(file, root).getConnection())
    {
    }
    KTResult<QEQueryDefinition> convert();

private:
    using Number = PreQEQueryFile::Number;
    using Item = PreQEQueryFile::Item;

    bool namesOnlyPrompts(const KTString& sql) const;
    void addParameters(QETable&) const;
    void addResultColumnFields(QETable&);
    KTResult<QETable*> getTable(Number);
    KTResult<QETableField*> getField(Number);
    KTResult<QERef<QEField>> getFieldOf(const Item&);
    KTResult<QERef<QEField>> getComparedField(const Item&);
    KTCode addLink(const PreQEQueryFile::Link&);
    KTCode addResultFields();
    plat::Variant convertOperand(const KTString& text, const QEField&) const;
    KTCode addCondition(const PreQEQueryFile::Selection&, QESelection& parent);

    const PreQEQueryFile& m_file;
    QERef<QEConnectionInfo> m_connection;
    QEQueryDefinition m_definition;
    QEQuery& m_query = *m_definition.query;
    std::map<Number, QETable*> m_tables;
    std::map<Number, QETableField*> m_fields;
};

bool OlderQueryConverter::namesOnlyPrompts(const KTString& sql) const
{
    for (std::int32_t start = sql.find(u"{?"); start != KTString::notFound; start = sql.find(u"{?", start + 2)) {
        const std::int32_t end = sql.find(u"}", start);
        const KTString name = end == KTString::notFound ? KTString() : sql.mid(start + 2, end - start - 2);
        if (std::ranges::none_of(m_file.prompts, [&](const auto& prompt) { return prompt.name.equalsNoCase(name); }))
            return false;
    }
    return true;
}

void OlderQueryConverter::addParameters(QETable& table) const
{
    for (const PreQEQueryFile::Prompt& prompt : m_file.prompts) {
        QEParameter& parameter = table.addParameter(prompt.name, valueTypeToEngineType(prompt.valueType));
        parameter.getPrompting().text = prompt.text;
        if (!prompt.value.empty())
            parameter.setValue(valueToVariant(prompt.value.data(), prompt.valueType));
    }
}

// The first column is none of the statement's. The others are named by their headings.
void OlderQueryConverter::addResultColumnFields(QETable& table)
{
    std::u16string_view headings = m_file.columnHeadings;
    for (const PreQEField& column : m_file.resultColumns | std::views::drop(1)) {
        const std::u16string_view heading = headings.substr(0, headings.find(u'\n'));
        headings.remove_prefix(std::min(heading.size() + 1, headings.size()));
        QETableField& field = addOlderField(table, column);
        if (!heading.empty())
            field.setName(heading);
        m_query.addResultField(&field);
    }
}

KTResult<QETable*> OlderQueryConverter::getTable(Number number)
{
    auto older = m_file.tables.find(number);
    if (older == m_file.tables.end())
        return refuseOlderQuery();
    QETable*& table = m_tables[number];
    if (!table) {
        const auto& [name, alias, location] = older->second;
        table = m_definition.tables.emplace_back(plat::makeObject<QETable>(m_connection, alias, QETableInfo {})).get();
        table->setLocation(name.isEmpty() ? location : name);
    }
    return static_cast<QETable*>(table);
}

KTResult<QETableField*> OlderQueryConverter::getField(Number number)
{
    auto older = m_file.fields.find(number);
    if (older == m_file.fields.end())
        return refuseOlderQuery();
    if (!m_fields.contains(number))
        m_fields.emplace(number, &addOlderField(*TRY(getTable(older->second.table)), older->second));
    return static_cast<QETableField*>(m_fields[number]);
}

// An expression may name any table of the query, so it asks for all of them.
KTResult<QERef<QEField>> OlderQueryConverter::getFieldOf(const Item& item)
{
    if (item.field)
        return QERef<QEField>(TRY(getField(*item.field)));
    if (item.expression->isEmpty())
        return refuseOlderQuery();
    const QERef<QESQLExpression> expression = m_connection->makeExpression(item.name, *item.expression);
    expression->setDescription(item.heading);
    auto column = std::ranges::find(m_file.resultColumns, item.name, &PreQEField::name);
    if (column != m_file.resultColumns.end()) {
        expression->setType(valueTypeToEngineType(RDValueType {column->valueType}));
        expression->setLength(column->length);
    }
    for (const QERef<QETable>& table : m_definition.tables)
        expression->addTable(table);
    return QERef<QEField>(expression);
}

// The database compares a date-time as such, whatever type the query returns it in.
KTResult<QERef<QEField>> OlderQueryConverter::getComparedField(const Item& item)
{
    auto older = item.field ? m_file.fields.find(*item.field) : m_file.fields.end();
    if (older == m_file.fields.end() || !isDateTimeNativeType(m_file.connection->driver, older->second.nativeType))
        return getFieldOf(item);
    return QERef<QEField>(&TRY(getTable(older->second.table))->addField(older->second.name, QEType::dateTime));
}

KTCode OlderQueryConverter::addLink(const PreQEQueryFile::Link& link)
{
    TRY(getTable(link.fromTable));
    TRY(getTable(link.toTable));
    const DBJoin join = mapOlderLinkType(link.linkType);
    for (std::size_t i = 0; i < std::min(link.fromFields.size(), link.toFields.size()); ++i) {
        QETableField* from = TRY(getField(link.fromFields[i]));
        QETableField* to = TRY(getField(link.toFields[i]));
        m_query.addLink(plat::makeObject<QETableLink>(from, to, join.linkOperator, join.kind));
    }
    return success;
}

// With a summary among them, the rows are grouped by all other fields.
KTCode OlderQueryConverter::addResultFields()
{
    std::vector<QERef<QEField>> plainFields;
    for (const auto& [tableNumber, table] : m_file.reportTables) {
        for (const auto& [number, item] : table.items) {
            QERef<QEField> field = TRY(getFieldOf(item));
            if (item.summary != 0)
                field = plat::makeObject<QESummary>(TRY(mapSummaryOperation(item)), field);
            else
                plainFields.push_back(field);
            m_query.addResultField(field);
        }
    }
    if (plainFields.size() < m_query.getResultFields().size()) {
        for (const QERef<QEField>& field : plainFields)
            m_query.addGroupField(field);
    }
    if (m_query.getResultFields().empty())
        addResultColumnFields(*m_definition.tables.front());
    return success;
}

plat::Variant OlderQueryConverter::convertOperand(const KTString& text, const QEField& field) const
{
    for (QEParameter* parameter : m_definition.tables.front()->getParameters()) {
        if (text == u"{?" + parameter->getName() + u"}")
            return QEVariantOf(*parameter);
    }
    return QEReadText(text, field.getType());
}

KTCode OlderQueryConverter::addCondition(const PreQEQueryFile::Selection& older, QESelection& parent)
{
    using enum OlderComparison;
    if (!older.item)
        return refuseOlderQuery();
    const QERef<QEField> field = TRY(getComparedField(*older.item));
    std::vector<plat::Variant> values;
    for (const KTString& text : older.values)
        values.push_back(convertOperand(text, *field));
    auto compare = [&](QEComparison comparison, plat::Variant value) {
        return plat::makeObject<QESelection>(field, comparison, std::move(value));
    };

    const OlderComparison comparison {older.comparison};
    auto plain = std::ranges::find(plainComparisons, comparison, &std::pair<OlderComparison, QEComparison>::first);
    if (plain != std::end(plainComparisons)) {
        parent.add(compare(plain->second, plat::SafeArray(std::move(values))));
    } else if ((comparison == between || comparison == notBetween) && values.size() >= 2) {
        const bool isInside = comparison == between;
        auto range = plat::makeObject<QESelection>(isInside ? QESelection::Kind::all : QESelection::Kind::any);
        range->add(compare(isInside ? QEComparison::greaterOrEqual : QEComparison::less, values[0]));
        range->add(compare(isInside ? QEComparison::lessOrEqual : QEComparison::greater, values[1]));
        parent.add(range);
    } else if (comparison != anyValue && comparison != unrestricted) {
        return refuseOlderQuery();
    }
    return success;
}

KTResult<QEQueryDefinition> OlderQueryConverter::convert()
{
    constexpr std::uint32_t ascending = 0;
    constexpr std::uint32_t unsorted = 2;
    m_query.getOptions().isDistinct = m_file.isDistinct;
    if (!m_file.sqlText.isEmpty()) {
        // A statement that names an unknown parameter is left out, so that the report still opens.
        const bool isComplete = namesOnlyPrompts(m_file.sqlText);
        QETable& command = *m_definition.tables.emplace_back(
            m_connection->makeCommandTable(QEQueryDefinition::tableName, isComplete ? m_file.sqlText : KTString()));
        if (isComplete) {
            addResultColumnFields(command);
            addParameters(command);
        }
        return std::move(m_definition);
    }

    for (const PreQEQueryFile::QueryTables* tables : {&m_file.baseTables, &m_file.reportTables}) {
        for (const auto& [number, table] : *tables) {
            if (m_file.tables.contains(table.table))
                TRY(getTable(table.table));
        }
    }
    if (m_definition.tables.empty())
        return refuseOlderQuery();
    addParameters(*m_definition.tables.front());
    for (const auto& [number, link] : m_file.links)
        TRY(addLink(link));
    TRY(addResultFields());
    for (const auto& [number, sort] : m_file.sortFields) {
        if (sort.direction != unsorted)
            m_query.addSort(TRY(getFieldOf(sort.item)),
                sort.direction == ascending ? QESortOrder::ascending : QESortOrder::descending);
    }
    auto selection = plat::makeObject<QESelection>(QESelection::Kind::all);
    for (const auto& [number, condition] : m_file.selections)
        TRY(addCondition(condition, *selection));
    m_query.setSelection(selection);
    return std::move(m_definition);
}

} // namespace

KTResult<QEQueryDefinition> convertOlderQuery(TLVDescriptor& stream, QERoot& root)
{
    const PreQEQueryFile file = TRY(PreQEQueryFile::read(stream));
    return OlderQueryConverter(file, root).convert();
}

KTResult<QEQueryDefinition> makeQueryDefinitionFromFile(const KTString& path, QERoot& root)
{
    const KTString extension(plat::splitPath(path).extension);
    if (!extension.equalsNoCase(u".qry") && !extension.equalsNoCase(u".tmp"))
        return KTRStoreError(codes::notImplemented);
    TLVDescriptor stream;
    TRY(OpenTLVFile(path, plat::access::denyWrite, stream));
    return convertOlderQuery(stream, root);
}
