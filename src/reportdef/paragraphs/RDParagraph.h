#pragma once

#include "interfaces/Enumerations.h"
#include "reportdef/paragraphs/RDParagraphElement.h"

#include <optional>
#include <span>
#include <vector>

struct RDTabStop {
    Twips position = 0;
    std::int32_t alignment = 1; // 1 left, 2 centred, 3 right, 5 decimal
    bool operator==(const RDTabStop&) const = default;

    static const KTRecordLayout& layout();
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

// How the lines of a paragraph lie.
struct RDParagraphFormat {
    static constexpr Twips defaultTabWidth = 360;

    RDIndents indents;
    VXAlignment alignment = vxLeftAlign;
    RDLineSpacing lineSpacing;
    std::int32_t readingOrder = 0; // 1: from right to left
    std::vector<RDTabStop> tabStops; // by position
    bool operator==(const RDParagraphFormat&) const = default;

    std::size_t addTabStop(RDTabStop); // before those at the same position. Answers its place
    // The next stop behind x that isn't behind the limit. Where no stop was set, there is one every quarter of an inch.
    std::optional<RDTabStop> getNextTabStop(Twips x, Twips limit) const;
};

// Some of the properties of a paragraph: those that are to be set, or that several paragraphs have in common.
struct RDParagraphProperties {
    std::optional<VXAlignment> alignment;
    std::optional<RDIndents> indents;
    std::optional<std::int32_t> readingOrder;
    std::optional<RDLineSpacing> lineSpacing;
    bool operator==(const RDParagraphProperties&) const = default;

    static RDParagraphProperties of(const RDParagraphFormat&); // all
    bool applyTo(RDParagraphFormat&) const; // whether anything changed
    void keepCommon(const RDParagraphProperties&);
};

// A list of elements. Removing the last one leaves an empty text in its font. Dependents hear of every change in it.
//
// Places in the text count code units: 2 for a field, nothing for a tag.
class RDParagraph final : public KTObjectWithDependencies {
public:
    static const KTRuntimeClass runtimeClass;
    // An element has changed, or the field that it shows; data: the ElementChange.
    static constexpr std::uint16_t elementChanged = 1081;
    struct ElementChange {
        RDParagraphElement& element;
        std::uint16_t code;
        void* data;
    };

    RDParagraph() = default;
    ~RDParagraph() override;

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    RDParagraphFormat format;

    // --- Elements. Those that are named must be in the paragraph.
    std::span<const std::unique_ptr<RDParagraphElement>> getElements() const { return m_elements; }
    void addElement(std::unique_ptr<RDParagraphElement>); // texts that look alike become one
    void appendElement(std::unique_ptr<RDParagraphElement>);
    void insertElementAt(std::unique_ptr<RDParagraphElement>, std::size_t index);
    std::size_t indexOfElement(const RDParagraphElement&) const; // the number of elements when it isn't here
    std::unique_ptr<RDParagraphElement> detachElement(const RDParagraphElement&);
    void removeElement(const RDParagraphElement&); // the last one becomes an empty text
    bool hasFieldElement() const;
    std::int32_t getCharCount() const;
    KTString getText() const;
    void visitFields(RDFieldVisit&) const;
    KTCode moveToSection(RDSection&);
    std::unique_ptr<RDParagraph> clone() const;

    // --- Editing
    struct Place {
        RDParagraphElement* element; // null in an empty paragraph
        std::int32_t offset; // in the element
    };
    Place getElementAtCharOffset(std::int32_t offset) const; // behind the text: the end of the last element
    void insertFieldAtCharOffset(std::unique_ptr<RDFieldElement>, std::int32_t offset);
    // Both ends are included; -1 leaves an end open. Fields go as a whole, and surrogate pairs aren't cut.
    static constexpr std::int32_t open = -1;
    void deleteCharRange(RDParagraphElement&, std::int32_t first, std::int32_t last);
    // The same for code points. A range of one, as an open one, is the whole element.
    KTCode applyFontColourToRange(RDParagraphElement&, const RDFontColour&, std::int32_t first, std::int32_t last);

    KTCode store(KTRecordArchive&) override;
    static KTResult<std::unique_ptr<RDParagraph>> loadNext(KTRecordArchive&);
    void dump(KTString& out) const;
    void dependeeChanged(KTObject& sender, std::uint16_t code, void* data) override;

private:
    static const KTRecordLayout& layout();
    KTCode storeCounts(KTRecordArchive&) const;
    KTCode loadCounts(KTRecordArchive&);
    KTCode storeContent(KTRecordArchive&) const; // tab stops, then elements
    KTCode loadContent(KTRecordArchive&);
    void dumpContent(KTString& out) const;

    std::vector<std::unique_ptr<RDParagraphElement>> m_elements;
    std::uint16_t m_tabStopsToLoad = 0; // as the record says
    std::uint16_t m_elementsToLoad = 0;
};
