#pragma once

#include "automation/database/DBComHelpers.h"

class CMConnectionProperties;
class CMDatabaseFieldDefinitions;
class RDDatabaseFieldDefinition;

// A copy of a table's qualifiers.
class CMTableQualifiers : public KTDualObject {
public:
    explicit CMTableQualifiers(std::vector<KTString> names)
        : m_names(std::move(names))
    {
    }

    KTCode check(VCOMGuard) const { return success; }
    Ref<KTCollection> getNewEnum() { return VCOMCollection::enumerate(*this); }
    std::size_t getCount() const { return m_names.size(); }
    KTResult<KTString> getItem(std::int32_t position) const;

private:
    std::vector<KTString> m_names;
};

// The base of objects that refer to a table by its position. Their members fail with badIndex while no table is there.
template <typename Base>
class DBComTablePart : public DBComPart<Base> {
public:
    DBComTablePart(DBDatabaseDefinition& database, std::size_t index)
        : DBComPart<Base>(database)
        , m_index(index)
    {
    }

    KTCode check(VCOMGuard guard) const
    {
        TRY(DBComPart<Base>::check(guard));
        return m_index < this->getDatabase().getNTables() ? success : refusals::badIndex;
    }

protected:
    DBDatabaseTable& getTable() const { return *this->getDatabase().getTable(m_index); }

    const std::size_t m_index;
};

// The host's DatabaseTable object.
class CMDatabaseTable : public DBComTablePart<VCOMDualWrapper> {
public:
    using DBComTablePart::DBComTablePart;
    static Ref<CMDatabaseTable> create(DBDatabaseDefinition&, std::size_t index);

    KTString getName() const { return getTable().getName(); }
    KTCode setName(std::u16string_view);
    Ref<CMDatabaseFieldDefinitions> getFields() const;
    Ref<CMTableQualifiers> getQualifiers() const;
    void checkDifferences(std::int32_t& differences, Variant&) const { differences = vxTDOK; }

    KTString getLocation() const;
    KTString getSubLocation() const;
    KTCode setLocation(std::u16string_view location) { return setTableLocation(location, u"", u""); }
    KTCode setTableLocation(
        std::u16string_view location, std::u16string_view subLocation, std::u16string_view connectBuffer);
    KTCode setPrivateData(std::int32_t dataTag, const Variant& data);
    KTCode setDataSource(const Variant& data, const Variant& dataTag);

    KTString getDllName() const { return getTable().getDllName(); }
    void setDllName(std::u16string_view);
    KTString getDecriptiveName() const { return getTable().getDescriptiveName(); }
    VXDatabaseType getDatabaseType() const { return getTable().canShowSqlQuery() ? vxSQLDatabase : vxStandardDatabase; }
    KTString getConnectBufferString() const { return getConnection().getConnectBuffer(); }
    void setConnectBufferString(std::u16string_view);
    Ref<CMConnectionProperties> getConnectionProperties() const;

    KTResult<KTString> getLogOnServerName() const
    {
        return TRY(getDatabase().logon.getTableLogOnInfo(m_index)).names.server;
    }
    KTResult<KTString> getLogOnDatabaseName() const
    {
        return TRY(getDatabase().logon.getTableLogOnInfo(m_index)).names.database;
    }
    KTResult<KTString> getLogOnUserID() const { return TRY(getDatabase().logon.getTableLogOnInfo(m_index)).names.user; }
    KTString getSessionUserID() const { return getConnection().getSessionUserId(); }
    KTCode setLogOnInfo(
        std::u16string_view server, const Variant& database, const Variant& user, const Variant& password);
    KTCode setSessionInfo(std::u16string_view user, std::u16string_view password);
    bool testConnectivity();

private:
    DBConnectionInfo getConnection() const { return getTable().getConnectionInfo(); }
};

// The columns of a table, or those on one side of a link.
class CMDatabaseFieldDefinitions : public DBComTablePart<VCOMCollection> {
public:
    using Columns = std::optional<std::vector<std::int32_t>>; // indexes in the table; all columns if there is no list

    CMDatabaseFieldDefinitions(DBDatabaseDefinition&, std::size_t tableIndex, Columns);
    static Ref<CMDatabaseFieldDefinitions> create(DBDatabaseDefinition&, std::size_t tableIndex, Columns = {});

    std::size_t getCount() const { return m_columns ? m_columns->size() : getTable().getFieldCount(); }
    KTResult<RDDatabaseFieldDefinition*> getItem(std::int32_t position) const;
    KTResult<RDDatabaseFieldDefinition*> getItemByName(std::u16string_view) const;
    Ref<CMDatabaseTable> getParent() const { return CMDatabaseTable::create(getDatabase(), m_index); }

private:
    KTResult<DBDatabaseField> getColumn(std::size_t index) const;
    KTResult<RDDatabaseFieldDefinition*> getField(const DBDatabaseField&) const;

    const Columns m_columns;
};
