#pragma once

#include <optional>
#include <string_view>

namespace plat {

enum class FontGenus : std::uint8_t { sans, serif, fixed };

std::optional<FontGenus> guessGenus(std::u16string_view fontName);

// The name by which all programs know the letters that are shown and measured: that of the font, unless it isn't
// installed.
std::u16string_view getShownName(std::u16string_view fontName);

} // namespace plat
