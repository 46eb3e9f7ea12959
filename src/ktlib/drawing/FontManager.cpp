/*
 * Turns font descriptions from several sources into shared fonts. The overloads of findFont build
 * a description and end in the first one, which completes it, brings it into a uniform shape and
 * looks it up, making the font at its first use. Loading takes the same way, so a loaded font is
 * the same object as an equal one already in use.
 */
#include "ktlib/drawing/FontManager.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTNumber.h"
#include "ktlib/base/KTResult.h"
#include "platform/drawing/StandardFont.h"

namespace {

// A record with no attribute in its mask means no font.
constexpr KTRecordField fontFields[] = {
    stored<&KTFontDesc::mask>("mask"),
    stored<&KTFontDesc::face>("face"),
    stored<&KTFontDesc::characterSet>("characterSet"),
    stored<&KTFontDesc::pitchAndFamily>("pitchAndFamily"),
    stored<&KTFontDesc::value>("value"),
    stored<&KTFontDesc::size>("size"),
    stored<&KTFontDesc::style>("style"),
    stored<&KTFontDesc::weight>("weight"),
};
constexpr KTRecordLayout fontLayout {.type = RecordType::font, .level = 1, .fields = fontFields};

} // namespace

LogicalFont* FontManager::findFont(const KTFontDesc& description, const LogicalFont* current)
{
    KTFontDesc complete;
    if (current) {
        complete = current->getFontDesc();
    } else {
        complete.mask = KTFontDesc::everything;
        complete.face = defaultFace;
        complete.size = defaultSize;
    }
    complete.merge(description);
    // No bit of the mask stands for the value, so merging doesn't copy it. It isn't compared in
    // the map either: a font that exists already keeps the value it was made with.
    complete.value = description.value;
    complete.size = std::max(complete.size, 1);
    // The map compares weight and style, so the bold bit has to follow from the weight, or one
    // font could have two entries. Weight 700 with style 2 becomes style 3; weight 400 with style
    // 1 becomes style 0.
    complete.style = (complete.style & ~KTFontDesc::bold) | (complete.isBold() ? KTFontDesc::bold : 0);

    // The lookup inserts an empty entry for a new description. If making the font throws, the
    // entry stays empty and the next request fills it.
    std::unique_ptr<LogicalFont>& font = m_fonts[complete];
    if (!font)
        font = std::make_unique<LogicalFont>(complete);
    return font.get();
}

LogicalFont* FontManager::findFont(const plat::FontDescription& font, std::int32_t dpi)
{
    return findFont(KTFontDesc::fromLogFont(font, dpi));
}

LogicalFont* FontManager::findFont(const KTString& face, std::uint16_t family, std::uint16_t pitch, Twips size,
    std::uint32_t style, std::int32_t weight)
{
    KTFontDesc description(KTFontDesc::everything, face, static_cast<std::uint8_t>(family | pitch), 0);
    description.size = size;
    // The weight outranks the style: weight 0 becomes 400, and findFont then clears a bold bit in
    // the style.
    description.weight = weight > 0 ? weight : KTFontDesc::normalWeight;
    description.style = style;
    return findFont(description);
}

LogicalFont* FontManager::findFont(plat::IFont& object)
{
    plat::StandardFontValues values;
    if (failed(object.getValues(values)))
        return nullptr;
    KTFontDesc description(KTFontDesc::everything, values.name, 0, 0);
    description.characterSet = static_cast<std::uint8_t>(values.characterSet);
    description.size = CyToTwips(values.size.tenThousandths);
    description.weight = values.weight;
    // Bold is left out here because findFont derives it from the weight.
    description.style = (values.italic ? KTFontDesc::italic : 0) | (values.underline ? KTFontDesc::underline : 0)
        | (values.strikethrough ? KTFontDesc::strikeOut : 0);
    return findFont(description);
}

KTCode FontManager::storeFont(KTRecordArchive& archive, const LogicalFont* font)
{
    // A default description has an empty mask, which loadFont turns back into null.
    const KTFontDesc none;
    return storeRecord(archive, fontLayout, font ? &font->getFontDesc() : &none);
}

KTCode FontManager::loadFont(KTRecordArchive& archive, LogicalFont*& out)
{
    out = nullptr;
    KTFontDesc description;
    TRY(loadRecord(archive, fontLayout, &description));
    // A record that gives only some attributes gets the others from the default font.
    if (description.mask != 0)
        out = findFont(description);
    return success;
}

std::vector<KTFontDesc> listFontFaces()
{
    std::vector<KTFontDesc> result;
    for (const plat::FontFace& face : plat::listFonts()) {
        // With only these two bits, merging a listed face into another description leaves its
        // size, weight and style alone.
        result.emplace_back(KTFontDesc::faceName | KTFontDesc::characters, face.name, face.pitchAndFamily, face.type);
        result.back().characterSet = face.characterSet;
    }
    return result;
}
