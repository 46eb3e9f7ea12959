#pragma once

// Ignores the case of Latin letters. In a host with a Turkish locale, strcasecmp() doesn't match "I" and "i".
bool isHtmlWord(std::string_view text, std::string_view word);

// Converts "#RRGGBB" or a colour's name to 0x00BBGGRR. Returns the fallback for an unknown name.
std::uint32_t parseHtmlColour(std::string_view value, std::uint32_t fallback);
