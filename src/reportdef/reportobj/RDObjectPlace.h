#pragma once

#include "reportdef/Forward.h"

class KTString;

// For errors: "Object 'Text1' in section D", or "Subreport 'Customers'".
KTString describePlace(RDReportObject&);
