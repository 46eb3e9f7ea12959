#pragma once

#include "ktlib/objects/KTObject.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"

// Passes the value of a field of the main report to a parameter of a subreport. When one of its fields is removed, the
// link is incomplete. It still knows its parameter, with which the subreport's condition goes.
class RDPromptingVarLinkItem final : public KTObject {
public:
    explicit RDPromptingVarLinkItem(RDPromptingVarFieldDefinition* parameter = nullptr,
        RDFieldDefinition* mainReportField = nullptr, RDFieldDefinition* subreportField = nullptr);

    RDFieldDefinition* getMainReportField() const { return m_mainReportField.get(); }
    RDPromptingVarFieldDefinition* getParameterField() const { return m_parameter.get(); }
    // The field that the parameter selects on, or null.
    RDFieldDefinition* getSubreportField() const { return m_subreportField.get(); }
    void setMainReportField(RDFieldDefinition* field) { m_mainReportField.set(field); }
    void setParameterField(RDPromptingVarFieldDefinition* field) { m_parameter.set(field); }
    void setSubreportField(RDFieldDefinition* field) { m_subreportField.set(field); }
    bool isComplete() const { return m_mainReportField && m_parameter; }
    bool matchesParameterID(std::uint16_t id) const { return m_parameter && m_parameter->getParameterId() == id; }

    void dependeeChanged(KTObject& sender, const KTChange&) override;
    static KTRecordLayout layout();
    void resolve(RDReportDefinition& subreport); // finds the subreport's fields after loading

private:
    friend class RDSubreportPromptingVarLinkObject;

    KTCode storeFields(KTRecordArchive&) const;
    KTCode loadFields(KTRecordArchive&);
    RDFieldDefinition* deriveSubreportField(RDFieldManager&) const;
    void followTypes(const KTObject& changed);

    RDFieldUse<> m_mainReportField {*this};
    RDFieldUse<RDPromptingVarFieldDefinition> m_parameter {*this};
    RDFieldUse<> m_subreportField {*this};
    // From the record, until the link is resolved
    std::uint16_t m_parameterID = 0;
    std::optional<RDFieldKind> m_subreportFieldKind;
    std::uint16_t m_subreportFieldIndex = 0;
};

// Returns the type of a parameter that is made for a link between two fields.
RDValueType getTypeOfParameter(const RDFieldDefinition& mainField, const RDFieldDefinition& selected);

// The links of one subreport object.
class RDSubreportPromptingVarLinkObject {
public:
    std::span<const std::unique_ptr<RDPromptingVarLinkItem>> getItems() const { return m_items; }
    RDPromptingVarLinkItem* findItem(std::uint16_t parameterID) const; // null when the parameter isn't linked
    // An index past the end appends.
    RDPromptingVarLinkItem& addItem(RDPromptingVarFieldDefinition& parameter, RDFieldDefinition& mainReportField,
        RDFieldDefinition* subreportField, std::size_t index = SIZE_MAX);
    void detachItem(RDPromptingVarLinkItem&); // destroys it
    void removeIncompleteItems();

    KTCode store(KTRecordArchive&); // drops incomplete links first
    KTCode load(KTRecordArchive&);
    // Adds a link as older files describe it. It is incomplete until it is resolved.
    void addLoadedItem(std::uint16_t parameterID, RDFieldDefinition* mainReportField,
        std::optional<RDFieldKind> subreportFieldKind, std::uint16_t subreportFieldIndex);
    void resolve(RDReportDefinition& subreport);
    static KTRecordLayout layout();

    // --- For designers
    bool isValid() const; // all links are complete

private:
    static KTRecordLayout countLayout();

    std::vector<std::unique_ptr<RDPromptingVarLinkItem>> m_items;
};
