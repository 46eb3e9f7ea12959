#pragma once

// Conversion of narrow text in the code pages that old files, plug-ins and character codes use.
namespace plat {

using CodePage = std::uint32_t;

// The ANSI page is one of 1250 to 1258, 874, 932, 936, 949 and 950, chosen by the user's language, and never UTF-8.
// The setting AnsiCodePage in the section "Locale" overrides it.
inline constexpr CodePage ansiPage = 0;
inline constexpr CodePage threadAnsiPage = 3; // the same page, since threads have no locale of their own
inline constexpr CodePage utf8Page = 65001;

CodePage getAnsiPage(); // returns the code page that `ansiPage` means

// A character that the page lacks becomes the most similar one, or else "?". An unknown page is treated as ANSI.
std::string toNarrow(std::u16string_view text, CodePage page = ansiPage);
std::u16string fromNarrow(std::string_view bytes, CodePage page = ansiPage);

// Returns whether the byte starts a two-byte character.
bool isLeadByte(std::uint8_t byte, CodePage page = ansiPage);

} // namespace plat
