/*
 * Keeps the summaries that a chart or map shows and the groups they are shown by, in step with a
 * report whose groups come and go. The standard part holds value fields and conditions as two
 * lists; the group part adds followed area pairs, one beside each condition. In a full rebuild the
 * conditions come first and the values after them, because the values become totals of the last
 * condition's group. Loading brings back the number of conditions but not the conditions
 * themselves; resolveAfterLoad makes them from the groups that exist by then.
 */
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTScope.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/report/RDRecordFields.h"

// --- All kinds

void RDValueGridDefinitionBase::setAreaPair(RDAreaPair* pair) { m_groupLevel = pair ? pair->getGroupLevel() : 0; }

// getLayout is virtual, so the concrete kind decides which record and fields are written here and
// read by load.
KTCode RDValueGridDefinitionBase::store(KTRecordArchive& archive) { return storeRecord(archive, getLayout(), this); }

KTCode RDValueGridDefinitionBase::load(KTRecordArchive& archive) { return loadRecord(archive, getLayout(), this); }

// --- Values and conditions

bool isZeroOfNothing(const RDFieldDefinition* total)
{
    using enum RDSummaryOperation;
    const auto* summary = castTo<RDSummaryFieldDefinition>(total);
    if (!summary)
        return false;
    const RDSummaryOperation operation = summary->getOperation();
    return operation == sum || operation == count || operation == distinctCount;
}

bool isPercentage(const RDFieldDefinition* total)
{
    const auto* summary = castTo<RDSummaryFieldDefinition>(total);
    return summary && (summary->isPercentage() || summary->getCrossTabAxis() != 0);
}

bool RDStandardValueGridDefinition::hasOnly(bool (*isSuch)(const RDFieldDefinition*)) const
{
    // An empty list gives true, so a caller that needs at least one value must check the count
    // itself.
    return std::ranges::all_of(m_valueFields, [&](const auto& field) { return isSuch(field.get()); });
}

RDFieldDefinition* RDStandardValueGridDefinition::getValueField(std::size_t index) const
{
    return index < m_valueFields.size() ? m_valueFields[index].get() : nullptr;
}

std::optional<std::size_t> RDStandardValueGridDefinition::indexOfValueField(const RDFieldDefinition& field) const
{
    // Fields are compared by address, and the first match counts if a field is used twice.
    auto found = std::ranges::find(m_valueFields, &field, [](const auto& use) { return use.get(); });
    return found == m_valueFields.end() ? std::nullopt
                                        : std::optional(static_cast<std::size_t>(found - m_valueFields.begin()));
}

KTString RDStandardValueGridDefinition::getValueName(std::size_t index) const
{
    // A missing field gives an empty name. The test for an empty name below therefore also ensures
    // that the field isn't null in the lines that follow it.
    const auto getName = [&](std::size_t i) {
        const RDFieldDefinition* field = getValueField(i);
        const auto* summary = castTo<RDSummaryFieldDefinition>(field);
        return summary ? summary->getDescriptiveName(showsValuesOfRecords(i))
            : field    ? field->getDescriptiveName()
                       : KTString();
    };
    const KTString name = getName(index);
    const auto isOther = [&](std::size_t i) { return i != index && getName(i) == name; };
    const auto indexes = std::views::iota(std::size_t {0}, getNValueFields());
    if (name.isEmpty() || std::ranges::none_of(indexes, isOther))
        return name;
    // Columns of two tables may have the same name, so the table is named, too.
    const RDFieldDefinition* field = getValueField(index);
    const auto* summary = castTo<RDSummaryFieldDefinition>(field);
    // A total that shares its name is told apart by its label, while a value shown record by
    // record uses the formula name of the field it summarises.
    if (summary && !showsValuesOfRecords(index))
        return summary->getLabel();
    return summary ? summary->getSummarizedField()->getFormulaName() : field->getFormulaName();
}

void RDStandardValueGridDefinition::setValueField(std::size_t index, RDFieldDefinition& field)
{
    if (index < m_valueFields.size())
        m_valueFields[index].set(&field);
}

void RDStandardValueGridDefinition::addValueField(RDFieldDefinition& field)
{
    m_valueFields.emplace_back(*this, &field);
}

void RDStandardValueGridDefinition::removeValueField(std::size_t index)
{
    if (index >= m_valueFields.size())
        return;
    const RDFieldUse<> removed = std::move(m_valueFields[index]); // released once the list is consistent
    m_valueFields.erase(m_valueFields.begin() + static_cast<std::ptrdiff_t>(index));
}

void RDStandardValueGridDefinition::removeAllValueFields()
{
    // The member is already empty when the old uses are released at the end of the scope, so
    // nothing that reacts to their release finds them in the list.
    const std::vector<RDFieldUse<>> removed = std::exchange(m_valueFields, {});
}

void RDStandardValueGridDefinition::removeLeavingField(const KTObject& field)
{
    // Runs backwards because a field can occur more than once and erasing shifts the later
    // entries. With A, B, A and A leaving, index 2 goes, 1 stays and 0 goes, which leaves B.
    for (std::size_t i = m_valueFields.size(); i-- > 0;) {
        if (m_valueFields[i].get() == &field)
            removeValueField(i);
    }
}

RDGroupOptions* RDStandardValueGridDefinition::getGroupOptions(std::size_t index) const
{
    return index < m_conditions.size() ? m_conditions[index].get() : nullptr;
}

RDFieldDefinition* RDStandardValueGridDefinition::getConditionField(std::size_t index) const
{
    const RDGroupOptions* options = getGroupOptions(index);
    return options ? options->getConditionField() : nullptr;
}

std::array<RDGroupOptions*, 2> RDStandardValueGridDefinition::getConditions() const
{
    return {getGroupOptions(0), getGroupOptions(1)};
}

bool RDStandardValueGridDefinition::isComplete() const
{
    // Empty lists count as complete; what makes the grid incomplete is an entry whose field is
    // null.
    return std::ranges::all_of(m_conditions, [](const auto& condition) { return condition->getConditionField(); })
        && std::ranges::all_of(m_valueFields, [](const auto& field) { return field.get(); });
}

void RDStandardValueGridDefinition::visitFields(RDFieldVisit& visit) const
{
    for (const RDFieldUse<>& field : m_valueFields) {
        if (field)
            field->visitFields(visit);
    }
    for (const auto& condition : m_conditions)
        condition->visitFields(visit, true);
}

// --- The report's groups

RDGroupValueGridDefinition::~RDGroupValueGridDefinition()
{
    // Left to the base class, the value fields would be released after this class's own members
    // are gone.
    RDGroupValueGridDefinition::removeAllConditions();
    RDStandardValueGridDefinition::removeAllValueFields();
}

std::vector<RDAreaPair*> RDGroupValueGridDefinition::getGroupsBelow(const KTObject* leaving) const
{
    std::vector<RDAreaPair*> groups;
    // Counts down the groups at or above the object's area, and those after them are returned in
    // the report's order. With groups A, B, C and level 1, A is skipped and the result is B, C. If
    // B is leaving, it is passed over without being counted and the result is C.
    std::size_t above = m_groupLevel;
    for (RDAreaPair* pair : m_report.getAreaPairs()) {
        if (pair == leaving || !pair->isGroup())
            continue;
        if (above > 0)
            --above;
        else
            groups.push_back(pair);
    }
    return groups;
}

auto RDGroupValueGridDefinition::track(const RDGroupOptions& condition) -> TrackedPair
{
    auto pair = std::make_unique<RDFollowed<RDAreaPair>>(*this);
    pair->set(condition.getAreaPair());
    return pair;
}

void RDGroupValueGridDefinition::addCondition(const RDGroupOptions& options)
{
    std::unique_ptr<RDGroupOptions> condition = options.clone();
    TrackedPair pair = track(*condition);
    // Making room beforehand means that the second push_back can't fail after the first has
    // succeeded. The lists must stay equally long because they share their indexes.
    m_trackedPairs.reserve(m_trackedPairs.size() + 1); // Both lists get one, or neither.
    m_conditions.push_back(std::move(condition));
    m_trackedPairs.push_back(std::move(pair));
}

void RDGroupValueGridDefinition::setCondition(std::size_t index, const RDGroupOptions& options)
{
    if (index >= m_conditions.size())
        return;
    m_conditions[index] = options.clone();
    m_trackedPairs[index] = track(*m_conditions[index]);
}

void RDGroupValueGridDefinition::removeCondition(std::size_t index)
{
    if (index >= m_conditions.size())
        return;
    m_trackedPairs.erase(m_trackedPairs.begin() + static_cast<std::ptrdiff_t>(index));
    m_conditions.erase(m_conditions.begin() + static_cast<std::ptrdiff_t>(index));
    // Levels that still wait for a group are given up too; otherwise the next rebuild would add
    // them again and undo the removal.
    m_pendingConditionCount = 0;
}

void RDGroupValueGridDefinition::removeAllConditions()
{
    m_trackedPairs.clear();
    RDStandardValueGridDefinition::removeAllConditions();
}

void RDGroupValueGridDefinition::setAreaPair(RDAreaPair* pair)
{
    const std::uint16_t oldLevel = m_groupLevel;
    RDStandardValueGridDefinition::setAreaPair(pair);
    // While the report is loading, groups may still be missing, so the rebuild is left to
    // resolveAfterLoad.
    const bool hasAllGroups = m_report.getDetailAreaPair(); // which is loaded after them
    if (!pair) {
        removeAllConditions();
        removeAllValueFields();
        m_pendingConditionCount = 0;
    } else if (m_groupLevel != oldLevel && hasAllGroups) {
        rebuildConditions();
        rebuildValueFields();
    }
}

// Shows as many levels of groups as were chosen, or as many as exist. The rest is shown again once such groups exist.
void RDGroupValueGridDefinition::rebuildConditions(const KTObject* leaving)
{
    // Must come before the conditions are emptied, as the count includes them. Every chosen level
    // starts as pending, and the loop turns one into a condition for each group it finds. With 2
    // shown and one of their groups leaving, pending becomes 2, one condition is added and 1 stays
    // pending. When a group is back, 1 + 1 gives 2 again and both are shown.
    const std::uint32_t oldPendingCount = std::exchange(m_pendingConditionCount, getStoredConditionCount());
    auto oldConditions = std::exchange(m_conditions, {});
    auto oldPairs = std::exchange(m_trackedPairs, {});
    KTAtEnd undo([&] {
        // Restoring the old lists could bring back a pair that is about to vanish, so a failed
        // rebuild then keeps what it has made so far. The count still adds up, since a level stops
        // being pending after its condition was added.
        if (leaving) // It may be among the old ones.
            return;
        m_conditions.swap(oldConditions);
        m_trackedPairs.swap(oldPairs);
        m_pendingConditionCount = oldPendingCount;
    });
    for (RDAreaPair* group : getGroupsBelow(leaving)) {
        if (m_pendingConditionCount == 0)
            break;
        addCondition(*group->getGroupOptions());
        --m_pendingConditionCount;
        m_trackedPairs.back()->set(group); // the options of a group that is being inserted don't name it yet
    }
    undo.dismiss();
}

void RDGroupValueGridDefinition::rebuildValueFields()
{
    std::vector<RDFieldUse<>> old = std::exchange(m_valueFields, {}); // released once the new ones exist
    KTAtEnd undo([&] { m_valueFields.swap(old); });
    // Group area pairs are numbered from 0 but levels from 1, so level 2 takes pair 1. Level 0
    // stands for the whole report.
    RDAreaPair* const place =
        m_groupLevel > 0 ? m_report.getGroupAreaPair(m_groupLevel - 1U) : m_report.getReportAreaPair();
    RDAreaPair* const group = m_trackedPairs.empty() ? place : m_trackedPairs.back()->get();
    for (const RDFieldUse<>& field : old) {
        auto* summary = castTo<RDSummaryFieldDefinition>(field.get());
        // Without a group to total by, no value is carried over; nor is one that isn't a summary
        // or has lost its summarised field.
        if (!group || !summary || !summary->getSummarizedField())
            continue;
        RDSummarySettings settings = summary->getSettings();
        // Everything but the group is kept, so a sum by one group becomes the same sum by another.
        settings.group = group;
        RDSummaryFieldDefinition& total = m_report.getFieldManager().getOrCreateSummaryField(settings);
        total.recomputeValueType(); // of a summary that was there before
        addValueField(total);
    }
    undo.dismiss();
}

void RDGroupValueGridDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    const bool isLeaving = change.code == KTChange::goingAway;
    if (!isLeaving && change.code != KTChange::groupOptionsReplaced)
        return;
    // The groups are going away as well, so nothing is rebuilt from them.
    if (m_report.isClosing()) {
        removeAllValueFields();
        removeAllConditions();
        return;
    }
    if (m_conditions.empty()) { // its values are totals of its own group, or still being loaded
        if (isLeaving)
            removeLeavingField(sender);
        return;
    }
    if (!isLeaving)
        return followGroups();
    KTDoIfPossible([&] { followGroups(&sender); });
    // The sender may be a value field instead of a group. This comes after the rebuild because the
    // leaving summary may still be in the list then; for a group, no entry matches.
    removeLeavingField(sender);
}

void RDGroupValueGridDefinition::followGroups(const KTObject* leaving)
{
    // The order matters: rebuildValueFields reads the last tracked pair, which this call replaces.
    rebuildConditions(leaving);
    rebuildValueFields();
}

std::uint32_t RDGroupValueGridDefinition::getStoredConditionCount() const
{
    // Pending levels are included so that storing a report while a group is missing doesn't lose
    // them: 2 shown and 1 pending are stored as 3.
    return static_cast<std::uint32_t>(m_conditions.size()) + m_pendingConditionCount;
}

KTCode RDGroupValueGridDefinition::resolveAfterLoad()
{
    // The loaded count is all pending at this point. If no group turns it into a condition, the
    // values become totals of the object's own area; otherwise they stay as they were read.
    rebuildConditions();
    if (m_conditions.empty())
        rebuildValueFields();
    return success;
}

KTRecordLayout RDValueGridDefinitionBase::makeEndLayout(RecordType type)
{
    return {.type = type, .level = 4, .stopType = RecordType::endOfAnalysisDefinition};
}

KTRecordLayout RDGroupValueGridDefinition::layout()
{
    using Group = RDGroupValueGridDefinition;
    // Conditions are stored as a mere count, which the setter puts into the pending levels. The
    // arrays are static so that they outlast the call.
    static constexpr KTRecordField fields[] = {
        stored<&Group::m_groupLevel>("groupLevel"),
        fieldReferences<&Group::m_valueFields, std::uint32_t>("values"),
        exchanged<&Group::getStoredConditionCount, &Group::setStoredConditionCount>("conditions"),
    };
    static constexpr KTRecordField parts[] = {
        innerRecord<&RDValueGridDefinitionBase::endLayout<RecordType::endOfGroupValueGrid>>("end")};
    return {.type = RecordType::groupValueGrid, .level = 4, .fields = fields, .parts = parts};
}
