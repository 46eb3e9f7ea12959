#pragma once

#include "platform/drawing/FontNames.h"
#include "platform/drawing/Path.h"

#include <set>

#include <cairo.h>
#include <fontconfig/fontconfig.h>
#include <hb.h>

// The installed fonts. This header is internal to the drawing libraries, because it includes third-party headers.
namespace plat {

// All faces are shaped at this size, whatever the units of their files, so that one text may mix them.
inline constexpr std::int32_t designUnits = 2'048'000;

struct FontStyle;

// One face of a font file. The file is opened on first use; after that nothing changes, so threads share it.
class InstalledFace {
public:
    explicit InstalledFace(FcPattern*);

    const std::vector<std::u16string>& getFamilies() const { return m_families; } // the usual one first
    std::int32_t getWeight() const { return m_weight; }
    bool isItalic() const { return m_italic; }
    bool isFixedPitch() const { return m_fixedPitch; }
    bool isSymbol() const { return m_symbol; }
    std::int32_t getStretch() const { return m_stretch; } // per cent
    std::size_t getCharacterCount() const { return m_characterCount; }
    bool has(char32_t character) const { return FcCharSetHasChar(m_characters.get(), character); }
    // Whether the face lacks the style's boldness or slant, so that it must be imitated.
    bool needsEmboldening(const FontStyle&) const;
    bool needsSlanting(const FontStyle&) const;

    // Null when the file can't be used.
    hb_font_t* getShapingFont() const;
    cairo_font_face_t* getDrawingFace(bool embolden, bool slant) const;

    char32_t getCharacter(std::uint16_t glyph) const; // that the glyph shows by itself, or 0
    Path getOutline(std::uint16_t glyph) const; // design units, upwards

    // Where upright glyphs hang in vertical text: the middle of their width and their top, in ems.
    PathPoint getVerticalOrigin(std::uint16_t glyph) const;

    // Faces are sorted by file and index, so that ties are resolved the same way on every run.
    const std::string& getFile() const { return m_file; }
    std::int32_t getIndex() const { return m_index; }

private:
    std::vector<std::u16string> m_families;
    std::string m_file;
    std::int32_t m_index = 0;
    std::int32_t m_weight = 400;
    std::int32_t m_stretch = 100;
    bool m_italic = false;
    bool m_fixedPitch = false;
    bool m_symbol = false;
    std::unique_ptr<FcCharSet, void (*)(FcCharSet*)> m_characters {nullptr, FcCharSetDestroy};
    std::size_t m_characterCount = 0;

    hb_blob_t* getContent() const; // null when the file can't be read

    mutable std::once_flag m_read;
    mutable hb_blob_t* m_content = nullptr;
    mutable std::once_flag m_opened;
    mutable hb_font_t* m_shapingFont = nullptr;
    mutable std::once_flag m_charactersFound;
    mutable std::vector<char32_t> m_characterOfGlyph;
    mutable std::mutex m_drawingLock;
    mutable cairo_font_face_t* m_drawingFaces[2][2] = {};
};

enum class HanRegion : std::uint8_t { japan, china, taiwan, korea };

struct FontStyle {
    bool bold = false;
    bool italic = false;
    FontGenus genus = FontGenus::sans;
    HanRegion region = HanRegion::china;
    bool eastAsian = false; // asked for with the region's character set
    auto operator<=>(const FontStyle&) const = default;
};

// The faces that fontconfig lists, read once. Matching is then done here, so it needs no lock and has the same result
// on every run.
class FontDirectory {
public:
    static const FontDirectory& get();

    // The face of that name or its metric-compatible substitute, else the plain one of the style's genus. Null only
    // when no font is installed.
    const InstalledFace* find(std::u16string_view name, const FontStyle&) const;
    bool hasFaces() const { return !m_faces.empty(); }
    bool hasFamily(std::u16string_view name) const; // installed, or with a metric-compatible substitute
    // Another face that has the character, or null.
    const InstalledFace* findFor(char32_t character, const FontStyle&) const;

    // All names that resolve to a specific face, with one of their faces: installed families and those with a
    // metric-compatible substitute.
    std::map<std::u16string, const InstalledFace*> getNames() const;

private:
    using Family = std::vector<const InstalledFace*>;

    FontDirectory();
    // The family's face that is nearest to the style, among those that have the character.
    const InstalledFace* findFamily(std::u16string_view name, const FontStyle&, char32_t needed = 0) const;

    std::vector<std::unique_ptr<InstalledFace>> m_faces; // those that know most characters first
    std::map<std::u16string, Family, std::less<>> m_families; // by the name in small letters
    std::set<std::u16string> m_names;
};

} // namespace plat
