/*
 * Owns the record sort fields, group sort fields and bursting fields of a report in three lists
 * that share their code. Entries come in through load when a report is read, or through setEntry
 * when it is edited, and only the latter marks the report as modified. Both ways make this object
 * a dependent of the entry. That is what lets dependeeChanged take out an entry that announces its
 * end.
 */
#include "reportdef/containers/definition/RDReportSorting.h"

#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDBurstingField.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

RDReportSorting::RDReportSorting(RDReportDefinition& report)
    : m_report(report)
{
}

// Defined here, where the headers of the entry types are included, since destroying the lists
// destroys their entries.
RDReportSorting::~RDReportSorting() = default;

void RDReportSorting::clear()
{
    m_recordFields.clear();
    m_groupFields.clear();
    m_burstingFields.clear();
}

template <typename T>
KTCode RDReportSorting::load(KTRecordArchive& archive, RDOwnedList<T>& list, std::uint16_t count)
{
    // Each record is read even if its entry is then dropped for want of a field, so that the
    // archive stands at the next one. The list may thus end up shorter than the count. After a
    // failure, the entries read so far stay in it.
    for (; count > 0; --count) {
        auto entry = std::make_unique<T>();
        TRY(loadRecord(archive, *entry));
        if (!entry->getField())
            continue;
        entry->addDependent(*this);
        list.insert(list.size(), std::move(entry));
    }
    return success;
}

KTCode RDReportSorting::loadRecordFields(KTRecordArchive& archive, std::uint16_t count)
{
    return load(archive, m_recordFields, count);
}

KTCode RDReportSorting::loadGroupFields(KTRecordArchive& archive, std::uint16_t count)
{
    return load(archive, m_groupFields, count);
}

KTCode RDReportSorting::loadBurstingFields(KTRecordArchive& archive, std::uint16_t count)
{
    return load(archive, m_burstingFields, count);
}

// An entry announces its end when its field is removed.
void RDReportSorting::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code != KTChange::goingAway)
        return;
    // The sender doesn't tell which list it is in, so all three are tried.
    m_recordFields.takeElement(sender);
    m_groupFields.takeElement(sender);
    m_burstingFields.takeElement(sender);
}

template <typename T>
bool RDReportSorting::setEntry(RDOwnedList<T>& list, std::size_t index, std::unique_ptr<T> entry)
{
    if (!entry || index > list.size())
        return false;
    entry->addDependent(*this);
    // The new entry goes in first and pushes the old one to index + 1, where it is taken out.
    // Setting X at 1 in A, B, C gives A, X, B, C and then A, X, C. When appending at 3, nothing is
    // at 4 and nothing is replaced.
    list.insert(index, std::move(entry));
    const std::unique_ptr<T> replaced = list.take(index + 1);
    m_report.setModified();
    return true;
}

bool RDReportSorting::setRecordField(std::size_t index, std::unique_ptr<RDSortField> field)
{
    return setEntry(m_recordFields, index, std::move(field));
}

bool RDReportSorting::setGroupField(std::size_t index, std::unique_ptr<RDSortField> field)
{
    return setEntry(m_groupFields, index, std::move(field));
}

bool RDReportSorting::setBurstingField(std::size_t index, std::unique_ptr<RDBurstingField> field)
{
    return setEntry(m_burstingFields, index, std::move(field));
}

RDSortField& RDReportSorting::addRecordField(RDFieldDefinition& field, VXSortDirection direction)
{
    // The list's length is a valid index and the entry isn't null, so this can't be refused, and
    // the last element is the new one.
    setRecordField(m_recordFields.size(), std::make_unique<RDSortField>(&field, direction));
    return *m_recordFields.get().back();
}

RDSortField& RDReportSorting::addGroupField(RDFieldDefinition& field, VXSortDirection direction)
{
    setGroupField(m_groupFields.size(), std::make_unique<RDSortField>(&field, direction));
    return *m_groupFields.get().back();
}

bool RDReportSorting::deleteRecordField(std::size_t index)
{
    // For an index past the end, take returns null and the report stays unmodified.
    if (!m_recordFields.take(index))
        return false;
    m_report.setModified();
    return true;
}

// Returns null for a sort field that isn't based on a summary.
static RDGroupAreaPair* getSortedGroup(const RDSortField* sortField)
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(sortField->getField());
    return summary ? RDGroupAreaPair::of(summary->getGroup()) : nullptr;
}

bool RDReportSorting::deleteGroupField(std::size_t index, ResetGroup reset)
{
    if (index >= m_groupFields.size())
        return false;
    RDGroupAreaPair* group = reset == ResetGroup::yes ? getSortedGroup(getGroupFields()[index]) : nullptr;
    // The entry to be deleted is still in the list, so a count of 1 means that it is the group's
    // last one. With two sort fields for the same group, the first deletion leaves the options
    // alone and the second resets them.
    if (group && std::ranges::count(getGroupFields(), group, getSortedGroup) == 1) {
        // The changes are made to a copy and reach the group in a single call. The choices about
        // other groups and ties are carried over.
        std::unique_ptr<RDGroupOptions> plain = group->getOptions().clone();
        plain->setGroupSortLimits(0, plain->discardsOthers(), plain->includesTies());
        plain->setTopPercent(0);
        plain->setNFormula(nullptr, 0);
        plain->setSortKeys({});
        group->setGroupOptions(*plain);
    }
    m_groupFields.take(index); // last, so that a lack of memory leaves it there for a second attempt
    m_report.setModified();
    return true;
}
