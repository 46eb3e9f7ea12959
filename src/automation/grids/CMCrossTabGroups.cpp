/*
 * Gives a host the row groups or the column groups of a cross-tab as a list, and each group as an
 * object of its own. createCrossTabGroups makes the list for one axis, and its getItem and add
 * hand out CMCrossTabGroup objects. Such an object stores only the axis and a level and looks its
 * group up in the cross-tab's definition on each call, so it holds no pointer to a group that may
 * be deleted meanwhile. Setters change the group's options in place and then announce the change
 * to the report.
 */
#include "automation/grids/CMCrossTabGroups.h"

#include "automation/base/VCOMValues.h"
#include "automation/layout/GroupConditions.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "interfaces/ICrossTabGroupFront.h"
#include "interfaces/ICrossTabGroupsFront.h"
#include "reportdef/containers/document/RDReportDocument.h"

// Both steps can fail, and the callers run this before they change anything, so a refused field
// leaves the cross-tab as it was.
static KTResult<VCOMFieldArgument> findGroupingField(RDReportDocument& document, const Variant& given)
{
    VCOMFieldArgument field = TRY(fieldDefinitionFromVariant(document, given));
    TRY(requireGroupable(*field));
    return field;
}

namespace {

// What belongs to the rows or to the columns of a cross-tab.
template <typename Base>
class CMCrossTabAxisPart : public VCOMPartOf<RDCrossTabObject, Base> {
public:
    CMCrossTabAxisPart(RDCrossTabObject& crossTab, RDGridAxis axis)
        : VCOMPartOf<RDCrossTabObject, Base>(RDReportDocument::of(*crossTab.getDocument()), crossTab)
        , m_axis(axis)
    {
    }

    KTCode check(VCOMGuard guard) const
    {
        // The second pair of parentheses keeps the preprocessor from taking the comma of the
        // template arguments as one between macro arguments. The base has only to confirm that the
        // cross-tab is alive, since checkSection applies the caller's guard.
        TRY((VCOMPartOf<RDCrossTabObject, Base>::check(VCOMGuard::alive)));
        return checkSection(this->getOwner().getSection(), guard);
    }
    std::size_t getCount() const { return this->getOwner().getDefinition().getNGroups(m_axis); }

protected:
    const RDGridAxis m_axis;
};

// Names a position in the list, not a group.
class CMCrossTabGroup : public CMCrossTabAxisPart<VCOMDualWrapper> {
public:
    CMCrossTabGroup(RDCrossTabObject& crossTab, RDGridAxis axis, std::size_t level)
        : CMCrossTabAxisPart(crossTab, axis)
        , m_level(level)
    {
    }

    KTResult<RDFieldDefinition*> getField() const { return TRY(getGroup())->getConditionField(); }
    KTCode setField(const Variant&);
    KTResult<VXGroupCondition> getCondition() const;
    KTCode setCondition(VXGroupCondition);
    KTResult<VXSortDirection> getSortDirection() const { return TRY(getGroup())->options.getStoredSortDirection(); }
    KTCode setSortDirection(VXSortDirection);
    KTResult<std::uint32_t> getBackColor() const { return TRY(getGroup())->backgroundColour; }
    KTCode setBackColor(std::uint32_t colour) { return set(TRY(getGroup())->backgroundColour, colour); }
    KTResult<bool> getEnableSuppressSubtotal() const { return TRY(getGroup())->suppressesSubtotal(); }
    KTCode setEnableSuppressSubtotal(bool is) { return set(TRY(getGroup())->options.suppressSubtotal, is); }
    KTResult<bool> getEnableSuppressLabel() const { return TRY(getGroup())->suppressesLabel(); }
    KTCode setEnableSuppressLabel(bool is) { return set(TRY(getGroup())->options.suppressLabel, is); }
    KTResult<Variant> getSpecifiedGroups() const;
    KTCode setSpecifiedGroups(const Variant&);

private:
    KTResult<RDCrossTabGroup*> getGroup() const
    {
        // Levels count from 1, so with three groups level 3 is the last valid one and level 4 is
        // refused. The test runs on each call because groups can be removed while a host still
        // holds this object.
        if (m_level > getCount())
            return refusals::badIndex;
        return &getOwner().getDefinition().getGroup(m_axis, m_level);
    }
    KTResult<RDGroupOptions*> getSpecifiedOrder() const;
    // Announces a change only if the old value differed: true over true returns success silently,
    // while true over false goes through groupChanged.
    template <typename T>
    KTCode set(T& setting, T value)
    {
        return std::exchange(setting, value) == value ? success : groupChanged();
    }
    KTCode groupChanged() const
    {
        reportChanged(getReportDocument(), RDChange::objectChanged, {.object = &getOwner()});
        return success;
    }

    const std::size_t m_level;
};

bool hasConditions(RDValueType type)
{
    using enum RDValueType;
    return type == boolean || type == date || type == time || type == dateTime;
}

KTCode CMCrossTabGroup::setField(const Variant& given)
{
    RDGroupOptions& options = TRY(getGroup())->options;
    const VCOMFieldArgument field = TRY(findGroupingField(getReportDocument(), given));
    options.setConditionField(field.get());
    return groupChanged();
}

KTResult<VXGroupCondition> CMCrossTabGroup::getCondition() const
{
    const RDCrossTabGroup& group = *TRY(getGroup());
    // Types without conditions read as the zero value, and so does a stored code that has no
    // counterpart for its type.
    if (!hasConditions(group.options.getConditionType()))
        return VXGroupCondition();
    return groupConditionFromCode(group.options.getConditionType(), group.options.getCondition())
        .value_or(VXGroupCondition());
}

KTCode CMCrossTabGroup::setCondition(VXGroupCondition condition)
{
    RDCrossTabGroup& group = *TRY(getGroup());
    const RDValueType type = group.options.getConditionType();
    // For a type without conditions, such as a string, the given condition is ignored and code 0
    // is stored.
    KTResult<std::uint32_t> code = hasConditions(type) ? groupConditionToCode(type, condition) : 0u;
    if (code.failed())
        KTRIgnoreError();
    // The records of a cell have no order in which a Boolean value could be followed.
    if (code.failed() || (type == RDValueType::boolean && *code != 0))
        return refusals::invalidArgument;
    group.options.setCondition(*code);
    return groupChanged();
}

KTCode CMCrossTabGroup::setSortDirection(VXSortDirection direction)
{
    RDGroupOptions& options = TRY(getGroup())->options;
    if (direction != vxAscendingOrder && direction != vxDescendingOrder && direction != vxSpecifiedOrder)
        return refusals::invalidArgument;
    // An unchanged direction returns before groupChanged, so no change is announced for it.
    if (direction == options.getStoredSortDirection())
        return success;
    options.setSortDirection(direction);
    return groupChanged();
}

// Guards both accessors of the named groups, which work only while the stored direction is
// vxSpecifiedOrder. A host must set that direction first.
KTResult<RDGroupOptions*> CMCrossTabGroup::getSpecifiedOrder() const
{
    if (TRY(getSortDirection()) != vxSpecifiedOrder)
        return KTRStoreError(codes::notSpecifiedOrder);
    return &TRY(getGroup())->options;
}

KTResult<Variant> CMCrossTabGroup::getSpecifiedGroups() const
{
    const RDValueRangeList* list = TRY(getSpecifiedOrder())->getValueRanges();
    return namedGroupsToVariant(list ? list->ranges : std::span<const RDValueRange>());
}

KTCode CMCrossTabGroup::setSpecifiedGroups(const Variant& given)
{
    RDGroupOptions& options = *TRY(getSpecifiedOrder());
    RDValueRangeList list {TRY(namedGroupsFromVariant(given))};
    // The member others isn't part of what the host passes, so its present value is copied before
    // the new list replaces the old one. Otherwise it would fall back to its default.
    if (const RDValueRangeList* present = options.getValueRanges())
        list.others = present->others;
    options.setValueRanges(std::move(list));
    reportChanged(getReportDocument());
    return success;
}

class CMCrossTabGroups : public CMCrossTabAxisPart<VCOMCollection> {
public:
    using CMCrossTabAxisPart::CMCrossTabAxisPart;

    KTResult<Ref<KTDualObject>> getItem(std::int64_t position) const
    {
        // indexOfPosition gives an index from 0, while levels start at 1: position 1 becomes index
        // 0 and then level 1.
        const std::size_t level = TRY(indexOfPosition(position, getCount())) + 1;
        return makeAutomationObject<CMCrossTabGroup, ICrossTabGroupFront>(getOwner(), m_axis, level);
    }

    KTResult<Ref<KTDualObject>> add(const Variant& given)
    {
        const VCOMFieldArgument field = TRY(findGroupingField(getReportDocument(), given));
        TRY(getOwner().getDefinition().addGroup(m_axis, RDGroupOptions(field.get())));
        // The count already includes the new group, so it is also the last position: after a third
        // group is added, position 3 is fetched.
        Ref<KTDualObject> group = TRY(getItem(static_cast<std::int64_t>(getCount())));
        RDSection& section = *getOwner().getSection();
        // The minimum height must be asked for after addGroup, so that it takes the new group into
        // account.
        growSection(section, section.getMinimumHeight());
        reportChanged(getReportDocument());
        return group;
    }

    KTCode remove(std::int32_t position)
    {
        const std::size_t index = TRY(indexOfPosition(position, getCount()));
        // This notice goes out while the group still exists, and reportChanged follows once it is
        // gone. Objects that a host holds for later groups aren't adjusted: after the first of
        // three groups is removed, the object with level 2 names the former third group, and the
        // one with level 3 gets badIndex.
        getReportDocument().notify(RDChange::objectChanged, {.object = &getOwner()});
        getOwner().getDefinition().deleteGroup(m_axis, index + 1);
        reportChanged(getReportDocument());
        return success;
    }
};

} // namespace

Ref<KTDualObject> createCrossTabGroups(RDCrossTabObject& crossTab, RDGridAxis axis)
{
    return makeAutomationObject<CMCrossTabGroups, ICrossTabGroupsFront>(crossTab, axis);
}
