/*
 * Looks up the columns of a database table, finds its relatives in a hierarchical source and
 * prepares requests to add further tables. Columns are wrapped in DBDatabaseField objects on
 * demand and nothing is kept, so each call sees the engine's current fields. Parents and children
 * are told from the "/" in the tables' locations alone. The fill functions return a connection
 * text together with what to add, and isValid tells whether the latter names enough.
 */
#include "data/tables/DBDatabaseTable.h"

#include "data/DBDatabaseDefinition.h"
#include "data/connections/DBLogOn.h"
#include "platform/files/Path.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"

// --- Fields

std::optional<DBDatabaseField> DBDatabaseTable::getFieldAt(std::size_t index) const
{
    if (index >= getFieldCount())
        return std::nullopt;
    return DBDatabaseField(*m_owner, *m_table->getFields()[index]);
}

std::optional<DBDatabaseField> DBDatabaseTable::findField(KTString name) const
{
    // The exact name goes first, so a column whose name really has spaces at its ends is still
    // found.
    QETableField* field = m_table->findField(name);
    if (!field) {
        name.trim();
        field = m_table->findField(name);
    }
    return field ? std::optional(DBDatabaseField(*m_owner, *field)) : std::nullopt;
}

std::vector<DBDatabaseField> DBDatabaseTable::getAllFields() const
{
    std::vector<DBDatabaseField> fields;
    for (QETableField* field : m_table->getFields())
        fields.emplace_back(*m_owner, *field);
    return fields;
}

std::int32_t DBDatabaseTable::getFieldIndex(const DBDatabaseField& field) const
{
    const std::span<QETableField* const> fields = m_table->getFields();
    // Compares addresses, so a field of the same name in another table isn't found and gives -1.
    auto found = std::ranges::find(fields, &field.getEngineField());
    return found == fields.end() ? -1 : static_cast<std::int32_t>(found - fields.begin());
}

std::vector<RDDatabaseFieldDefinition*> DBDatabaseTable::getReportFields() const
{
    std::vector<RDDatabaseFieldDefinition*> fields;
    for (auto* field : m_owner->getOwner().getFieldManager().getFields<RDDatabaseFieldDefinition>()) {
        const DBDatabaseField* column = DBDatabaseField::of(*field);
        // Fields without a column are skipped, and the engine's table is compared by address, so
        // two tables of the same name stay apart.
        if (column && &column->getEngineTable() == m_table.get())
            fields.push_back(field);
    }
    return fields;
}

bool DBDatabaseTable::isUsed() const { return std::ranges::any_of(getReportFields(), &RDFieldDefinition::isUsed); }

// --- Hierarchical sources

static bool liesBelow(const KTString& location, const KTString& above, DBDatabaseTable::Relation relation)
{
    // The added "/" keeps "ab/c" from lying below "a". For a direct relation no further "/" may
    // follow: below "a", "a/b" is direct and "a/b/c" isn't.
    return location.startsWith(above + u"/", KTCase::exact)
        && (relation == DBDatabaseTable::Relation::any || location.find(u"/", above.getCharCount() + 1) < 0);
}

// Splits "a/connection/b" into "a/b" and "connection". A location with fewer than three segments stays whole.
static std::pair<KTString, KTString> cutLocationSegment(const KTString& location)
{
    const std::int32_t first = location.find(u"/");
    const std::int32_t second = first < 0 ? first : location.find(u"/", first + 1);
    // An empty second value says that there was no segment to cut.
    if (second < 0)
        return {location, {}};
    // In "a/connection/b" the slashes are at 1 and 12, so "a" and "/b" are joined and the 10
    // characters from 2 on are the segment.
    return {location.left(first) + location.mid(second), location.mid(first + 1, second - first - 1)};
}

// With the drivers that we have, a "/" belongs to a table's name.
bool DBDatabaseTable::isOfHierarchy() const { return !m_owner->getEngineRoot().findDriver(getDllName()); }

// Compares locations without their second segment, so "a/connection/b" is directly below "a". The
// first table in the list that fits is returned, or null.
DBDatabaseTable* DBDatabaseTable::findParentTable(Relation relation) const
{
    if (!isOfHierarchy())
        return nullptr;
    auto [own, ownSegment] = cutLocationSegment(getLocation());
    for (const auto& table : m_owner->getTableList()) {
        auto [other, otherSegment] = cutLocationSegment(table->getLocation());
        // Tables of different connections aren't related. A shorter location has no segment and
        // may belong to any of them.
        if (!ownSegment.isEmpty() && !otherSegment.isEmpty() && ownSegment != otherSegment)
            continue;
        // With Relation::any only a table at the top, without a "/" of its own, is accepted
        // instead of the nearest one.
        if (liesBelow(own, other, relation) && (relation == Relation::direct || other.find(u"/") < 0))
            return table.get();
    }
    return nullptr;
}

std::vector<DBDatabaseTable*> DBDatabaseTable::getChildTables(Relation relation) const
{
    std::vector<DBDatabaseTable*> children;
    for (const auto& table : m_owner->getTableList()) {
        // Locations are compared whole here, with the second segment in place.
        if (isOfHierarchy() && liesBelow(table->getLocation(), getLocation(), relation))
            children.push_back(table.get());
    }
    return children;
}

// --- Requests to add a table

bool DBTableAddInfo::isValid() const
{
    // A command needs its text or an object and is settled here, so its location isn't looked at.
    if (kind == QETableKind::command)
        return !commandText.isEmpty() || commandObject;
    // Relies on the order of the enumeration's values. An empty location is enough if all tables
    // are wanted.
    return kind >= QETableKind::table && kind < QETableKind::command && (!location.isEmpty() || allTables);
}

KTString makeConnectBufferEntry(std::u16string_view name, const KTString& value)
{
    return KTString(name) + u"=" + QEQuoteConnectionValue(value);
}

DBTableRequest fillFileTableAddInfo(const KTString& path, const KTString& tableName)
{
    const bool isBareName = plat::splitPath(path).name == path.string();
    // A file name without a folder also serves as the table's name. For "data/orders.csv" without
    // a table name the location stays empty, which is valid because of allTables.
    const KTString& name = tableName.isEmpty() && isBareName ? path : tableName;
    return {makeConnectBufferEntry(db::dataFile, path), {.location = name, .allTables = true}};
}

// Puts the logon's own connection string first and then adds an entry for each value that is set,
// each closed by a semicolon.
DBTableRequest fillTableAddInfo(
    const DBServerLogon& logon, const KTString& location, QETableKind kind, plat::Ref<plat::IUnknown> object)
{
    KTString buffer = logon.connectionString.isEmpty() ? KTString() : logon.connectionString + u";";
    // Holds references to the logon's values, which must stay alive until the loop below is done.
    const std::pair<std::u16string_view, const KTString&> entries[] = {
        {db::serverType, logon.serverType},
        {db::serverName, logon.serverName},
        {db::databaseName, logon.databaseName},
        {db::userId, logon.userId},
        {db::password, logon.password},
    };
    for (const auto& [name, value] : entries) {
        if (!value.isEmpty())
            buffer += makeConnectBufferEntry(name, value) + u";";
    }
    // An object makes it a command, whatever kind was passed.
    return {buffer, {.kind = object ? QETableKind::command : kind, .location = location, .commandObject = object}};
}
