/*
 * Turns the settings of an old chart into a style and a value grid of the present kind.
 * createStyle takes the look from the stored graph or a template, then lays the chart's own limits
 * and titles over it and applies the result. The data comes separately: showGroups fills the grid
 * of a chart on groups, and createCrossTabValues makes the grid for one on a cross-tab.
 */
#include "older/RDOldChart.h"

#include "charts/DSChartInterface.h"
#include "charts/object/RDChartDefinition.h"
#include "charts/object/RDChartStyle.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

KTResult<std::shared_ptr<RDChartStyle>> RDOldChart::createStyle(
    RDReportDefinition& report, const std::function<bool(DSChartInterface&)>& loadGraph) const
{
    auto style = std::make_shared<RDChartStyle>(report);
    DSChartInterface* charts = style->getChartInterface();
    if (!charts)
        return KTRStoreError(codes::notSupported);
    RDChartOptions& options = style->options;
    const DSChartType newType = TRY(convertOldGraphType(type));
    options.kind = newType.kind;
    options.subtype = newType.subtype;
    {
        // The binding ends with this block. What is changed in the options afterwards reaches the
        // graph through applyToGraph.
        const DSChartBinding graph = charts->setGraph(style->getGraph());
        if (loadGraph(*charts)) {
            graph->adjustLegendLayout();
            graph->readStyle(options);
        } else {
            graph->applyTemplate(options.kind, options.subtype, options.graphColor);
        }
    }

    for (RDChartAxis* axis : {&options.dataAxis, &options.data2Axis, &options.seriesAxis})
        axis->autoScale = true;
    constexpr double leastLimit = 1e-14;
    // A limit of 0 stands for none, so the axis keeps what it had.
    if (std::abs(minimum) > leastLimit)
        options.dataAxis.minimum = minimum;
    if (std::abs(maximum) > leastLimit)
        options.dataAxis.maximum = maximum;
    for (std::size_t i = 0; i < titles.size(); ++i)
        options.titles[i] = {.text = titles[i], .isDefault = false};
    style->applyToGraph();
    return style;
}

void RDOldChart::showGroups(RDChartObject& chart, RDFieldDefinition* summary) const
{
    auto& values = static_cast<RDGroupValueGridDefinition&>(*chart.getValueGridDefinition());
    values.setLayoutKind(layoutKind);
    // A second condition takes the next group level; a level without a group adds nothing.
    for (std::size_t i = 0; i < (hasSecondCondition() ? 2U : 1U); ++i) {
        if (const RDGroupOptions* group = chart.getReport()->getGroupOptions(values.getGroupLevel() + i))
            values.addCondition(*group);
    }
    if (summary && isA<RDSummaryFieldDefinition>(*summary))
        values.addValueField(*summary);
}

std::unique_ptr<RDValueGridDefinitionBase> RDOldChart::createCrossTabValues(
    RDReportDefinition& report, RDCrossTabObject* crossTab) const
{
    return std::make_unique<RDCrossTabValueGridDefinition>(report, crossTab, 0, layoutKind, hasSecondCondition());
}
