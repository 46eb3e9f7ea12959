#pragma once

namespace plat {

// A font that shows symbols at the codes of ordinary characters: in the font Symbol, "s" is a sigma. When such a font
// isn't installed, the Unicode equivalents of its symbols are drawn in other fonts.
struct SymbolFont {
    static constexpr char16_t firstCode = 0x20;
    static constexpr char16_t lastCode = 0xFF;

    static const SymbolFont* find(std::u16string_view name); // null for all other fonts
    // Returns the Unicode text for one code unit, or an empty text when the font has no symbol there.
    std::u16string toUnicode(char16_t) const;
    std::u16string translate(std::u16string_view) const; // keeps characters without a symbol

    std::u16string_view name; // in small letters, without spaces
    std::u16string_view substitute; // gives the metrics, and the symbols that it has
    std::array<char32_t, lastCode - firstCode + 1> characters; // 0: none
};

} // namespace plat
