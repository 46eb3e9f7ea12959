#pragma once

#include "ktlib/drawing/KTFontDesc.h"
#include "platform/drawing/StandardFont.h"

#include <memory>
#include <vector>

// A font that texts of one report share. It comes from the report's FontManager, which keeps it, and is compared by its
// address. All lengths are twips and are the same whatever is drawn on.
class LogicalFont {
public:
    static constexpr std::int32_t measuringDpi = 600;

    explicit LogicalFont(const KTFontDesc& complete);
    LogicalFont(const LogicalFont&) = delete;
    LogicalFont& operator=(const LogicalFont&) = delete;

    const KTFontDesc& getFontDesc() const { return m_description; }
    // With its height counted at that resolution; 0 is the screen's.
    plat::FontDescription getLogFont(std::int32_t dpi) const;

    // A new font object with these values, for a host that may change it.
    plat::Ref<plat::IFont> getIFont() const;

    Twips getAscent() const { return toTwips(m_font->getMetrics().ascent); }
    Twips getDescent() const { return toTwips(m_font->getMetrics().descent); }
    Twips getHeight() const { return getAscent() + getDescent(); }
    Twips getLeading() const { return toTwips(m_font->getMetrics().externalLeading); }
    Twips getLineSpacing() const { return getLeading(); }
    Twips getAverageWidth() const { return toTwips(m_font->getMetrics().averageWidth); }
    Twips getCharacterWidth(char16_t character) const { return getWidth({&character, 1}); }
    Twips getWidth(std::u16string_view text) const { return toTwips(m_font->getWidth(text)); }
    std::uint8_t getCharacterSet() const { return m_description.characterSet; }
    Twips getSizeValue() const { return m_description.size; }

    // What all text is measured with, also by a line layout that shapes its text itself. Its units are 1/600 inch.
    const plat::Font& getMeasuringFont() const { return *m_font; }
    static Twips toTwips(std::int32_t measured) { return plat::mulDiv(measured, 1440, measuringDpi); }
    static std::int32_t toMeasured(Twips length) { return plat::mulDiv(length, measuringDpi, 1440); }

    // The same face for drawing: the character height in device units, the rotation counter-clockwise in degrees.
    std::shared_ptr<plat::Font> getDeviceFont(std::int32_t height, std::int32_t angle);

    // Puts a font, or none, into a place that held another and counts the users of both.
    static void SetFont(LogicalFont*& slot, LogicalFont*);
    std::uint32_t getUserCount() const { return m_users; }

private:
    KTFontDesc m_description;
    std::shared_ptr<plat::Font> m_font;
    std::vector<std::shared_ptr<plat::Font>> m_deviceFonts; // the latest last
    std::uint32_t m_users = 0;
};
