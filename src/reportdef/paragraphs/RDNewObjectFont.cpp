/*
 * Works out the font and colour that new objects start with. For each kind of object,
 * getBuiltInFont chooses a font by the user's locale, and readFont lays the profile settings over
 * it. The constructor of NewObjectFonts does this for the six kinds, and getOptionGroup gives
 * access to the result. The two functions at the end pick their entry by the value of the
 * enumeration.
 */
#include "reportdef/paragraphs/RDNewObjectFont.h"

#include "ktlib/drawing/FontManager.h"
#include "main/OptionGroups.h"
#include "platform/files/Settings.h"
#include "platform/locale/Locale.h"

namespace {

struct NewObjectFont {
    KTFontDesc font;
    std::uint32_t colour = 0;
};

struct NewObjectFonts {
    std::array<NewObjectFont, 6> fonts;

    NewObjectFonts();
};

} // namespace

static NewObjectFont getBuiltInFont(RDNewObjectFont kind)
{
    enum : plat::LocaleId { taiwan = 0x0404, japan = 0x0411, korea = 0x0412, china = 0x0804 };
    constexpr std::uint8_t romanFamily = 0x10;
    NewObjectFont result;
    KTFontDesc& font = result.font;
    font.mask = KTFontDesc::everything;
    font.pitchAndFamily = romanFamily;
    // Sizes are in twips, 20 to the point: 210 is 10.5 points, and the 200 used below is 10
    // points.
    font.size = 210;
    switch (plat::getUserLocale()) {
    case taiwan:
        font.face = u"新細明體";
        break;
    case japan:
        font.face = u"ＭＳ Ｐゴシック";
        break;
    case china:
        font.face = u"宋体";
        break;
    case korea:
        font.face = u"바탕";
        font.size = 200;
        break;
    default:
        font.face = u"Arial";
        font.size = 200;
        break;
    }
    if (kind == RDNewObjectFont::summaryField || kind == RDNewObjectFont::groupNameField) {
        // Bold is held twice, as a weight and as a style bit, and both are set together.
        font.weight = KTFontDesc::boldWeight;
        font.style = KTFontDesc::bold;
    } else if (kind == RDNewObjectFont::fieldHeading) {
        font.style = KTFontDesc::underline;
    }
    return result;
}

static NewObjectFont readFont(RDNewObjectFont kind, std::u16string_view name)
{
    constexpr std::u16string_view section = u"NewObject";
    NewObjectFont result = getBuiltInFont(kind);
    KTFontDesc& font = result.font;
    auto nameOf = [&](const char16_t* key) { return KTString(name) + u"Font" + key; };
    auto readNumber = [&](const char16_t* key, std::int32_t number) {
        return plat::getProfileInt(section, nameOf(key), number);
    };
    const KTString face = KTString(plat::getProfileText(section, nameOf(u"Face"), u"")).left(32);
    // The face decides whether the settings count at all. Without one, the built-in font stays
    // whole, the colour stays 0, and the other keys aren't read.
    if (face.isEmpty())
        return result;
    font.face = face;

    constexpr std::int32_t twipsInPoint = 20, largestSize = 20 * 1440;
    const std::int32_t points = readNumber(u"PointSize", 0);
    // The limit is 28800 / 20 = 1440 points. Comparing before multiplying keeps the product from
    // overflowing.
    if (points > 0 && points <= largestSize / twipsInPoint)
        font.size = points * twipsInPoint;
    // The size found so far is the default, so "TwipSize" wins if both keys are set. With a
    // "PointSize" of 12 alone, the size is 240. Values out of range are ignored.
    const std::int32_t size = readNumber(u"TwipSize", font.size);
    if (size > 0 && size <= largestSize)
        font.size = size;

    font.weight = readNumber(u"Weight", font.weight);
    // The weight may just have changed, so the bold bit is brought into line with isBold().
    font.style = font.isBold() ? font.style | KTFontDesc::bold : font.style & ~KTFontDesc::bold;
    struct Style {
        const char16_t* key;
        std::uint32_t bit;
    };
    for (const Style style : {Style {u"Italic", KTFontDesc::italic}, Style {u"Underline", KTFontDesc::underline},
             Style {u"StrikeOut", KTFontDesc::strikeOut}}) {
        // Any other text, or none, leaves the built-in style, such as the underline of a field
        // heading.
        const std::u16string text = plat::getProfileText(section, nameOf(style.key), u"");
        if (text == u"Yes")
            font.style |= style.bit;
        else if (text == u"No")
            font.style &= ~style.bit;
    }
    // One byte holds both values, the pitch in the low four bits and the family in the high four.
    // The built-in 0x10 splits into pitch 0 and family 1. The masks below keep a large setting
    // from spilling into the other half.
    const std::int32_t pitch = readNumber(u"Pitch", font.pitchAndFamily & 0x0F);
    const std::int32_t family = readNumber(u"Family", font.pitchAndFamily >> 4);
    font.pitchAndFamily = static_cast<std::uint8_t>((family & 0x0F) << 4 | (pitch & 0x0F));
    font.characterSet = static_cast<std::uint8_t>(readNumber(u"CharSet", font.characterSet));
    result.colour = static_cast<std::uint32_t>(readNumber(u"Color", 0));
    return result;
}

NewObjectFonts::NewObjectFonts()
{
    // The order must be that of RDNewObjectFont, because getFont uses the enumeration value as
    // index.
    fonts = {
        readFont(RDNewObjectFont::field, u"Field"),
        readFont(RDNewObjectFont::text, u"Text"),
        readFont(RDNewObjectFont::summaryField, u"SummaryField"),
        readFont(RDNewObjectFont::fieldHeading, u"FieldHeading"),
        readFont(RDNewObjectFont::groupNameField, u"GroupNameField"),
        readFont(RDNewObjectFont::chart, u"Chart"),
    };
}

static const NewObjectFont& getFont(RDNewObjectFont kind)
{
    return getOptionGroup<NewObjectFonts>().fonts[static_cast<std::size_t>(kind)];
}

LogicalFont* findNewObjectFont(FontManager& fonts, RDNewObjectFont kind) { return fonts.findFont(getFont(kind).font); }

std::uint32_t getNewObjectColour(RDNewObjectFont kind) { return getFont(kind).colour; }
