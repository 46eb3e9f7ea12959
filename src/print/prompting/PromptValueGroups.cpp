#include "print/prompting/PromptValueGroups.h"

#include "data/DBDatabaseDefinition.h"
#include "data/parameters/DBPromptingServices.h"
#include "ktlib/base/KTError.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptAnswers.h"
#include "reportdef/fieldmgr/parameters/RDPromptValues.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

static DBDatabaseDefinition& databaseOf(const RDReportDocument& document)
{
    return DBDatabaseDefinition::of(document.getDefinition());
}

PromptValueGroups::PromptValueGroups(RDReportDocument& document)
    : m_document(document)
{
}

PromptValueGroups::~PromptValueGroups()
{
    for (const std::uint32_t handle : m_handles)
        (void)DBHandleTable::of(databaseOf(m_document)).replaceHandle(handle, nullptr); // it is registered
}

static PromptGroup makeLogonGroup(const DBConnectionInfo& connection, std::uint32_t handle)
{
    const DBConnectionInfo::Names names = connection.getServerAndDatabaseName();
    const std::pair<KTString, KTString> known[] = {
        {u"Driver Name", connection.getDllName()},
        {u"Server Name", names.server},
        {u"Database Name", names.database},
        {u"User Name", names.user},
        {u"Handle", KTString::fromUtf8(std::to_string(handle))},
    };
    constexpr std::size_t partsOfName = 3;
    PromptGroup group {.name = u"Logon:"};
    for (const auto& [name, value] : known) {
        if (group.prompts.size() < partsOfName)
            group.name += name + u"=" + value + u";";
        group.prompts.push_back({.name = name, .values = {{.start = value}}});
    }
    return group;
}

KTCode PromptValueGroups::addConnectionLogons()
{
    DBDatabaseDefinition& database = databaseOf(m_document);
    for (const DBConnectionInfo& connection : database.logon.collectConnections()) {
        if (!connection.getAttributeValue(u"SSOKEY").isEmpty()) // single sign-on
            continue;
        if (connection.logOn(&database).failed()) {
            KTRIgnoreError();
            continue;
        }
        m_handles.push_back(TRY(DBHandleTable::of(database).registerHandle(&connection.getConnection())));
        m_groups.push_back(makeLogonGroup(connection, m_handles.back()));
    }
    return success;
}

KTCode PromptValueGroups::reopenConnections() const
{
    DBDatabaseDefinition& database = databaseOf(m_document);
    for (const std::uint32_t handle : m_handles) {
        if (const DBConnectionInfo connection(TRY(DBHandleTable::of(database).findHandle(handle)));
            !connection.isConnected())
            TRY(connection.logOn(&database));
    }
    return success;
}

KTCode PromptValueGroups::addParameterValueGroup(const DSPromptingVarValue& value)
{
    const RDPromptingVarFieldDefinition& field = *value.getPromptingVarField();
    Prompt prompt {.name = field.getName(), .kind = valueTypeToPromptValueKind(field.getValueType())};
    prompt.values = TRY(fillValueList(value));
    KTString name = KTString(parameterPrefix) + field.getName() + u";" + getValueTypeName(field.getValueType()) + u";"
        + field.getPromptText() + u";";
    m_groups.push_back({.name = std::move(name), .prompts = {std::move(prompt)}});
    return success;
}

KTResult<std::vector<DSPromptingVarValue>> PromptValueGroups::getParameterValues() const
{
    std::vector<DSPromptingVarValue> values;
    for (const PromptGroup& group : m_groups) {
        if (!group.name.view().starts_with(parameterPrefix))
            continue;
        const Prompt& prompt = group.prompts.front();
        if (auto* field = m_document.getDefinition().getFieldManager().findPromptingVarFieldByName(prompt.name))
            values.push_back(TRY(readValueList(prompt.values, *field)));
    }
    return values;
}
