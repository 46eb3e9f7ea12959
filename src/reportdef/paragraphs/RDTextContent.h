#pragma once

#include "reportdef/paragraphs/RDParagraph.h"

// The paragraphs of a text. They pass their elements' changes on to its dependents.
//
// Places in the text count on from paragraph to paragraph; breaks between them count nothing.
class RDTextContent final : public KTObjectWithDependencies {
public:
    static const KTRuntimeClass runtimeClass;

    const KTRuntimeClass& GetRuntimeClass() const override { return runtimeClass; }

    // --- Paragraphs
    std::span<const std::unique_ptr<RDParagraph>> getParagraphs() const { return m_paragraphs; }
    RDParagraph& insertParagraph(std::unique_ptr<RDParagraph>, std::size_t index = SIZE_MAX); // beyond the end: there
    std::unique_ptr<RDParagraph> removeParagraph(std::size_t index); // null when there is none
    void takeParagraphs(RDTextContent&); // all of them, in place of its own

    // --- Text
    KTString getText(bool separateParagraphs) const; // fields as "[]"
    bool hasFieldElement() const;
    std::vector<RDParagraphElement*> getElements() const; // of all paragraphs
    RDParagraphElement* getFirstElement() const; // of the first paragraph. Null when there is none, as the next
    RDParagraphElement* getLastElement() const; // of the last one
    void visitFields(RDFieldVisit&) const;
    KTCode moveToSection(RDSection&);
    // From the position on, which then is that of what was found.
    bool findText(std::u16string_view pattern, std::int32_t& position, KTCase, bool wholeWord) const;

    // --- Appending to the last paragraph, which must be there. Line breaks begin paragraphs with the same format.
    enum class LastBreak { beginsParagraph, isIgnored };
    KTCode appendText(
        const KTString&, const RDFontColour&, Twips characterSpacing = 0, LastBreak = LastBreak::beginsParagraph);
    KTCode appendTextWithLastFont(const KTString&, LastBreak);
    KTCode appendElement(std::unique_ptr<RDParagraphElement>);
    // Copies what stands in another text between the places. A field counts as a whole where it ends.
    KTCode appendRange(const RDTextContent&, std::int32_t from, std::int32_t to);

    // --- Editing. Both ends of a range are included, and may come in any order.
    void insertFieldAtCharOffset(std::unique_ptr<RDFieldElement>, std::int32_t offset);
    KTCode deleteRange(std::int32_t from, std::int32_t to);
    KTCode applyFontColourToRange(const RDFontColour&, std::int32_t from, std::int32_t to);
    bool removeElement(const RDParagraphElement&); // false when it isn't in this text

    void dependeeChanged(KTObject& sender, std::uint16_t code, void* data) override;

private:
    struct Place {
        std::size_t paragraph;
        std::size_t element;
        std::int32_t offset; // in the element
    };
    KTResult<Place> findPlace(std::int32_t offset) const; // behind the text: its end
    KTResult<std::pair<Place, Place>> findRange(std::int32_t from, std::int32_t to) const;
    RDParagraphElement& getElement(const Place&) const;

    std::vector<std::unique_ptr<RDParagraph>> m_paragraphs;
};
