/*
 * Reads and checks optional arguments for the database objects, and tells the report when its
 * database has changed. The readers give back either a value or a refusal, which TRY passes up to
 * the caller. Changes are made first and announced afterwards, through the document that owns the
 * definition.
 */
#include "automation/database/DBComHelpers.h"

#include "data/tables/DBTableLocation.h"
#include "interfaces/IReport.h"
#include "ktlib/automation/KTVariant.h"
#include "messages/database.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

RDReportDocument& getDocumentOf(const DBDatabaseDefinition& database)
{
    return database.getOwner().getReportDocument();
}

KTCode requireTexts(std::initializer_list<std::u16string_view> texts)
{
    // The test is on the pointer and not on the length: u"" passes, while a default-made view,
    // whose data() is null, fails.
    return std::ranges::all_of(texts, &std::u16string_view::data) ? success : toCode(plat::E_POINTER);
}

KTResult<KTString> readOptionalText(const Variant& value)
{
    if (!isStringVariant(value, KTMissing::allowed))
        return refusals::typeMismatch;
    return variantToString(value);
}

KTResult<std::int32_t> readOptionalInteger(const Variant& value, std::int32_t fallback)
{
    if (!isIntegerVariant(value, KTMissing::allowed))
        return refusals::typeMismatch;
    // Only a missing argument gets the fallback. With a fallback of 1, no argument gives 1, but a
    // given 0 stays 0.
    return value.isMissing() ? fallback : variantToLong(value);
}

KTResult<DBServerLogon> readLogon(const Variant& driver, const Variant& server, const Variant& serverType,
    const Variant& database, const Variant& user, const Variant& password)
{
    // The first argument of a wrong type ends the function, so a half-filled logon never gets out.
    DBServerLogon logon;
    logon.driverName = TRY(readOptionalText(driver));
    logon.serverType = TRY(readOptionalText(serverType));
    logon.serverName = TRY(readOptionalText(server));
    logon.databaseName = TRY(readOptionalText(database));
    logon.userId = TRY(readOptionalText(user));
    logon.password = TRY(readOptionalText(password));
    return logon;
}

void reportChanged(DBDatabaseDefinition& database, RDChange::Code code)
{
    reportChanged(getDocumentOf(database), code);
}

void announceNewLocation(DBDatabaseDefinition& database)
{
    // This comes first because the next call notifies the host, which may look at the report at
    // once.
    noteNewLocation(database);
    reportChanged(database, RDChange::tableLocation);
}

KTResult<bool> isParameterPromptingEnabled(DBDatabaseDefinition& database)
{
    bool isEnabled = false;
    const Ref<IReport> report = getReportObject(getDocumentOf(database))->getInterface<IReport>();
    TRY(toCode(report->get_EnableParameterPrompting(isEnabled)));
    return isEnabled;
}

KTCode setDatabaseDataSource(
    DBDatabaseDefinition& database, std::size_t tableIndex, std::int32_t dataTag, const Variant& given)
{
    const Variant data = given.dereferenced();
    // A string gets past this check and is left to the object test below, while a number ends here
    // with notImplemented.
    if (!isStringVariant(data) && !isDispatchVariant(data) && !isUnknownVariant(data))
        return refusals::notImplemented;
    IUnknown* object = isDispatchVariant(data) ? variantToDispatch(data) : variantToUnknown(data);
    if (dataTag != dataObjectTag || !object)
        return KTRStoreError(codes::invalidDatabaseArgument);
    // TRY leaves on failure, so the host hears of a new location only when the source was really
    // set.
    TRY(database.setDataSource(tableIndex, object));
    announceNewLocation(database);
    return success;
}
