#include "reportdef/containers/definition/RDReportAlert.h"

#include "ktlib/archive/RecordType.h"
#include "reportdef/containers/definition/RDAlertKeys.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/totals/RDGroupNameFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/report/RDMakers.h"
#include "reportdef/report/RDRecordFields.h"

KTRef<RDReportAlert> RDReportAlert::create(RDReportDefinition& owner)
{
    return KTRef<RDReportAlert>(new RDReportAlert(owner));
}

plat::Guid RDReportAlert::getCoclassID() const { return plat::Guid("{17444A35-E7AD-4BFA-9B00-BEED2C3AE6DC}"); }

KTDoc* RDReportAlert::getDocument() const { return m_owner.getDocument(); }

Ref<KTProxy> RDReportAlert::createProxy() { return makeProxy(*this); }

void RDReportAlert::setName(const KTString& name)
{
    if (std::ranges::count(m_owner.alerts.get(), this) > 0) // and not only made for the report
        RDAlertKeys::forget(m_owner);
    if (std::exchange(m_name, KTString(name)) != name)
        changed(KTChange::alertRenamed);
}

void RDReportAlert::enumerateFormulas(RDFieldVisit& visit) const
{
    for (RDFormulaFieldDefinition* formula : {m_condition.get(), m_message.get()}) {
        if (formula)
            formula->visitFields(visit);
    }
}

static std::int16_t getRecordLevel(const RDReportDefinition& report)
{
    return static_cast<std::int16_t>(report.getNGroups() + 1);
}

void RDReportAlert::computeEvaluationLevel()
{
    RDFieldVisit visit;
    enumerateFormulas(visit);
    std::optional<std::int16_t> deepest;
    for (const RDFieldDefinition* field : visit.fields) {
        if (const auto* summary = castTo<RDSummaryFieldDefinition>(field))
            deepest = std::max(deepest.value_or(0), summary->getGroupLevel());
        else if (const auto* name = castTo<RDGroupNameFieldDefinition>(field))
            deepest = std::max(deepest.value_or(0), static_cast<std::int16_t>(name->getGroupNumber() + 1));
    }
    m_evaluationLevel = deepest.value_or(m_condition ? getRecordLevel(m_owner) : 0);
}

// The level may be that of the records before a group was deleted.
bool RDReportAlert::isRecordLevel() const { return m_evaluationLevel >= getRecordLevel(m_owner); }

void RDReportAlert::dependeeChanged(KTObject& sender, const KTChange& change)
{
    KTObjectWithProxy::dependeeChanged(sender, change);
    if (change.code == KTChange::goingAway) {
        const KTRef<RDReportAlert> self(this); // the formula may hold the last reference
        for (auto* formula : {&m_condition, &m_message}) {
            if (formula->getField() == &sender)
                formula->set(nullptr);
        }
        return;
    }
    if (change.code == KTChange::groupsRenumbered || change.code == KTChange::groupOptionsReplaced)
        computeEvaluationLevel();
    else if (&sender != m_condition.get()
        || (change.code != KTChange::promptingChanged && change.code != KTChange::textChanged))
        return;
    m_owner.alerts.sort();
    m_owner.getMainReport().sendChangeHint(RDChange::alerts);
}

// --- Storage

KTCode RDReportAlert::storeFormulas(KTRecordArchive& archive) const
{
    TRY(archive.store(static_cast<bool>(m_condition)));
    TRY(archive.store(static_cast<bool>(m_message)));
    for (const RDFormulaFieldDefinition* formula : {m_condition.get(), m_message.get()}) {
        if (formula)
            TRY(archive.store(
                TRY(m_owner.getFieldManager().getFieldIndex(*formula, RDFieldManager::Indexing::stored))));
    }
    return success;
}

KTCode RDReportAlert::loadFormulas(KTRecordArchive& archive)
{
    bool hasCondition = false;
    bool hasMessage = false;
    TRY(archive.load(hasCondition));
    TRY(archive.load(hasMessage));
    for (auto [isStored, formula] : {std::pair(hasCondition, &m_condition), std::pair(hasMessage, &m_message)}) {
        std::uint16_t index = RDFieldManager::noIndex;
        if (isStored)
            TRY(archive.load(index));
        formula->set(m_owner.getFieldManager().getField<RDFormulaFieldDefinition>(index));
    }
    return success;
}

KTRecordLayout RDReportAlert::layout()
{
    using Alert = RDReportAlert;
    static constexpr KTRecordField fields[] = {
        stored<&Alert::m_name>("name"),
        stored<&Alert::m_defaultMessage>("defaultMessage"),
        stored<&Alert::alertMessage>("alertMessage"),
        stored<&Alert::m_isEnabled>("isEnabled"),
        reserved<std::int16_t {0}>(),
        byHand<&Alert::storeFormulas, &Alert::loadFormulas>("formulas"),
        stored<&Alert::m_evaluationLevel>("evaluationLevel"),
        reserved<std::uint32_t {0}>(),
        reserved<std::uint32_t {0}>(),
    };
    return {.type = RecordType::reportAlert, .version = 0x0701, .level = 2, .fields = fields};
}

KTCode RDReportAlert::store(KTRecordArchive& archive) { return storeRecord(archive, layout(), this); }

KTResult<KTRef<RDReportAlert>> RDReportAlert::createFromArchive(KTRecordArchive& archive, RDReportDefinition& owner)
{
    KTRef<RDReportAlert> alert = create(owner);
    TRY(loadRecord(archive, layout(), alert.get()));
    return alert;
}
