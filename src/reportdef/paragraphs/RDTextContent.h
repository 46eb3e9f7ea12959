#pragma once

#include "reportdef/paragraphs/RDParagraph.h"

// A text made of paragraphs. Changes of their elements are forwarded to the text's dependents.
//
// Offsets run on from paragraph to paragraph, and paragraph breaks count as 0.
class RDTextContent final : public KTObjectWithDependencies {
public:
    // --- Paragraphs
    std::span<const std::unique_ptr<RDParagraph>> getParagraphs() const { return m_paragraphs; }
    // Appends if the index is too large.
    RDParagraph& insertParagraph(std::unique_ptr<RDParagraph>, std::size_t index = SIZE_MAX);
    std::unique_ptr<RDParagraph> removeParagraph(std::size_t index); // null when there is none
    void takeParagraphs(RDTextContent&); // replaces its own paragraphs with the other text's

    // --- Text
    KTString getText(bool separateParagraphs) const; // fields as "[]"
    bool hasFieldElement() const;
    std::vector<RDParagraphElement*> getElements() const; // of all paragraphs
    RDParagraphElement* getFirstElement() const; // of the first paragraph, or null
    RDParagraphElement* getLastElement() const; // of the last paragraph, or null
    void visitFields(RDFieldVisit&) const;
    KTCode moveToAreaPair(RDAreaPair&);

    // --- Appending to the last paragraph, which must be there. Line breaks begin paragraphs with the same format.
    enum class LastBreak { beginsParagraph, isIgnored };
    KTCode appendText(
        const KTString&, const RDFontColour&, Twips characterSpacing = 0, LastBreak = LastBreak::beginsParagraph);
    // Appends a range of another text. A field is copied whole if its end is in the range.
    KTCode appendRange(const RDTextContent&, std::int32_t from, std::int32_t to);

    // --- Editing. Both ends of a range are included, and may come in any order.
    void insertFieldAtCharOffset(std::unique_ptr<RDFieldElement>, std::int32_t offset);
    bool removeElement(const RDParagraphElement&); // false when it isn't in this text

    void dependeeChanged(KTObject& sender, const KTChange&) override;

    // --- For designers
    KTCode appendTextWithLastFont(const KTString&, LastBreak);
    KTCode deleteRange(std::int32_t from, std::int32_t to);
    // Searches from `position`, and on success sets it to the start of the match.
    bool findText(std::u16string_view pattern, std::int32_t& position, KTCase, bool wholeWord) const;
    KTCode appendElement(std::unique_ptr<RDParagraphElement>);
    KTCode applyFontColourToRange(const RDFontColour&, std::int32_t from, std::int32_t to);

private:
    struct Place {
        std::size_t paragraph;
        std::size_t element;
        std::int32_t offset; // in the element
    };
    KTResult<Place> findPlace(std::int32_t offset) const; // an offset past the text gives its end
    KTResult<std::pair<Place, Place>> findRange(std::int32_t from, std::int32_t to) const;
    RDParagraphElement& getElement(const Place&) const;

    std::vector<std::unique_ptr<RDParagraph>> m_paragraphs;
};
