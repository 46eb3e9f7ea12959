#pragma once

#include "data/Forward.h"
#include "ktlib/base/KTResult.h"
#include "reportdef/containers/Forward.h"

// Bringing up to date what a report has taken from the repository (RDRepository.h): queries and custom functions.

// Reads the definitions of the repository queries again and logs on with them. It stops at the first query that can't
// be read or whose logon fails for another reason than the credentials or the server; no failure is reported.
void refreshFromRepository(const DBDatabaseDefinition&);

// These two include the subreports.
bool usesRepositoryObjects(const RDReportDocument&);
KTCode refreshRepositoryObjects(RDReportDocument&);
