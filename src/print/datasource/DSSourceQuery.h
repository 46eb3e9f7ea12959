#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"

class DBDatabaseQuery;
class DSDataSource;
struct DSQueryPlan;

// What a data source asks the database. Each of these sets the query up anew, which may log on.
KTResult<DSQueryPlan> setUpQuery(DSDataSource&, DBDatabaseQuery&);
// Returns false if the database would group rows that the selection rejects.
KTResult<bool> canApplySelection(DSDataSource&);
bool canApplySelection(const DSDataSource&, const DSQueryPlan&);
KTResult<std::vector<KTString>> getSQLStatements(DSDataSource&);
KTResult<KTString> getSQLQueryText(DSDataSource&);
KTCode editSQL(DSDataSource&, const KTString& statement); // which takes the place of the one that it shows
KTCode checkSQL(DSDataSource&); // returns what the database refuses in the query
