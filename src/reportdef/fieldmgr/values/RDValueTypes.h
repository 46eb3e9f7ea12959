#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

// The largest size of a text: 65,535 characters, the terminating 0 included.
inline constexpr std::uint32_t mostTextBytes = 0x1FFFE;

// Returns the bytes of one value, or 0 for types whose values differ in length.
std::uint32_t getFixedValueSize(RDValueType);
// The most bytes that a value takes in a record. Longer texts, memos and pictures are kept elsewhere.
inline constexpr std::uint32_t largestSlotSize = 512;
// Returns the bytes that a field's values take in a record.
std::uint32_t getSlotSize(RDValueType, std::uint32_t valueSize);
// Returns the size of a parameter of the type, or 0 for types that no parameter has.
std::uint32_t getParameterValueSize(RDValueType);
// Corrects a size from a file or a database to that of the type, or to the limits of texts. A text without a size may
// be of any length.
std::uint32_t correctValueSize(RDValueType, std::uint32_t size);
KTString getValueTypeName(RDValueType); // "numberField"
