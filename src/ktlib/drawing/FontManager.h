#pragma once

#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/drawing/LogicalFont.h"

// The fonts of a report. Equal descriptions give the same pointer, valid as long as the manager lives. Text is measured
// alike for every printer, so a change of the printer changes no font.
class FontManager {
public:
    static constexpr std::u16string_view defaultFace = u"Arial";
    static constexpr Twips defaultSize = 200;

    // Attributes that the description lacks come from the current font, or else from the default font. The requested
    // face name is kept even when a substitute is used.
    LogicalFont* findFont(const KTFontDesc&, const LogicalFont* current = nullptr);
    LogicalFont* findFont(const plat::FontDescription&, std::int32_t dpi = KTFontDesc::screenDpi);
    // Finds a font as old files describe it. The style has the bits of KTFontDesc; a weight of 0 is the normal one.
    LogicalFont* findFont(const KTString& face, std::uint16_t family, std::uint16_t pitch, Twips size,
        std::uint32_t style, std::int32_t weight);
    LogicalFont* findFont(plat::IFont&); // returns null when the object's properties can't be read

    // A font is a separate record between the caller's records. A null font can be stored too.
    KTCode storeFont(KTRecordArchive&, const LogicalFont*);
    KTCode loadFont(KTRecordArchive&, LogicalFont*& out);

private:
    // Two complete descriptions are equal if these members are. A map and no hash table, since a damaged report could
    // have thousands of fonts with the same hash.
    struct Order {
        static auto keyOf(const KTFontDesc& font)
        {
            return std::tuple(font.size, font.weight, font.style & KTFontDesc::styles, font.characterSet,
                font.pitchAndFamily, font.face.view());
        }
        bool operator()(const KTFontDesc& a, const KTFontDesc& b) const { return keyOf(a) < keyOf(b); }
    };
    std::map<KTFontDesc, std::unique_ptr<LogicalFont>, Order> m_fonts;
};

// Returns each installed face once.
std::vector<KTFontDesc> listFontFaces();
