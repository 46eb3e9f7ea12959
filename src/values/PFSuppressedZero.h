#pragma once

#include "values/RDFieldFormatInstance.h"
#include "values/RDValueType.h"

// Whether the value is a number that its format leaves out because it is zero, or is rounded to zero. Formatting a
// value doesn't test this, since formulas need the text in any case; whoever shows a field does.
bool isSuppressedZero(RDValueType, const void* value, const RDFieldFormatInstance&);
