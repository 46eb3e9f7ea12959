#include "print/format/grids/PFGridInfo.h"

#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

#include <ranges>

using Axis = PFGridInfo::Axis;
using Level = PFGridInfo::Level;

static std::int32_t countHeadings(const Axis& axis)
{
    return static_cast<std::int32_t>(
        std::ranges::count_if(axis.levels, [](const Level& level) { return level.heading.has_value(); }));
}

// The lanes are laid from the cells outwards. The outermost one takes what is left.
static void placePlainLanes(Axis& axis)
{
    PFGridInfo::Lane inner = axis.labels;
    std::int32_t number = countHeadings(axis);
    RDGridLength edge = axis.labels.end;
    for (Level& level : std::views::reverse(axis.levels)) {
        level.totalLane = inner;
        if (!level.heading)
            continue;
        inner.firstNumber = --number;
        inner.start = number == 0 ? axis.labels.start : toTwips(edge - level.group->getHeaderFieldExtent());
        level.headingLane = {inner.start, toTwips(edge), number, number};
        edge = RDGridLength {inner.start} - axis.lines.betweenLanes;
    }
}

// Each level that has rows of its own is indented from the one before.
static void placeIndentedLanes(Axis& axis, Twips indent, bool hidesGrandTotal)
{
    RDGridLength start = axis.labels.start;
    for (Level& level : axis.levels) {
        level.headingLane = level.totalLane = axis.labels;
        level.headingLane.start = toTwips(std::min(start, axis.labels.end - level.group->getHeaderFieldExtent()));
        level.headingLane.start = std::max(level.headingLane.start, axis.labels.start);
        if (level.group->getIndex() == 0 ? !hidesGrandTotal : !level.group->suppressesSubtotal())
            start += indent;
    }
}

PFGridInfo::PFGridInfo(const RDGridObject& grid)
    : object(grid)
    , areSummariesSideBySide(!grid.getDefinition().getCells().empty()
          && grid.getDefinition().getCells().front()->content.getAxis() == RDGridAxis::columns)
{
    for (const RDGridAxis axis : bothAxes)
        describeAxis(axis);
    for (std::size_t row = 0; row < axes.rows.levels.size(); ++row) {
        for (std::size_t column = 0; column < axes.columns.levels.size(); ++column) {
            std::vector<CellObject>& objects = m_cells.emplace_back();
            const RDGridCell* cell = grid.getDefinition().getCell(row, column);
            for (std::size_t i = 0; cell && i < cell->content.size(); ++i)
                objects.push_back({describe(cell->content[i]), cell->getOffsetOf(i)});
        }
    }
}

PFReportObjectInfo PFGridInfo::describe(RDReportObject& inside)
{
    PFReportObjectInfo info(inside);
    hasConditionFormulas = hasConditionFormulas || info.hasConditionFormulas;
    return info;
}

Level PFGridInfo::describeLevel(const RDGridGroup& group)
{
    Level level;
    level.group = &group;
    level.margins = group.getMargins();
    for (const RDGridCell* cell : group.getCells())
        level.length = std::max(level.length, toTwips(along(group.getAxis(), cell->size)));

    const bool isIndented = object.style.indentLabels[group.getAxis()];
    const bool showsHeading = isIndented || !group.suppressesLabel() || !group.isTotalGroup();
    if (group.getConditionField() && group.getHeaderFieldObject() && showsHeading)
        level.heading.emplace(describe(*group.getHeaderFieldObject()));
    if (isA<RDCrossTabObject>(object) && group.isTotalGroup() && group.getTotalLabel()
        && !(isIndented && level.heading))
        level.totalLabel.emplace(describe(*group.getTotalLabel()));
    for (const auto& label : group.getSummaryLabels())
        level.summaryLabels.push_back(describe(*label));
    return level;
}

void PFGridInfo::describeAxis(RDGridAxis which)
{
    using enum RDGridLine;
    const RDGridObjectDefinition& definition = object.getDefinition();
    Axis& axis = axes[which];
    for (const auto& group : definition.getGroups(which))
        axis.levels.push_back(describeLevel(*group));
    auto widthOf = [&](RDGridLine ofRows) { return object.getLineWidth(forAxis(which, ofRows)); };
    axis.lines = {widthOf(rowLabelsTop), widthOf(cellsHorizontal), widthOf(cellsBottom), widthOf(rowLabelsLeft),
        widthOf(rowLabelsVertical), widthOf(rowLabelsRight)};
    axis.labelExtent = std::max(toTwips(object.getLabelExtent(which)), 0);
    axis.laneCount =
        static_cast<std::int32_t>(definition.getNHeaderLevels(which, RDGridObjectDefinition::SummaryLabels::included));
    axis.isIndented = object.style.indentLabels[which];
    // The innermost level keeps its lane also when its label is suppressed.
    if (!axis.isIndented)
        axis.laneCount = std::max(axis.laneCount, countHeadings(axis) + definition.hasSummaryLabels(which));

    axis.labels = {axis.lines.outer, axis.labelExtent - axis.lines.inner, 0, std::max(axis.laneCount - 1, 0)};
    if (!axis.levels.empty() && !axis.levels.front().summaryLabels.empty()) {
        const RDGridLength start = axis.labels.end - axis.levels.front().group->getSummaryLabelExtent();
        axis.summaryLabels = {toTwips(start), axis.labels.end, axis.labels.lastNumber, axis.labels.lastNumber};
        axis.labels.end = toTwips(start - axis.lines.betweenLanes);
        axis.labels.lastNumber = std::max(axis.labels.lastNumber - 1, 0);
    }
    if (axis.isIndented && isA<RDOlapGridObject>(object))
        placeIndentedOlapLanes(axis, which, object);
    else if (axis.isIndented)
        placeIndentedLanes(axis, object.style.labelIndent[which], object.style.hidesGrandTotal(which));
    else
        placePlainLanes(axis);
}
