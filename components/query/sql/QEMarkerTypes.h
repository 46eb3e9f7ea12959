#pragma once

#include "query/sql/QEStatementText.h"

// Gives types to the markers of a command, so that it counts as with its values written out. PostgreSQL would take an
// integer for each number beside an integer, and MariaDB a floating-point number, or an integer beside one.
void QEAddMarkerTypes(QEStatementText&, const QEDialect&);
