// The members of a chart that say which data it shows.
#include "automation/charts/RDChartObjectProxy.h"
#include "automation/grids/ObjectFields.h"
#include "automation/layout/GroupConditions.h"
#include "messages/chartdefinition.h"
#include "messages/host.h"
#include "reportdef/grid/RDCrossTabObject.h"

KTResult<VXGraphDataType> RDChartObjectProxy::getDataType() const
{
    // Indexed by the kind of the value grid, so the order must be that of the engine's kinds.
    constexpr VXGraphDataType byKind[] = {vxDetailGraph, vxGroupGraph, vxCrossTabGraph, vxOlapGraph};
    return byKind[static_cast<std::size_t>(TRY(getChart())->getValueGridDefinition()->getKind())];
}

KTResult<Ref<KTDualObject>> RDChartObjectProxy::getConditionFields() const
{
    if (TRY(getDataType()) == vxOlapGraph)
        return KTRStoreError(codes::invalidGraphDataType);
    return createConditionFields(getObject());
}

KTResult<Ref<KTDualObject>> RDChartObjectProxy::getSummaryFields() const
{
    // Called just for its failure: a chart without a definition is refused before a collection is
    // made for it.
    TRY(getChart());
    return createObjectSummaryFields(getObject());
}

KTResult<RDReportObject*> RDChartObjectProxy::getCrossTabObject() const
{
    const auto* values = castTo<RDCrossTabValueGridDefinition>(getObject().getValueGridDefinition());
    // Refuses a chart that isn't based on a cross-tab, and also one that is but has no grid object
    // to return.
    if (!values || !values->getGridObject())
        return refusals::invalidArgument;
    return values->getGridObject();
}

// --- Charts on detail records

KTResult<RDDetailValueGridDefinition*> RDChartObjectProxy::getDetails() const
{
    if (auto* details = castTo<RDDetailValueGridDefinition>(getObject().getValueGridDefinition()))
        return details;
    return refusals::invalidArgument;
}

KTCode RDChartObjectProxy::setEnableForEachRecord(bool isOn)
{
    // Reading the present state also refuses charts that aren't on detail records.
    if (isOn == TRY(getEnableForEachRecord()))
        return success;
    // Asked before anything is changed, so a refusal leaves the chart as it was.
    if (!TRY(getChart())->mayShowEachRecord(isOn))
        return KTRStoreError(codes::chartTypeDoesNotFit);
    TRY(getDetails())->setForEachRecord(isOn);
    // The object learns of its changed data before the graph is updated and the host notified.
    getObject().definitionChanged();
    return applyOptions();
}

KTCode RDChartObjectProxy::setEnableSummarizeValues(bool isOn)
{
    if (isOn == TRY(getEnableSummarizeValues()))
        return success;
    // Negated, because the details store whether values are left unsummarised.
    TRY(getDetails())->setUnsummarised(!isOn);
    getObject().definitionChanged();
    return applyOptions();
}

KTResult<RDGroupOptions*> RDChartObjectProxy::getCondition(std::int32_t position) const
{
    const RDDetailValueGridDefinition& details = *TRY(getDetails());
    // Position 1 is index 0. The test for a positive number must come first: for 0, the unsigned
    // subtraction would wrap round to 4294967295. A null answer ends in the same error.
    if (RDGroupOptions* condition = position > 0 ? details.getGroupOptions(position - 1U) : nullptr)
        return condition;
    return KTRStoreError(codes::invalidGroupNumber);
}

KTResult<VXSortDirection> RDChartObjectProxy::getConditionFieldSortOrder(std::int32_t position) const
{
    return TRY(getCondition(position))->getStoredSortDirection();
}

KTCode RDChartObjectProxy::setConditionFieldSortOrder(std::int32_t position, VXSortDirection direction)
{
    // Sorting belongs to the condition and not to the chart's style, so the change is reported
    // without applyOptions.
    TRY(getCondition(position))->setSortDirection(direction);
    reportChanged(getReportDocument());
    return success;
}

KTResult<RDGroupOptions*> RDChartObjectProxy::getSpecifiedCondition(std::int32_t position) const
{
    // Named groups can be read or set only while the condition is in specified order, so a host
    // has to choose that order first. A wrong position fails with its own error before this one.
    if (TRY(getConditionFieldSortOrder(position)) != vxSpecifiedOrder)
        return KTRStoreError(codes::notSpecifiedOrder);
    return getCondition(position);
}

KTResult<Variant> RDChartObjectProxy::getSpecifiedGroups(std::int32_t position) const
{
    const RDValueRangeList* list = TRY(getSpecifiedCondition(position))->getValueRanges();
    // A condition without a list gives the same result as one with no groups.
    return namedGroupsToVariant(list ? list->ranges : std::span<const RDValueRange>());
}

KTCode RDChartObjectProxy::setSpecifiedGroups(std::int32_t position, const Variant& given)
{
    RDGroupOptions& condition = *TRY(getSpecifiedCondition(position));
    // Converted before the condition is touched, so a faulty Variant changes nothing.
    RDValueRangeList list {TRY(namedGroupsFromVariant(given, &RDValueRange::name))};
    // The Variant brings just the named groups. The setting for the others is carried over from
    // the present list, or replacing the whole list would lose it.
    if (const RDValueRangeList* present = condition.getValueRanges())
        list.others = present->others;
    condition.setValueRanges(std::move(list));
    reportChanged(getReportDocument());
    return success;
}
