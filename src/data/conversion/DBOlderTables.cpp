/*
 * Turns the tables and links of an older report into objects of the query engine. The Btrieve
 * tables get their connections first, then the tables are converted one after another, and last
 * the links. That order matters: converting a table fills in a missing connection index and
 * appends one engine table, so a link finds the engine table at the same position as the older
 * one. The given info changes on the way, since connections are added and tables may be renamed.
 */
#include "data/conversion/DBOlderTables.h"

#include "data/conversion/DBOlderConnection.h"
#include "main/OptionGroups.h"
#include "platform/files/Path.h"

#include <ranges>
#include <set>

namespace {

// --- Connections

bool isBtrieveTable(const PreQETable& table) { return table.driver.equalsNoCase(u"WXEBTRV.DLL"); }

// Tables of one dictionary share a connection, whose database is the list of their names.
void groupBtrieveTables(PreQEDatabaseInfo& info)
{
    // The key is in lower case, so paths that differ in case alone count as one dictionary.
    auto getDictionary = [](const PreQETable& table) {
        KTString location = table.alternateLocation.value_or(table.location);
        location.makeLower();
        return location.string();
    };
    // The names are gathered in full before the first connection is added, since each connection
    // lists all names of its dictionary. The set sorts them and drops duplicates, so the tables
    // Orders and Customer both get "Customer;Orders;".
    std::map<std::u16string, std::set<std::u16string>> namesOfDictionary;
    for (const PreQETable& table : info.tables | std::views::filter(isBtrieveTable))
        namesOfDictionary[getDictionary(table)].insert(table.name.string());
    for (PreQETable& table : info.tables | std::views::filter(isBtrieveTable)) {
        KTString names;
        for (const std::u16string& name : namesOfDictionary[getDictionary(table)])
            names += name + u";";
        table.connectionIndex = info.addConnection(
            {{table.driver, table.alternateLocation.value_or(table.location), names, table.userId}, table.driver});
    }
}

// --- Names

// Returns what follows the last point, or the text in closing backquotes. The name of a file stays whole.
KTString getUnqualifiedName(const KTString& name, const KTString& serverType)
{
    std::u16string_view text = name;
    const bool isQuoted = text.ends_with(u'`');
    text.remove_suffix(isQuoted ? 1 : 0);
    // An unquoted name is searched without its last character, so a closing point separates
    // nothing. "db.dbo.Orders" gives "Orders", and so does "`db`.`Orders`", whose closing
    // backquote is already gone.
    const std::size_t separator = text.substr(0, name.view().size() - 1).rfind(isQuoted ? u'`' : u'.');
    if (separator == text.npos)
        return text;
    const KTString last = text.substr(separator + 1);
    // In "orders.dbf" the point belongs to a file name, so the text is returned whole.
    for (const std::u16string_view extension : {u"csv", u"txt", u"xls", u"dbf", u"db"}) {
        if (last.equalsNoCase(extension))
            return text;
    }
    const bool namesFiles = serverType == u"Local File System" || serverType == u"Exchange Folders/Address Book"
        || serverType == u"Outlook";
    return namesFiles ? KTString(text) : last;
}

// Takes "Proc(…)" and enclosing quotes away.
KTString getPlainLocation(const KTString& name, const DBConnectionInfo& connection)
{
    constexpr std::u16string_view wrapper = u"Proc(";
    constexpr std::u16string_view quotes = u"\"'`";
    std::u16string text = name.string();
    // The parenthesis is looked for after the wrapper has gone: "dbo.Proc(GetOrders)" becomes
    // "dbo.GetOrders)" and then "dbo.GetOrders".
    if (const std::size_t start = text.find(wrapper); start != text.npos) {
        text.erase(start, wrapper.size());
        if (const std::size_t end = text.find(u')'); end != text.npos && end > start)
            text.erase(end, 1);
    }
    if (text.find_first_of(quotes) == 0 && !connection.usesDriver(db::cubeDriver)) {
        text.erase(0, 1);
        // The closing quote may be of another kind than the opening one. After a lone quote
        // nothing is left to look at.
        if (!text.empty() && quotes.find(text.back()) != quotes.npos)
            text.pop_back();
    }
    return KTString(text);
}

// Returns the text of a command. Any other query text names the table instead.
KTString takeCommandText(PreQETable& table)
{
    // This may also change the table's name, objectName and isProcedure, so it must run before
    // those are used to derive anything.
    constexpr std::u16string_view commandMark = u"(C)";
    constexpr std::u16string_view objectMark = u"(O)";
    const KTString text = table.getQueryText();
    if (text.startsWith(commandMark, KTCase::ignore))
        return text.mid(commandMark.size());
    // Text that begins with select is a command even without the mark. Empty text leaves the table
    // as it is, so it can stay a procedure.
    if (text.isEmpty() || text.startsWith(u"select ", KTCase::ignore))
        return text;
    table.name = table.objectName = text.startsWith(objectMark, KTCase::ignore) ? text.mid(objectMark.size()) : text;
    table.isProcedure = false;
    return {};
}

// --- The parts of a table

void addOlderParameter(QETable& table, const PhysDbParamDescription& older)
{
    QEParameter& parameter = table.addParameter(older.name, valueTypeToEngineType(RDValueType {older.valueType}));
    QEPrompting& prompting = parameter.getPrompting();
    prompting.allowsNull = older.allowsNull;
    prompting.allowsMultiple = older.allowsMultipleValues;
    prompting.allowsDiscrete = older.allowsDiscreteValues;
    prompting.allowsRange = older.allowsRangeValues;
    // The parameter stays without a value when convertValue returns nothing, as it does for a null
    // or for several values.
    if (RDValueBytes value = older.convertValue(); !value.empty())
        parameter.setValue(valueToVariant(value.data(), older.getConvertedType()));
}

void addOlderIndexes(QETable& table, const PreQETable& older)
{
    std::vector<QEIndexInfo> indexes;
    for (const PreQEIndex& index : older.indexes) {
        QEIndexInfo& info = indexes.emplace_back(QEIndexInfo {.name = index.name.value_or(KTString())});
        for (const std::uint16_t position : index.fields) {
            if (position < older.fields.size())
                info.columns.push_back(older.fields[position].name);
        }
    }
    table.updateIndexes(indexes);
}

// --- The kinds of older drivers

bool isOlderFileDriver(const PreQEConnection& connection)
{
    return std::ranges::any_of(std::array {u"wxb", u"wxe", u"wxq", u"wxr"},
        [&](const char16_t* prefix) { return connection.logon.serverType.startsWith(prefix, KTCase::ignore); });
}

// A driver matches if its name starts with a generation directly followed by a server, as
// "p2sodbc.dll" does with p2s and odbc.
bool isOlderServerDriver(const PreQEConnection& connection)
{
    constexpr std::u16string_view generations[] = {u"wxs", u"wxd", u"p2s", u"pds"};
    constexpr std::u16string_view servers[] = {
        u"db2", u"ifmx", u"sql", u"syb10", u"ora7", u"odbc", u"oledb", u"baan", u"bnirt", u"mscrm", u"rfc"};
    return std::ranges::any_of(generations, [&](std::u16string_view generation) {
        return std::ranges::any_of(servers, [&](std::u16string_view server) {
            return connection.driver.startsWith(KTString(generation) + server, KTCase::ignore);
        });
    });
}

// Must be given the tables in the order of m_info.tables, and all of them before the first link.
// It keeps references to the info, the root and the result, which have to outlive it.
class OlderTableConverter {
public:
    OlderTableConverter(PreQEDatabaseInfo& info, QERoot& root, DBOlderTables& result)
        : m_info(info)
        , m_root(root)
        , m_result(result)
    {
    }

    void convertOlderTable(PreQETable&);
    KTCode convertOlderLink(const PreQELink&);

private:
    const PreQEConnection& getOlderConnection(const PreQETable& table) const
    {
        return m_info.connections[*table.connectionIndex];
    }
    // Works by address: the table has to be an element of m_info.tables, not a copy. The third
    // table lies 2 elements from the start and so gives m_result.tables[2].
    QETable& getEngineTable(const PreQETable& table) const { return *m_result.tables[&table - m_info.tables.data()]; }
    DBConnectionInfo getConnection(std::size_t index);
    DBJoin chooseJoin(const PreQELink&, const PreQETable& from, const PreQETable& to);

    PreQEDatabaseInfo& m_info;
    QERoot& m_root;
    DBOlderTables& m_result;
    std::map<std::size_t, DBConnectionInfo> m_connections;
};

DBConnectionInfo OlderTableConverter::getConnection(std::size_t index)
{
    // The check comes first because the arguments of emplace, and so the conversion, would be
    // evaluated even for an index already present.
    if (!m_connections.contains(index))
        m_connections.emplace(index, convertOlderConnection(m_info.connections[index], m_root));
    return m_connections.at(index);
}

void OlderTableConverter::convertOlderTable(PreQETable& older)
{
    // This has to be settled before the connection index is filled in below, which would make it
    // false.
    bool isFile = !older.connectionIndex && !older.alternateLocation && older.location.isEmpty();
    if (!older.connectionIndex) {
        KTString location = isFile ? older.folder + older.name : older.alternateLocation.value_or(older.location);
        older.connectionIndex = m_info.addConnection({{older.driver, location, {}, older.userId}, older.driver});
    }
    const DBConnectionInfo connection = getConnection(*older.connectionIndex);
    if (older.objectName == u"rdo" && connection.usesDriver(db::adoDriver))
        connection.setDllName(u"odbc");
    const KTString& serverType = getOlderConnection(older).logon.serverType;
    isFile |= serverType == u"Active Data (Field Definitions Only)";

    const KTString command = takeCommandText(older);
    KTString name = getUnqualifiedName(older.name, serverType);
    KTString location = getPlainLocation(older.name, connection);
    if (older.alternateLocation && isBtrieveTable(older))
        location = name = older.objectName;
    else if (isFile)
        location = name = KTString(plat::splitPath(older.name).name);

    // A command text outweighs the procedure flag, which takeCommandText clears when the query
    // text merely names a table.
    const QETableKind kind = !command.isEmpty() ? QETableKind::command
        : older.isProcedure                     ? QETableKind::procedure
                                                : QETableKind::table;
    const KTString& alias = !older.alias.isEmpty() ? older.alias
        : !older.objectName.isEmpty()              ? older.objectName
                                                   : name;
    auto converted = plat::makeObject<QETable>(&connection.getConnection(), alias, QETableInfo {.kind = kind});
    converted->setLocation(location);
    converted->setExtraText(older.subLocation);
    converted->setCommandText(command);
    // convertOlderLink takes a target field by its position in older.fields, so the order must be
    // kept.
    for (const PreQEField& field : older.fields)
        addOlderField(*converted, field);
    for (const PhysDbParamDescription& parameter : older.parameters)
        addOlderParameter(*converted, parameter);
    addOlderIndexes(*converted, older);
    m_result.tables.push_back(std::move(converted));
}

// Only a server joined by the link's type. Other drivers looked the partners of each record up, and kept it without.
DBJoin OlderTableConverter::chooseJoin(const PreQELink& link, const PreQETable& from, const PreQETable& to)
{
    constexpr QEJoin lookups[] = {QEJoin::lookupParallel, QEJoin::lookupProduct, QEJoin::lookupSeries};
    const PreQEConnection& source = getOlderConnection(from);
    const DBServerLogonRecord& target = getOlderConnection(to).logon;
    const bool crossesServers =
        source.logon.serverType != target.serverType || source.logon.serverName != target.serverName;
    DBJoin join = mapOlderLinkType(link.linkType);
    // With driver "p2sodbc.dll", server type "ODBC" and both tables on one server, the link's own
    // type stays; a different server name makes it a left outer join. The operator is kept either
    // way.
    if (!getDatabaseOptionGroup().dontChangeJoinType
        && (isOlderFileDriver(source) || crossesServers || !isOlderServerDriver(source)))
        join.kind = QEJoin::leftOuter;
    if (!isOlderFileDriver(source) || link.lookupType >= std::size(lookups))
        return join;

    // The way of looking up matters once a table has several targets, and then holds for all of them.
    for (const QERef<QETableLink>& sibling : m_result.links) {
        // The list holds just the links made earlier. If Orders to Customer is there as a left
        // outer join and Orders to Product now comes with lookupType 1, both become lookupProduct.
        // Further field pairs with the same target don't count as a second one.
        if (&sibling->getFromTable() == &getEngineTable(from) && &sibling->getToTable() != &getEngineTable(to)) {
            join.kind = lookups[link.lookupType];
            sibling->setJoin(join.kind);
        }
    }
    return join;
}

KTCode OlderTableConverter::convertOlderLink(const PreQELink& link)
{
    const PreQETable* from = m_info.findTable(link.fromTable);
    const PreQETable* to = m_info.findTable(link.toTable);
    if (!from || !to)
        return refuseOlderRecords();
    const DBJoin join = chooseJoin(link, *from, *to);
    for (std::size_t i = 0; i < link.fromFields.size(); ++i) {
        const std::vector<std::uint16_t>& indexes = link.indexOfField;
        // With indexOfField {2, 5} and three fields, the indexes are 2, 5 and 5: the last entry
        // serves for the rest. Without entries, all fields use link.index.
        const std::size_t index = indexes.empty() ? link.index : indexes[std::min(i, indexes.size() - 1)];
        QETableField* source = getEngineTable(*from).findField(link.fromFields[i]);
        if (!source || index >= to->indexes.size() || to->indexes[index].fields.empty())
            return refuseOlderRecords();
        const std::vector<std::uint16_t>& key = to->indexes[index].fields;
        // The link's fields go along the key of the index, and those beyond its end take the first
        // key field: key {4, 1} gives positions 4, 1 and 4. An empty key was refused above, so
        // key[0] exists.
        const std::size_t position = key[i < key.size() ? i : 0];
        if (position >= to->fields.size())
            return refuseOlderRecords();
        m_result.links.push_back(plat::makeObject<QETableLink>(
            source, getEngineTable(*to).getFields()[position], join.linkOperator, join.kind));
    }
    return success;
}

} // namespace

DBOlderTables DBOlderTables::convert(PreQEDatabaseInfo& info, QERoot& root)
{
    DBOlderTables result;
    OlderTableConverter converter(info, root, result);
    // This must run before the tables are converted, because convertOlderTable gives a table that
    // still lacks a connection one without the list of names.
    groupBtrieveTables(info);
    for (PreQETable& table : info.tables)
        converter.convertOlderTable(table);
    for (const PreQELink& link : info.links) {
        if (const KTCode code = converter.convertOlderLink(link); code.failed())
            result.linkFailure = code;
    }
    return result;
}
