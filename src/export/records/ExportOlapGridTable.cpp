// What the records of an OLAP grid have besides those of a cross-tab.

#include "export/records/ExportGridTable.h"
#include "print/format/grids/PFFormattedOlapGridObject.h"
#include "print/format/objects/PFFormattedTextObject.h"
#include "print/olap/DSOLAPGrid.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

// --- The design

// Level 0 of the lists is that of the grand totals, although the grid has none.
void ExportJobContext::describeOlapGrid(QPFGridRecord& record, RDGridObject& grid)
{
    // Builds a new list with the total in front, so levels 0 and 1 of the grid become 1 and 2. The
    // lists must already hold the levels of the grid, and a second call would add a second total.
    auto addGrandTotal = [&](QPList<QPFGridGroupRecord>& levels) {
        auto& total = m_arena.make<QPFGridGroupRecord>();
        total.field = getFieldRecord(nullptr);
        std::vector<const QPFGridGroupRecord*> all {&total};
        all.insert(all.end(), levels.begin(), levels.end());
        levels = m_arena.makeList(all, std::identity());
    };
    addGrandTotal(record.rows);
    addGrandTotal(record.columns);
    // The cast is unchecked, so the caller must have made sure that this is an OLAP grid. Hidden
    // labels leave sectionHeading unset, and the flag below follows from that.
    if (RDOlapGridSectionHeadingObject& labels = static_cast<RDOlapGridObject&>(grid).getLabelsObject();
        labels.isShown())
        record.sectionHeading = makeObjectRecord(labels, Tag::omitted);
    record.hasSectionHeading = record.sectionHeading != nullptr;
}

const QPFSectionHeadingRecord* ExportJobContext::makeSectionHeadingRecord(const RDReportObject& object)
{
    // Relies on describeKind having compared the type code, as the cast itself checks nothing.
    const auto& settings = static_cast<const RDOlapGridSectionHeadingObject&>(object).getSettings();
    auto& record = m_arena.make<QPFSectionHeadingRecord>();
    record.isAbove = settings.layoutMode == RDOlapGridSectionHeadingObject::LayoutMode::above;
    record.gap = settings.verticalGap;
    return &record;
}

const QPFObjectRecord* ExportJobContext::makeLabelRecord(RDTextObject& label, const RDTextContent& shown)
{
    // makeObjectRecord describes the designed text of the label first; the next line then puts the
    // text for this grid in its place. The rest of the record stays as designed.
    QPFObjectRecord* record = makeObjectRecord(label, Tag::omitted);
    record->text = makeTextRecord(shown, &label);
    return record;
}

// --- The table

// A member is named in the first row or column that lies below it, and its heading covers them all.
ExportGridTable::Cell& ExportGridTable::makeOlapHeading(const Strip& strip, std::size_t level)
{
    // The node of a strip may lie deeper than the level asked for, in which case the heading
    // belongs to its ancestor there. Without such an ancestor the node is null and the cell stays
    // empty.
    const DSGridHeaderNode* node =
        strip.node->level == level ? strip.node : strip.node->findAncestorAtLevel(static_cast<std::uint16_t>(level));
    RDReportObject* shown = node ? m_grid.getDefinitionGroup(*node).getHeaderFieldObject() : nullptr;
    // Testing shown first also keeps a null node from being dereferenced. If a member spans 300 to
    // 900, only the strip that starts at 300 gets its heading; the other strips below it get empty
    // cells.
    if (!shown || m_spans[node->axis][node->index].first != strip.start)
        return m_arena.make<Cell>();

    const RDGridGroup& group = m_grid.getDefinitionGroup(*node);
    const auto [start, end] = m_spans[node->axis][node->index];
    const RDGridLength margin = along(node->axis, group.getMargins());
    // The margin is taken off at both ends, so a span of 300 to 900 with a margin of 20 places the
    // object from 320 to 880.
    Cell& cell = makeCell(*shown, placeAlong(node->axis, *shown, start + margin, end - margin), group.backgroundColour);
    setText(cell, m_grid.getGroupName(*node), *node);
    return cell;
}

KTCode ExportGridTable::hideSuppressedValues(DSDataContext& context)
{
    for (const auto& [cell, nodes] : m_olapValues) {
        const PFReportObjectInfo& info = m_info.getCell(nodes.rows->level, nodes.columns->level).front().info;
        // Conditions may depend on the row and column groups of the value. The value below keeps a
        // pointer to this object, so it has to live through the evaluation.
        DSGridRowColumnValues groups(m_grid, nodes.rows, nodes.columns);
        const PFGridValue value {cell->content, &groups};
        // A look is evaluated only for a cell with content; an empty cell is judged by the
        // designed look. A failing evaluation ends the whole pass with its code.
        const auto look = cell->content ? TRY(info.evaluateLook(context, &value)) : nullptr;
        if (!(look ? *look : info.designedLook).format->visible) {
            cell->isHidden = true;
            cell->hideReason = QPFGridHideReason::format;
        }
    }
    return success;
}

KTCode ExportGridTable::completeOlapTable(QPFGridTableRecord& table, DSDataContext& context)
{
    const auto& grid = static_cast<const DSOLAPGrid&>(m_grid);
    // Yields one group count per dimension of the axis. The bare pointer carries no length, so a
    // reader must know the number of dimensions from elsewhere.
    auto makeSpans = [&](RDGridAxis axis) {
        const auto dimensions = grid.getOlapGrid().getDefinition().getDimensions(axis);
        const std::span spans = m_arena.makeArray<std::uint16_t>(dimensions.size());
        for (std::size_t i = 0; i < dimensions.size(); ++i)
            spans[i] = static_cast<std::uint16_t>(dimensions[i].groupCount);
        return spans.data();
    };
    table.rowDimensionSpans = makeSpans(RDGridAxis::rows);
    table.columnDimensionSpans = makeSpans(RDGridAxis::columns);

    const RDOlapGridSectionHeadingObject& labels = grid.getOlapGrid().getLabelsObject();
    std::vector<const QPFGridObjectListRecord*> elements;
    // With hidden labels the loop does not run, and the table gets an empty list.
    for (std::size_t i = 0; labels.isShown() && i < labels.getElements().size(); ++i) {
        const RDSectHeadElement& element = *labels.getElements()[i];
        const KTString text = TRY(getOlapLabelText(element, grid, context));
        // Kept in m_labelTexts because the sources made for its runs and fields point to elements
        // of this content, which therefore has to outlive the loop.
        const RDTextContent& shown =
            *m_labelTexts.emplace_back(TRY(buildTextContent(*element.label, context, {}, &text)));
        auto& list = m_arena.make<QPFGridObjectListRecord>();
        list.objects = m_arena.makeList(std::array {m_records.makeLabelRecord(*element.label, shown)}, std::identity());
        elements.push_back(&list);
    }
    table.headingElements = m_arena.makeList(elements, std::identity());
    return hideSuppressedValues(context);
}
