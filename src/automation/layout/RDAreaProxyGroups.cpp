// The options of a group, which its header and its footer both show.
#include "automation/base/VCOMValues.h"
#include "automation/layout/GroupConditions.h"
#include "automation/layout/RDAreaProxy.h"
#include "interfaces/ISummaryFieldDefinition.h"
#include "messages/automation.h"
#include "reportdef/containers/definition/RDAreaPairs.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDDatabaseFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"

// The pair is null for areas that belong to no group. The error made from that reaches the host
// through TRY in the methods below, so they need no check of their own.
KTResult<RDGroupAreaPair*> RDAreaProxy::getGroup() const
{
    if (RDGroupAreaPair* group = RDGroupAreaPair::of(&getObject().getAreaPair()))
        return group;
    return KTRStoreError(codes::notGroupArea);
}

// Points into the group's own options and is therefore const; changes go through changeOptions.
KTResult<const RDGroupOptions*> RDAreaProxy::getOptions() const { return &TRY(getGroup())->getOptions(); }

static void changeOptionsOf(RDGroupAreaPair& group, const std::function<void(RDGroupOptions&)>& change)
{
    // The change is made on a clone, so the group takes over the finished options in one step and
    // never holds half of them.
    std::unique_ptr<RDGroupOptions> options = group.getOptions().clone();
    change(*options);
    group.setGroupOptions(*options);
}

// setSorting calls changeOptionsOf directly instead, because it has more to do before its one
// notice and reports sortFields.
KTCode RDAreaProxy::changeOptions(const std::function<void(RDGroupOptions&)>& change)
{
    changeOptionsOf(*TRY(getGroup()), change);
    reportChanged(getReportDocument(), RDChange::summariesOrGroups);
    return success;
}

// --- Layout

template <typename T>
KTCode RDAreaProxy::setOfGroup(T RDGroupAreaPair::*member, T value)
{
    // The exchange stores the value and yields the old one, so an indent of 720 set over 720 sends
    // no notice.
    if (std::exchange(TRY(getGroup())->*member, value) != value)
        reportChanged(getReportDocument(), RDChange::summariesOrGroups);
    return success;
}

KTResult<int> RDAreaProxy::getGroupNumber() const { return TRY(getGroup())->getGroupLevel(); }

KTResult<bool> RDAreaProxy::getRepeatGroupHeader() const { return TRY(getGroup())->repeatGroupHeader; }

KTCode RDAreaProxy::setRepeatGroupHeader(bool is) { return setOfGroup(&RDGroupAreaPair::repeatGroupHeader, is); }

KTResult<bool> RDAreaProxy::getKeepGroupTogether() const { return TRY(getGroup())->keepGroupTogether; }

KTCode RDAreaProxy::setKeepGroupTogether(bool is) { return setOfGroup(&RDGroupAreaPair::keepGroupTogether, is); }

KTResult<Twips> RDAreaProxy::getGroupIndent() const { return TRY(getGroup())->groupIndent; }

KTCode RDAreaProxy::setGroupIndent(Twips indent)
{
    // A negative indent isn't refused but stored as 0.
    return setOfGroup(&RDGroupAreaPair::groupIndent, std::max(indent, 0));
}

// --- Condition and order

KTResult<VXSortDirection> RDAreaProxy::getSortDirection() const { return TRY(getOptions())->getStoredSortDirection(); }

KTCode RDAreaProxy::setSortDirection(VXSortDirection direction)
{
    // This comes before the range check, so a host can set back whatever direction it has just
    // read.
    if (direction == TRY(getSortDirection()))
        return success;
    // The comparison counts on the enumerators lying in a row from vxAscendingOrder to
    // vxSpecifiedOrder.
    if (direction < vxAscendingOrder || direction > vxSpecifiedOrder)
        return KTRStoreError(codes::invalidSortDirection);
    return changeOptions([&](RDGroupOptions& options) { options.setSortDirection(direction); });
}

KTResult<VXGroupCondition> RDAreaProxy::getGroupCondition() const
{
    const RDGroupOptions& options = *TRY(getOptions());
    // A stored code is read together with its condition type; one that has no counterpart is shown
    // as vxGCAnyValue.
    return groupConditionFromCode(options.getConditionType(), options.getCondition()).value_or(vxGCAnyValue);
}

KTCode RDAreaProxy::setGroupCondition(VXGroupCondition condition)
{
    // The code is worked out for the present condition type before the options are copied, so a
    // condition that doesn't fit leaves the group untouched.
    std::uint32_t code = TRY(groupConditionToCode(TRY(getOptions())->getConditionType(), condition));
    return changeOptions([&](RDGroupOptions& options) { options.setCondition(code); });
}

KTResult<RDFieldDefinition*> RDAreaProxy::getGroupConditionField() const
{
    return TRY(getOptions())->getConditionField();
}

KTCode RDAreaProxy::setGroupConditionField(IDispatch* given)
{
    // Called only for its error: an area without a group is refused before the argument is
    // resolved.
    TRY(getGroup());
    VCOMFieldArgument field = TRY(fieldDefinitionFromInterface(getReportDocument(), given));
    TRY(requireGroupable(*field));
    return changeOptions([&](RDGroupOptions& options) {
        options.setConditionField(field.get());
        // Specified order isn't kept for a boolean field, so the group falls back to ascending
        // order in the same change.
        if (field->getValueType() == RDValueType::boolean && options.getSortDirection() == vxSpecifiedOrder)
            options.setSortDirection(vxAscendingOrder);
    });
}

KTResult<Variant> RDAreaProxy::getSpecifiedGroups() const
{
    if (TRY(getSortDirection()) != vxSpecifiedOrder)
        return KTRStoreError(codes::notSpecifiedOrder);
    // The list may be null even in specified order; the host then gets the result for an empty
    // range of groups.
    const RDValueRangeList* list = TRY(getOptions())->getValueRanges();
    return namedGroupsToVariant(list ? list->ranges : std::span<const RDValueRange>());
}

KTCode RDAreaProxy::setSpecifiedGroups(const Variant& given)
{
    if (TRY(getSortDirection()) != vxSpecifiedOrder)
        return KTRStoreError(codes::notSpecifiedOrder);
    RDValueRangeList list {TRY(namedGroupsFromVariant(given))};
    return changeOptions([&](RDGroupOptions& options) {
        // The host's value holds only the named groups. What happens to the others is taken over
        // from the present list, or it would fall back to the default of a new list.
        if (const RDValueRangeList* present = options.getValueRanges())
            list.others = present->others;
        // Moving out of the captured list relies on changeOptions running this function just once.
        options.setValueRanges(std::move(list));
    });
}

// --- Sorting by a summary

static bool sortsGroup(const RDSortField& sortField, const RDGroupAreaPair& group)
{
    // A sort field counts for the group only if its field is a summary made for that very group;
    // sort fields on other kinds of field are passed over.
    const auto* summary = castTo<RDSummaryFieldDefinition>(sortField.getField());
    return summary && summary->getGroup() == &group;
}

static const RDSortField* findSortField(const RDGroupAreaPair& group)
{
    // The first match is enough for reading. setSorting looks for further ones when it deletes.
    const std::span<RDSortField* const> fields = group.getReport().sorting.getGroupFields();
    auto found = std::ranges::find_if(fields, [&](const RDSortField* field) { return sortsGroup(*field, group); });
    return found == fields.end() ? nullptr : *found;
}

KTResult<RDAreaProxy::Sorting> RDAreaProxy::getSorting() const
{
    const RDGroupAreaPair& group = *TRY(getGroup());
    const RDGroupOptions& options = group.getOptions();
    Sorting sorting {.discardsOthers = options.discardsOthers()};
    const RDSortField* present = findSortField(group);
    // Without a sort field the stored limits aren't consulted: the order stays vxAllGroupsUnsorted
    // and the count 0, whatever the options hold.
    if (!present)
        return sorting;

    sorting.count = options.getStoredTopN();
    // A stored N of 5 with a descending sort field reads as vxTopNGroups, with an ascending one as
    // vxBottomNGroups. With N at 0, a stored percentage of 0 means that all groups are sorted, and
    // one of 10 gives vxUnknownGroupsSortOrder.
    if (sorting.count != 0)
        sorting.order = present->direction == vxDescendingOrder ? vxTopNGroups : vxBottomNGroups;
    else
        sorting.order = options.getStoredTopPercent() == 0 ? vxAllGroupsSorted : vxUnknownGroupsSortOrder;
    if (sorting.order != vxAllGroupsSorted)
        sorting.summary = present->getField();
    return sorting;
}

KTCode RDAreaProxy::setSorting(Sorting sorting)
{
    // Asked first, because the steps below change both the options and the report's list of sort
    // fields.
    TRY(check(VCOMGuard::idle));
    RDGroupAreaPair& group = *TRY(getGroup());
    const RDSortField* present = findSortField(group);
    // Holds for the top and bottom orders; vxAllGroupsSorted works out its own direction below.
    bool isDescending = sorting.order == vxTopNGroups;
    switch (sorting.order) {
    case vxAllGroupsUnsorted:
        // Clears the count and the summary, so that the old sort field is deleted below and no new
        // one is added. Only the discard flag survives.
        sorting = {.discardsOthers = sorting.discardsOthers}; // for the next limit
        break;
    case vxAllGroupsSorted:
        // getSorting leaves the summary null for this order, so only a call that brings a summary
        // gets past this point.
        if (!sorting.summary)
            return success;
        sorting.count = 0;
        // The direction of the present sort field is kept. Without one, the group's own sort
        // direction is used.
        isDescending =
            (present ? present->direction : group.getOptions().getStoredSortDirection()) == vxDescendingOrder;
        break;
    case vxTopNGroups:
    case vxBottomNGroups:
        // The summary is the given one, else that of the present sort field, else the first one
        // shown for the group. If there is none at all, the order is refused.
        if (!sorting.summary && present)
            sorting.summary = present->getField();
        if (std::vector<RDSummaryFieldDefinition*> shown = group.getShownSummaryFields(); !sorting.summary) {
            if (shown.empty())
                return KTRStoreError(codes::invalidSummaryField);
            sorting.summary = shown.front();
        }
        // A count of 0 would read back as vxAllGroupsSorted, so a new top or bottom order starts
        // with one group.
        if (sorting.count == 0)
            sorting.count = 1;
        break;
    // A percentage can be read as this order but not set, so a change to another member of such a
    // sorting is refused as well.
    case vxUnknownGroupsSortOrder:
        return refusals::notImplemented;
    default:
        return KTRStoreError(codes::invalidSortDirection);
    }

    RDReportDefinition& definition = getDefinition();
    RDFieldHold<> summary(sorting.summary); // the old sort field may be its only user
    // The refusals all lie above this line; from here on each step is carried out.
    changeOptionsOf(group, [&](RDGroupOptions& options) {
        options.setGroupSortLimits(sorting.count, sorting.discardsOthers, /*includeTies*/ false);
    });
    // Runs backwards so that a deletion doesn't shift the indexes still to come. If the field at 1
    // of 3 goes, the old field 2 moves to 1, but it has been looked at already. The list is
    // fetched anew in each round because deleting alters it.
    for (std::size_t index = definition.sorting.getGroupFields().size(); index-- > 0;) {
        if (sortsGroup(*definition.sorting.getGroupFields()[index], group))
            definition.sorting.deleteGroupField(index, RDReportSorting::ResetGroup::no);
    }
    if (summary)
        definition.sorting.addGroupField(*summary, isDescending ? vxDescendingOrder : vxAscendingOrder);
    reportChanged(getReportDocument(), RDChange::sortFields);
    return success;
}

// Reads the whole sorting, replaces one member and writes everything back, unless the member
// already had that value.
template <typename T>
KTCode RDAreaProxy::changeSorting(T Sorting::*member, T value)
{
    Sorting sorting = TRY(getSorting());
    return std::exchange(sorting.*member, value) == value ? success : setSorting(sorting);
}

KTCode RDAreaProxy::setTopOrBottomNGroupSortOrder(VXTopBottomNGroupSortOrder order)
{
    return changeSorting(&Sorting::order, order);
}

// Reads the stored number whether or not the group has a sort field, unlike the count in
// getSorting.
KTResult<std::int16_t> RDAreaProxy::getNumberOfTopOrBottomNGroups() const { return TRY(getOptions())->getStoredTopN(); }

// setSorting clears the count of an unsorted group, so the order has to be set first: vxTopNGroups
// starts with 1, and a count of 5 then replaces it.
KTCode RDAreaProxy::setNumberOfTopOrBottomNGroups(std::int16_t count) { return changeSorting(&Sorting::count, count); }

KTCode RDAreaProxy::setDiscardOtherGroups(bool discards) { return changeSorting(&Sorting::discardsOthers, discards); }

KTCode RDAreaProxy::setTopOrBottomNSortField(ISummaryFieldDefinition* given)
{
    RDFieldDefinition* present = TRY(getSorting()).summary;
    RDFieldDefinition* summary = RealObjectFromInterface<RDSummaryFieldDefinition>(given);
    // The summary already in use is accepted even if the group no longer shows it; any other must
    // be among those shown.
    if (!summary || (summary != present && std::ranges::count(TRY(getGroup())->getShownSummaryFields(), summary) == 0))
        return KTRStoreError(codes::invalidSummaryField);
    return changeSorting(&Sorting::summary, summary);
}

// --- Hierarchies

static KTResult<RDFieldDefinition*> requireIDField(RDFieldDefinition* field)
{
    if (!field)
        return KTRStoreError(codes::notHierarchicalGroup);
    return field;
}

KTResult<bool> RDAreaProxy::getEnableHierarchicalGroupSorting() const
{
    return TRY(getOptions())->isHierarchicalGrouping();
}

KTCode RDAreaProxy::setEnableHierarchicalGroupSorting(bool isOn)
{
    // Compared with the stored flag, not with isHierarchicalGrouping, which the getter asks.
    if (isOn == TRY(getOptions())->hasHierarchyFlag())
        return success;
    return changeOptions([&](RDGroupOptions& options) {
        // setHierarchy takes the flag and both fields together, so the two that don't change are
        // handed back as they are.
        options.setHierarchy(isOn, options.getInstanceIDField(), options.getParentIDField());
    });
}

KTResult<RDFieldDefinition*> RDAreaProxy::getParentIDField() const
{
    return requireIDField(TRY(getOptions())->getParentIDField());
}

KTResult<RDFieldDefinition*> RDAreaProxy::getInstanceIDField() const
{
    return requireIDField(TRY(getOptions())->getInstanceIDField());
}

KTCode RDAreaProxy::setInstanceIDField(const Variant& given)
{
    const RDGroupOptions& present = *TRY(getOptions());
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(getReportDocument(), given));
    // Only fields that come from the database can identify an instance; formulas and other kinds
    // are refused.
    if (!isA<RDDatabaseFieldDefinition>(*field))
        return refusals::invalidArgument;
    if (field.get() == present.getInstanceIDField())
        return success;
    return changeOptions([&](RDGroupOptions& options) {
        options.setHierarchy(options.hasHierarchyFlag(), field.get(), options.getParentIDField());
    });
}

KTCode RDAreaProxy::setParentIDField(const Variant& given)
{
    const RDGroupOptions& present = *TRY(getOptions());
    // The instance ID field has to be set first, since the parent's type is measured against it
    // below.
    if (!present.getInstanceIDField())
        return KTRStoreError(codes::instanceIDFieldMissing);
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(getReportDocument(), given));
    // Parent values are compared with instance values, so a string field can't be the parent for a
    // numeric instance ID.
    if (!isA<RDDatabaseFieldDefinition>(*field)
        || field->getValueType() != present.getInstanceIDField()->getValueType())
        return KTRStoreError(codes::parentIDFieldMismatch);
    if (field.get() == present.getParentIDField())
        return success;
    return changeOptions([&](RDGroupOptions& options) {
        options.setHierarchy(options.hasHierarchyFlag(), options.getInstanceIDField(), field.get());
    });
}
