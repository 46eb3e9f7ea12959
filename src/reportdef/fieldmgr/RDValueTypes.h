#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

// Of 65,535 characters, the terminating 0 included: what a text may have at most.
inline constexpr std::uint32_t mostTextBytes = 0x1FFFE;

// Bytes of one value; 0 for types whose values differ in length.
std::uint32_t getFixedValueSize(RDValueType);
// What a parameter of the type takes; 0 for types that no parameter has.
std::uint32_t getParameterValueSize(RDValueType);
// A size from a file or a database, as it can be: that of the type, or within the limits of texts. Texts without one
// may be of any length.
std::uint32_t correctValueSize(RDValueType, std::uint32_t size);
KTString getValueTypeName(RDValueType); // "numberField"
