// The headings of an OLAP grid, whose axes may have several dimensions and have no totals of their own.

#include "print/crosstab/DSValueGrid.h"
#include "print/format/grids/PFGridPiece.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

// Each dimension has one lane, in which its levels are indented.
void placeIndentedOlapLanes(PFGridInfo::Axis& axis, RDGridAxis which, const RDGridObject& object)
{
    const auto& grid = static_cast<const RDOlapGridObject&>(object);
    RDGridLength start = axis.labels.start;
    for (const RDOlapGridDefinition::Dimension& dimension : grid.getDefinition().getDimensions(which)) {
        const auto first = static_cast<std::int32_t>(dimension.firstGroup);
        const auto count = static_cast<std::int32_t>(dimension.groupCount);
        const PFGridInfo::Lane band {
            toTwips(start), toTwips(start + grid.getIndentedExtent(which, dimension)), first, first + count - 1};
        for (std::int32_t i = 0; i < count; ++i) {
            PFGridInfo::Level& level = axis.levels[static_cast<std::size_t>(first + i)];
            level.totalLane = level.headingLane = band;
            level.headingLane.start = toTwips(start + RDGridLength {i} * grid.style.labelIndent[which]);
        }
        start = RDGridLength {band.end} + axis.lines.betweenLanes;
    }
}

bool PFGridPiece::hasExpandButton(const PFGridHeading& heading) const
{
    return heading.node->expansion != DSGridHeaderNode::Expansion::none && !m_info.object.style.disableOlapHeaderExtras;
}

// In a member's own row, the lanes of the deeper levels of its dimension get an empty heading. Returns nothing for a
// member of the last level.
static std::optional<PFGridInfo::Lane> findBlankLane(
    std::span<const PFGridInfo::Level> levels, const DSGridHeaderNode& node, const DSGridHeaderNode* inner)
{
    const std::size_t first = node.level + 1u;
    const std::size_t end = inner ? inner->level : levels.size();
    if (first >= end || !levels[first].heading || !levels[end - 1].heading)
        return {};
    const PFGridInfo::Lane& from = levels[first].headingLane;
    const PFGridInfo::Lane& to = levels[end - 1].headingLane;
    return PFGridInfo::Lane {from.start, to.end, from.firstNumber, to.lastNumber};
}

// A heading is stretched over the consecutive strips that lie below its member. With indented labels a dimension shows
// only the deepest member of a strip.
void PFGridPiece::placeOlapHeadings(RDGridAxis axis)
{
    using enum PFGridHeading::Role;
    const PFGridInfo::Axis& info = m_info.axes[axis];
    std::vector<PFGridHeading>& headings = m_headings[axis];
    using Open = std::vector<std::optional<std::size_t>>; // by level, the latest heading
    Open names(info.levels.size()), frames(info.levels.size());
    for (std::size_t i = 0; i < m_strips[axis].size(); ++i) {
        auto place = [&](Open& open, PFGridHeading::Role role, const DSGridHeaderNode& node,
                         const PFReportObjectInfo* shown, PFGridInfo::Lane lane) {
            std::optional<std::size_t>& index = open[node.level];
            if (index && headings[*index].node == &node && headings[*index].lastStrip + 1 == i) {
                headings[*index].lastStrip = i;
                headings[*index].along.end = m_strips[axis][i].along.end;
            } else {
                index = headings.size();
                addHeading(role, node, shown, i, lane);
            }
        };
        const DSGridHeaderNode* inner = nullptr;
        for (const DSGridHeaderNode* node = m_strips[axis][i].node; node; inner = std::exchange(node, node->parent)) {
            const PFGridInfo::Level& level = info.levels[node->level];
            if (!level.heading)
                continue;
            if (!info.isIndented) {
                place(names, plain, *node, &*level.heading, level.headingLane);
                if (const std::optional<PFGridInfo::Lane> blank = findBlankLane(info.levels, *node, inner))
                    place(frames, plain, *node, nullptr, *blank);
            } else if (!inner || info.levels[inner->level].totalLane.start != level.totalLane.start) {
                place(frames, plain, *node, nullptr, level.totalLane);
                place(names, indented, *node, &*level.heading, level.headingLane);
            }
        }
    }
}
