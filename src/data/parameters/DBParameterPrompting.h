#pragma once

#include "data/parameters/DBParameterInfo.h"

// Asks the user for the input parameters of a command or procedure that is being added, before the report has fields
// for them. Fails with userCancelled if there is no answer.
KTResult<std::vector<DBParameterInfo>> promptForTableParameters(const DBDatabaseDefinition&, const QETable&);
