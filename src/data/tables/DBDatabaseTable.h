#pragma once

#include "data/connections/DBConnectionInfo.h"
#include "data/tables/DBDatabaseField.h"

// A table, view, stored procedure or command of a report. Copies refer to the same table of the query engine.
class DBDatabaseTable {
public:
    DBDatabaseTable(DBDatabaseDefinition& owner, QERef<QETable> table)
        : m_owner(&owner)
        , m_table(std::move(table))
    {
    }

    DBDatabaseDefinition& getOwner() const { return *m_owner; }
    QETable& getEngineTable() const { return *m_table; }
    bool isSameTable(const DBDatabaseTable& other) const { return m_table == other.m_table; }

    // --- Names
    const KTString& getName() const { return m_table->getName(); } // the alias; see DBDatabaseDefinition::renameTable
    KTString getDisplayName() const { return chooseDisplayName(getName(), m_table->getDescription()); }
    const KTString& getLocation() const { return m_table->getLocation(); } // its name in the database
    KTString getQualifiedName() const { return m_table->getPlaceOn(m_table->getConnection()).getQualifiedName(); }
    KTString getSubLocation() const { return getQualifiedName(); } // by which it is looked up in another database
    std::vector<KTString> getQualifiers() const { return m_table->getPlaceOn(m_table->getConnection()).qualifiers; }

    // --- Kind and connection
    QETableKind getKind() const { return m_table->getKind(); }
    bool isStoredProcedure() const { return getKind() == QETableKind::procedure; }
    bool isCommand() const { return getKind() == QETableKind::command; }
    bool needsConnection() const { return !isCommand() || !m_table->getCommandText().isEmpty(); }
    DBConnectionInfo getConnectionInfo() const { return DBConnectionInfo(&m_table->getConnection()); }
    const KTString& getDllName() const { return m_table->getConnection().getDriverName(); }
    KTString getDescriptiveName() const { return getConnectionInfo().getServerType(); }
    bool canShowSqlQuery() const { return getConnectionInfo().hasCapability(u"Can Show Sql Query"); }

    // --- Fields
    std::size_t getFieldCount() const { return m_table->getFields().size(); }
    std::optional<DBDatabaseField> getFieldAt(std::size_t index) const; // in the table's own order
    std::optional<DBDatabaseField> findField(KTString name) const;
    std::vector<DBDatabaseField> getAllFields() const; // in the table's own order
    std::int32_t getFieldIndex(const DBDatabaseField&) const; // -1 for a field of another table
    // Returns the report's field definitions for columns of this table, used or not.
    std::vector<RDDatabaseFieldDefinition*> getReportFields() const;
    bool isUsed() const; // whether the report uses one of them

    // --- Hierarchical sources. A table lies below another if its location begins with the other's and "/". Only
    // outside drivers have such tables.
    enum class Relation { direct, any };
    // Returns the table directly above this one, or with `any` the topmost one. Null if the report has none.
    DBDatabaseTable* findParentTable(Relation) const;
    std::vector<DBDatabaseTable*> getChildTables(Relation) const;

    // --- For designers
    std::vector<DBDatabaseField> getFields() const; // sorted by name if the setting "SortFieldNames" is on

private:
    bool isOfHierarchy() const;

    DBDatabaseDefinition* m_owner;
    QERef<QETable> m_table;
};

// Describes a table that is to be added to a report.
struct DBTableAddInfo {
    QETableKind kind = QETableKind::table;
    KTString alias; // empty: it is derived from the location
    KTString location;
    KTString commandText;
    plat::Ref<plat::IUnknown> commandObject; // a recordset or command object of the host
    bool allTables = false; // with an empty location: all tables of the database

    bool isValid() const;
};

// The arguments of DBDatabaseDefinition::addTable, from those of a host.
struct DBTableRequest {
    KTString connectBuffer;
    DBTableAddInfo info;
};
struct DBServerLogon;
DBTableRequest fillFileTableAddInfo(const KTString& path, const KTString& tableName);
// `kind` is `table` or `procedure`; with an object it becomes `command`. The logon's driver name isn't used.
DBTableRequest fillTableAddInfo(
    const DBServerLogon&, const KTString& location, QETableKind kind, plat::Ref<plat::IUnknown> object = {});
// Returns "name=value", with the value quoted if a connect buffer needs that.
KTString makeConnectBufferEntry(std::u16string_view name, const KTString& value);
