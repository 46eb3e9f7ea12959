#pragma once

#include "interfaces/Enumerations.h"
#include "reportdef/paragraphs/RDParagraphElement.h"

struct RDTabStop {
    Twips position = 0;
    std::int32_t alignment = 1; // 1 left, 2 centred, 3 right, 5 decimal
    bool operator==(const RDTabStop&) const = default;

    static KTRecordLayout layout();
};

struct RDLineSpacing {
    VXLineSpacingType type = vxMultipleSpacing;
    std::uint32_t value = 0x10000; // multiples times 65536, or twips
    bool operator==(const RDLineSpacing&) const = default;
};

struct RDIndents {
    Twips left = 0;
    Twips right = 0;
    Twips firstLine = 0;
    bool operator==(const RDIndents&) const = default;
};

// The layout properties of a paragraph.
struct RDParagraphFormat {
    static constexpr Twips defaultTabWidth = 360;

    RDIndents indents;
    VXAlignment alignment = vxLeftAlign;
    RDLineSpacing lineSpacing;
    std::int32_t readingOrder = 0; // 1: from right to left
    std::vector<RDTabStop> tabStops; // by position
    bool operator==(const RDParagraphFormat&) const = default;

    std::size_t addTabStop(RDTabStop); // inserts before stops at the same position; returns the index
    // Returns the first stop after x that is not beyond the limit. Where no stops are set, there is one every quarter
    // of an inch.
    std::optional<RDTabStop> getNextTabStop(Twips x, Twips limit) const;
};

// A subset of a paragraph's properties: those to be set, or those that several paragraphs have in common.
struct RDParagraphProperties {
    std::optional<VXAlignment> alignment;
    std::optional<RDIndents> indents;
    std::optional<std::int32_t> readingOrder;
    std::optional<RDLineSpacing> lineSpacing;
    bool operator==(const RDParagraphProperties&) const = default;

    bool applyTo(RDParagraphFormat&) const; // returns whether anything changed

    // --- For designers
    static RDParagraphProperties of(const RDParagraphFormat&); // all
    void keepCommon(const RDParagraphProperties&);
};

// What paragraphs and texts send when one of their elements changed, or the field that it shows.
struct ElementChanged {
    static constexpr auto changeCode = KTChange::elementChanged;
    RDParagraphElement& element;
    const KTChange& change; // as the element sent it
};

// A paragraph is a list of elements. Removing the last one leaves an empty text element with the same font. Dependents
// are notified of every change.
//
// Offsets count code units; a field counts as 2 and a tag as 0.
class RDParagraph final : public KTObjectWithDependencies {
public:
    RDParagraph() = default;
    ~RDParagraph() override;

    RDParagraphFormat format;

    // --- Elements. An element that is passed by reference must be in this paragraph.
    std::span<const std::unique_ptr<RDParagraphElement>> getElements() const { return m_elements; }
    void addElement(std::unique_ptr<RDParagraphElement>); // merges adjacent texts with the same font
    void appendElement(std::unique_ptr<RDParagraphElement>);
    void insertElementAt(std::unique_ptr<RDParagraphElement>, std::size_t index);
    std::size_t indexOfElement(const RDParagraphElement&) const; // returns the element count if it isn't here
    std::unique_ptr<RDParagraphElement> detachElement(const RDParagraphElement&);
    void removeElement(const RDParagraphElement&); // the last one becomes an empty text
    bool hasFieldElement() const;
    std::int32_t getCharCount() const;
    KTString getText() const;
    void visitFields(RDFieldVisit&) const;
    KTCode moveToAreaPair(RDAreaPair&);

    // --- Editing
    struct Place {
        RDParagraphElement* element; // null in an empty paragraph
        std::int32_t offset; // in the element
    };
    Place getElementAtCharOffset(std::int32_t offset) const; // past the text, it is the end of the last element
    void insertFieldAtCharOffset(std::unique_ptr<RDFieldElement>, std::int32_t offset);

    KTCode store(KTRecordArchive&) override;
    static KTResult<std::unique_ptr<RDParagraph>> loadNext(KTRecordArchive&);
    void dump(KTString& out) const;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- For designers
    std::unique_ptr<RDParagraph> clone() const;
    // Both ends are included, and `open` leaves an end unbounded. Fields are deleted whole, and surrogate pairs aren't
    // split.
    static constexpr std::int32_t open = -1;
    void deleteCharRange(RDParagraphElement&, std::int32_t first, std::int32_t last);
    // Here the offsets count code points. An open range, or a range of one character, means the whole element.
    KTCode applyFontColourToRange(RDParagraphElement&, const RDFontColour&, std::int32_t first, std::int32_t last);

private:
    static KTRecordLayout layout();
    KTCode storeCounts(KTRecordArchive&) const;
    KTCode loadCounts(KTRecordArchive&);
    KTCode storeContent(KTRecordArchive&) const; // tab stops, then elements
    KTCode loadContent(KTRecordArchive&);
    void dumpContent(KTString& out) const;

    std::vector<std::unique_ptr<RDParagraphElement>> m_elements;
    std::uint16_t m_tabStopsToLoad = 0; // the counts read from the record
    std::uint16_t m_elementsToLoad = 0;
};
