#pragma once

#include "ktlib/drawing/FontManager.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"

// Returns the font of new objects of that kind, in another weight.
inline LogicalFont* findGridFont(RDReportDefinition& report, RDNewObjectFont kind, std::int32_t weight)
{
    KTFontDesc font = findNewObjectFont(report.getFontManager(), kind)->getFontDesc();
    font.weight = weight;
    font.style = weight >= KTFontDesc::boldWeight ? font.style | KTFontDesc::bold : font.style & ~KTFontDesc::bold;
    return report.getFontManager().findFont(font);
}
