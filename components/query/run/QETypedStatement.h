#pragma once

#include "query/base/QEDriver.h"
#include "query/sql/QEStatementText.h"

// Prepares a statement. If its markers have types, the database may refuse some of them, or find others that suit the
// values less; then this tries what else the markers can be.
QEResult<std::unique_ptr<QEStatement>> QEPrepareTyped(QEDatabase&, const QEStatementText&);
