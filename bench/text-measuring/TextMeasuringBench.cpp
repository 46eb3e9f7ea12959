/*
 * Compares the cost of measuring words through the platform's fonts with that of shaping them
 * directly. Both sides build the same word list from the same seed and take the three faces in
 * turn, so word and face agree at each step. Fonts are found before the timed loop, which only
 * adds up widths; the sum is handed to the benchmark library so that the work can't be optimized
 * away.
 */
#include "platform/drawing/Font.h"

#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include <benchmark/benchmark.h>
#include <fontconfig/fontconfig.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <hb-ft.h>

// 100,000 words in three fonts, measured by our fonts and by FreeType and HarfBuzz alone.
namespace {

constexpr std::size_t wordCount = 100'000;
// 10 * 600 / 72 is 83.3, rounded down.
constexpr int size = 83; // ten points at 600 units an inch
constexpr const char16_t* faces[] = {u"Liberation Sans", u"Liberation Serif", u"Liberation Mono"};
constexpr const char* fileFaces[] = {"Liberation Sans", "Liberation Serif", "Liberation Mono"};

// Words as reports have them: names and terms that come again, and numbers that don't.
std::vector<std::u16string> makeWords(char16_t firstLetter)
{
    // The fixed seed gives the same words in every run and to both competitors.
    std::mt19937 random(1);
    std::vector<std::u16string> vocabulary(5000);
    for (std::u16string& word : vocabulary) {
        // Lengths run from 2 to 11. The 26 code points from `firstLetter` are a to z, or for
        // Hebrew alef to shin with the final forms among them.
        for (std::size_t length = 2 + random() % 10; length > 0; --length)
            word += static_cast<char16_t>(firstLetter + random() % 26);
    }
    std::vector<std::u16string> words(wordCount);
    for (std::u16string& word : words) {
        // About two words in three come from the vocabulary and so recur; the others are numbers
        // of one to six digits.
        if (random() % 3 != 0) {
            word = vocabulary[random() % vocabulary.size()];
        } else {
            for (char digit : std::to_string(random() % 1'000'000))
                word += static_cast<char16_t>(digit);
        }
    }
    return words;
}

void measureWithOurs(benchmark::State& state, char16_t firstLetter)
{
    std::vector<std::u16string> words = makeWords(firstLetter);
    std::vector<std::shared_ptr<plat::Font>> fonts;
    for (const char16_t* face : faces)
        fonts.push_back(plat::findFont({.height = -size, .face = face}));
    for (auto _ : state) {
        std::int64_t sum = 0;
        for (std::size_t i = 0; i < words.size(); ++i)
            sum += fonts[i % 3]->getWidth(words[i]);
        benchmark::DoNotOptimize(sum);
    }
}

void measureWithPackages(benchmark::State& state, char16_t firstLetter)
{
    std::vector<std::u16string> words = makeWords(firstLetter);
    FT_Library library = nullptr;
    FT_Init_FreeType(&library);
    std::vector<hb_font_t*> fonts;
    for (const char* name : fileFaces) {
        FcPattern* wanted = FcNameParse(reinterpret_cast<const FcChar8*>(name));
        FcConfigSubstitute(nullptr, wanted, FcMatchPattern);
        FcDefaultSubstitute(wanted);
        FcResult result = FcResultMatch;
        FcPattern* found = FcFontMatch(nullptr, wanted, &result);
        FcChar8* file = nullptr;
        // The path belongs to `found`, which therefore must live until the face has been opened.
        FcPatternGetString(found, FC_FILE, 0, &file);
        FT_Face face = nullptr;
        FT_New_Face(library, reinterpret_cast<const char*>(file), 0, &face);
        // A width of 0 means the same as the height.
        FT_Set_Pixel_Sizes(face, 0, size);
        // The font takes its own reference to the face.
        fonts.push_back(hb_ft_font_create_referenced(face));
        hb_ft_font_set_load_flags(fonts.back(), FT_LOAD_NO_HINTING);
        FcPatternDestroy(found);
        FcPatternDestroy(wanted);
    }
    hb_buffer_t* buffer = hb_buffer_create();
    for (auto _ : state) {
        std::int64_t sum = 0;
        for (std::size_t i = 0; i < words.size(); ++i) {
            // The buffer is reused for all words. Clearing also drops direction and script, so
            // they must be guessed again for each word before shaping.
            hb_buffer_clear_contents(buffer);
            hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(words[i].data()),
                static_cast<int>(words[i].size()), 0, -1);
            hb_buffer_guess_segment_properties(buffer);
            hb_shape(fonts[i % 3], buffer, nullptr, 0);
            unsigned count = 0;
            const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &count);
            // Advances are in 64ths of a pixel. Each glyph is rounded to whole pixels before it is
            // added: 100 becomes 132 >> 6, which is 2.
            for (unsigned glyph = 0; glyph < count; ++glyph)
                sum += (positions[glyph].x_advance + 32) >> 6;
        }
        benchmark::DoNotOptimize(sum);
    }
    hb_buffer_destroy(buffer);
    for (hb_font_t* font : fonts)
        hb_font_destroy(font);
    // Comes after the fonts, because destroying them gives back their references to faces of this
    // library.
    FT_Done_FreeType(library);
}

BENCHMARK_CAPTURE(measureWithOurs, latin, u'a')->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measureWithPackages, latin, u'a')->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measureWithOurs, hebrew, u'\u05D0')->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(measureWithPackages, hebrew, u'\u05D0')->Unit(benchmark::kMillisecond);

} // namespace
