#pragma once

#include "data/DBValues.h"
#include "data/connections/DBConnectionInfo.h"
#include "data/older/PreQEDatabase.h"

// What the conversions of older reports and of older query files share.

// Returns the name of today's driver for the file name of an older one. A driver without a successor keeps its name, so
// that its tables can be moved elsewhere. The result is empty for a name that isn't an older driver's.
KTString mapLegacyDriverName(const KTString&);
KTString mapLegacyServerType(const KTString&); // an unknown type is returned unchanged
KTString getDriverBaseName(const PreQEConnection&);

DBConnectionInfo convertOlderConnection(const PreQEConnection&, QERoot&);
QETableField& addOlderField(QETable&, const PreQEField&);
DBJoin mapOlderLinkType(std::uint16_t);
