#pragma once

#include "data/Forward.h"
#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"

// Logons that belong to no report. The session stays open, and serves the tables of later reports that match it.

// An empty text means that the value isn't given.
struct DBServerLogon {
    KTString driverName;
    KTString serverType;
    KTString serverName;
    KTString databaseName;
    KTString userId;
    KTString password;
    KTString connectionString;
};
KTCode logOnServer(const DBServerLogon&);
KTCode logOffServer(const DBServerLogon&); // also for the reports that use the session
// The handle is a token of the kind `dataObject` (platform/com/Tokens.h) for a plat::IUnknown. Only the driver of
// data objects takes one.
KTCode logOnServerWithHandle(const KTString& driverName, std::uint32_t handle);
// Gives a connection of that driver the newest such data object, unless the host has set one on the table itself.
void adoptHandleOfHost(const DBConnectionInfo&);

// When this is on, a session serves only tables with the same user. It applies to the whole process.
void setMatchLogOnInfo(bool);
bool getMatchLogOnInfo();

// Returns the current driver for an older driver's file name or for a server type such as "ODBC - Sales". Any other
// text is returned unchanged. The result is empty for an older driver that has no successor.
KTString mapToQueryEngineDriver(const KTString&);
void setServerTypeOfOlderDriver(const DBConnectionInfo&, const KTString& driver); // if its name implies one
