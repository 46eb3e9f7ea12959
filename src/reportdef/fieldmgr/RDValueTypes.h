#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

// Of 65,535 characters, the terminating 0 included: what a text may have at most.
inline constexpr std::uint32_t mostTextBytes = 0x1FFFE;

constexpr bool isNumericType(RDValueType type) { return type >= RDValueType::int8s && type <= RDValueType::currency; }
constexpr bool isIntegerType(RDValueType type) { return type >= RDValueType::int8s && type <= RDValueType::int32u; }
constexpr bool isMemoType(RDValueType type)
{
    return type == RDValueType::transientMemo || type == RDValueType::persistentMemo;
}
constexpr bool isTextType(RDValueType type) { return type == RDValueType::string || isMemoType(type); }
constexpr bool isBinaryType(RDValueType type)
{
    return type == RDValueType::blob || (type >= RDValueType::bitmap && type <= RDValueType::chart);
}

// Bytes of one value; 0 for types whose values differ in length.
std::uint32_t getFixedValueSize(RDValueType);
// What a parameter of the type takes; 0 for types that no parameter has.
std::uint32_t getParameterValueSize(RDValueType);
// A size from a file or a database, as it can be: that of the type, or within the limits of texts. Texts without one
// may be of any length.
std::uint32_t correctValueSize(RDValueType, std::uint32_t size);
KTString getValueTypeName(RDValueType); // "numberField"
