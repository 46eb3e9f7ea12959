#pragma once

#include "print/format/PFFormattedSection.h"
#include "print/format/spans/PFFormattedDrawingSpan.h"

// Where a text was found on a page, or where a search begins.
struct PFTextPosition {
    static constexpr std::int32_t endOfText = INT32_MAX;

    std::int32_t section = 0; // negative: the last one, when searching backward
    std::int32_t object = -1; // negative: the first one in the direction of the search
    std::int32_t character = 0;
};

// One page: its sections in the order in which they were placed, and the pieces of lines and boxes that run through
// them. Positions are twips from the top left corner inside the margins.
//
// A page whose content is wider than the printable area is printed on several horizontal pages. To draw horizontal page
// k, counted from 0, clip to the printable width and draw the page moved left by k times that width.
class PFFormattedPage {
public:
    using Sections = std::vector<std::unique_ptr<PFFormattedSection>>;

    // The body is the printable area without the page footer.
    PFFormattedPage(std::uint32_t pageNumber, TwipSize bodySize);
    ~PFFormattedPage();

    std::uint32_t pageNumber;
    TwipSize bodySize;
    bool isLastPage = false;
    bool isEmbedded = false; // the content of an in-place subreport; only the main report's page is split horizontally
    bool isTotalPageCountMissing = false;
    bool holdsDeferredObjects = false; // it ends early, at an object that has not been formatted
    bool includesFieldValues = false;
    bool isJapanese = false; // it or a subreport on it; see DSDataSource::isJapanese

    // --- Content
    std::span<const std::unique_ptr<PFFormattedSection>> getSections() const { return m_sections; } // with markers
    std::span<const PFFormattedDrawingSpan> getBoxSpans() const { return m_boxSpans; }
    std::span<const PFFormattedDrawingSpan> getLineSpans() const { return m_lineSpans; }
    Twips getContentWidth() const;
    // What begins in the content may end beyond it, and so do lines along the edges of an area of that size.
    TwipSize getDrawnSize(TwipSize area) const;
    Twips getContentHeight() const;
    bool isBlank() const; // it shows nothing
    Twips getWidthOfGrids() const; // of an embedded page: how far they reach beyond its left edge
    std::uint32_t getHorizontalPageCount() const { return m_horizontalPageCount; }
    KTString dump() const; // a line for each section, object, box and line

    // --- Drawing, moved by the offset. Backgrounds come first, then boxes, lines and objects.
    void drawPage(KTPort&, TwipPoint offset = {}) const;
    // Leaves out the sections above and below the rectangle, which is in the port's coordinates.
    void drawPageInRect(KTPort&, const TwipRect&, TwipPoint offset = {}) const;
    void makeThumbnail(RDReportDocument&) const; // sets or clears the document's preview picture

    // --- Hit tests. Later sections and objects lie above earlier ones.
    struct Hit {
        const PFFormattedSection* section = nullptr;
        const PFFormattedReportObject* object = nullptr; // null when there is none at the point
    };
    Hit findObjectAt(TwipPoint) const;

    // --- Searches
    enum class Direction : bool { backward, forward };
    // Searches from the position, in reading order within each section, and moves the position to the match.
    bool searchText(std::u16string_view, PFTextPosition&, Direction, KTCase, bool wholeWord) const;
    struct RecordOnPage {
        bool isShown = false;
        bool hasLaterRecord = false;
    };
    enum class Details : bool { ignored, count };
    RecordOnPage checkRecordOnPage(std::uint32_t recordNumber, std::uint16_t level, Details) const;

    struct RecordSearch {
        std::uint32_t recordNumber = 0;
        std::span<RDFieldDefinition* const> fields; // those of the search formula
        std::size_t startIndex = 0;
        std::size_t endIndex = SIZE_MAX; // included when searching forward, excluded when searching backward
        Direction direction = Direction::forward;
        bool countsShownOnly = false; // indexes leave out empty markers
        bool isStrict = true; // if false, a record without a section is represented by the next one
    };
    struct RecordSection {
        std::size_t index = 0;
        bool showsField = false; // if false, this is only the record's first group or detail section
        bool isExact = true; // the section belongs to the record itself
    };
    std::optional<RecordSection> findRecordSection(const RecordSearch&) const;

    // --- For page generation
    Sections& changeSections() { return m_sections; }
    void finish(const DSReportDefinitionInterface&); // splits the page horizontally and lays out the spans

    // --- For designers
    std::optional<std::size_t> getSectionAt(TwipPoint) const; // the index of the topmost section there
    // Returns the record's first section that is a detail section or a group section of that level or a deeper one, or
    // else its first section, or null.
    const PFFormattedSection* findSectionForRecord(std::uint32_t recordNumber, std::uint16_t level) const;

private:
    void widenSections();
    void layoutSpans(const DSReportDefinitionInterface&);
    void dump(KTString& out, TwipPoint offset, std::size_t depth) const;
    friend class PFFormattedInPlaceSubReportObject;

    Sections m_sections;
    std::vector<PFFormattedDrawingSpan> m_boxSpans;
    std::vector<PFFormattedDrawingSpan> m_lineSpans;
    std::uint32_t m_horizontalPageCount = 1;
};
