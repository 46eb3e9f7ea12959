#pragma once

#include "reportdef/grid/RDCrossTabDefinition.h"
#include "reportdef/grid/RDGridObject.h"

// Summarises the records of the report, or of the group in whose area it lies, by rows and columns.
class RDCrossTabObject final : public RDGridObject {
public:
    // Returns a cross-tab that has only its grand totals. The caller inserts it into the section. It fails when the
    // report has 255 cross-tabs.
    static KTResult<std::unique_ptr<RDCrossTabObject>> create(RDSection&);
    static void registerMaker(); // lets reports load cross-tabs

    explicit RDCrossTabObject(RDSection* = nullptr); // for loading
    ~RDCrossTabObject() override;

    RDReportObjectType getObjectTypeCode() const override { return RDReportObjectType::crossTab; }
    KTString getKindName() const override { return u"CrossTab"; }
    KTString getDefaultToolTip() const override;

    RDCrossTabDefinition& getDefinition() const override { return *m_definition; }
    enum class LabelKind { none, groupHeader, groupTotal, grandTotal, summary, placeholderSummary };

    Twips getLineWidth(RDGridLine) const override;
    RDGridLength getLabelExtent(RDGridAxis) const override;

    void visitConditionFormulas(RDFieldVisit&) const override;
    KTRecordLayout getLayout() const override;
    KTCode finishLoading() override;

    // --- As fields and charts see it. Its dependents are notified when it is destroyed and when a summarised field
    // changes.
    std::size_t getNSummarizedFields() const { return m_definition->getNSummarizedFields(); }
    RDFieldDefinition* getSummarizedField(std::size_t i) const { return m_definition->getSummarizedField(i); }
    // The groups are ordered from the outermost inwards and exclude the grand totals. The lists are valid until groups
    // are added or deleted.
    std::span<RDGroupOptions* const> getRowGroups() const { return getGroupOptions(RDGridAxis::rows); }
    std::span<RDGroupOptions* const> getColumnGroups() const { return getGroupOptions(RDGridAxis::columns); }
    std::span<RDGroupOptions* const> getGroupOptions(RDGridAxis) const;
    KTString getGroupName(bool ofRow, std::size_t index) const; // as formulas write it; empty past the end
    bool canComputeWhileReading() const { return m_definition->isComputableWhileReadingRecords(); }
    bool needsSectionFields() const { return !canComputeWhileReading(); } // true also in runs of computed values only

    // --- For designers
    bool isPlaceholderOnly() const; // it has no groups, and no summary but the placeholder
    LabelKind classifyObject(RDGridAxis, const RDReportObject&) const;

private:
    KTRecordType getColumnRecordType() const override;
    KTCode loadComponents(KTRecordArchive&) override;
    KTCode storeTotalLineFlags(KTRecordArchive&) const;
    KTCode loadTotalLineFlags(KTRecordArchive&);
    void enterReport();
    RDGridLength getIndentedLabelExtent(RDGridAxis) const;

    std::unique_ptr<RDCrossTabDefinition> m_definition;
    RDReportDefinition* m_listedIn = nullptr;
    mutable RDPerAxis<std::vector<RDGroupOptions*>> m_groupOptions;
};
