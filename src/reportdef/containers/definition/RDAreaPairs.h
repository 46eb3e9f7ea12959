#pragma once

#include "reportdef/containers/definition/RDAreaPair.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/reportobj/sections/RDSection.h"

class RDPageAreaPair final : public RDAreaPair {
public:
    explicit RDPageAreaPair(RDReportDefinition&, Sections = Sections::first);

private:
    KTRecordLayout getLayout() const override;
};

class RDReportAreaPair final : public RDAreaPair {
public:
    explicit RDReportAreaPair(RDReportDefinition&, Sections = Sections::first);

private:
    KTRecordLayout getLayout() const override;
};

// The area pair of the details. Its sections lie in the header area.
class RDDetailArea final : public RDAreaPair {
public:
    explicit RDDetailArea(RDReportDefinition&, Sections = Sections::first);

    bool usesColumnLayout() const override;

    std::uint16_t copiesToPrint = 1;

private:
    KTRecordLayout getLayout() const override;
};

// Groups are created by RDReportDefinition::addGroup.
class RDGroupAreaPair final : public RDAreaPair {
public:
    RDGroupAreaPair(RDReportDefinition&, std::uint16_t index, Sections = Sections::first);
    ~RDGroupAreaPair() override;
    static RDGroupAreaPair* of(RDAreaPair* pair) // null for other kinds
    {
        return pair && pair->isGroup() ? static_cast<RDGroupAreaPair*>(pair) : nullptr;
    }

    RDGroupOptions* getGroupOptions() override { return &m_options; }
    const RDGroupOptions& getOptions() const { return m_options; }
    void setGroupOptions(const RDGroupOptions&); // copies them and notifies the dependents
    void setIndex(std::uint16_t index) { m_groupIndex = index; }
    void renumberOptions(); // after setIndex
    bool isHierarchical() const override { return m_options.isHierarchicalGrouping(); }
    bool usesColumnLayout() const override;
    void enumerateFormulas(RDFieldVisit&) const override;
    std::vector<RDSummaryFieldDefinition*> getShownSummaryFields() const; // by field objects in its sections

    KTString getDisplayName() const override;
    KTString getDefaultName() const override;
    KTString getShortName() const; // "Group #1"
    KTString appendCondition(const KTString& name, ConditionForm) const override;

    bool repeatGroupHeader = false;
    bool keepGroupTogether = false;
    Twips groupIndent = 0; // of each level of a hierarchy

    // --- For designers
    std::vector<RDSummaryFieldDefinition*> getSummaryFields() const; // all that are computed for this group

private:
    KTRecordLayout getLayout() const override;
    KTCode storeOptions(KTRecordArchive&) const;
    KTCode loadOptions(KTRecordArchive&);
    Twips getStoredIndent() const { return groupIndent; }
    void setStoredIndent(Twips indent) { groupIndent = std::max(indent, 0); }

    RDGroupOptions m_options;
};
