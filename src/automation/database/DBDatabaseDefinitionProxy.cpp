/*
 * Carries out the host's calls on a report's database. Logging on and off is forwarded to the
 * Application object, which is reached through the report. Methods that change tables or
 * connections check their arguments, change the definition, and only then notify the host, so a
 * failed step returns its code before any notification. Texts for a command may come as strings or
 * as objects that have a suitable property.
 */
#include "automation/database/DBDatabaseDefinitionProxy.h"

#include "automation/database/CMDatabaseTables.h"
#include "automation/database/CMTableLinks.h"
#include "interfaces/IApplication.h"
#include "interfaces/IDatabaseFront.h"
#include "ktlib/automation/KTVariant.h"
#include "platform/com/VariantConversion.h"
#include "print/datasource/manager/DSVerifyDatabase.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

void registerDatabaseProxy() { registerProxy<DBDatabaseDefinitionProxy, IDatabaseFront>(); }

Ref<CMDatabaseTables> DBDatabaseDefinitionProxy::getTables() { return CMDatabaseTables::create(getObject()); }

Ref<CMTableLinks> DBDatabaseDefinitionProxy::getLinks() { return CMTableLinks::create(getObject()); }

// --- Logging on

KTResult<Ref<IApplication>> DBDatabaseDefinitionProxy::getApplication() const
{
    Ref<IApplication> application;
    // The way leads from the report through its IReport interface, and a failure to get the
    // application ends the logon call before anything is tried.
    TRY(toCode(getReport()->getInterface<IReport>()->get_Application(application)));
    return application;
}

KTCode DBDatabaseDefinitionProxy::logOnServer(std::u16string_view driver, std::u16string_view server,
    const Variant& database, const Variant& user, const Variant& password)
{
    // The optional arguments go on as they came. They aren't read or checked in this class, so
    // their refusal is left to the application.
    return passOn(TRY(getApplication())->LogOnServer(driver, server, database, user, password));
}

KTCode DBDatabaseDefinitionProxy::logOffServer(std::u16string_view driver, std::u16string_view server,
    const Variant& database, const Variant& user, const Variant& password)
{
    return passOn(TRY(getApplication())->LogOffServer(driver, server, database, user, password));
}

KTCode DBDatabaseDefinitionProxy::logOnServerEx(std::u16string_view driver, std::u16string_view server,
    const Variant& database, const Variant& user, const Variant& password, const Variant& serverType,
    const Variant& connectionString)
{
    return passOn(
        TRY(getApplication())->LogOnServerEx(driver, server, database, user, password, serverType, connectionString));
}

KTCode DBDatabaseDefinitionProxy::logOnServerWithPrivateInfo(std::u16string_view driver, const Variant& privateInfo)
{
    return passOn(TRY(getApplication())->LogOnServerWithPrivateInfo(driver, privateInfo));
}

// --- Tables

KTCode DBDatabaseDefinitionProxy::setDataSource(const Variant& data, const Variant& dataTag, const Variant& tableNumber)
{
    // A missing number means position 1. The position is checked against the number of tables
    // below, before any data source is touched.
    const std::int32_t number = TRY(readOptionalInteger(tableNumber, 1));
    const std::int32_t tag = TRY(readOptionalInteger(dataTag, dataObjectTag));
    return setDatabaseDataSource(getObject(), TRY(indexOfPosition(number, getObject().getNTables())), tag, data);
}

KTCode DBDatabaseDefinitionProxy::verify()
{
    const bool mayPrompt = TRY(isParameterPromptingEnabled(getObject()));
    // The check is quiet unless the report is set to prompt for field mapping, and parameters are
    // kept exactly when prompting for them is off.
    TRY(verifyDatabase(getDefinition(),
        {.isQuiet = getObject().fieldMappingType != vxPromptFieldMapping, .keepParameters = !mayPrompt}));
    reportChanged(getObject(), RDChange::tables);
    return success;
}

KTCode DBDatabaseDefinitionProxy::addOLEDBSource(std::u16string_view connectionString, std::u16string_view tableName)
{
    // A null string counts as empty here too, so it needs no test of its own.
    if (connectionString.empty() || tableName.empty())
        return refusals::invalidArgument;
    DBDatabaseDefinition& database = getObject();
    // The connection string gets a closing semicolon: "A=1" is passed on as "A=1;".
    TRY(database.addTable(u"OLE DB", KTString(connectionString) + u";", {.location = tableName}));
    reportChanged(database, RDChange::tables);
    return success;
}

// Returns the text that was given, or the named property of the object that was given.
static KTResult<KTString> readTextOrProperty(const Variant& given, std::u16string_view property)
{
    if (isStringVariant(given))
        return variantToString(given);
    IDispatch* object = variantToDispatch(given);
    // An object variant that holds no object gives invalidArgument, and a value that is neither
    // text nor object, such as a number, gives typeMismatch.
    if (!object)
        return isDispatchVariant(given) ? refusals::invalidArgument : refusals::typeMismatch;
    Variant value;
    // The error names the property that couldn't be read, so the host can see what its object
    // lacks.
    if (const KTCode code = toCode(callByName(*object, property, plat::CallKind::get, {}, &value)); code.failed())
        return refuse(code, codes::noSuchItem, property);
    // A property may return another type than a string, so the value is converted in place before
    // it is read as text.
    TRY(toCode(changeType(value, plat::vt::bstr)));
    return variantToString(value);
}

KTCode DBDatabaseDefinitionProxy::addADOCommand(const Variant& connectionGiven, const Variant& command)
{
    // Both texts are read before the database is touched, so a bad argument leaves the report as
    // it was.
    const KTString connectionString = TRY(readTextOrProperty(connectionGiven, u"ConnectionString"));
    const KTString commandText = TRY(readTextOrProperty(command, u"CommandText"));

    DBDatabaseDefinition& database = getObject();
    // The variable is const and its setters still work, so it acts as a handle: they change what
    // it refers to, not the variable.
    const DBConnectionInfo connection = database.makeConnectionInfo();
    connection.setDllName(db::adoDriver);
    connection.setConnectBuffer(connectionString);
    const DBTableAddInfo info {.kind = QETableKind::command, .alias = u"ado", .commandText = commandText};
    TRY(database.addTableThroughConnection(connection, info));
    reportChanged(database, RDChange::tables);
    return success;
}

// --- Connections

KTString DBDatabaseDefinitionProxy::getDictionaryLocation() const
{
    // Only the first table's connection is asked. Without one the result is an empty string, not
    // an error.
    const std::optional<DBConnectionInfo> connection = getObject().logon.getFirstTableConnectionInfo();
    return connection ? connection->getAttributeValue(db::dictionaryLocation) : KTString();
}

KTCode DBDatabaseDefinitionProxy::setDictionaryLocation(std::u16string_view location)
{
    // Null is refused, but an empty location is accepted and stored like any other.
    TRY(requireTexts({location}));
    if (const std::optional<DBConnectionInfo> connection = getObject().logon.getFirstTableConnectionInfo())
        connection->setAttributeValue(db::dictionaryLocation, location);
    announceNewLocation(getObject());
    return success;
}

KTCode DBDatabaseDefinitionProxy::convertDatabaseDriver(std::u16string_view driver, bool verifiesNow)
{
    // Unlike verify(), this check is never quiet and covers the whole. It is handed over as a
    // callback, so that the definition can run it as part of the conversion. The nullptr below
    // becomes an empty std::function, which stands for no check.
    auto verify = [this] { return verifyDatabase(getDefinition(), {.isQuiet = false, .isWhole = true}).code(); };
    TRY(getObject().convertDatabaseDriver(driver, verifiesNow ? std::function<KTCode()>(verify) : nullptr));
    // Needed for both branches, because only the first one calls reportChanged, which would mark
    // the report too.
    getReportDocument().SetModifiedFlag();
    // When the caller wants no check now, the option set below makes up for it by asking for one
    // at every print.
    if (verifiesNow)
        reportChanged(getObject(), RDChange::tables);
    else
        getDefinition().options.verifyOnEveryPrint = true;
    return success;
}
