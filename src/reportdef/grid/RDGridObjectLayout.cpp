// The design of a grid has one row and one column for each level. These functions size and place them.

#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridObject.h"

// Without line styles the width is 0, so the sums below can add line widths unconditionally.
Twips RDGridObject::getLineWidth(RDGridLine kind) const
{
    return style.hasLineStyles ? style.lineStyles.getEffectiveWidth(kind) : 0;
}

void RDGridObject::setRect(const TwipRect& rect)
{
    // The base must take the rectangle first, because layout reads the position from it. The size
    // given here is replaced by the one layout works out, unless layout returns early.
    RDReportObject::setRect(rect);
    layout();
}

void RDGridObject::layout()
{
    const RDGridObjectDefinition& definition = getDefinition();
    // The call of back() below needs at least one level on each axis.
    if (isFormatting() || definition.getNLevels(RDGridAxis::rows) == 0
        || definition.getNLevels(RDGridAxis::columns) == 0)
        return;
    // The functions form the outer loop, so the gaps of all groups on both axes are normalized
    // before any size is recomputed.
    for (auto adapt : {&RDGridGroup::normalizeInnerGaps, &RDGridGroup::recomputeSize}) {
        for (const RDGridAxis axis : bothAxes) {
            for (const auto& group : definition.getGroups(axis))
                (*group.*adapt)();
        }
    }

    TwipSize size;
    for (const RDGridAxis axis : bothAxes) {
        // Across the rows means width, across the columns height, so each pass fills one half of
        // both sizes. Row labels of 2000, cells of 5000 and a right line of 20 make the grid 7020
        // wide.
        setAcross(axis, m_headerSize, measureLabels(axis));
        const RDGridLength cells = across(axis, definition.getGroups(axis).back()->size);
        setAcross(axis, size, across(axis, m_headerSize) + cells + getLineWidth(forAxis(axis, cellsRight)));
    }
    RDReportObject::setSize(size);

    m_arrangedPosition = getPosition();
    // The groups of one axis start after the labels of the other, so both halves of m_headerSize
    // must be known before this loop.
    for (const RDGridAxis axis : bothAxes)
        positionGroups(axis);
    for (const auto& cell : definition.getCells()) {
        TwipPoint offset;
        for (const RDGridAxis axis : bothAxes) {
            // A cell stands where its two groups cross, but its contents are placed relative to
            // the grid. A group at 3000, a margin of 40 and a grid at 1000 give an offset of 2040.
            const RDGridLength place = along(axis, cell->groups[axis]->position);
            setAlong(axis, cell->position, place);
            setAlong(axis, offset, place + along(axis, cell->margins) - along(axis, m_arrangedPosition));
        }
        cell->content.place(offset);
    }
}

// --- The label area of an axis. These return its extent across the axis.

RDGridLength RDGridObject::measureLabels(RDGridAxis axis)
{
    RDGridGroup& first = getDefinition().getGroup(axis, 0);
    const bool isIndented = style.indentLabels[axis];
    RDGridLength extent = isIndented ? measureIndentedLabels(axis) : measurePlainLabels(axis);
    // Without heading fields the labels would get no room, so the total label of the outermost
    // level sets the extent.
    if (extent == 0 && first.getTotalLabel() && (!isIndented || axis == RDGridAxis::columns)) {
        extent = first.getTotalLabelExtent();
        first.setHeaderExtent(extent);
    }
    return extent + first.getSummaryLabelRoom() + getLineWidth(forAxis(axis, rowLabelsLeft))
        + getLineWidth(axis == RDGridAxis::rows ? columnLabelsLeft : columnLabelsBottom);
}

// Each level has a band of its own. Its heading spans the inner levels, and its total label their bands.
RDGridLength RDGridObject::measurePlainLabels(RDGridAxis axis)
{
    auto groups = getDefinition().getGroups(axis);
    const std::size_t firstWithCells = getDefinition().getFirstLevelOfLastDimension(axis);
    const Twips betweenLevels = getLineWidth(forAxis(axis, rowLabelsVertical));
    RDGridLength spanned = 0;
    RDGridLength extent = 0;
    RDGridLength inner = 0;
    // Goes from the innermost level outwards, so that spanned already holds the inner levels. With
    // sizes of 300, 200 and 100 from the outside in, cells on each level and lines of 20, the
    // headings are fitted to 100, 320 and 640.
    for (std::size_t level = groups.size(); level-- > 0;) {
        RDGridGroup& group = *groups[level];
        spanned += along(axis, group.size);
        group.fitHeaderObjects(spanned);
        if (level > firstWithCells)
            spanned += getLineWidth(forAxis(axis, cellsHorizontal));

        const bool isTotal = group.isTotalGroup();
        if (!isTotal)
            inner = 0;
        if (!isTotal || groups.size() > 1) {
            group.setTotalLabelExtent(inner);
            group.setHeaderExtent(extent);
        }
        // The innermost level adds no line, nor does the outermost level of a cross-tab.
        const bool hasLine = level + 1 < groups.size() && !(level == 0 && isA<RDCrossTabObject>(*this));
        extent += group.getHeaderFieldExtent() + (hasLine ? betweenLevels : 0);
        inner += group.getHeaderFieldExtent() + (isTotal ? betweenLevels : 0);
    }
    return extent;
}

RDGridLength RDGridObject::measureIndentedLabel(RDGridGroup& group)
{
    if (const RDGridLength extent = group.getHeaderFieldExtent())
        return extent;
    if (RDTextObject* label = group.getTotalLabel(); label && group.getAxis() == RDGridAxis::rows) {
        // A cross-tab keeps the width it used, even the default one, so measuring can change the
        // style and the next layout finds the same width.
        const Twips width = style.indentedLabelWidth > 0 ? style.indentedLabelWidth : RDGridGroup::defaultLabelWidth;
        label->setWidth(width);
        if (isA<RDCrossTabObject>(*this))
            style.indentedLabelWidth = width;
    }
    return group.getTotalLabelExtent();
}

// The levels of the last dimension share one band. Those of outer dimensions keep their own.
RDGridLength RDGridObject::measureIndentedLabels(RDGridAxis axis)
{
    auto groups = getDefinition().getGroups(axis);
    // The limit keeps subspan from starting beyond the last group.
    const std::size_t first = std::min(getDefinition().getFirstLevelOfLastDimension(axis), groups.size());
    auto indentOf = [&](const RDGridGroup& group) {
        return static_cast<RDGridLength>(group.getIndex() - first) * style.labelIndent[axis];
    };
    RDGridLength extent = 0;
    // The widest label with its indent sets the band, which must be final before the next loop.
    // Indents of 0 and 720 with labels of 2000 and 1800 give 2520, and then header extents of 2520
    // and 1800.
    for (const auto& group : groups.subspan(first))
        extent = std::max(extent, indentOf(*group) + measureIndentedLabel(*group));

    const Twips betweenGroups = getLineWidth(forAxis(axis, cellsHorizontal));
    // Starting at minus one line cancels the surplus line of the loop: sizes of 300 and 200 with
    // lines of 20 give 520.
    RDGridLength spanned = -betweenGroups;
    for (const auto& group : groups.subspan(first)) {
        spanned += along(axis, group->size) + betweenGroups;
        group->fitHeaderObjects(along(axis, group->size));
        group->setHeaderExtent(extent - indentOf(*group));
        if (group->getIndex() > 0 || !isA<RDCrossTabObject>(*this))
            group->setTotalLabelExtent(0);
    }
    for (std::size_t level = first; level-- > 0;) {
        RDGridGroup& group = *groups[level];
        extent += group.getHeaderFieldExtent() + getLineWidth(forAxis(axis, rowLabelsVertical));
        group.setHeaderExtent(extent);
        group.fitHeaderObjects(spanned);
        group.setTotalLabelExtent(0);
    }
    return extent;
}

// --- Places

void RDGridObject::positionGroups(RDGridAxis axis)
{
    auto groups = getDefinition().getGroups(axis);
    const bool totalsFirst = style.totalsFirst[axis];
    const RDGridLength start =
        along(axis, m_arrangedPosition) + along(axis, getGridOffset()) + along(axis, m_headerSize);
    const RDGridLength cellEdge =
        across(axis, m_arrangedPosition) + across(axis, getGridOffset()) + across(axis, m_headerSize);
    const RDGridLength labelEdge =
        cellEdge - getLineWidth(axis == RDGridAxis::rows ? columnLabelsLeft : columnLabelsBottom);

    RDGridLength next = start;
    for (std::size_t i = 0; i < groups.size(); ++i) {
        // Groups run from the outermost level inwards if totals come first, otherwise from the
        // innermost outwards. Starting at 1000 with an inner size of 100 and a line of 20, the
        // next group stands at 1120.
        RDGridGroup& group = *groups[totalsFirst ? i : groups.size() - 1 - i];
        group.position = makeOnAxis<TwipPoint>(axis, next, cellEdge);
        const bool isIndented = style.indentLabels[axis]
            && (axis == RDGridAxis::columns || group.getIndex() >= getDefinition().getFirstLevelOfLastDimension(axis));
        // When totals come last, a plain heading begins at the start of the axis, because it spans
        // the inner levels placed before its own group.
        group.positionHeaderObjects(labelEdge, totalsFirst || isIndented ? next : start);
        // A group without length adds no line either, so it leaves no gap.
        if (const RDGridLength length = along(axis, group.size))
            next += length + getLineWidth(forAxis(axis, cellsHorizontal));
    }
}
