#pragma once

#include "ktlib/base/KTString.h"
#include "reportdef/Forward.h"

// How objects that show a field are called by default: "CustomerName" for Customer.Name, "Field" without a field.
KTString makeNameFromField(const RDFieldDefinition*);
