// What waits for a designer of reports: nothing else calls these functions.

#include "data/DBDatabaseDefinition.h"
#include "data/DBDialogs.h"
#include "data/DBErrors.h"
#include "data/connections/DBLogOn.h"
#include "data/connections/DBReportLogon.h"
#include "data/tables/DBDatabaseTable.h"
#include "ktlib/base/KTError.h"
#include "main/OptionGroups.h"
#include "messages/ktlib.h"
#include "query/QERoot.h"
#include "reportdef/fieldmgr/parameters/DSPromptingVarValue.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

KTResult<bool> logOnWithPrompt(const DBConnectionInfo& info, const DBDatabaseDefinition* owner, DBLogOnFailure failure)
{
    QEConnectionInfo& connection = info.getConnection();
    if (owner && !owner->getReportFolder().isEmpty())
        connection.setReportFolder(owner->getReportFolder());
    if (info.isConnected() || connection.getRoot().findMatching(connection, getMatchLogOnInfo())->isLoggedOn()) {
        TRY(info.logOn(owner));
        return false;
    }

    std::u16string folder;
    for (;;) {
        const plat::LogonAnswer answer = plat::userInterface().editLogonProperties(0, connection, folder);
        if (answer == plat::LogonAnswer::cancelled)
            return KTRStoreError(codes::userCancelled);
        if (answer == plat::LogonAnswer::nothingToShow)
            return codes::notImplemented;
        if (answer != plat::LogonAnswer::done)
            return mapQueryEngineError(plat::HResult {static_cast<std::uint32_t>(answer)});

        plat::userInterface().showWaitCursor(true);
        const QECode code = connection.logOn(getMatchLogOnInfo());
        plat::userInterface().showWaitCursor(false);
        if (!code.failed())
            return true;
        if (code.value() == qe::damagedSession)
            return mapQueryEngineError(code.value());
        if (failure == DBLogOnFailure::isAccepted && code.value() != qe::sourceNotReached)
            return true;
    }
}

bool DBReportLogon::usesRepositoryQueries() const
{
    return std::ranges::any_of(collectConnections(), [](const DBConnectionInfo& each) {
        return each.usesDriver(db::queryDriver) && !each.getAttributeValue(db::repositoryUri).isEmpty();
    });
}

std::vector<DBDatabaseField> DBDatabaseTable::getFields() const
{
    std::vector<DBDatabaseField> fields = getAllFields();
    if (getDatabaseOptionGroup().sortFieldNames) {
        std::ranges::stable_sort(fields, [](const DBDatabaseField& a, const DBDatabaseField& b) {
            return a.getEngineField().getName().Compare(b.getEngineField().getName()) < 0;
        });
    }
    return fields;
}
