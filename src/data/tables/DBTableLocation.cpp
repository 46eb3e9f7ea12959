#include "data/tables/DBTableLocation.h"

#include "data/DBDatabaseDefinition.h"
#include "data/connections/DBConnectionInfo.h"
#include "data/tables/DBDatabaseTable.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTPaths.h"
#include "messages/database.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

static KTString getDesktopDatabaseFile(const DBConnectionInfo& connection)
{
    for (const std::u16string_view attribute : {db::dataFile, std::u16string_view(u"Database Name")}) {
        if (KTString file = connection.getAttributeValue(attribute); !file.isEmpty())
            return file;
    }
    return connection.getServerAndDatabaseName().database;
}

DBTableLocation getTableLocation(const DBDatabaseTable& table)
{
    constexpr std::u16string_view desktopDriverSuffix = u"DAO.dll";
    const DBConnectionInfo connection = table.getConnectionInfo();
    const bool isDesktop = connection.getDllName().right(desktopDriverSuffix.size()).equalsNoCase(desktopDriverSuffix);
    return {isDesktop ? getDesktopDatabaseFile(connection) : table.getLocation(), table.getSubLocation(),
        table.getLocation(), connection.getConnectBuffer()};
}

void noteNewLocation(DBDatabaseDefinition& database)
{
    database.getOwner().getReportDocument().discardSavedData();
    database.getOwner().setModified();
}

static bool isPath(const KTString& location)
{
    KTString drive, folder, name, extension;
    FNSplit(location, drive, folder, name, extension);
    return !drive.isEmpty() || !folder.isEmpty();
}

// Whether the location says more than which table is meant, which the sub-location says, too.
static bool namesAnotherPlace(const DBDatabaseTable& table, const KTString& location, const KTString& subLocation)
{
    return !location.isEmpty() && !subLocation.isEmpty() && !location.equalsNoCase(table.getLocation())
        && !(KTString(u".") + subLocation).right(location.getCharCount() + 1).equalsNoCase(KTString(u".") + location);
}

KTCode setTableLocation(DBDatabaseTable& table, const KTString& location, KTString subLocation, KTString connectBuffer)
{
    DBDatabaseDefinition& database = table.getOwner();
    bool namesFile = isPath(location);
    if (!namesFile && connectBuffer.isEmpty() && namesAnotherPlace(table, location, subLocation)) {
        const QEDriver* driver = database.getEngineRoot().findDriver(table.getDllName());
        namesFile = driver && driver->usesFiles();
        if (!namesFile) // A server's name needs its connection text.
            return KTRStoreErrorAt(location, codes::dataObjectInaccessible);
    }
    if (namesFile)
        connectBuffer += (connectBuffer.isEmpty() ? u"" : u";") + makeConnectBufferEntry(db::dataFile, location);
    if (subLocation.isEmpty())
        subLocation = namesFile ? table.getSubLocation() : location;
    TRY(database.setTableLocationWithConnectionString(KTString(table.getName()), subLocation, connectBuffer));
    noteNewLocation(database);
    return success;
}
