#pragma once

#include "data/older/PreQEDatabase.h"
#include "data/tables/DBSmartLink.h"

// The tables and links of an older report as objects of the query engine. No database is asked.
struct DBOlderTables {
    static DBOlderTables convert(PreQEDatabaseInfo&, QERoot&);

    std::vector<QERef<QETable>> tables;
    DBSmartLink::Links links;
    KTCode linkFailure; // of the last link that couldn't be converted
};
