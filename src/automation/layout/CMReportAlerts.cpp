/*
 * Gives automation hosts the alerts of a report and the messages of those that were triggered.
 * Alerts are found by position or name, and both adding one and putting a formula go through
 * setAlertFormula, which compiles the text, recomputes the alert's level and sorts the list. Edits
 * act on the report definition and are then announced through the document. Triggered instances
 * come from the data source of the main report instead, so reading them can fail for want of that
 * source.
 */
#include "automation/base/VCOMValues.h"
#include "automation/layout/Layout.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/IReportAlertFront.h"
#include "interfaces/IReportAlertInstanceFront.h"
#include "interfaces/IReportAlertInstancesFront.h"
#include "interfaces/IReportAlertsFront.h"
#include "ktlib/base/KTScope.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/RDFieldManager.h"

namespace {

// The level at which an alert is tested follows from the fields of its formulas.
void setAlertFormula(RDReportAlert& alert, FLFormulaKind kind, const KTString& text)
{
    RDReportDefinition& definition = alert.getOwner();
    const bool isCondition = kind == FLFormulaKind::alertCondition;
    RDFormulaFieldDefinition* formula = isCondition ? alert.getConditionFormula() : alert.getMessageFormula();
    // The formula field is created when a text is first set and attached to the alert; later texts
    // go into the same field.
    if (!formula) {
        formula = &definition.getFieldManager().createFormulaField({}, {.kind = kind});
        if (isCondition)
            alert.setConditionFormula(formula);
        else
            alert.setMessageFormula(formula);
    }
    formula->setFormulaText(text, definition.getReportDocument().formulaSyntax);
    (void)formula->check(); // a text that doesn't compile is kept
    // Comes after the text is set and checked, since the level depends on the fields that text
    // uses. Computed earlier, it would describe the previous formula.
    alert.computeEvaluationLevel();
    definition.alerts.sort();
}

// Returns the data source of the main report, to which those of its subreports are attached.
KTResult<DSDataSourceBase*> obtainMainDataSource(const RDReportDocument& document)
{
    RDReportDocument& main = document.getMainReport();
    DataSourceManager& manager = DataSourceManager::of(main);
    // A reference that already exists is reused. Otherwise one is asked for without a prompt, and
    // a failure to get it goes back to the caller.
    DSDataSourceRef* reference = manager.getReferences().findRef(main);
    if (!reference)
        reference = TRY(manager.obtainReference(/*mayPrompt*/ false));
    return reference->obtainDataSource();
}

class CMReportAlertInstance : public VCOMPartOf<RDReportAlert, VCOMDualWrapper> {
public:
    // The message is handed over as text, so the instance can answer later without going back to
    // the data source.
    CMReportAlertInstance(RDReportDocument& document, RDReportAlert& alert, KTString message)
        : VCOMPartOf(document, alert)
        , m_message(std::move(message))
    {
    }

    KTString getAlertMessage() const { return m_message; }

private:
    const KTString m_message; // as it was for its record or group
};

// Nothing is cached: the count and the messages are asked of the data source on each call. Both
// must pass the same Subreports value, or the positions wouldn't match the count.
class CMReportAlertInstances : public VCOMPartOf<RDReportAlert> {
public:
    using VCOMPartOf::VCOMPartOf;

    KTResult<std::uint32_t> getCount() const
    {
        return TRY(obtainMainDataSource(getReportDocument()))->getTriggerCount(getOwner(), Subreports::included);
    }
    KTResult<Ref<KTDualObject>> getItem(std::int32_t position) const
    {
        // Positions count from 1 and indices from 0: with three triggers, position 3 reads index
        // 2, while 0 and 4 end here with an error.
        const auto index = static_cast<std::uint32_t>(TRY(indexOfPosition(position, TRY(getCount()))));
        DSDataSourceBase& source = *TRY(obtainMainDataSource(getReportDocument()));
        return makeAutomationObject<CMReportAlertInstance, IReportAlertInstanceFront>(
            getReportDocument(), getOwner(), source.getTriggerMessage(getOwner(), index, Subreports::included));
    }

private:
    using Subreports = DSDataSourceBase::Subreports;
};

// No put marks the report modified.
class RDReportAlertProxy : public VCOMProxyOf<RDReportAlert> {
public:
    using VCOMProxyOf::VCOMProxyOf;

    KTString getName() const { return getObject().getName(); }
    KTCode setName(std::u16string_view name)
    {
        // Tested before anything is changed. Formulas refer to an alert by its name, so two alerts
        // of one name would be ambiguous.
        if (getDefinition().alerts.find(name))
            return KTRStoreErrorAt(name, codes::invalidName);
        // Takes the old name now, because setName below overwrites it and the notification has to
        // carry it.
        const RDChange change {.alert = &getObject(), .oldText = getName()};
        // Formulas are rewritten while the alert still has the name they refer to. They are
        // checked only once the new name is in place, since they already use it by then.
        getDefinition().getFieldManager().renameAlertInFormulas(name, getObject());
        getObject().setName(name);
        getDefinition().getFieldManager().checkUsedFormulas();
        getReportDocument().notify(RDChange::alertRenamed, change);
        return success;
    }
    KTString getDefaultMessage() const { return getObject().getDefaultMessage(); }
    void setDefaultMessage(std::u16string_view text)
    {
        getObject().setDefaultMessage(text);
        reportChanged(getReportDocument(), RDChange::unmarked);
    }
    bool getIsEnabled() const { return getObject().isEnabled(); }
    void setIsEnabled(bool isEnabled)
    {
        // Putting the value the alert already has sends no notification.
        if (isEnabled == getIsEnabled())
            return;
        getObject().setEnabled(isEnabled);
        reportChanged(getReportDocument(), RDChange::unmarked);
    }
    KTString getConditionFormula() const { return getFormulaText(getObject().getConditionFormula()); }
    void setConditionFormula(std::u16string_view text) { setFormula(FLFormulaKind::alertCondition, text); }
    KTString getMessageFormula() const { return getFormulaText(getObject().getMessageFormula()); }
    void setMessageFormula(std::u16string_view text) { setFormula(FLFormulaKind::alertMessage, text); }
    Ref<KTDualObject> getAlertInstances() const
    {
        return makeAutomationObject<CMReportAlertInstances, IReportAlertInstancesFront>(
            getReportDocument(), getObject());
    }

private:
    // Both formula puts end here. Neither returns a code, so the host isn't told when a text
    // doesn't compile.
    void setFormula(FLFormulaKind kind, const KTString& text)
    {
        setAlertFormula(getObject(), kind, text);
        reportChanged(getReportDocument(), RDChange::unmarked);
    }
};

class CMReportAlerts : public VCOMCollection {
public:
    using VCOMCollection::VCOMCollection;

    std::size_t getCount() const { return getAlerts().size(); }
    KTResult<RDReportAlert*> getItem(const Variant& index) const
    {
        // Null means an unknown name. A position out of range or an index of another type has
        // already returned from find with its own error.
        if (RDReportAlert* alert = TRY(find(index)))
            return alert;
        return KTRStoreErrorAt(isStringVariant(index) ? variantToString(index) : KTString(), codes::invalidName);
    }
    KTResult<Ref<KTProxy>> add(std::u16string_view name, std::u16string_view defaultMessage, bool isEnabled,
        std::u16string_view condition, std::u16string_view message)
    {
        if (getDefinition().alerts.find(name))
            return KTRStoreErrorAt(name, codes::invalidName);
        const KTRef<RDReportAlert> alert = RDReportAlert::create(getDefinition());
        alert->setName(name);
        alert->setDefaultMessage(defaultMessage);
        alert->setEnabled(isEnabled);
        // The alert joins the list before its formulas are set, because setAlertFormula sorts that
        // list and has to place this alert too.
        getDefinition().alerts.add(*alert);
        // Takes the alert out again if an exception ends the method before the proxy exists. The
        // reference above is destroyed after this guard, so the alert is still there when the
        // guard runs.
        KTAtEnd undo([&] { getDefinition().alerts.remove(*alert); });
        setAlertFormula(*alert, FLFormulaKind::alertCondition, condition);
        // An empty condition still gets a formula, but an empty message gets none.
        if (!message.empty())
            setAlertFormula(*alert, FLFormulaKind::alertMessage, message);
        Ref<KTProxy> proxy = alert->getProxy();
        undo.dismiss();
        reportChanged(getReportDocument());
        return proxy;
    }
    KTCode remove(const Variant& index)
    {
        RDReportAlert* alert = TRY(find(index));
        // Only an unknown name arrives here as null; it is answered with noSuchItem, where getItem
        // answers invalidName.
        if (!alert)
            return refuse(refusals::badIndex, codes::noSuchItem, variantToString(index));
        getDefinition().alerts.remove(*alert); // the alert of a subreport stays
        reportChanged(getReportDocument());
        return success;
    }

private:
    std::vector<RDReportAlert*> getAlerts() const { return getDefinition().alerts.getAll(); }
    KTResult<RDReportAlert*> find(const Variant& index) const // null for an unknown name
    {
        if (isIntegerVariant(index)) {
            // One copy of the list serves both the range check and the access.
            std::vector<RDReportAlert*> alerts = getAlerts();
            return alerts[TRY(indexOfPosition(variantToLong(index), alerts.size()))];
        }
        if (!isStringVariant(index))
            return refusals::typeMismatch;
        const KTString name = variantToString(index);
        // An empty name is an error of its own, not a name that wasn't found.
        if (name.isEmpty())
            return refuse(refusals::badIndex, codes::objectOrArgumentMissing);
        return getDefinition().alerts.find(name);
    }
};

} // namespace

void registerAlertProxy() { registerProxy<RDReportAlertProxy, IReportAlertFront>(); }

Ref<KTDualObject> createReportAlerts(RDReportDocument& document)
{
    return makeAutomationObject<CMReportAlerts, IReportAlertsFront>(document);
}
