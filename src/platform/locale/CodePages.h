#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// Narrow text in the code pages of old files, plug-ins and character codes.
namespace plat {

using CodePage = std::uint32_t;

// The ANSI page is one of 1250 to 1258, 874, 932, 936, 949 and 950, chosen by the user's language, and never UTF-8.
// The setting AnsiCodePage in the section "Locale" overrides it.
inline constexpr CodePage ansiPage = 0;
inline constexpr CodePage threadAnsiPage = 3; // threads have no locale of their own here, so it is the same page
inline constexpr CodePage utf8Page = 65001;

CodePage getAnsiPage(); // the number behind `ansiPage`

// What the page lacks becomes the character that looks most like it, else "?". An unknown page counts as ANSI.
std::string toNarrow(std::u16string_view text, CodePage page = ansiPage);
std::u16string fromNarrow(std::string_view bytes, CodePage page = ansiPage);

// Whether the byte begins a character of two bytes.
bool isLeadByte(std::uint8_t byte, CodePage page = ansiPage);

} // namespace plat
