// Adding a chart to a section.
#include "automation/base/VCOMValues.h"
#include "automation/layout/RDSectionProxy.h"
#include "charts/object/RDChartObject.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"

// Returns null for a type of data that a host can't choose.
static std::unique_ptr<RDValueGridDefinitionBase> makeChartData(
    RDReportDefinition& report, VXGraphDataType type, const Variant& crossTabObject)
{
    constexpr std::int32_t byRows = 0;
    if (type == vxGroupGraph)
        return std::make_unique<RDGroupValueGridDefinition>(report);
    if (type == vxDetailGraph)
        return std::make_unique<RDDetailValueGridDefinition>(report);
    // The variant is read for vxCrossTabGraph alone. A type other than the three handled here
    // leaves crossTab null and is refused by the next test.
    auto* crossTab = type == vxCrossTabGraph ? objectFromVariant<RDCrossTabObject>(crossTabObject) : nullptr;
    // The cross-tab must belong to the report that gets the chart; one taken from another open
    // report counts as no cross-tab.
    if (!crossTab || crossTab->getReport() != &report)
        return nullptr;
    return std::make_unique<RDCrossTabValueGridDefinition>(report, crossTab, 0, byRows, false);
}

RDSectionProxy::Added RDSectionProxy::addGraphObject(
    VXGraphDataType type, Twips left, Twips top, const Variant& crossTabObject)
{
    // In twips, 1440 to the inch, this is 4 by 2 inches.
    constexpr TwipSize size {5760, 2880};
    std::unique_ptr<RDValueGridDefinitionBase> values = makeChartData(getDefinition(), type, crossTabObject);
    if (!values)
        return refusals::invalidArgument;
    // The data comes first, so an unusable type or cross-tab gets the plain refusal whatever the
    // section. The refusal that names the section is left for data that would have worked.
    if (!getObject().acceptsSummaries())
        return refuse(refusals::invalidArgument, codes::onlyInReportOrGroup);
    auto chart =
        std::make_unique<RDChartObject>(getObject(), RDChartDefinition::create(getDefinition(), std::move(values)));
    return insertNewObject(std::move(chart), {left, top}, size);
}
