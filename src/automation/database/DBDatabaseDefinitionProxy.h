/*
 * Declares the object through which a host works with a report's database: it gives access to the
 * tables and links, logs on and off, adds sources, verifies the tables and converts the driver. It
 * wraps a database definition and adds no data members, so what it changes is kept in the
 * definition and the report. registerDatabaseProxy() has to run before definitions can create it.
 */
#pragma once

#include "automation/base/VCOMBases.h"
#include "data/DBDatabaseDefinition.h"

struct IApplication;
class CMDatabaseTables;
class CMTableLinks;

// The host's Database object.
class DBDatabaseDefinitionProxy : public VCOMProxyOf<DBDatabaseDefinition> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    Ref<CMDatabaseTables> getTables();
    Ref<CMTableLinks> getLinks();

    KTCode logOnServer(std::u16string_view driver, std::u16string_view server, const Variant& database,
        const Variant& user, const Variant& password);
    KTCode logOffServer(std::u16string_view driver, std::u16string_view server, const Variant& database,
        const Variant& user, const Variant& password);
    KTCode logOnServerEx(std::u16string_view driver, std::u16string_view server, const Variant& database,
        const Variant& user, const Variant& password, const Variant& serverType, const Variant& connectionString);
    KTCode logOnServerWithPrivateInfo(std::u16string_view driver, const Variant& privateInfo);

    // A missing dataTag counts as dataObjectTag, and a missing tableNumber as 1.
    KTCode setDataSource(const Variant& data, const Variant& dataTag, const Variant& tableNumber);
    KTCode verify();
    KTCode addOLEDBSource(std::u16string_view connectionString, std::u16string_view tableName);
    KTCode addADOCommand(const Variant& connection, const Variant& command);
    // Empty when no table has a connection.
    KTString getDictionaryLocation() const;
    KTCode setDictionaryLocation(std::u16string_view);
    KTCode convertDatabaseDriver(std::u16string_view driver, bool verifiesNow);

private:
    KTResult<Ref<IApplication>> getApplication() const;
};

// Makes database definitions create this proxy. It is called once, when the module starts.
void registerDatabaseProxy();
