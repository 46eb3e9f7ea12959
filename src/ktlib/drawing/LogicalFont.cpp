/*
 * Holds one font twice over: as a description in twips and as a platform font found at
 * measuringDpi, from which the measurements come. Layout therefore doesn't change with the output
 * device. Fonts for drawing are found on demand from the measuring font's description and kept in
 * a short list.
 */
#include "ktlib/drawing/LogicalFont.h"

#include "ktlib/base/KTNumber.h"

LogicalFont::LogicalFont(const KTFontDesc& complete)
    : m_description(complete)
    , m_font(plat::findFont(complete.toLogFont(measuringDpi)))
{
}

plat::FontDescription LogicalFont::getLogFont(std::int32_t dpi) const
{
    return m_description.toLogFont(dpi > 0 ? dpi : KTFontDesc::screenDpi);
}

plat::Ref<plat::IFont> LogicalFont::getIFont() const
{
    return plat::createStandardFont({.name = m_description.face.string(),
        .size = {TwipsToCy(m_description.size)},
        .weight = static_cast<std::int16_t>(m_description.weight),
        .characterSet = m_description.characterSet,
        .italic = (m_description.style & KTFontDesc::italic) != 0,
        .underline = (m_description.style & KTFontDesc::underline) != 0,
        .strikethrough = (m_description.style & KTFontDesc::strikeOut) != 0});
}

const std::shared_ptr<plat::Font>& LogicalFont::getDeviceFont(std::int32_t height, std::int32_t angle)
{
    constexpr std::size_t keptFonts = 8; // one for each device and rotation that a report is drawn with
    // The platform counts in tenths of a degree: 450 becomes 90 * 10 = 900. The sign stays, so -90
    // and 270 are looked up as different fonts.
    const std::int32_t escapement = angle % 360 * 10;
    for (const auto& font : m_deviceFonts) {
        if (font->getDescription().height == -height && font->getDescription().escapement == escapement)
            return font;
    }
    plat::FontDescription description = m_font->getDescription();
    description.height = -height;
    description.escapement = escapement;
    description.orientation = escapement;
    // Makes room before adding, so the list never holds more than keptFonts. Both this and the
    // addition can move the elements, which ends the life of references returned earlier.
    if (m_deviceFonts.size() == keptFonts)
        m_deviceFonts.erase(m_deviceFonts.begin());
    return m_deviceFonts.emplace_back(plat::findFont(description));
}
