// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/grid/RDCrossTabDefinition.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridGroup.h"
#include "reportdef/grid/RDGridLineStyles.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/grid/RDGridObjectDefinition.h"
#include "reportdef/grid/RDGridStyle.h"

// Orientation is kept in each cell, while getSummaryOrientation asks only the first one, so all of
// them have to be set together. Asking for the present orientation ends early, without a new
// layout.
KTCode RDCrossTabDefinition::setSummaryOrientation(RDSummaryOrientation orientation)
{
    if (orientation != RDSummaryOrientation::stacked && orientation != RDSummaryOrientation::sideBySide)
        return KTRStoreError(codes::notSupported);
    if (orientation == getSummaryOrientation())
        return success;
    for (const auto& cell : getCells())
        cell->content.orientation = orientation;
    evenOutCells();
    return finishChange();
}

// Compares addresses with the condition fields and with both fields of each summary. A group's
// name or order formula doesn't count, nor does a field that is only mentioned inside a formula.
bool RDCrossTabDefinition::isFieldUsed(const RDFieldDefinition& field) const
{
    return std::ranges::count(getAllOptions(), &field, &RDGroupOptions::getConditionField) > 0
        || std::ranges::count(getSummarizedSources(), &field) > 0;
}

bool RDCrossTabObject::isPlaceholderOnly() const
{
    // The count is tested before isPlaceholder, so that index 0 exists when it is asked about.
    return getRowGroups().empty() && getColumnGroups().empty() && getNSummarizedFields() == 1
        && m_definition->isPlaceholder(0);
}

// Gives none for objects outside the grid's headers and for those of the other axis.
RDCrossTabObject::LabelKind RDCrossTabObject::classifyObject(RDGridAxis axis, const RDReportObject& object) const
{
    const RDGridGroup* group = findGroupOfObject(object);
    if (!group || group->getAxis() != axis)
        return LabelKind::none;
    const std::size_t kind = *group->getHeaderObjectLocation(object);
    // Locations from firstSummaryLabel on are summary labels, and the distance is the index of the
    // summarized field: firstSummaryLabel + 2 belongs to the third one.
    if (kind >= RDGridGroup::firstSummaryLabel)
        return m_definition->isPlaceholder(kind - RDGridGroup::firstSummaryLabel) ? LabelKind::placeholderSummary
                                                                                  : LabelKind::summary;
    // Has to come before the last test, because at level 0 both the header field and the total
    // label stand for the grand total.
    if (group->getIndex() == 0)
        return LabelKind::grandTotal;
    return kind == RDGridGroup::headerField ? LabelKind::groupHeader : LabelKind::groupTotal;
}

// Along its axis a group spans its own size. Across it, the room for its summary labels is taken
// off the extent of the header content.
TwipSize RDGridGroup::getSpan() const
{
    const RDGridLength labels = m_grid.getDefinition().getHeaderContentExtent(m_axis) - getSummaryLabelRoom();
    return makeOnAxis<TwipSize>(m_axis, along(m_axis, size), labels);
}

// Rows of height 0 are passed over: 0, 300 and 240 give 240. Without a row that has a height the
// result is INT32_MAX, which callers must expect.
Twips RDGridObject::getMinimumRowHeight() const
{
    Twips least = INT32_MAX;
    for (const auto& row : getDefinition().getGroups(RDGridAxis::rows))
        least = row->size.height != 0 ? std::min(least, row->size.height) : least;
    return least;
}

// For an object in a cell, the greatest preferred height among the others on its line, across all
// cells of the row group. Header objects have no limit (INT32_MAX); an object that isn't in the
// grid gets 0.
Twips RDGridObject::findResizeLimit(const RDReportObject& object) const
{
    const RDGridCell* own = getDefinition().findCellOfObject(object);
    if (!own)
        return findGroupOfObject(object) ? INT32_MAX : 0;
    const std::size_t index = *own->content.indexOf(object);
    Twips limit = 0;
    for (const RDGridCell* cell : own->groups.rows->getCells()) {
        for (std::size_t i = 0; i < cell->content.size(); ++i) {
            // Stacked summaries share a line only with those of the same index in other cells;
            // side by side, the whole cell is one line.
            const bool isInLine = i == index || cell->content.orientation == RDSummaryOrientation::sideBySide;
            if (isInLine && &cell->content[i] != &object)
                limit = std::max(limit, cell->content[i].getPreferredSize().value_or(TwipSize()).height);
        }
    }
    return limit;
}

// Returns the first match in the order of getAllGroups, or null. The grid keeps ownership of the
// group.
RDGridGroup* RDGridObjectDefinition::findGroupByField(const RDFieldDefinition& groupNameField) const
{
    std::vector<RDGridGroup*> groups = getAllGroups();
    auto found = std::ranges::find(groups, &groupNameField, &RDGridGroup::getGroupNameField);
    return found == groups.end() ? nullptr : *found;
}

bool RDGridObjectDefinition::anyGroupUsesSpecifiedOrder() const
{
    return std::ranges::any_of(getAllGroups(), &RDGridGroup::usesSpecifiedOrder);
}

KTCode RDGridObjectDefinition::changeSummarizedField(std::size_t index, RDFieldDefinition& field)
{
    if (index >= getNSummarizedFields())
        return KTRStoreError(codes::notSupported);
    KTCode result; // a formula that no longer compiles doesn't keep the other cells from following
    for (const auto& cell : m_cells) {
        // The loop goes on after a failure, and the last failing code is the one returned. The
        // grid is told of the change in either case.
        if (const KTCode code = cell->content[index].setFieldDefinition(&field); code.failed())
            result = code;
    }
    m_grid.changed(SummarizedFieldChanged {static_cast<std::uint16_t>(index)});
    return result;
}

void RDGridStyle::copyFromTemplate(const RDGridStyle& source)
{
    // Everything is taken over except three members that this style keeps. They are read from
    // *this, so the assignment has to come last.
    RDGridStyle copy = source;
    copy.hasLineStyles = source.showGrid;
    copy.styleWord = styleWord;
    copy.disableOlapHeaderExtras = disableOlapHeaderExtras;
    copy.totalLineFlags = totalLineFlags;
    *this = copy;
}

// The first cell speaks for all, since setSummaryOrientation gives them the same value. Without
// cells it is stacked.
RDSummaryOrientation RDCrossTabDefinition::getSummaryOrientation() const
{
    return getCells().empty() ? RDSummaryOrientation::stacked : getCells().front()->content.orientation;
}

KTCode RDCrossTabDefinition::showSummaryLabels(bool show)
{
    m_grid.style.showSummaryLabels = show;
    return finishChange();
}

// Moves every edge outwards by the margin: x 100, width 50 and margin 10 give 90 to 160. Sums are
// made in RDGridLength and turned into twips only at the end.
static TwipRect addMargins(TwipPoint position, TwipSize size, TwipSize margins)
{
    auto sum = [](RDGridLength a, RDGridLength b, RDGridLength c = 0) { return toTwips(a + b + c); };
    return {sum(position.x, -RDGridLength {margins.width}), sum(position.y, -RDGridLength {margins.height}),
        sum(position.x, size.width, margins.width), sum(position.y, size.height, margins.height)};
}

TwipRect RDGridGroup::getHeaderFieldRect() const
{
    return m_headerField ? addMargins(m_headerField->getPosition(), m_headerField->getSize(), getMargins())
                         : TwipRect();
}

// The label is enlarged to headerOffset where that is greater, in width only for rows. A label of
// 400 x 200 with an offset of 600 x 150 gives 600 x 200 in a row group and stays 400 x 200 in a
// column group, before margins.
TwipRect RDGridGroup::getTotalLabelRect() const
{
    if (!m_totalLabel || m_totalLabel->getRect().isEmpty())
        return {};
    TwipSize label = m_totalLabel->getSize();
    if (m_axis == RDGridAxis::rows)
        label.width = std::max(label.width, headerOffset.width);
    label.height = std::max(label.height, headerOffset.height);
    return addMargins(m_totalLabel->getPosition(), label, getMargins());
}

void RDGridLineStyles::setLineStyle(RDGridLine kind, VXLineStyle lineStyle)
{
    at(kind).lineStyle = lineStyle;
    // Only a single line may have a width other than 0; changing to another style resets it.
    if (lineStyle != vxLSSingleLine && at(kind).width != 0)
        setWidth(kind, 0);
}

// Measured at the first level of the last dimension; 0 if the axis has no such level.
RDGridLength RDGridObjectDefinition::getHeaderContentExtent(RDGridAxis axis) const
{
    const std::size_t level = getFirstLevelOfLastDimension(axis);
    if (level >= getNLevels(axis))
        return 0;
    return getGroup(axis, level).getHeaderExtent() + getGroup(axis, level).getSummaryLabelRoom();
}

// Where the two rectangles overlap, the header field wins over the total label.
static RDReportObject* hitTestHeaderObjects(const RDGridGroup& group, TwipPoint point)
{
    if (group.getHeaderFieldRect().contains(point))
        return group.getHeaderFieldObject();
    return group.getTotalLabelRect().contains(point) ? group.getTotalLabel() : nullptr;
}

// Finds at most one group level per axis from the areas of the groups, then derives the kind of
// hit from the two. An object in a header ends the search at once.
RDGridObject::Hit RDGridObject::hitTest(TwipPoint point) const
{
    Hit hit;
    if (!getRect().contains(point))
        return hit;
    RDPerAxis<bool> isOnBorder;
    for (const RDGridGroup* group : getDefinition().getAllGroups()) {
        const RDGridAxis axis = group->getAxis();
        // The groups lie where the last layout has put them, also if the grid was moved since.
        auto offsetIn = [&](RDGridAxis one) {
            // With the grid moved from 1000 to 1500, a group laid out at 1200 and a point at 1750,
            // the offset is 1750 - 1500 + 1000 - 1200 = 50.
            return along(one, point) - along(one, getPosition()) + along(one, m_arrangedPosition)
                - along(one, group->position);
        };
        const RDGridLength depth = offsetIn(axis);
        const RDGridLength side = offsetIn(otherAxis(axis));
        const bool isAtEnd = depth == along(axis, group->size);
        // The start is excluded and the end included, so an edge shared by two neighbours belongs
        // to the first as its border. isAtEnd counts as 0 or 1 here: on the border, the side has
        // to be at least 1.
        if (depth > 0 && depth <= along(axis, group->size) && side >= isAtEnd && side < across(axis, group->size)) {
            hit.level[axis] = group->getIndex();
            // Set together with the level, so that a later group that also contains the point
            // replaces both.
            isOnBorder[axis] = isAtEnd;
        } else if (RDReportObject* object = hitTestHeaderObjects(*group, point)) {
            hit.level[axis] = group->getIndex();
            return {axis == RDGridAxis::rows ? Hit::rowHeaderObject : Hit::columnHeaderObject, hit.level, object};
        }
    }

    // Columns are decided first; rowBorder and row come out only if no column was hit. The tests
    // ask whether a level is present, so level 0 counts as a hit.
    if (isOnBorder.columns)
        hit.code = isOnBorder.rows ? Hit::bothBorders : Hit::columnBorder;
    else if (hit.level.columns)
        hit.code = hit.level.rows && !isOnBorder.rows ? Hit::cell : Hit::column;
    else if (hit.level.rows)
        hit.code = isOnBorder.rows ? Hit::rowBorder : Hit::row;
    // The code is cell only if both levels are present, which the dereferencing relies on. A null
    // cell skips the loop below.
    const RDGridCell* cell =
        hit.code == Hit::cell ? getDefinition().getCell(*hit.level.rows, *hit.level.columns) : nullptr;
    for (std::size_t i = 0; cell && i < cell->content.size(); ++i) {
        if (cell->content[i].getRect().contains(point))
            return {Hit::cellObject, hit.level, &cell->content[i]};
    }
    return hit;
}
