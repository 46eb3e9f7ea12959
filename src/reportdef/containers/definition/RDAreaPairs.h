#pragma once

#include "reportdef/containers/Forward.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/reportobj/sections/RDSection.h"

// What the four kinds of area pair share. A new pair has one section in each area, except for the details' footer.
class RDAreaPairBase : public RDAreaPair {
public:
    enum class Sections : bool { none, first }; // a pair that will be loaded starts with none

    ~RDAreaPairBase() override;
    static RDAreaPairBase& of(RDAreaPair& pair) { return static_cast<RDAreaPairBase&>(pair); }

    RDReportDefinition& getDefinition() const;
    RDArea& getArea(RDAreaSide side) const final { return side == RDAreaSide::header ? *m_header : *m_footer; }
    bool isSuppressed() const final;
    bool isHiddenForDrillDown() const final;
    bool isNeverHiddenForDrillDown() const final;
    bool isHiddenOnlyForDrillDown() const final;
    Twips getWidth() const final;
    void enumerateFormulas(RDFieldVisit&) const override;
    KTString getDisplayName() const override { return getDefaultName(); }
    virtual KTString getDefaultName() const;

    void ensureXmlTagName();
    KTCode store(KTRecordArchive&) final;
    // Loads the next pair of any kind. A group gets the given index, whatever the file says.
    static KTResult<std::unique_ptr<RDAreaPairBase>> load(
        KTRecordArchive&, RDReportDefinition&, std::uint16_t groupIndex);

    RDXmlTag xmlTag;

protected:
    RDAreaPairBase(RDReportDefinition&, RDAreaPairKind, Sections);

    virtual const KTRecordLayout& getLayout() const = 0;
    static constexpr KTRecordField areasField() // a part of the layout
    {
        return byHand<&RDAreaPairBase::storeAreas, &RDAreaPairBase::loadAreas>("areas");
    }

private:
    KTCode storeAreas(KTRecordArchive&) const;
    KTCode loadAreas(KTRecordArchive&);
    bool holdsForAreas(bool (RDArea::*test)() const) const;

    std::unique_ptr<RDArea> m_header;
    std::unique_ptr<RDArea> m_footer;
};

class RDPageAreaPair final : public RDAreaPairBase {
public:
    explicit RDPageAreaPair(RDReportDefinition&, Sections = Sections::first);

private:
    const KTRecordLayout& getLayout() const override;
};

class RDReportAreaPair final : public RDAreaPairBase {
public:
    explicit RDReportAreaPair(RDReportDefinition&, Sections = Sections::first);

private:
    const KTRecordLayout& getLayout() const override;
};

// The area pair of the details. Its sections lie in the header area.
class RDDetailArea final : public RDAreaPairBase {
public:
    explicit RDDetailArea(RDReportDefinition&, Sections = Sections::first);

    bool usesColumnLayout() const override;

    std::uint16_t copiesToPrint = 1;

private:
    const KTRecordLayout& getLayout() const override;
};

// Groups are created by RDReportDefinition::addGroup.
class RDGroupAreaPair final : public RDAreaPairBase {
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
    void setIndex(std::uint16_t);
    bool isHierarchical() const override { return m_options.isHierarchicalGrouping(); }
    bool usesColumnLayout() const override;
    void enumerateFormulas(RDFieldVisit&) const override;
    std::vector<RDSummaryFieldDefinition*> getShownSummaryFields() const; // by field objects in its sections
    std::vector<RDSummaryFieldDefinition*> getSummaryFields() const; // all that are computed for this group

    KTString getDisplayName() const override;
    KTString getDefaultName() const override;
    KTString getShortName() const; // "Group #1"
    KTString appendCondition(const KTString& name, ConditionForm) const override;

    bool repeatGroupHeader = false;
    bool keepGroupTogether = false;
    Twips groupIndent = 0; // of each level of a hierarchy

private:
    const KTRecordLayout& getLayout() const override;
    KTCode storeOptions(KTRecordArchive&) const;
    KTCode loadOptions(KTRecordArchive&);
    Twips getStoredIndent() const { return groupIndent; }
    void setStoredIndent(Twips indent) { groupIndent = std::max(indent, 0); }

    RDGroupOptions m_options;
};
