#pragma once

#include "ktlib/drawing/KTFontDesc.h"
#include "platform/drawing/StandardFont.h"

// A font shared by the texts of one report. The report's FontManager owns it, and it is compared by address. All
// lengths are in twips and don't depend on the output device.
class LogicalFont {
public:
    static constexpr std::int32_t measuringDpi = plat::pageUnitsPerInch;

    explicit LogicalFont(const KTFontDesc& complete);
    LogicalFont(const LogicalFont&) = delete;
    LogicalFont& operator=(const LogicalFont&) = delete;

    const KTFontDesc& getFontDesc() const { return m_description; }
    // Returns the description with its height counted at that resolution; 0 selects the screen's.
    plat::FontDescription getLogFont(std::int32_t dpi) const;

    // Returns a new font object with these values, which a host may change.
    plat::Ref<plat::IFont> getIFont() const;

    Twips getAscent() const { return toTwips(m_font->getMetrics().ascent); }
    Twips getDescent() const { return toTwips(m_font->getMetrics().descent); }
    Twips getHeight() const { return getAscent() + getDescent(); }
    Twips getLineSpacing() const { return toTwips(m_font->getMetrics().externalLeading); }
    Twips getAverageWidth() const { return toTwips(m_font->getMetrics().averageWidth); }
    Twips getWidth(std::u16string_view text) const { return toTwips(m_font->getWidth(text)); }
    std::uint8_t getCharacterSet() const { return m_description.characterSet; }
    Twips getSizeValue() const { return m_description.size; }

    // The font with which all text is measured, also by line layout. Its units are 1/720 inch.
    const plat::Font& getMeasuringFont() const { return *m_font; }
    static Twips toTwips(std::int32_t measured) { return plat::mulDiv(measured, 1440, measuringDpi); }
    static std::int32_t toMeasured(Twips length) { return plat::mulDiv(length, measuringDpi, 1440); }

    // Returns the same face for drawing. The height is in device units, the angle in degrees counter-clockwise.
    // The reference is valid until the next call.
    const std::shared_ptr<plat::Font>& getDeviceFont(std::int32_t height, std::int32_t angle);

private:
    KTFontDesc m_description;
    std::shared_ptr<plat::Font> m_font;
    std::vector<std::shared_ptr<plat::Font>> m_deviceFonts; // the most recently used is last
};
