#include "platform/drawing/FontNames.h"

#include "platform/drawing/FontDirectory.h"

namespace plat {

std::optional<FontGenus> guessGenus(std::u16string_view fontName)
{
    // What the letters' width depends on comes first: "Sans" and "Serif" also stand in names of typewriter letters.
    constexpr std::pair<std::u16string_view, FontGenus> hints[] = {
        {u"Courier", FontGenus::fixed},
        {u"American Typewriter", FontGenus::serif}, // which has letters of different widths
        {u"Typewriter", FontGenus::fixed}, // Lucida Sans Typewriter
        {u"Mono", FontGenus::fixed},
        {u"Consol", FontGenus::fixed}, // Consolas, Lucida Console
        {u"Sans", FontGenus::sans},
        {u"Serif", FontGenus::serif},
        {u"Times", FontGenus::serif},
        {u"Georgia", FontGenus::serif},
        {u"Garamond", FontGenus::serif},
        {u"Cambria", FontGenus::serif},
        {u"Constantia", FontGenus::serif},
        {u"Palatino", FontGenus::serif},
        {u"Antiqua", FontGenus::serif},
        {u"Bookman", FontGenus::serif},
        {u"Schoolbook", FontGenus::serif},
        {u"Baskerville", FontGenus::serif},
        {u"Bodoni", FontGenus::serif},
        {u"Caslon", FontGenus::serif},
        {u"Corsiva", FontGenus::serif},
        {u"SimSun", FontGenus::serif},
        {u"Ming", FontGenus::serif}, // MingLiU
        {u"Mincho", FontGenus::serif},
        {u"Batang", FontGenus::serif},
        {u"明", FontGenus::serif}, // the same in their own scripts
        {u"宋", FontGenus::serif},
        {u"바탕", FontGenus::serif},
    };
    constexpr std::u16string_view maker = u"Monotype"; // whose name says nothing of the letters
    const std::size_t start = fontName.starts_with(maker) ? maker.size() : 0;
    for (auto [part, genus] : hints) {
        if (fontName.find(part, start) != fontName.npos)
            return genus;
    }
    return {};
}

std::u16string_view getShownName(std::u16string_view fontName)
{
    constexpr std::u16string_view plainNames[] = {u"Arial", u"Times New Roman", u"Courier New"}; // by genus
    const bool isUpright = fontName.starts_with(u'@'); // Chinese letters in vertical text
    // The list of fonts, which takes some milliseconds to read, says nothing new of the plain ones.
    if (fontName.empty() || isUpright || std::ranges::count(plainNames, fontName) > 0
        || FontDirectory::get().hasFamily(fontName))
        return fontName;
    return plainNames[static_cast<int>(guessGenus(fontName).value_or(FontGenus::sans))];
}

} // namespace plat
