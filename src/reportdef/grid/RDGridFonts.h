#pragma once

#include "ktlib/drawing/FontManager.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/report/RDReport.h"

// Returns the font of new objects of that kind, in another weight.
inline LogicalFont* findGridFont(RDReport& report, RDNewObjectFont kind, std::int32_t weight)
{
    KTFontDesc font = findNewObjectFont(report.getFontManager(), kind)->getFontDesc();
    font.weight = weight;
    font.style = weight >= KTFontDesc::boldWeight ? font.style | KTFontDesc::bold : font.style & ~KTFontDesc::bold;
    return report.getFontManager().findFont(font);
}
