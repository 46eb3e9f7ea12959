#pragma once

#include "platform/pdf/PdfContent.h"

namespace plat {

// Writes the glyphs of a run to a page, each with the characters that a reader should get back for it.
void writeGlyphs(PdfContent&, PdfFonts&, const DrawingState&, const Transform& frame, const GlyphRun&);

} // namespace plat
