/*
 * Gives hosts a view of one area, through which they read and change it. The name and the option
 * rows come straight from the area, while the members for details and groups first resolve its
 * area pair and return an error if that is of another kind. Group setters take one of three ways:
 * a single member of the pair, a changed copy of the group options, or a Sorting that is read,
 * altered in one member and written back whole.
 */
#pragma once

#include "automation/base/VCOMBases.h"
#include "automation/layout/SectionOptionMembers.h"
#include "interfaces/Enumerations.h"
#include "reportdef/reportobj/sections/RDArea.h"

struct ISummaryFieldDefinition;

class RDAreaProxy : public VCOMProxyOf<RDArea>, public SectionOptionRows {
public:
    using VCOMProxyOf::VCOMProxyOf;

    KTString getName() const { return getObject().getName(); }
    KTCode setName(std::u16string_view);
    VXAreaKind getKind() const;
    Ref<KTDualObject> getSections() const;
    VCOMValue getRow(const FormatRow& row) const { return row.read(getObject().options); }
    KTCode setRow(const FormatRow&, const VCOMValue&);
    KTResult<KTString> getConditionFormula(const Variant& which) const;
    KTCode setConditionFormula(const Variant& which, std::u16string_view text);

    // --- The details
    KTResult<std::uint16_t> getCopiesToPrint() const;
    KTCode setCopiesToPrint(std::int16_t);
    KTResult<Twips> getDetailWidth() const;
    KTResult<Twips> getDetailHeight() const;
    KTResult<Twips> getHorizontalGap() const;

    // --- Groups (RDAreaProxyGroups.cpp)
    KTResult<int> getGroupNumber() const;
    KTResult<VXSortDirection> getSortDirection() const;
    KTCode setSortDirection(VXSortDirection);
    KTResult<bool> getRepeatGroupHeader() const;
    KTCode setRepeatGroupHeader(bool);
    KTResult<bool> getKeepGroupTogether() const;
    KTCode setKeepGroupTogether(bool);
    KTResult<Twips> getGroupIndent() const;
    KTCode setGroupIndent(Twips);
    KTResult<VXGroupCondition> getGroupCondition() const;
    KTCode setGroupCondition(VXGroupCondition);
    KTResult<RDFieldDefinition*> getGroupConditionField() const;
    KTCode setGroupConditionField(IDispatch*);
    KTResult<Variant> getSpecifiedGroups() const;
    KTCode setSpecifiedGroups(const Variant&);

    KTResult<VXTopBottomNGroupSortOrder> getTopOrBottomNGroupSortOrder() const { return TRY(getSorting()).order; }
    KTCode setTopOrBottomNGroupSortOrder(VXTopBottomNGroupSortOrder);
    KTResult<std::int16_t> getNumberOfTopOrBottomNGroups() const;
    KTCode setNumberOfTopOrBottomNGroups(std::int16_t);
    KTResult<bool> getDiscardOtherGroups() const { return TRY(getSorting()).discardsOthers; }
    KTCode setDiscardOtherGroups(bool);
    KTResult<RDFieldDefinition*> getTopOrBottomNSortField() const { return TRY(getSorting()).summary; }
    KTCode setTopOrBottomNSortField(ISummaryFieldDefinition*);

    KTResult<bool> getEnableHierarchicalGroupSorting() const;
    KTCode setEnableHierarchicalGroupSorting(bool);
    KTResult<RDFieldDefinition*> getParentIDField() const;
    KTCode setParentIDField(const Variant&);
    KTResult<RDFieldDefinition*> getInstanceIDField() const;
    KTCode setInstanceIDField(const Variant&);

private:
    // How whole groups are sorted by a summary.
    struct Sorting {
        // Not stored as such, but worked out from the sort field's direction and the stored
        // limits.
        VXTopBottomNGroupSortOrder order = vxAllGroupsUnsorted;
        // How many groups a top or bottom order keeps; 0 stands for no such limit.
        std::int16_t count = 0;
        // Filled in even for a group without a sort field.
        bool discardsOthers = false;
        // Null without a sort field, and also when getSorting reports vxAllGroupsSorted.
        RDFieldDefinition* summary = nullptr;
    };

    KTResult<RDDetailArea*> getDetails() const;
    KTResult<RDGroupAreaPair*> getGroup() const;
    KTResult<const RDGroupOptions*> getOptions() const;
    // Lets the function work on a copy of the options, installs the copy and reports the change.
    KTCode changeOptions(const std::function<void(RDGroupOptions&)>&);
    // The member templates are defined in RDAreaProxyGroups.cpp, next to the setters that use
    // them.
    template <typename T>
    KTCode setOfGroup(T RDGroupAreaPair::*, T);
    KTResult<Sorting> getSorting() const;
    template <typename T>
    KTCode changeSorting(T Sorting::*, T);
    // Takes its argument by value because it fills in what the caller left open, such as the
    // summary or the count.
    KTCode setSorting(Sorting);
};
