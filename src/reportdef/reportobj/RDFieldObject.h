#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/format/HighlightingItem.h"
#include "reportdef/format/RDFieldFormat.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/reportobj/RDReportObject.h"

// Shows the value of a field. Its formats, their formulas and its highlighting follow the field's changes; when the
// field is deleted, the object and its heading are deleted too.
//
// A file may name a field that doesn't exist. The object then shows nothing, and is stored as it was loaded until it is
// given another field.
class RDFieldObject : public RDReportObject {
public:
    RDFieldObject(); // for loading
    RDFieldObject(RDSection&, RDFieldDefinition&, LogicalFont*, std::uint32_t colour);
    RDFieldObject(RDSection&, RDFieldDefinition&, const RDReportObjectFormat*, const RDAdornmentType*,
        const RDFieldFormat*, LogicalFont*, std::uint32_t colour, bool hasName = true);
    ~RDFieldObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::field; }
    KTString getKindName() const override; // derived from the field, such as "CustomerName"

    RDFieldDefinition* getFieldDefinition() const override { return m_field.get(); }
    KTCode setFieldDefinition(RDFieldDefinition*);
    bool isResolved() const { return !m_unresolved; }

    // --- Highlighting
    std::span<const std::unique_ptr<HighlightingItem>> getHighlightingItems() const { return m_highlighting; }
    // Copies the items; the object's own list may be passed.
    void setHighlightingItems(std::span<const std::unique_ptr<HighlightingItem>>);

    // --- Formats in effect
    const RDFontColour* getFontColour() const override;
    const RDFieldFormat* getFieldFormat() const override;
    LogicalFont* getFont() const { return getFontColour()->getFont(); }
    KTCode setFontColour(const RDFontColour&);
    KTCode setFieldFormat(const RDFieldFormat&);

    bool supportsCanGrow() const override;
    bool hasInterpretedText() const override;
    std::optional<TwipSize> getPreferredSize() const override;
    std::optional<TwipSize> getFittingSize() const override;
    std::optional<Twips> getBaseline() const override;
    void raiseMinimumExtent(Twips& width, Twips& height) const override;
    KTString getDefaultToolTip() const override;
    void visitConditionFormulas(RDFieldVisit&) const override;
    bool isSingleUseField() const override;
    bool hasPrintTimeSpecialDependency() const override { return m_field && m_field->hasPrintTimeSpecialDependency(); }
    bool hasSecondarySpecialDependency() const override { return m_field && m_field->hasSecondarySpecialDependency(); }

    KTCode setSection(RDSection*) override;
    void applyDefaultFormats() override;
    void applySystemDefaultFormats() override;
    bool hasRuntimeState() const override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    KTCode finishLoading() override;
    static KTRecordLayout layout();

    // --- For designers
    bool swapHighlightingItems(std::size_t, std::size_t);

protected:
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;
    void beginFormatForRun(RDFormatFamily) override;
    void clearRuntimeOverrides() override;
    virtual void deleteWithField(); // destroys the object after its field was deleted

private:
    // The stored reference to a field that doesn't exist.
    struct Unresolved {
        RDFieldKind kind;
        std::uint16_t index;
        std::vector<std::byte> tail; // the unread rest of the record
    };
    KTCode storeField(KTRecordArchive&) const;
    KTCode loadField(KTRecordArchive&);
    KTCode storePageSummary(KTRecordArchive&) const;
    KTString getPageFieldName() const;
    RDValueType getPageValueType() const;
    std::uint8_t getPageKind() const;

    KTCode attachAllFormulas();
    // Each item has a registration of its own, since these are counted.
    using HighlightingItems = std::span<const std::unique_ptr<HighlightingItem>>;
    void followFieldsOf(HighlightingItems); // if memory ends, nothing has changed
    void leaveFieldsOf(HighlightingItems);
    bool updateHighlighting(const RDFieldDefinition& changed, KTChange::Code code); // returns whether anything changed
    void rebuildHighlighting();
    void buildHighlighting();
    RDFormatBasis getFormatBasis() const { return {m_field->getSourceValueType(), m_field->getUnit()}; }
    void fitFormat();
    bool followSystemFormat(RDFieldFormat&) const; // if the format is set to follow the system

    RDFieldUse<> m_field {*this}; // a placeholder while the object is unresolved
    RDFontColour m_fontColour;
    RDFieldFormat m_fieldFormat;
    std::vector<std::unique_ptr<HighlightingItem>> m_highlighting;
    enum class HighlightingState : std::uint8_t { ready, inWork, outdated };
    HighlightingState m_highlightingState = HighlightingState::ready; // of the formulas that are made from it
    std::unique_ptr<RDFontColour> m_formattingFontColour; // while the section is being formatted
    std::unique_ptr<RDFieldFormat> m_formattingFieldFormat;
    std::optional<Unresolved> m_unresolved;
    std::uint16_t m_storedItemCount = 0; // while loading
};

// Returns the size in which that font shows a usual value of the field whole.
TwipSize measureField(const RDFieldDefinition&, const RDFieldFormatInstance&, const LogicalFont&);

// The value of a cell, row or column in a cross-tab. The grid that holds it controls its size and lifetime.
class RDFieldObjectInCrossTab : public RDFieldObject {
public:
    explicit RDFieldObjectInCrossTab(RDReportObject& grid); // for loading
    RDFieldObjectInCrossTab(RDReportObject& grid, RDSection&, RDFieldDefinition&, const RDReportObjectFormat*,
        const RDAdornmentType*, const RDFieldFormat*, LogicalFont*, std::uint32_t colour);

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::fieldInCrossTab; }
    bool isInCrossTab() const override { return true; }
    bool isFreelyPlaced() const override { return false; }
    bool supportsCanGrow() const override { return false; }
    bool isSingleUseField() const override { return true; }
    KTString getKindName() const override { return {}; }
    RDReportObject& getGrid() const { return m_grid; }
    void setSize(TwipSize) override;
    void dependeeChanged(KTObject& sender, const KTChange&) override;
    KTRecordLayout getLayout() const override { return layout(); }
    static KTRecordLayout layout();

protected:
    KTCode loadComponents(KTRecordArchive&) override;
    void deleteWithField() override;

private:
    static KTRecordLayout fieldLayout(); // of the record inside

    RDReportObject& m_grid;
};
