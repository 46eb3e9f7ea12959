// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "messages/datasource.h"
#include "print/datasource/DSDataSource.h"
#include "print/datasource/manager/DataSourceManager.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportAlert.h"

KTDate DSDataSourceBase::getDataDate() const { return getReader().getData().date; }

bool DSDataSourceBase::removeTriggeredAlert(const RDReportAlert& alert, Subreports subreports)
{
    // Alerts are matched by address, not by content. A hit here ends the search, so the
    // attachments are visited only if this source had no such entry.
    if (std::erase_if(m_triggeredAlerts, [&](auto& entry) { return entry.alert.get() == &alert; }) > 0)
        return true;
    bool isRemoved = false;
    if (subreports == Subreports::included) {
        // The |= doesn't short-circuit, so the alert is removed from each attachment even after a
        // first hit.
        for (const Attachment& attachment : m_attachments | std::views::values)
            isRemoved |= attachment.source->removeTriggeredAlert(alert, subreports);
    }
    return isRemoved;
}

std::vector<RDReportAlert*> DSDataSourceBase::getTriggeredAlerts(Subreports subreports) const
{
    std::vector<RDReportAlert*> alerts;
    // The source's own alerts come first, then those of the subreports, which add their own
    // subreports in the same way. The pointers are plain ones and keep no alert alive.
    for (const TriggeredAlert& entry : m_triggeredAlerts)
        alerts.push_back(entry.alert.get());
    if (subreports == Subreports::included) {
        for (const Attachment& attachment : getReachedSubreports())
            std::ranges::copy(attachment.source->getTriggeredAlerts(subreports), std::back_inserter(alerts));
    }
    return alerts;
}

// Narrows down in steps: the group of that level around the record, then its child at the index if
// one is given, then the child group with that name. A missing group is a failure, while the
// answer of a successful name search is passed on as it is.
DSDataSourceBase::GroupNode DSDataSourceBase::findGroupByValue(
    std::uint16_t level, std::uint32_t recordNumber, std::optional<std::uint32_t> childIndex, const KTString& name)
{
    std::optional<DSGroupNodeRef> node = TRY(getGroupIterator(level, recordNumber));
    if (!node)
        return KTRStoreError(codes::groupLookupFailed);
    if (childIndex) {
        KTResult<DSGroupNodeRef> child = node->getChild(*childIndex);
        if (child.failed())
            return KTRStoreError(codes::groupLookupFailed, child.code());
        node = *child;
    }
    const GroupNode found = node->findChildGroupByName(name);
    return found.failed() ? KTRStoreError(codes::groupLookupFailed, found.code()) : found;
}

// Writes one "/field[name]" part per level. For the path 3, 1 with condition fields named Country
// and City, where only the first group has a name, Spain, the text is "/Country[Spain]/City[1]". A
// level without a condition field shows as "/ChildIndex[3]".
KTString DSDataSourceBase::getGroupPathText(const DSGroupPath& path)
{
    KTString text;
    for (std::uint16_t level = 1; level <= path.getNLevels(); ++level) {
        // Path levels count from 1, the area pairs from 0.
        RDAreaPair* group = m_definition->getDefinition().getGroupAreaPair(level - 1U);
        // The number stays in the text when the group can't be found, its name can't be read or
        // the name is empty; none of these is an error here.
        KTString name = KTString::fromUtf8(std::to_string(path.getAt(level)));
        if (group) {
            // The first `level` numbers of the path are themselves the path of the enclosing group
            // at that level.
            GroupNode node = getGroupIteratorForPath(DSGroupPath(path.getNumbers().first(level)));
            if (node.succeeded() && *node) {
                if (KTResult<KTString> found = (*node)->getGroupName(); found.succeeded() && !found->isEmpty())
                    name = *found;
            }
        }
        RDFieldDefinition* field = group ? group->getGroupOptions()->getConditionField() : nullptr;
        text += u"/";
        text += field ? field->getName() : KTString(u"ChildIndex");
        text += KTString(u"[") + name + u"]";
    }
    return text;
}

// Counts data sources, not triggers: one that triggered the alert five times adds 1. Subreports
// are excluded so that a source doesn't count for what only its subreports triggered.
std::size_t DataSourceManager::countAlertUses(const RDReportAlert& alert)
{
    return static_cast<std::size_t>(std::ranges::count_if(getDataSources(),
        [&](const auto& source) { return source->getTriggerCount(alert, Subreports::excluded) > 0; }));
}

// The result still belongs to the list; it is null when no reference leads to the source.
DSDataSourceRef* DSDataSourceRefList::findByDataSource(const DSDataSourceBase& source) const
{
    auto found = std::ranges::find_if(
        m_references, [&](const auto& reference) { return reference->getDataSource() == &source; });
    return found != m_references.end() ? found->get() : nullptr;
}

void DSDataSourceRefList::unbindDataSource(const DSDataSourceBase& source)
{
    // Goes through the whole list, since several references may be bound to the same source. They
    // stay in the list, only unbound.
    for (const auto& reference : m_references) {
        if (reference->getBoundDataSource() == &source)
            reference->bindDataSource(nullptr);
    }
}
