#pragma once

#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/grid/RDGridObjectDefinition.h"

// A level of a cross-tab's rows or columns. The options of the grand total have no field.
class RDCrossTabGroup final : public RDGridGroup {
public:
    using RDGridGroup::RDGridGroup;
    ~RDCrossTabGroup() override;

    // These may be changed in place; the header object follows the condition field.
    RDGroupOptions options;

    RDFieldDefinition* getConditionField() const override { return options.getConditionField(); }
    RDFieldDefinition* getGroupNameField() const override { return options.getGroupNameField(); }
    bool suppressesSubtotal() const override { return options.suppressSubtotal; }
    bool suppressesLabel() const override { return options.suppressLabel; }
    bool usesSpecifiedOrder() const override { return options.getSortDirection() == vxSpecifiedOrder; }
    bool isTotalGroup() const override;

    KTCode store(KTRecordArchive&) const override;
    KTCode load(KTRecordArchive&) override;

private:
    void keyGroupOptions() override;
    KTRecordLayout getLayout() const;
    std::uint16_t getSummaryLabelCount() const { return static_cast<std::uint16_t>(getSummaryLabels().size()); }
    void expectSummaryLabels(std::uint16_t count) { m_labelsToLoad = count; }
    KTCode storeComponents(KTRecordArchive&) const;
    KTCode loadComponents(KTRecordArchive&);

    std::uint16_t m_labelsToLoad = 0;
};

// Level 0 of each axis is the grand total, which always exists. Group i, counted from 0, is level i + 1.
class RDCrossTabDefinition final : public RDGridObjectDefinition {
public:
    using RDGridObjectDefinition::RDGridObjectDefinition;

    // --- Groups
    RDCrossTabGroup& getGroup(RDGridAxis axis, std::size_t level) const
    {
        return static_cast<RDCrossTabGroup&>(RDGridObjectDefinition::getGroup(axis, level));
    }
    std::size_t getNGroups(RDGridAxis axis) const { return std::max<std::size_t>(getNLevels(axis), 1) - 1; }
    KTResult<RDCrossTabGroup*> addGroup(RDGridAxis, const RDGroupOptions&); // as the innermost; remove by deleteGroup
    void deleteGroup(RDGridAxis, std::size_t level) override;
    KTCode pivot() override;
    std::size_t getNLabelLevels(RDGridAxis) const override;
    KTCode finishLoading();

    // --- Summaries. The cross-tab sets itself as the location in the settings.
    using RDGridObjectDefinition::addSummarizedField;
    KTResult<RDSummaryFieldDefinition*> addSummarizedField(RDSummarySettings);
    void deleteSummarizedField(std::size_t index) override; // groups are no longer sorted by it
    bool isPlaceholder(std::size_t index) const; // "Insert Summarized Field Here"

    bool hasSummaryLabels(RDGridAxis) const override;

    // --- Fields
    void visitGroupFields(RDFieldVisit&) const;
    void visitDataFields(RDFieldVisit&) const; // all that the results are computed from
    bool isComputableWhileReadingRecords() const;

    // --- For designers
    KTCode setSummaryOrientation(RDSummaryOrientation);
    bool isFieldUsed(const RDFieldDefinition&) const; // directly, by a group or a summary
    RDSummaryOrientation getSummaryOrientation() const;
    KTCode showSummaryLabels(bool);

private:
    std::unique_ptr<RDGridGroup> createGroup(RDGridAxis) override;
    KTCode storeCell(KTRecordArchive&, const RDGridCell&) const override;
    KTCode loadCell(KTRecordArchive&, RDGridCell&) override;
    std::vector<RDGroupOptions*> getAllOptions() const;
    std::vector<RDFieldDefinition*> getSummarizedSources() const;
    std::vector<RDSummaryFieldDefinition*> getPercentages() const;
};
