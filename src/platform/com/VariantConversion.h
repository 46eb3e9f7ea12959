#pragma once

#include "platform/com/Variant.h"

namespace plat {

// Converts the value in place, and leaves it unchanged on failure. Returns DISP_E_OVERFLOW if it is out of range, and
// DISP_E_TYPEMISMATCH if there is no such conversion or a text can't be parsed. Numbers and dates are written in the
// user's locale, booleans as -1 and 0. Halves are rounded to even.
HResult changeType(Variant& value, VariantType type);

// Returns the decimal that was meant by a number in single precision, which is the shortest one that gives it: 19.99
// and not 19.989999771118164.
double widen(float);

} // namespace plat
