#include "print/format/objects/PFFormattedChartObject.h"

#include "print/analysis/DSChartInstance.h"
#include "print/datasource/context/DSDataContext.h"
#include "reportdef/containers/document/DSPerformanceStatistics.h"

KTString PFFormattedChartObject::getTitle() const
{
    return static_cast<DSChartInstance&>(getInstance()).getOptions().title(RDChartTitle::title).text;
}

KTCode PFFormattedChartObject::format(PFObjectRequest& request)
{
    if (request.isCountOnly)
        return success;
    const DSPerformanceTimer timer(RDReportDocument::of(*getReportObject().getDocument()), DSPhase::chart,
        DSPerformanceTimer::Counts {!continuedFromPreviousPage});
    return PFFormattedAnalysisObject::format(request);
}

KTCode PFFormattedChartObject::prepare(DSDataContext& context)
{
    if (const std::uint16_t level = getAnalysisObject().getValueGridDefinition()->getShownGroupLevel(); level > 0)
        m_groupName = TRY(context.getGroupName(level));
    return success;
}

DSChartBinding PFFormattedChartObject::bindChart() const
{
    auto& instance = static_cast<DSChartInstance&>(getInstance());
    instance.groupName = m_groupName;
    return instance.getStyle().bindWithData(instance);
}

void PFFormattedChartObject::drawAnalysis(KTPort& port, const TwipRect& rect) const
{
    bindChart()->drawChart(port, rect);
}

// --- Points

KTString PFFormattedChartObject::findRegionName(TwipPoint point, const TwipRect& rect) const
{
    if (static_cast<DSChartInstance&>(getInstance()).getOptions().kind == RDChartKind::fromGraph)
        return {};
    const DSChartInterface::Tooltip tooltip = bindChart()->getTooltipText(point, rect);
    return tooltip.isOfData ? tooltip.text : KTString();
}

PFFormattedChartObject::Bounds PFFormattedChartObject::getChartBounds() const
{
    if (!bindInstance())
        return {};
    const DSChartBinding chart = bindChart();
    const TwipRect rect = getWholeRect(getContentRect());
    return {chart->getAreaBounds(rect), chart->getGroupLabelBounds(rect)};
}

// Several groups may have one name, so the one at the label's own position is preferred.
static PFFormattedChartObject::Group findLabelledGroup(const DSGroupNodeRef& parent, std::int32_t index, KTString label)
{
    if (static_cast<std::uint32_t>(index) < parent.getChildCount()) {
        const DSGroupNodeRef child = TRY(parent.getChild(static_cast<std::uint32_t>(index)));
        KTString name = TRY(child.getGroupName());
        name.trimRight();
        if (name == label)
            return std::optional(child);
    }
    return parent.findChildGroupByName(label);
}

PFFormattedChartObject::Group PFFormattedChartObject::findGroup(
    const DSGroupNodeRef& shown, TwipPoint point, const TwipRect& rect) const
{
    const std::size_t levels = getAnalysisObject().getValueGridDefinition()->getConditionCount();
    const std::optional<DSChartCell> cell = bindChart()->hitTestDataPoint(point, rect);
    if (!cell || levels == 0)
        return std::nullopt;
    const std::optional group = TRY(findLabelledGroup(shown, cell->column, getGrid().getColumnLabel(cell->column)));
    if (!group || levels == 1 || cell->row < 0)
        return group;
    return findLabelledGroup(*group, cell->row, getGrid().getRowLabel(cell->row));
}
