#pragma once

#include "ktlib/base/KTCode.h"
#include "reportdef/Forward.h"

class LogicalFont;
struct KTCharFormat;
struct KTParagraphFormat;
struct RDParagraphFormat;

// These turn marked-up text into paragraphs, with fonts from the report's font manager. When one fails, callers show
// the text as it is.

// Appends paragraphs to the content. Only a few elements, attributes and style properties have an effect, and all other
// elements contribute just their text. Sizes are relative to the base font, and the colour is that of the rest.
KTCode interpretHtmlText(
    FontManager&, RDTextContent&, std::u16string_view html, LogicalFont* baseFont, std::uint32_t colour = 0);

// Replaces the paragraphs of the content.
KTCode interpretRtfText(FontManager&, RDTextContent&, std::u16string_view rtf);

// These convert the formats of rich text to those of paragraphs.
RDParagraphFormat toParagraphFormat(const KTParagraphFormat&);
RDFontColour toFontColour(FontManager&, const KTCharFormat&);
