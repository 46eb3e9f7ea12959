#pragma once

// Converts "#RRGGBB" or a colour's name to 0x00BBGGRR. Returns the fallback for an unknown name.
std::uint32_t parseHtmlColour(std::string_view value, std::uint32_t fallback);
