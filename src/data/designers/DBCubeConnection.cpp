/*
 * Connects a report to an OLAP cube and finds such a connection again. The first function stores
 * the cube's enciphered text as an attribute of the connection; the second compares that attribute
 * on the connections of the report's tables.
 */
#include "data/designers/DBCubeConnection.h"

#include "data/DBDatabaseDefinition.h"
#include "reportdef/olap/RDOlapCubeInfo.h"

KTResult<DBConnectionInfo> createDatabaseConnection(const RDOlapCubeInfo& cube, const DBDatabaseDefinition& definition)
{
    DBConnectionInfo connection = definition.makeConnectionInfo();
    connection.setDllName(db::cubeDriver);
    connection.setServerType(cube.provider);
    connection.setLogOnInfo({.server = cube.serverName, .database = cube.databaseName}, {});
    connection.setAttributeValue(db::cubeText, cube.getEncipheredText());
    // The logon comes last, when the connection is fully described; if it fails, the caller gets
    // the error and no connection.
    TRY(connection.logOn(&definition));
    return connection;
}

std::optional<DBConnectionInfo> findDatabaseConnection(
    const RDOlapCubeInfo& cube, const DBDatabaseDefinition& definition)
{
    for (const auto& table : definition.getTableList()) {
        const DBConnectionInfo connection = table->getConnectionInfo();
        const KTString text = connection.getAttributeValue(db::cubeText);
        if (!text.isEmpty() && RDOlapCubeInfo::equalsConnectionText(text, cube.getEncipheredText()))
            return connection;
    }
    return {};
}
