#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// Sort fields, bursting fields and alerts.

// An entry announces its end when its field is removed.
void RDReportDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code != KTChange::goingAway)
        return;
    m_recordSortFields.takeElement(sender);
    m_groupSortFields.takeElement(sender);
    m_burstingFields.takeElement(sender);
}

template <typename T>
bool RDReportDefinition::setListEntry(RDOwnedList<T>& list, std::size_t index, std::unique_ptr<T> entry)
{
    if (!entry || index > list.size())
        return false;
    std::unique_ptr<T> replaced = list.take(index);
    list.insert(index, std::move(entry)).addDependent(*this);
    setModified();
    return true;
}

bool RDReportDefinition::setRecordSortField(std::size_t index, std::unique_ptr<RDSortField> field)
{
    return setListEntry(m_recordSortFields, index, std::move(field));
}

bool RDReportDefinition::setGroupSortField(std::size_t index, std::unique_ptr<RDSortField> field)
{
    return setListEntry(m_groupSortFields, index, std::move(field));
}

bool RDReportDefinition::setBurstingField(std::size_t index, std::unique_ptr<RDBurstingField> field)
{
    return setListEntry(m_burstingFields, index, std::move(field));
}

RDSortField& RDReportDefinition::addRecordSortField(RDFieldDefinition& field, VXSortDirection direction)
{
    setRecordSortField(m_recordSortFields.size(), std::make_unique<RDSortField>(&field, direction));
    return *m_recordSortFields.get().back();
}

RDSortField& RDReportDefinition::addGroupSortField(RDFieldDefinition& field, VXSortDirection direction)
{
    setGroupSortField(m_groupSortFields.size(), std::make_unique<RDSortField>(&field, direction));
    return *m_groupSortFields.get().back();
}

bool RDReportDefinition::deleteRecordSortField(std::size_t index)
{
    if (!m_recordSortFields.take(index))
        return false;
    setModified();
    return true;
}

static RDGroupAreaPair* getSortedGroup(const RDSortField* sortField)
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(sortField->getField());
    return summary ? RDGroupAreaPair::of(summary->getGroup()) : nullptr;
}

bool RDReportDefinition::deleteGroupSortField(std::size_t index, ResetGroup reset)
{
    std::unique_ptr<RDSortField> removed = m_groupSortFields.take(index);
    if (!removed)
        return false;
    RDGroupAreaPair* group = reset == ResetGroup::yes ? getSortedGroup(removed.get()) : nullptr;
    if (group && std::ranges::count(getGroupSortFields(), group, getSortedGroup) == 0) {
        std::unique_ptr<RDGroupOptions> plain = group->getOptions().clone();
        plain->setGroupSortLimits(0, plain->discardsOthers(), plain->includesTies());
        plain->setTopPercent(0);
        plain->setNFormula(nullptr, 0);
        plain->setSortKeys({});
        group->setGroupOptions(*plain);
    }
    setModified();
    return true;
}

bool RDReportDefinition::swapRecordSortFields(std::size_t a, std::size_t b)
{
    if (a == b)
        return true;
    if (std::max(a, b) >= m_recordSortFields.size())
        return false;
    m_recordSortFields.swap(a, b);
    setModified();
    return true;
}

bool RDReportDefinition::needsNoGroupSorting() const
{
    return m_groupSortFields.size() == 0 && std::ranges::none_of(getAreaPairs(), &RDAreaPair::isHierarchical);
}

// --- Alerts

std::vector<RDReportAlert*> RDReportDefinition::getAlerts(Subreports subreports) const
{
    std::vector<RDReportAlert*> alerts;
    for (const KTRef<RDReportAlert>& alert : m_alerts)
        alerts.push_back(alert.get());
    if (subreports == Subreports::included) {
        for (const RDReportDefinition* subreport : getSubreportDefinitions())
            std::ranges::copy(subreport->getAlerts(subreports), std::back_inserter(alerts));
    }
    return alerts;
}

RDReportAlert* RDReportDefinition::findAlert(const KTString& name) const
{
    auto found = std::ranges::find_if(m_alerts, [&](const auto& alert) { return alert->getName().equalsNoCase(name); });
    return found == m_alerts.end() ? nullptr : found->get();
}

bool RDReportDefinition::addAlert(RDReportAlert& alert)
{
    if (findAlert(alert.getName()))
        return false;
    m_alerts.emplace_back(&alert);
    m_alertList.push_back(&alert);
    setModified();
    return true;
}

bool RDReportDefinition::removeAlert(RDReportAlert& alert)
{
    if (std::erase(m_alertList, &alert) == 0)
        return false;
    KTRef<RDReportAlert> removed(&alert); // released once the list is consistent
    std::erase_if(m_alerts, [&](const auto& own) { return own.get() == &alert; });
    setModified();
    return true;
}

void RDReportDefinition::sortOwnAlerts()
{
    std::ranges::stable_sort(m_alerts, std::greater(), [](const auto& alert) { return alert->getEvaluationLevel(); });
    std::ranges::transform(m_alerts, m_alertList.begin(), [](const auto& alert) { return alert.get(); });
}

void RDReportDefinition::sortAlerts()
{
    sortOwnAlerts();
    for (RDReportDefinition* subreport : getSubreportDefinitions())
        subreport->sortOwnAlerts();
}

RDCrossTab* RDReportDefinition::findCrossTab(int gridId) const
{
    auto found = std::ranges::find(crossTabs, gridId, &RDCrossTab::getGridId);
    return found == crossTabs.end() ? nullptr : *found;
}
