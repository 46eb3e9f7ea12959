// Resizing and finding the objects inside a grid, and keeping their highlighting in step with its groups.

#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridLengths.h"
#include "reportdef/grid/RDGridObject.h"

// Passes a new size for one object on to the cells and labels that share its row or column, and
// keeps highlighting items in step with the groups they name. Resizing sorts the object into cell
// content, summary label or other heading, changes the lengths behind it and then lays the grid
// out again. Highlighting is revised on copies, which replace the old items of a field object in
// one go.
static constexpr Twips leastObjectLength = 61;

// --- Resizing

bool RDGridObject::resizeObject(RDReportObject& object, TwipSize size)
{
    // A size that is too small in either direction changes nothing but still returns true. False
    // means that the object is in neither a cell nor a heading.
    if (size.width < leastObjectLength || size.height < leastObjectLength)
        return true;
    if (RDGridCell* cell = getDefinition().findCellOfObject(object)) {
        // The height goes to the objects with the same index in the whole row, the width to those
        // in the whole column.
        for (const RDGridAxis axis : bothAxes)
            cell->groups[axis]->resizeObjectInCells(*cell->content.indexOf(object), along(axis, size));
    } else if (RDGridGroup* group = findGroupOfObject(object)) {
        // Summary labels are numbered from firstSummaryLabel on, so firstSummaryLabel + 2 is the
        // label with index 2.
        const std::size_t kind = *group->getHeaderObjectLocation(object);
        if (kind >= RDGridGroup::firstSummaryLabel)
            resizeSummaryLabel(*group, kind - RDGridGroup::firstSummaryLabel, size);
        else
            resizeHeaderObject(*group, object, size);
    } else {
        return false;
    }
    fitsNames = false;
    layout();
    return true;
}

// Along the axis the label follows the cell objects of its own group. Across it, all summary
// labels of the axis get the same length, whichever group they belong to.
void RDGridObject::resizeSummaryLabel(RDGridGroup& own, std::size_t index, TwipSize size)
{
    const RDGridAxis axis = own.getAxis();
    own.resizeObjectInCells(index, along(axis, size));
    for (const auto& group : getDefinition().getGroups(axis)) {
        for (const auto& label : group->getSummaryLabels())
            setLengthAcross(axis, *label, across(axis, size));
    }
}

using Groups = std::span<const std::unique_ptr<RDGridGroup>>;

// Each object gets an equal part: a growth of 600 over three groups with two fields adds 100 to
// each. The list mustn't be empty, and nothing happens if its first group has no cells.
static void shareAmongCells(Groups groups, RDGridLength growth)
{
    const RDGridGroup& first = *groups.front();
    const std::size_t count = first.getCells().empty() ? 0 : first.getCells().front()->content.size();
    if (count == 0 || growth == 0)
        return;
    const RDGridLength share = growth / static_cast<RDGridLength>(groups.size() * count);
    for (const auto& group : groups) {
        for (std::size_t i = 0; i < count && !group->getCells().empty(); ++i) {
            const RDGridLength length =
                along(group->getAxis(), group->getCells().front()->content[i].getSize()) + share;
            // Growth may be negative. An object that would fall below the minimum keeps its
            // length, so the total can shrink by less than asked.
            if (length >= leastObjectLength)
                group->resizeObjectInCells(i, length);
        }
    }
}

static void shareAmongHeaderFields(Groups groups, RDGridLength growth)
{
    for (const auto& group : groups) {
        RDReportObject* field = group->getHeaderFieldObject();
        // Without a field the length is 0, which fails the test below and so keeps the null
        // pointer from being used. A field of 100 that should lose 50 also stays as it is, since
        // 50 is under the minimum.
        const RDGridLength length =
            field ? across(group->getAxis(), field->getSize()) + growth / std::ssize(groups) : 0;
        if (length >= leastObjectLength)
            setLengthAcross(group->getAxis(), *field, length);
    }
}

// A label gets its size from the cells and the labels that it spans, so a change goes to those.
void RDGridObject::resizeHeaderObject(RDGridGroup& group, RDReportObject& object, TwipSize size)
{
    const RDGridAxis axis = group.getAxis();
    const bool isTotalLabel = &object == group.getTotalLabel();
    const TwipSize old = object.getSize();
    // Begins with the group itself, so it is never empty, as shareAmongCells requires.
    const Groups inwards = getDefinition().getGroups(axis).subspan(group.getIndex());

    if (style.indentLabels[axis]) {
        setLengthAcross(axis, object, across(axis, size));
        if (isTotalLabel && axis == RDGridAxis::rows && isA<RDCrossTabObject>(*this))
            style.indentedLabelWidth = size.width;
        // When labels are indented, the heading stands for its own group only, so the full length
        // is spread within that group's cells.
        for (RDGridCell* cell : group.getCells())
            cell->content.spread(axis, along(axis, size));
    } else if (isTotalLabel && getDefinition().getNLevels(axis) > 1) {
        // A total label lies along its own row or column but reaches across the heading fields of
        // the groups further in. The two differences therefore go to different groups.
        shareAmongCells(inwards.first(1), along(axis, size) - along(axis, old));
        shareAmongHeaderFields(inwards.subspan(1), across(axis, size) - across(axis, old));
    } else {
        setLengthAcross(axis, object, across(axis, size));
        // This label spans its own group and all those inside it, so they share the growth. For
        // level 1 of four, that is three groups.
        shareAmongCells(inwards, along(axis, size) - along(axis, old));
    }
}

// --- Highlighting

// `revise` may change the copy of an item that it is given, and returns whether the item stays.
static void reviseHighlighting(
    const RDGridObject& grid, const std::function<bool(const RDFieldObject&, HighlightingItem&)>& revise)
{
    // Covers cells and headings alike, but only field objects that have highlighting items.
    for (RDReportObject* object : grid.getContainedObjects()) {
        auto* field = castTo<RDFieldObject>(object);
        if (!field || field->getHighlightingItems().empty())
            continue;
        std::vector<std::unique_ptr<HighlightingItem>> kept;
        for (const auto& item : field->getHighlightingItems()) {
            if (std::unique_ptr<HighlightingItem> copy = item->clone(); revise(*field, *copy))
                kept.push_back(std::move(copy));
        }
        field->setHighlightingItems(kept);
    }
}

void RDGridObject::validateGroupReferences()
{
    reviseHighlighting(*this, [&](const RDFieldObject& object, HighlightingItem& item) {
        const RDFieldDefinition* field = object.getFieldDefinition();
        // Items that test another field, and objects without a field, are left alone.
        if (item.tested == HighlightingItem::Tested::otherField || !field)
            return true;
        RDValueType type = field->getSourceValueType();
        // If no group has the name, the type of the object's own field decides.
        if (item.tested == HighlightingItem::Tested::gridValue)
            type = getDefinition().findGroupValueType(item.gridValueName).value_or(type);
        // The values are fitted only after they have passed the first test. An item that fails
        // either step is dropped.
        return item.valuesFitType(type) && item.fitValuesToType(type);
    });
}

std::optional<RDValueType> RDGridObject::findGroupValueType(std::u16string_view name) const
{
    return getDefinition().findGroupValueType(name);
}

void RDGridObject::renameGroup(RDGridGroup& group, const KTString& name)
{
    // Taken before the renaming, as the items still hold the old name.
    const KTString oldName = group.getName();
    group.setName(name);
    reviseHighlighting(*this, [&](const RDFieldObject& object, HighlightingItem& item) {
        if (item.tested != HighlightingItem::Tested::gridValue || item.gridValueName != oldName)
            return true;
        item.gridValueName = group.getName();
        // A heading doesn't know the values of the groups inside it.
        const RDGridGroup* headed = findGroupOfObject(object);
        // Applies only to items that named the group. Those in cells, in headings of the other
        // axis and in headings at the same level or further in stay. After renaming level 2, a
        // heading of level 1 on that axis loses its item, while one of level 3 keeps it.
        return !headed || headed->getAxis() != group.getAxis() || headed->getIndex() >= group.getIndex();
    });
}
