#pragma once

#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

// Returns the default name of an object that shows a field: "CustomerName" for Customer.Name, "Field" without a field.
KTString makeNameFromField(const RDFieldDefinition*);
