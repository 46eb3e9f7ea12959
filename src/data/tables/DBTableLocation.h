#pragma once

#include "data/Forward.h"
#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"

// The location of a table as hosts read and set it: the name of a table on a server, or the path of a data file.

struct DBTableLocation {
    KTString location; // for a desktop database, its file
    KTString subLocation; // the qualified name of the table
    KTString tableLocation; // always the name in the database
    KTString connectionText;
};
DBTableLocation getTableLocation(const DBDatabaseTable&);

// Discards the records that were read from the old location, and marks the report modified.
void noteNewLocation(DBDatabaseDefinition&);

// A location with a drive or a folder names the data file. Any other one names the table, unless a sub-location does.
KTCode setTableLocation(DBDatabaseTable&, const KTString& location, KTString subLocation, KTString connectBuffer);
