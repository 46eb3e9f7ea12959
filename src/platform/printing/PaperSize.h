#pragma once

#include "platform/drawing/Geometry.h"

#include <cstdint>
#include <optional>

namespace plat {

// Numbers 1 to 41 name sheets, 256 one of the user's own size.
inline constexpr std::int16_t letterPaper = 1;
inline constexpr std::int16_t a4Paper = 9;
inline constexpr std::int16_t userPaper = 256;

std::optional<Size> findPaperSize(std::int16_t number); // twips, upright
// The sheet of that size to 2 millimetres, whichever side is up; else userPaper.
std::int16_t findPaperNumber(Size twips);

} // namespace plat
