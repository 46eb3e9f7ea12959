#pragma once

#include "print/selection/PFSelectionTree.h"
#include "query/QESelection.h"

class DBDatabaseDefinition;

// Removes the terms that the report's database can't evaluate as the report does.
KTCode adjustToCapabilities(PFSelectionTree&, DBDatabaseDefinition&);
// Returns the tree as the query engine's objects, or null for one that is empty or false.
KTResult<QERef<QESelection>> makeQuerySelection(const PFSelectionTree&, const DBDatabaseDefinition&);
