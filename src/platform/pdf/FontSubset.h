#pragma once

namespace plat {

class InstalledFace;

// A font file that holds only some glyphs of a face, in the form that a PDF embeds.
struct FontSubset {
    std::string bytes; // a TrueType file, or the bare CFF table of a compact face
    std::string compressed; // the same for a PDF
    std::vector<std::uint16_t> glyphs; // the new index of each glyph that was asked for; in a CFF table also its CID

    std::string name; // the PostScript name, behind a tag when the PDF has it
    // In thousandths of an em.
    std::int32_t ascent = 0;
    std::int32_t descent = 0; // negative below the baseline
    std::array<std::int32_t, 4> bounds {}; // left, bottom, right, top

    static bool isCompact(const InstalledFace&); // whether its subset is a CFF table
    // The glyphs must be sorted. One that has several codes comes several times.
    static std::optional<FontSubset> create(const InstalledFace&, std::span<const std::uint16_t> glyphs);
};

} // namespace plat
