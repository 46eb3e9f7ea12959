#pragma once

#include "data/tables/DBFieldMapping.h"
#include "platform/system/UserInterface.h"

// The questions that the database layer puts to a person.

// Lets the user change the automatic pairs of the fields. Fails with userCancelled. With nobody to ask they stay.
KTResult<DBFieldMapping> askUserForMapping(const DBDatabaseTable& oldTable, const DBDatabaseTable& newTable,
    std::span<const DBDatabaseField> fields, const DBFieldMapping& automatic);

// --- For designers
enum class DBLogOnFailure { asksAgain, isAccepted };

// Shows the driver's logon pages until the logon succeeds, unless an open session serves the connection. Returns
// whether the user has filled them in. Fails with userCancelled, or with notImplemented if they can't be shown.
KTResult<bool> logOnWithPrompt(
    const DBConnectionInfo&, const DBDatabaseDefinition* owner, DBLogOnFailure = DBLogOnFailure::asksAgain);
