#pragma once

#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/format/RDConditionFormulaTypes.h"
#include "reportdef/format/RDFontColour.h"
#include "reportdef/reportobj/RDReportObject.h"

// Places a subreport, which is a child of the report's document, in a section.
class RDSubreportObject final : public RDReportObject {
public:
    RDSubreportObject(); // for loading
    RDSubreportObject(RDSection&, LogicalFont*, std::uint32_t colour, std::uint32_t childDocumentId);
    ~RDSubreportObject() override; // also destroys the child document

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::subreport; }
    bool isFreelyPlaced() const override { return false; }
    bool supportsCanGrow() const override { return true; }
    bool isCompositeQuery() const override { return true; }
    KTString getKindName() const override { return u"Subreport"; }

    KTDoc* getSubreportDocument() const; // null when it was removed
    RDReportDefinition* getSubreportDefinition() const;
    KTString getSubreportName() const;
    std::uint32_t getChildDocumentId() const { return m_childDocumentId; }
    void setChildDocumentId(std::uint32_t id) { m_childDocumentId = id; }
    bool isOnDemand = false; // shown as a link
    bool isBlankWithoutRecords = false; // or without sections

    // The texts that formulas give. Without a formula, or a result, the caption is the subreport's name.
    KTResult<KTString> evaluateText(const RDEvaluation&, RDFormattingKind, const KTString& fallback = {});
    KTResult<KTString> evaluateCaption(const RDEvaluation&); // of one that is shown on demand

    const RDFontColour* getFontColour() const override { return &m_fontColour; }
    void assignFontColour(const RDFontColour& fontColour) { m_fontColour = fontColour; }

    // --- Links
    RDSubreportPromptingVarLinkObject* getPromptingVarLinks() const { return m_links.get(); }
    void setPromptingVarLinks(std::unique_ptr<RDSubreportPromptingVarLinkObject>);
    std::vector<RDFieldDefinition*> getLinkedFields() const; // shared with the main report
    bool hasLinkToField() const { return !getLinkedFields().empty(); }
    bool hasLinkNeedingRecord() const;
    KTCode removeLink(std::size_t index); // also removes its clause from the selection formulas
    KTCode dropInvalidLinks();
    // Returns whether the subreport prints for a record. `isRecordShown` comes from the data context, if there is one.
    bool isActiveForRecord(std::optional<bool> isRecordShown) const;

    RDFormulaFieldDefinition* getConditionFormula(RDFormattingKind kind) override;
    void setConditionFormula(RDFormattingKind kind, RDFormulaFieldDefinition*) override;
    // Sets one of the two formulas that belong to no format (caption and tab text). Other types are ignored.
    KTCode setConditionFormulaText(RDConditionFormulaType, const KTString& text, FLSyntax);
    void visitConditionFormulas(RDFieldVisit&) const override;
    KTString getDefaultToolTip() const override;
    bool hasDataDependentContent() const override;
    bool isInPageArea() const override;
    bool hasPrintTimeSpecialDependency() const override { return hasSecondarySpecialDependency(); }
    bool hasSecondarySpecialDependency() const override;
    bool prepareForRemoval() override;
    void propagateRefresh() override;
    void applySystemDefaultFormats() override;

    KTRecordLayout getLayout() const override { return layout(); }
    std::optional<KTRecordLayout> getPageLayout() const override;
    static KTRecordLayout layout();

protected:
    KTCode storeComponents(KTRecordArchive&) const override;
    KTCode loadComponents(KTRecordArchive&) override;
    void dumpComponents(KTString& out) const override;
    void onLoaded() override;

private:
    void enterReport();
    std::vector<RDReportObject*> getObjectsInside() const;
    bool showsCube() const;
    bool hasLinks() const { return m_links != nullptr; }
    void setHasLinks(bool hasLinks) { m_hasStoredLinks = hasLinks; }

    std::uint32_t m_childDocumentId = 0;
    RDFontColour m_fontColour; // of the caption
    std::unique_ptr<RDSubreportPromptingVarLinkObject> m_links;
    RDFieldUse<RDFormulaFieldDefinition> m_onDemandFormula;
    RDFieldUse<RDFormulaFieldDefinition> m_tabTextFormula;
    bool m_hasStoredLinks = false; // while loading
    bool m_isInReport = false; // once set, the child document is destroyed with the object
};
