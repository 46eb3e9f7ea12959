#pragma once

#include "platform/drawing/Geometry.h"

namespace plat {

// Numbers 1 to 41 are standard sheets; 256 is a user-defined size.
inline constexpr std::int16_t letterPaper = 1;
inline constexpr std::int16_t a4Paper = 9;
inline constexpr std::int16_t userPaper = 256;

std::optional<Size> findPaperSize(std::int16_t number); // twips, upright
// Returns the sheet that has this size within 2 millimetres in either orientation, or else userPaper.
std::int16_t findPaperNumber(Size twips);

} // namespace plat
