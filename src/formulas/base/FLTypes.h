#pragma once

#include "formulas/base/FLCodes.h"

// Queries on formula types, and conversions between related types.

bool isScalarType(FLType); // one value, no range
bool isRangeType(FLType); // arrays of ranges, too
bool isArrayType(FLType);
bool isRangeArrayType(FLType);
bool isUnassigned(FLType); // of a variable or an array without a value yet
bool isNumericType(FLType); // numbers and currency amounts in every form
bool isDateType(FLType); // dates and date-times in every form
// Whether values of both can become one type: the same base, or both numeric, or both dates.
bool areAlike(FLType, FLType);

FLType rangeTypeOf(FLType); // none when there is no such range
FLType arrayTypeOf(FLType);
FLType elementTypeOf(FLType);
FLType baseTypeOf(FLType); // of a range or an array; other types are returned unchanged
