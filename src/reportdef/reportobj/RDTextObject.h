#pragma once

#include "reportdef/paragraphs/RDTextContent.h"
#include "reportdef/reportobj/RDReportObject.h"

class RDScriptTextLayout;

// What the elements of a text have in common.
struct RDCommonFont {
    KTFontDesc font;
    std::optional<std::uint32_t> colour;
    std::optional<Twips> characterSpacing;
};

// Formatted text with fields in it. Its lines are laid out by the text library.
//
// While the section is being formatted, the text, its font, colour and alignment and two of the options are set as
// temporary overrides, and the paragraphs stay unchanged.
class RDTextObject : public RDReportObject {
public:
    explicit RDTextObject(RDSection* = nullptr);
    RDTextObject(RDSection&, const KTString& text, const RDFontColour&);
    ~RDTextObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::text; }
    bool supportsCanGrow() const override { return true; }
    bool hasTextContent() const override { return m_content.hasFieldElement(); }
    bool isSingleUseField() const override; // true if any embedded field is
    KTString getKindName() const override { return isInGridSectionHeading() ? u"" : u"Text"; }
    KTString getDefaultToolTip() const override;
    KTCode setSection(RDSection*) override; // totals become those of its group

    // --- Content
    RDTextContent& getContent() { return m_content; }
    const RDTextContent& getContent() const { return m_content; }
    KTString getText(bool separateParagraphs = false) const;
    KTCode setText(const KTString&); // uses the font of the first character

    // --- Embedded fields, counted from 0
    std::size_t countFieldElements() const;
    RDFieldElement* getFieldElement(std::size_t index) const; // null when there is none
    // While the section is being formatted, changes go to a copy of the element, which is in effect instead of it.
    const RDFieldElement& getElementInEffect(const RDFieldElement&) const;
    RDFieldElement& getElementToChange(RDFieldElement&);
    struct Range {
        std::int32_t start;
        std::int32_t end; // exclusive
    };
    std::optional<Range> getFieldElementPosition(const RDFieldElement&) const;
    void addFieldElement(RDFieldDefinition&, const RDFontColour&, std::int32_t offset);
    bool removeFieldElementAt(std::size_t index); // false when there is none

    // --- Font and colour. Getters return those of the first character; setters change the whole text.
    LogicalFont* getFont() const; // null without text
    void setFont(LogicalFont*);
    std::uint32_t getTextColour() const;
    void setTextColour(std::uint32_t);
    Twips getCharacterSpacing() const;
    void setCharacterSpacing(Twips);

    // --- Paragraphs
    VXAlignment getHorizontalAlignment() const;
    void setHorizontalAlignment(VXAlignment);
    bool setProperties(const RDParagraphProperties&); // of all paragraphs; returns whether anything changed

    // --- Options
    bool getSuppressIfDuplicated() const { return m_forRun.suppressIfDuplicated.value_or(m_suppressIfDuplicated); }
    void setSuppressIfDuplicated(bool);
    std::uint16_t getMaxNumberOfLines() const { return m_forRun.maxNumberOfLines.value_or(m_maxNumberOfLines); }
    void setMaxNumberOfLines(std::uint16_t); // 0: no limit
    bool dropBlankFieldParagraphs = false; // drops paragraphs that hold only empty fields

    // Lays out the designed text at the designed size, with "[]" for each field. A box that can't grow and shows only
    // one line is filled with as many characters as fit.
    RDScriptTextLayout layOut() const;

    std::optional<TwipSize> getPreferredSize() const override;
    std::optional<TwipSize> getFittingSize() const override;
    std::optional<Twips> getBaseline() const override; // of the first line
    void visitConditionFormulas(RDFieldVisit&) const override;
    void applySystemDefaultFormats() override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;
    bool hasRuntimeState() const override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    std::unique_ptr<RDReportObject> replaceAfterLoading() override; // returns a heading if it was stored as one
    static KTRecordLayout layout();

    // --- For designers
    std::optional<Range> getParagraphRange(std::size_t index) const;
    std::optional<RDCommonFont> getCommonFont() const; // nothing without text
    RDParagraphProperties getCommonProperties() const; // of all paragraphs

protected:
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;
    void clearRuntimeOverrides() override;

private:
    friend class RDFieldHeadingObject;
    friend class RDTextObjectInCrossTab;

    std::vector<RDFieldElement*> getFieldElements() const;
    RDFontColour getDefaultFontColour() const;
    void sendChange();
    KTCode storeParagraphCount(KTRecordArchive&) const;
    KTCode loadParagraphCount(KTRecordArchive& archive) { return archive.loadCountOfRecords(m_paragraphsToLoad); }
    bool isStoredAsHeading() const
    {
        return getObjectTypeCode() == RDReportObjectType::fieldHeading || m_isLoadedHeading;
    }
    void setStoredAsHeading(bool isHeading) { m_isLoadedHeading = isHeading; }
    KTCode storeHeadedField(KTRecordArchive&) const;
    KTCode loadHeadedField(KTRecordArchive&);
    void dumpHeadedField(KTString& out) const;
    KTCode storeLines(KTRecordArchive&) const;

    RDTextContent m_content;
    bool m_suppressIfDuplicated = false;
    std::uint16_t m_maxNumberOfLines = 0;
    std::uint32_t m_reserved = 0; // only loaded and stored again
    KTString m_headedFieldName; // of headings
    std::uint16_t m_paragraphsToLoad = 0; // the count from the record
    bool m_isLoadedHeading = false; // a heading's record, not yet in an object of that class

public:
    // The overrides that a format event has set.
    struct ForRun {
        std::optional<KTString> text;
        std::optional<LogicalFont*> font;
        std::optional<std::uint32_t> textColour;
        std::optional<VXAlignment> horizontalAlignment;
        std::optional<bool> suppressIfDuplicated;
        std::optional<std::uint16_t> maxNumberOfLines;
        bool operator==(const ForRun&) const = default;
    };
    const ForRun& getOverrides() const { return m_forRun; }

private:
    ForRun m_forRun;
    std::map<const RDFieldElement*, std::unique_ptr<RDParagraphElement>> m_elementsForRun;
};

// The caption above the column of a field object, which it refers to by name. It is deleted together with that object.
class RDFieldHeadingObject final : public RDTextObject {
public:
    using RDTextObject::RDTextObject;
    // Headings are stored as texts with a mark. This takes over the contents of the loaded text.
    explicit RDFieldHeadingObject(RDTextObject&& loaded);

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::fieldHeading; }
    bool supportsCanGrow() const override { return false; }
    KTString getToolTipText() const override;

    const KTString& getHeadedFieldName() const { return m_headedFieldName; } // empty: none
    void setHeadedFieldName(const KTString& name) { m_headedFieldName = name; }
};
// Returns the heading of the field object with that name, or null.
RDFieldHeadingObject* findHeadingFor(RDReportDefinition&, const KTString& fieldObjectName);

// The label of a row, column or cell in a grid, which controls its size and lifetime.
class RDTextObjectInCrossTab : public RDTextObject {
public:
    explicit RDTextObjectInCrossTab(RDReportObject& grid);

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::textInCrossTab; }
    bool isInCrossTab() const override { return true; }
    bool isFreelyPlaced() const override { return false; }
    bool supportsCanGrow() const override { return false; }
    KTString getKindName() const override { return {}; }
    RDReportObject& getGrid() const { return m_grid; }
    void setSize(TwipSize) override;

    KTRecordLayout getLayout() const override { return layout(); }
    static KTRecordLayout layout();

protected:
    KTCode loadComponents(KTRecordArchive&) override;

private:
    static KTRecordLayout textLayout(); // of the record inside

    RDReportObject& m_grid;
};
