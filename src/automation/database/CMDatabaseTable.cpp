#include "automation/database/CMDatabaseTable.h"

#include "automation/database/CMConnectionProperties.h"
#include "data/tables/DBTableLocation.h"
#include "interfaces/IDatabaseFieldDefinitionsFront.h"
#include "interfaces/IDatabaseTableFront.h"
#include "interfaces/ITableQualifiersFront.h"
#include "ktlib/automation/KTComError.h"
#include "messages/automation.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"

KTResult<KTString> CMTableQualifiers::getItem(std::int32_t position) const
{
    KTResult<std::size_t> index = indexOfPosition(position, m_names.size());
    if (index.failed())
        return refusals::invalidArgument;
    return m_names[*index];
}

// --- The table

Ref<CMDatabaseTable> CMDatabaseTable::create(DBDatabaseDefinition& database, std::size_t index)
{
    return makeAutomationObject<CMDatabaseTable, IDatabaseTableFront>(database, index);
}

KTCode CMDatabaseTable::setName(std::u16string_view name)
{
    TRY(requireTexts({name}));
    if (name != getName().view())
        TRY(getDatabase().renameTable(getName(), name));
    reportChanged(getDatabase(), RDChange::tableAlias);
    return success;
}

Ref<CMDatabaseFieldDefinitions> CMDatabaseTable::getFields() const
{
    return CMDatabaseFieldDefinitions::create(getDatabase(), m_index);
}

Ref<CMTableQualifiers> CMDatabaseTable::getQualifiers() const
{
    std::vector<KTString> names = getTable().getQualifiers();
    if (names.empty()) {
        const KTString name = getTable().getQualifiedName();
        for (std::int32_t start = 0, end; (end = name.find(u".", start)) != KTString::notFound; start = end + 1)
            names.push_back(name.mid(start, end - start));
    }
    return makeAutomationObject<CMTableQualifiers, ITableQualifiersFront>(std::move(names));
}

// --- Where its rows come from

KTString CMDatabaseTable::getLocation() const { return getTableLocation(getTable()).location; }

KTString CMDatabaseTable::getSubLocation() const { return getTableLocation(getTable()).tableLocation; }

KTCode CMDatabaseTable::setTableLocation(
    std::u16string_view location, std::u16string_view subLocation, std::u16string_view connectBuffer)
{
    TRY(requireTexts({location, subLocation, connectBuffer}));
    TRY(::setTableLocation(getTable(), location, subLocation, connectBuffer));
    reportChanged(getDatabase(), RDChange::tableLocation);
    return success;
}

KTCode CMDatabaseTable::setPrivateData(std::int32_t dataTag, const Variant& data)
{
    return setDatabaseDataSource(getDatabase(), m_index, dataTag, data);
}

KTCode CMDatabaseTable::setDataSource(const Variant& data, const Variant& dataTag)
{
    return setPrivateData(TRY(readOptionalInteger(dataTag, dataObjectTag)), data);
}

// --- Its connection

// The pages of a main report also depend on where its subreports read.
void CMDatabaseTable::setDllName(std::u16string_view name)
{
    getDatabase().setDriver(getConnection(), name);
    getReportDocument().SetModifiedFlag();
}

// The text that a host reads has no secrets and no hidden properties, so putting it back must not remove them. A secret
// that the report file itself has brought isn't kept, as it may say where to connect.
void CMDatabaseTable::setConnectBufferString(std::u16string_view text)
{
    const DBConnectionInfo connection = getConnection();
    QEPropertyBag& properties = connection.getLogonProperties();
    const QERef<QEPropertyBag> before = properties.copy();
    connection.setConnectBuffer(text);
    const std::vector<QERef<QEProperty>> given(properties.getProperties().begin(), properties.getProperties().end());
    for (const QERef<QEProperty>& property : before->getProperties()) {
        const bool isOfReport = property->getFlags() & qe::ofReportFile;
        const bool isUnseen = (property->isSecret() && !isOfReport) || (property->getFlags() & qe::hiddenProperty);
        if (isUnseen && !properties.find(property->getName()))
            properties.add(property);
    }
    for (const QERef<QEProperty>& property : given) {
        if (property->isSecret()) // The former password may have a stronger name.
            QELogon::followChange(properties, *property);
    }
    getReportDocument().SetModifiedFlag();
}

Ref<CMConnectionProperties> CMDatabaseTable::getConnectionProperties() const
{
    return CMConnectionProperties::create(getReportDocument(), getConnection().getLogonProperties());
}

KTCode CMDatabaseTable::setLogOnInfo(
    std::u16string_view server, const Variant& database, const Variant& user, const Variant& passwordGiven)
{
    DBConnectionInfo::Names names {.server = server};
    names.database = TRY(readOptionalText(database));
    names.user = TRY(readOptionalText(user));
    const KTString password = TRY(readOptionalText(passwordGiven));
    TRY(getDatabase().logon.setTableLogOnInfo(m_index, names, password));
    getReportDocument().SetModifiedFlag();
    return success;
}

KTCode CMDatabaseTable::setSessionInfo(std::u16string_view user, std::u16string_view password)
{
    TRY(getDatabase().logon.setSessionInfo(m_index, user, password));
    getReportDocument().SetModifiedFlag();
    return success;
}

bool CMDatabaseTable::testConnectivity()
{
    const KTCode code = getDatabase().logon.testConnectivity(m_index);
    if (code.failed())
        (void)setComErrorFromEngineCode(IDatabaseTable::iid, code);
    return code.succeeded();
}

// --- Its fields

CMDatabaseFieldDefinitions::CMDatabaseFieldDefinitions(
    DBDatabaseDefinition& database, std::size_t tableIndex, Columns columns)
    : DBComTablePart(database, tableIndex)
    , m_columns(std::move(columns))
{
}

Ref<CMDatabaseFieldDefinitions> CMDatabaseFieldDefinitions::create(
    DBDatabaseDefinition& database, std::size_t tableIndex, Columns columns)
{
    return makeAutomationObject<CMDatabaseFieldDefinitions, IDatabaseFieldDefinitionsFront>(
        database, tableIndex, std::move(columns));
}

KTResult<DBDatabaseField> CMDatabaseFieldDefinitions::getColumn(std::size_t index) const
{
    std::optional<DBDatabaseField> column =
        getTable().getFieldAt(m_columns ? static_cast<std::size_t>((*m_columns)[index]) : index);
    if (!column)
        return toCode(plat::DISP_E_MEMBERNOTFOUND);
    return *column;
}

// The host's listeners learn of a column that it looks at, as if the report had used it for a moment.
KTResult<RDDatabaseFieldDefinition*> CMDatabaseFieldDefinitions::getField(const DBDatabaseField& column) const
{
    RDDatabaseFieldDefinition& field =
        getDefinition().getFieldManager().getOrCreateDatabaseField(std::make_shared<DBDatabaseField>(column));
    if (field.isUsed())
        return &field;
    for (const RDChange::Code code : {RDChange::fieldUsed, RDChange::fieldUnused})
        getReportDocument().notify(code, {.field = &field});
    return &field;
}

KTResult<RDDatabaseFieldDefinition*> CMDatabaseFieldDefinitions::getItem(std::int32_t position) const
{
    return getField(TRY(getColumn(TRY(indexOfPosition(position, getCount())))));
}

KTResult<RDDatabaseFieldDefinition*> CMDatabaseFieldDefinitions::getItemByName(std::u16string_view name) const
{
    if (name.empty())
        return nullptr;
    const std::optional<DBDatabaseField> column = getTable().findField(name); // which ignores letter case
    const bool isListed = column && (!m_columns || std::ranges::count(*m_columns, getTable().getFieldIndex(*column)));
    if (isListed && column->getName().view() == name)
        return getField(*column);
    return KTRStoreErrorAt(name, codes::invalidName);
}
