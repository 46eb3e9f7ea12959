#pragma once

#include "platform/com/Variant.h"
#include "values/RDValueType.h"

// Returns a field's value as a host sees it. A whole number that doesn't fit the usual type gets the next wider one.
// `value` has the layout of the type. Null, "no date", memos and pictures give an empty Variant.
plat::Variant fieldValueToVariant(RDValueType, const void* value);
