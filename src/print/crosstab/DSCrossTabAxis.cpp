/*
 * Builds the tree of row or column groups while records arrive, then sorts it and numbers its
 * nodes. For each record, the path goes from the root down one level at a time, finding or adding
 * a child by the key of the record's values. Sorted levels find a child through a hash index over
 * parent and key, whereas levels in order of arrival look only at the parent's last child.
 * putInOrder belongs after the last record, since it replaces the creation indexes.
 */
#include "print/crosstab/DSCrossTabAxis.h"

#include "print/crosstab/DSCrossTabGrid.h"
#include "print/records/SRRecord.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

KTResult<const void*> DSCrossTabRecord::getValue(const DSBoundField& field) const
{
    const void* value = nullptr;
    if (!field)
        return value;
    // Without a context, a running total is read from the record like other fields.
    if (!context || !isA<RDRunningTotalFieldDefinition>(*field))
        return record.getValue(field, context);
    KTRef<FLDataValue> unused;
    TRY(context->getFieldBytes(FLRecord::current, *field.get(), value, unused));
    return value;
}

static DSFieldLayout makeKeyLayout(const RDGroupOptions& options, KTCase letterCase)
{
    DSFieldLayout layout {.letterCase = letterCase, .descriptors = {}};
    layout.addGroupValues(options);
    return layout;
}

// The flags are computed from members initialized before them, so the order of declaration in
// Level matters.
DSCrossTabAxis::Level::Level(const RDGroupOptions& groupOptions, KTCase letterCase)
    : options(groupOptions)
    , groupingField(getGroupingFields(options)[0])
    , secondaryField(getGroupingFields(options)[1])
    , keyMaker(makeKeyLayout(options, letterCase))
    , keepsArrivalOrder(::keepsArrivalOrder(options))
    , comparesBooleanChanges(
          keepsArrivalOrder && groupingField && groupingField->getValueType() == RDValueType::boolean)
    , isRunningTotal(groupingField && isA<RDRunningTotalFieldDefinition>(*groupingField))
    , discardsOtherValues(options.discardsOtherValues() && options.getSpecifiedOrderFormula())
{
}

std::size_t DSCrossTabAxis::PlaceHash::operator()(const Place& place) const
{
    return std::hash<std::string_view>()(place.second) ^ std::hash<const void*>()(place.first);
}

DSCrossTabAxis::DSCrossTabAxis(RDGridAxis axis, std::span<RDGroupOptions* const> groups, KTCase letterCase)
    : m_groups(1)
{
    getRoot().node.axis = axis;
    m_levels.reserve(groups.size());
    for (const RDGroupOptions* options : groups)
        m_levels.emplace_back(*options, letterCase);
}

// --- Records

KTResult<bool> DSCrossTabAxis::accepts(const DSCrossTabRecord& record) const
{
    for (const Level& level : m_levels) {
        if (!level.discardsOtherValues)
            continue;
        const void* code = TRY(record.getValue(level.groupingField));
        // A null code discards the record as well. findOrAddGroup doesn't check this, so a caller
        // has to ask first.
        if (!code || toGroupCode(valueToDouble(level.groupingField->getValueType(), code)) == RDGroupOptions::discarded)
            return false;
    }
    return true;
}

KTResult<DSCrossTabGroup*> DSCrossTabAxis::findOrAddGroup(const DSCrossTabRecord& record)
{
    DSCrossTabGroup* group = &getRoot();
    for (Level& level : m_levels)
        group = TRY(findOrAddChild(*group, level, record));
    return group;
}

KTResult<DSCrossTabGroup*> DSCrossTabAxis::findOrAddChild(
    DSCrossTabGroup& parent, Level& level, const DSCrossTabRecord& record)
{
    // One buffer serves all levels and records, which saves allocations. addChild copies it into
    // the new group.
    m_key.clear();
    if (level.isRunningTotal)
        level.keyMaker.appendValue(
            m_key, 0, level.groupingField->getValueType(), TRY(record.getValue(level.groupingField)));
    else
        TRY(level.keyMaker.append(m_key, record.record));

    if (!level.keepsArrivalOrder) {
        if (auto found = m_index.find({&parent, m_key}); found != m_index.end()) [[likely]]
            return found->second;
        DSCrossTabGroup* group = TRY(addChild(parent, level, record));
        // The index must view the group's own key, because m_key is overwritten for the next
        // level. The view stays valid since a deque doesn't move its elements when it grows at the
        // end.
        m_index.emplace(Place {&parent, group->key}, group);
        return group;
    }

    std::optional<std::int16_t> boolean;
    if (const void* value = level.comparesBooleanChanges ? TRY(record.getValue(level.groupingField)) : nullptr)
        boolean = *static_cast<const std::int16_t*>(value);
    // Only the last child can continue, so the values A, A, B, A make three groups, two of them
    // with equal keys.
    DSCrossTabGroup* group = parent.children.empty() ? nullptr : parent.children.back();
    // If either boolean is missing, as for a null value, the keys are compared instead.
    const bool continues = group && group->lastBoolean && boolean
        ? compareBooleans(*group->lastBoolean, *boolean, DSBooleanCondition {level.options.getCondition()}) == 0
        : group && group->key == m_key;
    if (!continues)
        group = TRY(addChild(parent, level, record));
    // This is updated for a continued group too, so that each record is compared with the one just
    // before it.
    group->lastBoolean = boolean;
    return group;
}

KTResult<DSCrossTabGroup*> DSCrossTabAxis::addChild(
    DSCrossTabGroup& parent, const Level& level, const DSCrossTabRecord& record)
{
    // The root counts towards this limit.
    if (m_groups.size() >= DSValueGrid::maxNodes)
        return storeGridTooLarge();
    // The node is completed before the group is added, so a value that can't be read leaves no
    // half-filled group in the tree.
    DSGridHeaderNode node;
    node.axis = parent.node.axis;
    node.level = static_cast<std::uint16_t>(parent.node.level + 1);
    node.index = static_cast<std::uint16_t>(m_groups.size());
    if (level.groupingField)
        node.groupingValue = copyValue(level.groupingField->getValueType(), TRY(record.getValue(level.groupingField)));
    if (level.secondaryField)
        node.secondaryValue =
            copyValue(level.secondaryField->getValueType(), TRY(record.getValue(level.secondaryField)));
    if (level.options.groupNameMode != 0 && level.options.getGroupNameFormula()) {
        KTString name;
        TRY(record.record.getGroupNameText(level.options, name));
        node.formulaName = copyValue(RDValueType::string, name.c_str());
    }

    DSCrossTabGroup& group = m_groups.emplace_back();
    group.node = std::move(node);
    group.key = m_key;
    group.parent = &parent;
    parent.children.push_back(&group);
    return &group;
}

// --- Order

std::vector<DSCrossTabGroup*> DSCrossTabAxis::getGroups()
{
    std::vector<DSCrossTabGroup*> groups;
    for (DSCrossTabGroup& group : m_groups)
        groups.push_back(&group);
    return groups;
}

bool DSCrossTabAxis::hasRepeatedGroups() const { return std::ranges::any_of(m_levels, &Level::keepsArrivalOrder); }

void DSCrossTabAxis::appendInOrder(DSCrossTabGroup& group, std::vector<DSCrossTabGroup*>& ordered)
{
    // m_levels starts with level 1, so a group's own level is the index of its children's level.
    // An innermost group would index past the end, which the test for children prevents.
    if (!group.children.empty() && !m_levels[group.node.level].keepsArrivalOrder)
        std::ranges::sort(group.children, {}, &DSCrossTabGroup::key);
    for (DSCrossTabGroup* child : group.children)
        appendInOrder(*child, ordered);
    // Children are numbered before their parent and the root comes last: a root with groups A and
    // B gives A 0, B 1 and the root 2.
    group.node.index = static_cast<std::uint16_t>(ordered.size());
    ordered.push_back(&group);
}

std::vector<DSCrossTabGroup*> DSCrossTabAxis::putInOrder()
{
    std::vector<DSCrossTabGroup*> ordered;
    appendInOrder(getRoot(), ordered);
    return ordered;
}
