#pragma once

namespace plat {

class InstalledFace;

// PDF readers know neither outlines in a CFF2 table nor the instances of a variable font.
bool needsOutlineFont(const InstalledFace&);

// Writes a CID-keyed CFF table with the outlines of these glyphs as the face draws them. Each gets its place in the
// list as its CID, and the first one must be glyph 0.
std::string makeOutlineFont(const InstalledFace&, std::span<const std::uint16_t> glyphs);

} // namespace plat
