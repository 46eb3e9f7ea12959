#pragma once

#include "print/format/PFAreaInfoCache.h"

// The piece of a line or box that lies on one page, in page coordinates.
struct PFFormattedDrawingSpan {
    PFSectionInfo::Drawing drawing;
    TwipRect rect;
    // Of boxes. A piece that lacks an edge of the box is closed there only if the box closes at page breaks.
    bool hasTop = true;
    bool hasBottom = true;
    bool isBottomOpen = false; // the top line of the object below takes the place of the bottom line
    bool isCopy = false; // on a further horizontal page

    bool isBox() const;
    bool isVisible() const;
    TwipRect getBorderRect() const; // lines lie beside their rectangle, which has no width or no height
    bool drawsTop() const;
    bool drawsBottom() const;
    void draw(KTPort&, TwipPoint offset, bool isFilled = true) const;
};

// These return the spans of a complete page in the order in which they are drawn. The first follows the instances of
// groups; the second, for the option UseOldLineBoxFormatter, only compares places in the order of sections.
std::vector<PFFormattedDrawingSpan> placeSpans(const PFFormattedPage&, const DSReportDefinitionInterface&);
std::vector<PFFormattedDrawingSpan> placeSpansBySectionOrder(
    const PFFormattedPage&, const DSReportDefinitionInterface&);

// Returns the horizontal offset of a record's sections at a level, which hierarchical groups cause.
Twips computeGroupIndent(const DSReportDefinitionInterface&, const DSRecordPosition&, std::size_t level);
