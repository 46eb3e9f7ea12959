#pragma once

#include <string>
#include <string_view>

// The engine's texts are UTF-16. In these conversions, damaged sequences become U+FFFD.
namespace plat {

std::string toUtf8(std::u16string_view text);
std::u16string fromUtf8(std::string_view bytes);

} // namespace plat
