#pragma once

#include "platform/drawing/Font.h"
#include "platform/drawing/FontDirectory.h"

// Size-independent text shaping. This header is internal to the drawing libraries.
namespace plat {

struct SymbolFont;

struct ShapedGlyph {
    GlyphNumber glyph = 0;
    std::uint16_t cluster = 0; // the first code unit that it represents
    std::int32_t advance = 0; // design units, as the offsets
    std::int32_t x = 0;
    std::int32_t y = 0; // upwards
};

struct ShapedWord {
    std::u16string text;
    std::vector<ShapedGlyph> glyphs;
};

struct WordKey {
    std::u16string_view text;
    std::uint16_t script = 0;
    bool rightToLeft = false;
    bool operator==(const WordKey&) const = default;
};

// A cache of recently shaped words in two generations. When the young one is full it replaces the old one, so words
// that are requested again in time survive.
class WordCache {
public:
    std::shared_ptr<const ShapedWord> find(const WordKey&);
    void insert(const WordKey&, std::shared_ptr<const ShapedWord>);

private:
    static constexpr std::size_t unitLimit = 0x10000; // of text in one half

    struct Hash {
        std::size_t operator()(const WordKey& key) const noexcept
        {
            return std::hash<std::u16string_view>()(key.text) * 31 + key.script * 2U + key.rightToLeft;
        }
    };
    using Words = std::unordered_map<WordKey, std::shared_ptr<const ShapedWord>, Hash>; // keys point into the words

    std::mutex m_lock;
    Words m_young;
    Words m_old;
    std::size_t m_youngUnits = 0;
};

// A face in one style together with the fallback faces for characters that it lacks. Its glyph numbers run over
// all of them, in the order in which glyphs were first needed; fonts of every size share them.
class Typeface {
public:
    struct Glyph {
        const InstalledFace* face = nullptr; // null: a box
        std::uint16_t index = 0;
        bool turned = false; // is upright in vertical text
        auto operator<=>(const Glyph&) const = default;
    };
    struct Character {
        GlyphNumber glyph = 0;
        std::int32_t advance = 0; // design units
    };
    struct Metrics {
        std::int32_t ascent = designUnits * 9 / 10;
        std::int32_t descent = designUnits / 5;
        std::int32_t externalLeading = 0;
        std::int32_t averageWidth = boxWidth;
        std::int32_t underlineOffset = -designUnits / 10; // of the stroke's upper edge, upwards from the baseline
        std::int32_t strikeOutOffset = designUnits / 4;
        std::int32_t strokeHeight = designUnits / 20;
    };

    // Typefaces live as long as the program. There is at most one for each face, style and region.
    static Typeface& find(const FontDescription&);

    Typeface(const InstalledFace*, const FontStyle&, bool vertical, const SymbolFont*);

    const Metrics& getMetrics() const { return m_metrics; }
    const FontStyle& getStyle() const { return m_style; }
    const SymbolFont* getSymbolFont() const { return m_symbolFont; } // the missing font that is imitated, if any

    // Returns the glyph of an isolated character, or glyph 0 when no face has it.
    Character getCharacter(char16_t unit)
    {
        const Page* page = m_pages[unit >> 8].load(std::memory_order_acquire);
        const std::uint64_t entry = page ? (*page)[unit & 0xFF].load(std::memory_order_acquire) : 0;
        return entry ? unpack(entry) : addCharacter(unit);
    }

    // Returns the character at a position in text. The second half of a surrogate pair has no width.
    Character getCharacter(std::span<const GlyphNumber> text, std::size_t position);
    // Whether each character is drawn as getCharacter() has it, regardless of its neighbours.
    bool drawsAlone(std::u16string_view text);

    // Returns the glyphs in logical order, also for right-to-left text.
    std::shared_ptr<const ShapedWord> shapeWord(const WordKey&);

    // Replaces the glyphs of fallback faces by those of a Japanese one, unless the font's character set names a region.
    void takeJapaneseForms(std::span<GlyphNumber> glyphs);

    Glyph getGlyph(GlyphNumber) const;
    Path getOutline(GlyphNumber) const; // design units, upwards

private:
    static constexpr std::int32_t boxWidth = designUnits * 3 / 5;
    using Page = std::array<std::atomic<std::uint64_t>, 256>;

    static constexpr std::uint64_t known = 1ULL << 63;
    static std::uint64_t pack(Character c)
    {
        return known | static_cast<std::uint64_t>(c.glyph) << 32 | static_cast<std::uint32_t>(c.advance);
    }
    static Character unpack(std::uint64_t entry)
    {
        return {static_cast<GlyphNumber>((entry & ~known) >> 32), static_cast<std::int32_t>(entry)};
    }

    Character addCharacter(char16_t);
    std::vector<ShapedGlyph> shapeAnew(const WordKey&);
    std::vector<ShapedGlyph> shapeUnicode(const WordKey&);
    void shapeStretch(
        const InstalledFace&, const WordKey&, std::size_t start, std::size_t end, std::vector<ShapedGlyph>& out);
    const InstalledFace* findFaceFor(char32_t);
    const InstalledFace* findFaceForAll(std::u16string_view cluster);
    GlyphNumber numberOf(const Glyph&);
    static std::pair<std::size_t, GlyphNumber> placeOf(GlyphNumber);
    GlyphNumber findJapaneseForm(GlyphNumber);

    const InstalledFace* m_face;
    FontStyle m_style;
    bool m_vertical;
    const SymbolFont* m_symbolFont;
    Metrics m_metrics;
    std::int32_t m_boxAdvance = boxWidth;
    WordCache m_words;

    std::array<std::atomic<Page*>, 256> m_pages {}; // pages are added and never removed

    std::mutex m_lock; // guards everything below, and the adding of pages and glyphs. Nothing is shaped meanwhile.
    std::unordered_map<char32_t, const InstalledFace*> m_standIns;
    std::map<Glyph, GlyphNumber> m_numbers;
    std::unordered_map<GlyphNumber, GlyphNumber> m_japaneseForms; // of the glyphs that were asked for
    // Blocks are added and never moved, so that readers need no lock. Each is twice as long as the one before: most
    // typefaces need few glyphs, and there is room for all those of a hundred fonts.
    static constexpr GlyphNumber firstBlockSize = 64;
    std::array<std::atomic<Glyph*>, 18> m_glyphs {};
    std::atomic<GlyphNumber> m_glyphCount = 0;
};

} // namespace plat
