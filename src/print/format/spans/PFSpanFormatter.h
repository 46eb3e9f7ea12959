#pragma once

#include "print/format/PFFormattedPage.h"

// A line or box with what the span formatters ask about it.
struct PFSpanningObject {
    // One of its two ends.
    struct End {
        explicit End(const RDSection&, TwipPoint);

        const RDSection* section;
        TwipPoint point;
        std::uint32_t order; // see getPrintOrder
        std::uint16_t level;
        RDAreaPairKind kind;
        bool isHeader;

        bool isOuter() const { return kind == RDAreaPairKind::page || kind == RDAreaPairKind::report; }
        bool isOuterHeader() const { return isOuter() && isHeader; }
        bool isGroup() const { return kind == RDAreaPairKind::group; }
    };

    PFSpanningObject(RDDrawingObject&, std::size_t indexInSection, std::size_t indexAmongDrawings);

    PFSectionInfo::Drawing drawing;
    End start;
    End end;
    std::size_t indexInSection;
    std::size_t indexAmongDrawings; // the lines and boxes of the section
    bool isBox;
    bool isHorizontal;
    bool extendsToBottom;

    Twips getWidth() const { return end.point.x - start.point.x; }
    bool hasOuterEnd() const { return start.isOuter() || end.isOuter(); }
    // Whether it passes columns without being part of them.
    bool reachesAcrossColumns() const
    {
        return hasOuterEnd() || !(start.section->usesColumnLayout() || end.section->usesColumnLayout());
    }
    // These test the part of the section that lies on the page.
    bool startsIn(const PFFormattedSection&) const;
    bool endsIn(const PFFormattedSection&) const;
    Twips getBottomIn(const PFFormattedSection&) const;

    // These begin a span: the first at the top of a section that it passes through, the second where the object starts.
    PFFormattedDrawingSpan makeSpanThrough(const PFFormattedSection&, Twips xOffset) const;
    PFFormattedDrawingSpan makeSpanAtStart(const PFFormattedSection&, Twips xOffset) const;
};

// What the two ways of laying out spans share.
class PFSpanFormatter {
protected:
    PFSpanFormatter(const PFFormattedPage&, const DSReportDefinitionInterface&);

    struct Span {
        const PFSpanningObject* object;
        PFFormattedDrawingSpan span;
    };

    void finishSpan(Span, Twips bottom);
    // Returns whether a line or box at the top of the next section covers the bottom line of this box.
    bool leavesBottomOpen(const PFSpanningObject&, std::size_t sectionIndex) const;
    std::vector<PFFormattedDrawingSpan> takeSpans();

    const PFFormattedPage& m_page;
    const DSReportDefinitionInterface& m_definition;
    std::vector<PFSpanningObject> m_objects; // all whose ends are in order
    std::vector<const PFFormattedSection*> m_sections; // without empty markers
    std::vector<Span> m_finished;
};
