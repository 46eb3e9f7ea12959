#pragma once

#include "data/connections/DBConnectionInfo.h"

class RDOlapCubeInfo;

// These let the tables of a report read a cube. The connection holds the cube's text, enciphered.
KTResult<DBConnectionInfo> createDatabaseConnection(const RDOlapCubeInfo&, const DBDatabaseDefinition&); // logged on
// Returns the connection of the first table that reads the cube.
std::optional<DBConnectionInfo> findDatabaseConnection(const RDOlapCubeInfo&, const DBDatabaseDefinition&);
