#pragma once

#include "ktlib/objects/KTRef.h"
#include "reportdef/containers/Forward.h"
#include "reportdef/fieldmgr/RDFieldUse.h"
#include "reportdef/fieldmgr/formulas/RDFormulaFieldDefinition.h"

// A named condition that is checked while the report reads its data, and the message that it produces. Alerts are
// shared through KTRef.
class RDReportAlert final : public KTObjectWithProxy, public KTCounted<RDReportAlert, FLAlert> {
public:
    static KTRef<RDReportAlert> create(RDReportDefinition&); // it isn't in the definition's list yet
    static KTResult<KTRef<RDReportAlert>> createFromArchive(KTRecordArchive&, RDReportDefinition&);

    plat::Guid getCoclassID() const override;
    KTDoc* getDocument() const override;
    RDReportDefinition& getOwner() const { return m_owner; }

    KTString getName() const override { return m_name; }
    void setName(const KTString&); // notifies the dependents
    bool isEnabled() const override { return m_isEnabled; }
    void setEnabled(bool isEnabled) { m_isEnabled = isEnabled; }
    KTString getDefaultMessage() const override { return m_defaultMessage; } // used without a message formula
    void setDefaultMessage(const KTString& text) { m_defaultMessage = text; }
    KTString alertMessage; // of the last evaluation

    RDFormulaFieldDefinition* getConditionFormula() const override { return m_condition.get(); }
    RDFormulaFieldDefinition* getMessageFormula() const override { return m_message.get(); }
    void setConditionFormula(RDFormulaFieldDefinition* formula) { m_condition.set(formula); }
    void setMessageFormula(RDFormulaFieldDefinition* formula) { m_message.set(formula); }
    void enumerateFormulas(RDFieldVisit&) const;

    // The alert is evaluated at the end of each group of this level. 0 is the whole report, and the level below the
    // innermost group is each record.
    std::int16_t getEvaluationLevel() const { return m_evaluationLevel; }
    void computeEvaluationLevel();
    bool isRecordLevel() const;

    void dependeeChanged(KTObject& sender, const KTChange&) override;
    KTCode store(KTRecordArchive&) override;

private:
    explicit RDReportAlert(RDReportDefinition& owner)
        : m_owner(owner)
    {
    }
    Ref<KTProxy> createProxy() override;
    static KTRecordLayout layout();
    KTCode storeFormulas(KTRecordArchive&) const;
    KTCode loadFormulas(KTRecordArchive&);

    RDReportDefinition& m_owner;
    KTString m_name;
    KTString m_defaultMessage;
    bool m_isEnabled = false;
    std::int16_t m_evaluationLevel = 0;
    RDFieldUse<RDFormulaFieldDefinition> m_condition {*this};
    RDFieldUse<RDFormulaFieldDefinition> m_message {*this};
};
