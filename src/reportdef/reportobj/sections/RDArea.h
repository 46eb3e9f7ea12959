#pragma once

#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/format/RDSectionOptions.h"
#include "reportdef/report/RDNamedObjectWithProxy.h"
#include "reportdef/report/RDXmlTag.h"

// Identifies an area by value.
struct RDAreaId {
    RDAreaPairKind kind = RDAreaPairKind::detail;
    std::uint16_t index = 0; // of the group; 0 for other kinds
    bool isHeader = true;
    bool operator==(const RDAreaId&) const = default;

    static KTRecordLayout pairLayout(); // kind and index alone
    static KTRecordLayout layout();
};

// The header or the footer half of an area pair. It owns its sections, and has options that apply to all of them.
class RDArea final : public RDNamedObjectWithProxy {
public:
    RDArea(RDAreaPair&, RDAreaSide); // without sections
    ~RDArea() override;

    RDReportDefinition* getReport() const override { return &m_areaPair.getReport(); }
    RDAreaPair& getAreaPair() const { return m_areaPair; }
    RDAreaPairKind getKind() const { return m_areaPair.getKind(); }
    RDAreaSide getSide() const { return m_side; }
    bool isHeader() const { return m_side == RDAreaSide::header; }
    RDAreaId getAreaId() const { return {getKind(), m_areaPair.getGroupIndex(), isHeader()}; }
    bool usesColumnLayout() const { return m_areaPair.usesColumnLayout(); }
    KTString getKindName() const override;
    KTString getDisplayName() const;

    // --- Sections. Edit them through the definition, which also keeps the list of all sections.
    std::span<const std::unique_ptr<RDSection>> getSections() const { return m_sections; }
    RDSection* getSection(std::size_t index) const; // null past the end
    RDSection& insertSection(std::size_t index = SIZE_MAX); // creates one; an index past the end appends
    // When one section remains, its page-control options move to the area.
    std::unique_ptr<RDSection> removeSection(RDSection&);

    // --- Visibility, as far as it is known without evaluating formulas
    bool isSuppressed() const; // the area or each of its sections is always suppressed
    bool isHiddenForDrillDown() const; // always hidden outside a drill-down, or suppressed
    Twips getMinimumHeight() const; // of the sections that always show
    Twips getMaximumHeight() const; // of the sections that may show

    // --- Fields
    enum class WithSections : bool { no, yes };
    void enumerateFormulas(RDFieldVisit&, WithSections) const;
    RDFieldObject* findFieldObjectForField(const RDFieldDefinition&) const;
    void collectSummaryFields(std::vector<RDSummaryFieldDefinition*>&) const; // appends those that field objects show
    RDFormulaFieldDefinition* getConditionFormula(RDFormattingKind kind) const
    {
        return options.getConditionFormula(kind);
    }

    void ensureXmlTagName();
    KTCode store(KTRecordArchive&) override;
    KTCode load(KTRecordArchive&); // into an area without sections

    RDSectionOptions options;
    Twips leastHeight = 0; // the least height that it takes on a page; 0 for none
    RDXmlTag xmlTag;
    std::int16_t flagsSectionTags = 0; // when not 0, its sections are left out of XML output

    // --- For designers
    RDSection* getNthVisibleSection(std::size_t index) const; // underlaid sections don't count
    bool isNeverHiddenForDrillDown() const;
    bool isHiddenOnlyForDrillDown() const; // always hidden outside a drill-down, but may show in one
    bool hasObject(KTClassTest test) const; // in any section
    void setConditionFormula(RDFormattingKind, RDFormulaFieldDefinition*);

private:
    static KTRecordLayout layout();
    KTCode storeSectionCount(KTRecordArchive&) const;
    KTCode loadSectionCount(KTRecordArchive& archive) { return archive.loadCountOfRecords(m_sectionsToLoad); }
    void renumberSections();

    RDAreaPair& m_areaPair;
    RDAreaSide m_side;
    std::vector<std::unique_ptr<RDSection>> m_sections;
    std::uint16_t m_sectionsToLoad = 0; // the count from the record
};

// Gives an unnamed tag the shared name, or a unique one made from the display name, and registers it with the report.
// Returns whether the tag was unnamed.
bool ensureXmlTagName(RDReportDefinition&, RDXmlTag&, const KTString& sharedName, const KTString& displayName);
