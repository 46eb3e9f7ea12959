#pragma once

#include "platform/pdf/PdfFile.h"

#include <deque>

// A page shows text by two-byte codes. We give a code to each pair of a glyph and the characters that it stands for,
// so a reader gets back the real text even where one glyph serves several characters.
namespace plat {

class InstalledFace;

// The codes of one face, which all its sizes share.
struct PdfFace {
    const InstalledFace* installed;
    bool isCompact; // has CFF outlines
    std::map<std::pair<std::uint16_t, std::u16string>, std::uint16_t> codes; // by glyph index and text
    std::uint16_t lastCode = 0;
};

// A face at one width. Its glyph widths are our advances in whole device units, so that text needs no corrections.
struct PdfFont {
    PdfFace* face;
    double emWidth;
    PdfObject object;
    std::vector<std::int32_t> widths; // by code; in a CFF font by glyph index

    static constexpr std::int32_t noWidth = INT32_MIN;
};

// How to show one glyph.
struct PdfCode {
    const PdfFont* font = nullptr; // null: the glyph has no face, and is drawn as an outline
    std::int32_t width = 0; // by which a reader advances
    std::uint16_t code = 0;
    bool isTurned = false; // upright in vertical text
};

// The fonts of a document.
class PdfFonts {
public:
    struct Usual {
        std::int32_t unit = -1;
        PdfCode code;
    };

    explicit PdfFonts(PdfFile& file)
        : m_file(file)
    {
    }

    void select(const std::shared_ptr<Font>&);
    // For a glyph of the selected font. `width` counts only when the glyph is first shown.
    const PdfCode& find(GlyphNumber glyph, std::u16string_view text, std::int32_t width)
    {
        if (text.size() == 1 && glyph < m_selected->usual.size() && m_selected->usual[glyph].unit == text[0])
            return m_selected->usual[glyph].code;
        return findOther(glyph, text, width);
    }
    std::span<const Usual> getUsual() const { return m_selected->usual; } // valid until the next find()

    // Embeds the fonts and writes the dictionary that names them.
    void finish(PdfObject dictionary);

private:
    struct Known {
        std::shared_ptr<Font> font;
        std::vector<Usual> usual; // by glyph number: the first single character that each glyph was shown for
        std::map<std::pair<GlyphNumber, std::u16string>, PdfCode> others;
    };

    const PdfCode& findOther(GlyphNumber, std::u16string_view text, std::int32_t width);
    PdfCode addCode(GlyphNumber, std::u16string_view text, std::int32_t width);
    PdfFace& findFace(const InstalledFace&);
    PdfFont& findFont(PdfFace&, double emWidth);
    void writeFace(const PdfFace&);

    PdfFile& m_file;
    std::deque<PdfFace> m_faces;
    std::deque<PdfFont> m_fonts;
    std::map<const Font*, Known> m_known;
    Known* m_selected = nullptr;
};

} // namespace plat
