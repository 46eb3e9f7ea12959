#pragma once

#include "reportdef/text/RDScriptTextLayout.h"

// Breaks one measured paragraph of a layout into lines, and appends them to the layout.
class RDLineBreaker {
public:
    RDLineBreaker(RDScriptTextLayout&, std::int32_t paragraph, Twips width, RDTextWrap);

    void breakIntoLines();

private:
    using Layout = RDScriptTextLayout;

    // The tabs before a segment. Without any, it is a left tab at the current position.
    struct Tabs {
        std::int32_t count = 0;
        Twips before = 0; // the position before the last one
        Twips stop = 0;
        KTTextAlignment alignment = KTTextAlignment::left;
    };

    void buildLine(Twips startX);
    void finishLine();
    bool placeNextSegment(); // returns false when the line is complete
    bool advanceOverTabs(Tabs&); // likewise
    std::int32_t findNextTab();

    enum class Forced { no, yes }; // whether a word may be cut when there is no other place to break
    std::int32_t findBreak(std::int32_t fitting, std::int32_t limit, Forced);
    std::int32_t findClusterStart(std::int32_t position, std::int32_t limit);
    const plat::CharacterBreak& getBreak(std::int32_t position);
    bool hasRoomForHyphen(std::int32_t end) const; // also true if the line doesn't break at a soft hyphen there

    void addSegment(const Tabs&, std::int32_t end);
    void align(Layout::Segment&, const Tabs&, Twips beforeDecimalPoint) const;
    Twips getWidthBefore(const Layout::Segment&, std::int32_t position) const;
    void takeRuns(std::int32_t end);
    void separateTrailingSpace(std::int32_t textEnd);

    Layout& m_layout;
    Layout::Paragraph& m_paragraph;
    const std::int32_t m_paragraphIndex;
    const RDTextWrap m_wrap;
    const std::int32_t m_start; // of the paragraph in the layout's text
    const std::int32_t m_end;
    std::vector<plat::CharacterBreak> m_breaks; // found when the first line overflows

    Layout::Line m_line; // the one being built
    std::int32_t m_lineStart = 0;
    std::int32_t m_position; // the next character
    std::int32_t m_run; // the run that holds it
    std::int32_t m_nextTab = -1;
    std::int64_t m_room = 0; // where the segment's text must end, in the measure of the layout's positions
    Twips m_x = 0;
};
