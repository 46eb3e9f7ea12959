#pragma once

#include "platform/com/Result.h"
#include "platform/drawing/Geometry.h"

namespace plat {

// Converts a colour that a host sets in a property: a plain one, or with 0x80 in the top byte the number of a colour
// that the system's windows use. Everything else, also "no colour" (0xFFFFFFFF), is E_INVALIDARG.
HResult translateColour(std::uint32_t given, Colour& out);

} // namespace plat
