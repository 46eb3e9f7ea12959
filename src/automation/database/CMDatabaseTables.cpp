#include "automation/database/CMDatabaseTables.h"

#include "automation/database/CMDatabaseTable.h"
#include "data/connections/DBLogOn.h"
#include "data/parameters/DBParameterInfo.h"
#include "interfaces/IDatabaseTablesFront.h"
#include "interfaces/IParameterValue.h"
#include "interfaces/IParameterValueInfo.h"
#include "interfaces/IParameterValueInfos.h"
#include "interfaces/IParameterValues.h"
#include "ktlib/automation/KTVariant.h"
#include "ktlib/base/KTScope.h"
#include "platform/system/UserInterface.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"

Ref<CMDatabaseTables> CMDatabaseTables::create(DBDatabaseDefinition& database)
{
    return makeAutomationObject<CMDatabaseTables, IDatabaseTablesFront>(database);
}

KTResult<Ref<CMDatabaseTable>> CMDatabaseTables::getItem(std::int32_t position) const
{
    return CMDatabaseTable::create(getDatabase(), TRY(indexOfPosition(position, getCount())));
}

// --- Adding

static bool namesServer(const DBServerLogon& logon)
{
    return !logon.serverName.isEmpty() || !logon.connectionString.isEmpty();
}

KTCode CMDatabaseTables::add(std::u16string_view location, const Variant& subLocationGiven, const Variant& connectInfo,
    const Variant& tableType, const Variant& driver, const Variant& server, const Variant& serverType,
    const Variant& database, const Variant& user, const Variant& password)
{
    constexpr std::int32_t ordinaryType = 1, procedureType = 2;
    const std::int32_t type = TRY(readOptionalInteger(tableType, ordinaryType));
    const KTString subLocation = TRY(readOptionalText(subLocationGiven));
    DBServerLogon logon = TRY(readLogon(driver, server, serverType, database, user, password));
    if (type < 0 || type > procedureType)
        return refusals::invalidArgument;

    IUnknown* object = nullptr;
    if (isDispatchVariant(connectInfo) || isUnknownVariant(connectInfo)) {
        object = isDispatchVariant(connectInfo) ? variantToDispatch(connectInfo) : variantToUnknown(connectInfo);
        if (!object)
            return refusals::invalidArgument;
    } else {
        logon.connectionString = TRY(readOptionalText(connectInfo));
    }

    if (!object && !namesServer(logon))
        return addTable(logon.driverName, fillFileTableAddInfo(location, subLocation));
    const QETableKind kind = type == procedureType ? QETableKind::procedure : QETableKind::table;
    return addTable(logon.driverName, fillTableAddInfo(logon, location, kind, object));
}

// Calls `read` with each item of a collection, which the host may have implemented itself.
template <typename Item, typename Collection>
static KTCode readItems(Collection* collection, const std::function<KTCode(Item&)>& read)
{
    if (!collection)
        return refusals::invalidArgument;
    std::int32_t count = 0;
    TRY(toCode(collection->get_Count(count)));
    for (std::int32_t index = 0; index < count; ++index) {
        Ref<Item> item;
        TRY(toCode(collection->get_Item(index + 1, item)));
        TRY(item ? read(*item) : refusals::invalidArgument);
    }
    return success;
}

static KTCode readParameterValue(IParameterValue& given, DBParameterInfo::Value& value)
{
    bool isRange = false;
    TRY(toCode(given.get_StartValue(value.start)));
    TRY(toCode(given.get_RangeValue(isRange)));
    if (!isRange)
        return success;
    VXRangeInfo bounds {};
    TRY(toCode(given.get_rangeInfo(bounds)));
    value.rangeBounds = static_cast<std::uint8_t>(bounds);
    return toCode(given.get_EndValue(value.end));
}

static KTCode readParameter(IParameterValueInfo& given, DBParameterInfo& parameter)
{
    Bstr name;
    Ref<IParameterValues> values;
    TRY(toCode(given.get_parameterName(name)));
    TRY(toCode(given.get_ParameterValues(values)));
    parameter.name = name.view();
    if (!values)
        return success;
    return readItems<IParameterValue>(values.get(),
        [&](IParameterValue& value) { return readParameterValue(value, parameter.values.emplace_back()); });
}

static KTResult<std::vector<DBParameterInfo>> readParameterValueInfos(IDispatch* object)
{
    Ref<IParameterValueInfos> infos;
    if (object)
        TRY(toCode(object->queryInterface(IParameterValueInfos::iid, infos.outUntyped())));
    std::vector<DBParameterInfo> parameters;
    TRY(readItems<IParameterValueInfo>(
        infos.get(), [&](IParameterValueInfo& info) { return readParameter(info, parameters.emplace_back()); }));
    return parameters;
}

KTCode CMDatabaseTables::addStoredProcedure(std::u16string_view location, const Variant& subLocationGiven,
    const Variant& connectInfo, const Variant& tableType, const Variant& driver, const Variant& server,
    const Variant& serverType, const Variant& database, const Variant& user, const Variant& password,
    const Variant& parameters)
{
    if (!isIntegerVariant(tableType, KTMissing::allowed) || !isDispatchVariant(parameters, KTMissing::allowed))
        return refusals::typeMismatch;
    const KTString subLocation = TRY(readOptionalText(subLocationGiven));
    DBServerLogon logon = TRY(readLogon(driver, server, serverType, database, user, password));
    logon.connectionString = TRY(readOptionalText(connectInfo));

    if (parameters.isMissing() && !namesServer(logon))
        return addTable(logon.driverName, fillFileTableAddInfo(location, subLocation));
    const DBTableRequest request = fillTableAddInfo(logon, location, QETableKind::procedure);
    if (parameters.isMissing())
        return addTable(logon.driverName, request);
    return addTable(logon.driverName, request, TRY(readParameterValueInfos(variantToDispatch(parameters))));
}

KTCode CMDatabaseTables::addTable(
    const KTString& driver, const DBTableRequest& request, std::optional<std::span<const DBParameterInfo>> parameters)
{
    DBDatabaseDefinition& database = getDatabase();
    const bool mayAsk = !parameters || (parameters->empty() && plat::userInterface().isAttended());
    const DBParameterSource values {.given = parameters.value_or(std::span<const DBParameterInfo>()),
        .needsValues = mayAsk && TRY(isParameterPromptingEnabled(database))};
    TRY(database.addTable(driver, request.connectBuffer, request.info, values));
    reportChanged(database, RDChange::tables);
    return success;
}

// --- Removing

// Saved data only holds its fields and doesn't use them, so it never stands in the way.
KTCode CMDatabaseTables::remove(std::int32_t position)
{
    DBDatabaseDefinition& database = getDatabase();
    const KTString name = database.getTableName(TRY(indexOfPosition(position, getCount())));
    const std::size_t count = getCount();
    try {
        TRY(database.removeTable(name, DBDatabaseDefinition::Force::no));
    } catch (const std::bad_alloc&) {
        if (getCount() == count)
            throw;
    }

    // A second call would delete another table, so a lack of memory is no failure any more.
    KTCode code;
    KTDoIfPossible([&] { code = getDefinition().getFieldManager().updateDatabaseFields(true); });
    KTDoIfPossible([&] { reportChanged(database, RDChange::tables); });
    return code;
}
