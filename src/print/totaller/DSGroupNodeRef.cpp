/*
 * Answers questions about one group from what the totaller keeps for its levels. A reference holds
 * just a level and an index, so other groups are reached through record numbers: findGroup turns a
 * record into the group of a level that holds it, and parents, children, paths and percentage
 * bases build on that. Names and grouping values are read by moving the totaller's own record to
 * the group's first record, which changes state shared by the references to that totaller. Totals
 * come from the spill level once the group is complete.
 */
#include "print/totaller/DSGroupNodeRef.h"

#include "ktlib/base/KTError.h"
#include "messages/totals.h"
#include "print/totaller/DSSpilledTotaller.h"
#include "print/totaller/DSTotaller.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "values/PFPeriodValue.h"

using OptionalNode = std::optional<DSGroupNodeRef>;

DSSpillLevel& DSGroupNodeRef::getSpillLevel() const { return m_totaller->m_groups->getLevel(m_level); }

const DSSubtotalInfo& DSGroupNodeRef::getInfo() const { return m_totaller->m_info->getSubtotalInfo(m_level); }

DSGroupNodeRef DSGroupNodeRef::findGroup(std::uint16_t level, std::uint32_t recordNumber) const
{
    return {*m_totaller, level, m_totaller->m_groups->getLevel(level).findNode(recordNumber)};
}

// An entry is the group's distance from the first group of its level inside the same parent, so it
// counts from 0. With index 7, and a parent whose first record lies in group 5 of that level, the
// entry is 2. The walk ends at the report, which has no entry.
DSGroupPath DSGroupNodeRef::getGroupPath() const
{
    DSGroupPath path;
    path.setNLevels(m_level);
    for (DSGroupNodeRef node = *this; node.m_level > 0;) {
        const DSGroupNodeRef parent = *node.getParent();
        path.setAt(node.m_level, node.m_index - findGroup(node.m_level, parent.getFirstRecordNumber()).m_index);
        node = parent;
    }
    return path;
}

bool DSGroupNodeRef::isComplete() const { return getSpillLevel().isComplete(m_index); }

bool DSGroupNodeRef::isOthersGroup() const
{
    return (getSpillLevel().getNodes()[m_index].flags & DSSpillLevel::othersGroup) != 0;
}

// --- Records

std::uint32_t DSGroupNodeRef::getFirstRecordNumber() const { return getSpillLevel().getNodes()[m_index].firstRecord; }

std::uint32_t DSGroupNodeRef::getEndRecord() const { return m_totaller->m_groups->getEndRecord(m_level, m_index); }

std::uint32_t DSGroupNodeRef::getRecordCount() const { return getEndRecord() - getFirstRecordNumber(); }

std::vector<DSRecordRun> DSGroupNodeRef::getRecordRuns() const
{
    return m_totaller->m_groups->getRuns(getFirstRecordNumber(), getEndRecord());
}

// --- Name and value

const RDGroupOptions* DSGroupNodeRef::getOptions() const
{
    auto* nameField = castTo<RDGroupNameFieldDefinition>(getInfo().groupNameField.get());
    return nameField ? nameField->getGroupOptions() : nullptr;
}

KTResult<KTString> DSGroupNodeRef::getGroupName() const
{
    // A stored name wins and spares the move to the record. Without one, a level that has no group
    // options gives an empty name.
    if (const KTString* stored = getSpillLevel().findStoredName(m_index))
        return *stored;
    KTString name;
    if (const RDGroupOptions* options = getOptions())
        TRY(m_totaller->moveOwnRecordTo(getFirstRecordNumber()).getGroupNameText(*options, name));
    return name;
}

KTResult<std::array<DSGroupNodeRef::GroupingValue, 2>> DSGroupNodeRef::getGroupingValues() const
{
    std::array<GroupingValue, 2> values;
    const DSSubtotalInfo& info = getInfo();
    if (!info.groupingField || isOthersGroup())
        return values;
    SRRecord& record = m_totaller->moveOwnRecordTo(getFirstRecordNumber());
    const void* value = TRY(record.getStoredValue(info.groupingField));
    const RDValueType type = info.groupingField->getValueType();
    values[0] = {info.groupingField.get(), copyValue(type, value)};
    // The field is reported even when its value stays empty. The value is read only for a group
    // whose code is groupOfOwnValue, and the null test has to come before the conversion to a
    // number.
    values[1].field = info.secondaryField.get();
    if (info.secondaryField && value && toGroupCode(valueToDouble(type, value)) == RDGroupOptions::groupOfOwnValue)
        values[1].value =
            copyValue(info.secondaryField->getValueType(), TRY(record.getStoredValue(info.secondaryField)));
    return values;
}

KTResult<RDValueBytes> DSGroupNodeRef::getGroupValue() const
{
    auto [field, value] = std::move(TRY(getGroupingValues())[getInfo().isSpecifiedOrder ? 1 : 0]);
    // An empty value can come with a null field, as for an Others group, so this return must
    // precede the uses of field below.
    if (value.empty())
        return value;
    const RDGroupOptions* options = getOptions();
    RDFieldFormatInstance unusedFormat;
    PFPeriodValue period =
        makeDateTimeGroupValue(value.data(), field->getValueType(), static_cast<std::uint16_t>(getInfo().condition),
            unusedFormat, options && options->useEndOfPeriod ? PFPeriodEnd::last : PFPeriodEnd::first);
    return period.size > 0 ? copyValue(field->getValueType(), period.parts.data()) : value;
}

// --- Totals

// Returns false when the total can't be known yet.
KTResult<bool> DSGroupNodeRef::getSummaryValue(std::size_t index, DSSummaryValue& value) const
{
    if (!isComplete())
        return false;
    value = TRY(getSpillLevel().readValues(m_index))[index];
    const DSSummaryInfo& info = getInfo().summaries[index];
    if (!info.isPercentage)
        return true;
    const DSGroupNodeRef base = findGroup(info.baseLevel, getFirstRecordNumber());
    // A group can be complete while the group around it still grows, and then its share isn't
    // known. By now value holds the undivided total, so callers may use it only when the result is
    // true.
    if (!base.isComplete())
        return false;
    value.divideBy(TRY(base.getSpillLevel().readValues(base.m_index))[info.baseIndex]);
    return true;
}

KTCode DSGroupNodeRef::copySummaryValuesToRecord(SRRecord& record) const
{
    const DSSummaryInfoList& summaries = getInfo().summaries;
    // The value and the byte buffer belong to the totaller and are reused from field to field.
    DSSummaryValue& value = m_totaller->m_value;
    for (std::size_t i = 0; i < summaries.size(); ++i) {
        const DSFieldPlace* place = summaries[i].summaryField.findPlace(record.getLayout());
        // getSummaryValue stands last so that totals are read only for fields that take one here.
        // When it returns false, the field keeps what the record had.
        if (place && place->part == SRPart::printTime && !summaries[i].isPrivateCopy && TRY(getSummaryValue(i, value)))
            record.setValue(*place, value.toBytes(place->type, m_totaller->m_bytes));
    }
    return success;
}

KTResult<RDValueBytes> DSGroupNodeRef::getGroupFieldValue(const RDFieldDefinition& summaryField) const
{
    RDValueBytes bytes;
    DSSummaryValue value;
    std::optional<std::size_t> index = getInfo().summaries.indexOf(summaryField);
    if (index && TRY(getSummaryValue(*index, value)))
        value.toBytes(summaryField.getValueType(), bytes);
    return bytes;
}

KTResult<std::vector<DSRestoredGroup>> DSGroupNodeRef::collectPathSummaryValues() const
{
    std::vector<DSRestoredGroup> groups(m_level + 1u);
    for (OptionalNode node = *this; node; node = node->getParent()) {
        DSRestoredGroup& group = groups[node->m_level];
        group.isOthersGroup = node->isOthersGroup();
        // An incomplete group keeps its entry, with the flag but without totals.
        if (!node->isComplete())
            continue;
        const std::span<const DSSummaryValue> values = TRY(node->getSpillLevel().readValues(node->m_index));
        // These are the stored values as they are: a percentage is not yet divided by its base.
        for (std::size_t i = 0; i < values.size(); ++i)
            group.totals.emplace_back(node->getInfo().summaries[i], values[i]);
    }
    return groups;
}

// --- Other groups

OptionalNode DSGroupNodeRef::getParent() const
{
    return m_level > 0 ? OptionalNode(findGroup(m_level - 1, getFirstRecordNumber())) : std::nullopt;
}

std::uint32_t DSGroupNodeRef::getChildCount() const
{
    if (m_level + 1 == m_totaller->m_info->getNLevels())
        return 0;
    const std::uint32_t first = findGroup(m_level + 1, getFirstRecordNumber()).m_index;
    // Children are adjacent, so the first and the last record suffice. With the children 4 to 6
    // the count is 6 - 4 + 1 = 3. The end is exclusive, hence the - 1 on the record.
    return findGroup(m_level + 1, getEndRecord() - 1).m_index - first + 1;
}

KTResult<DSGroupNodeRef> DSGroupNodeRef::getChild(std::uint32_t index) const
{
    if (index >= getChildCount())
        return KTRStoreError(codes::findingGroup, KTRStoreError(codes::groupOutOfRange));
    DSGroupNodeRef child = findGroup(m_level + 1, getFirstRecordNumber());
    child.m_index += index;
    return child;
}

KTResult<OptionalNode> DSGroupNodeRef::findChildGroupByName(const KTString& wanted) const
{
    for (std::uint32_t i = 0, count = getChildCount(); i < count; ++i) {
        DSGroupNodeRef child = TRY(getChild(i));
        KTString name = TRY(child.getGroupName());
        name.trimRight();
        if (name == wanted)
            return child;
    }
    return OptionalNode();
}

OptionalNode DSGroupNodeRef::getNextInLevel() const
{
    const bool isLast = m_index + 1 == getSpillLevel().getNodes().size();
    return isLast ? std::nullopt : OptionalNode({*m_totaller, m_level, m_index + 1});
}

// --- Hierarchy

std::optional<std::uint32_t> DSGroupNodeRef::getHierarchyLevel() const
{
    const DSSpillLevel::HierarchyNode* node = getSpillLevel().getHierarchyNode(m_index);
    return node ? std::optional(node->level) : std::nullopt;
}

std::uint32_t DSGroupNodeRef::getHierarchyChildCount() const
{
    const DSSpillLevel::HierarchyNode* node = getSpillLevel().getHierarchyNode(m_index);
    return node ? node->childCount : 0;
}

std::uint32_t DSGroupNodeRef::getDescendantCount() const
{
    const DSSpillLevel::HierarchyNode* node = getSpillLevel().getHierarchyNode(m_index);
    return node ? node->descendantCount : 0;
}

std::uint32_t DSGroupNodeRef::getRecordCountWithDescendants() const
{
    // The descendants follow the group directly, so the last of them is at m_index plus their
    // number. For index 3 with two descendants, the records run to the end of group 5.
    return m_totaller->m_groups->getEndRecord(m_level, m_index + getDescendantCount()) - getFirstRecordNumber();
}

DSGroupNodeRef DSGroupNodeRef::getHierarchyAncestor(std::uint32_t hierarchyLevel) const
{
    const DSSpillLevel& level = getSpillLevel();
    DSGroupNodeRef ancestor = *this;
    // Without a hierarchy the level is empty, which compares as less than a number, so the group
    // itself is returned.
    while (ancestor.getHierarchyLevel() > hierarchyLevel) {
        const DSSpillLevel::HierarchyNode& node = *level.getHierarchyNode(ancestor.m_index);
        // The shortcut can skip generations but is taken only when it doesn't pass the wanted
        // level. On the way from level 6 to level 2, a shortcut to level 3 is used, while one to
        // level 0 is refused in favour of the parent.
        ancestor.m_index = level.getHierarchyNode(node.shortcut)->level >= hierarchyLevel ? node.shortcut : node.parent;
    }
    return ancestor;
}
