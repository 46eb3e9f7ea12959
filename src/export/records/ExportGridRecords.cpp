// The records that describe the design of a grid.

#include "export/interface/QPGridRecords.h"
#include "export/records/ExportJobContext.h"
#include "reportdef/containers/definition/DSReportDefinitionInterface.h"
#include "reportdef/grid/RDCrossTabObject.h"
#include "reportdef/grid/RDGridObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"
#include "reportdef/reportobj/sections/RDSection.h"

// Makes one record for each value of RDGridLine, in the order of their numbers. The array has its
// full size before the list is made, because the list points at the array's elements.
static QPList<QPFGridLineStyleRecord> makeLineStyleRecords(ExportArena& arena, const RDGridLineStyles& styles)
{
    const std::span records = arena.makeArray<QPFGridLineStyleRecord>(gridLineCount);
    for (std::uint16_t kind = 0; kind < gridLineCount; ++kind) {
        const RDGridLineStyle& line = styles.getLineStyle(static_cast<RDGridLine>(kind));
        // Lines that aren't drawn get a record too, with isShown false, so that a record's place
        // in the list equals its index.
        records[kind] = {.index = kind,
            .width = static_cast<std::uint32_t>(line.width),
            .style = static_cast<std::uint16_t>(line.lineStyle),
            .colour = line.colour,
            .isShown = line.isDrawn};
    }
    return arena.makeList(records, [](const QPFGridLineStyleRecord& record) { return &record; });
}

// The record gets its field and colour for each kind of group. The other options come from the
// cross-tab's own group class.
const QPFGridGroupRecord* ExportJobContext::makeGridGroupRecord(const RDGridGroup& group)
{
    auto& record = m_arena.make<QPFGridGroupRecord>();
    record.field = getFieldRecord(group.getConditionField());
    record.backgroundColour = static_cast<std::int32_t>(group.backgroundColour);
    // Group 0 of a cross-tab is its grand total, which has no condition or sort direction. For
    // that group, and for groups of other grids, these members keep their initial values.
    if (const auto* ofCrossTab = dynamic_cast<const RDCrossTabGroup*>(&group); ofCrossTab && group.getIndex() > 0) {
        record.condition = static_cast<std::uint16_t>(ofCrossTab->options.getCondition());
        record.isDescending = ofCrossTab->options.getSortDirection() == vxDescendingOrder;
        record.suppressesSubtotal = group.suppressesSubtotal();
        record.suppressesLabel = group.suppressesLabel();
    }
    return &record;
}

const QPFGridRecord* ExportJobContext::makeGridRecord(RDGridObject& grid)
{
    const RDGridObjectDefinition& definition = grid.getDefinition();
    const RDGridStyle& style = grid.style;
    auto& record = make<QPFGridRecord>({&grid});
    auto describeGroup = [&](const auto& group) { return makeGridGroupRecord(*group); };
    record.rows = m_arena.makeList(definition.getGroups(RDGridAxis::rows), describeGroup);
    record.columns = m_arena.makeList(definition.getGroups(RDGridAxis::columns), describeGroup);
    // Without summarized fields the lists stay as the record was made, and elements[0] below isn't
    // read. The fields and names are taken from the first cell of the definition.
    if (definition.getNSummarizedFields() > 0) {
        const auto summaries = definition.getCells().front()->content.getObjects();
        record.summarizedFields = m_arena.makeList(
            summaries, [&](const auto& object) { return getFieldRecord(object->getFieldDefinition()); });
        // The text is copied because the KTString is a temporary that ends with the lambda. An
        // object without a field gets an empty name, so that names and fields keep matching by
        // position.
        record.summaryNames = m_arena.makeList(summaries, [&](const auto& object) {
            const RDFieldDefinition* field = object->getFieldDefinition();
            return m_arena.copyText(field ? field->getFormulaName() : KTString());
        });
        record.firstSummarizedField = record.summarizedFields.elements[0];
    }

    record.lineStyles = makeLineStyleRecords(m_arena, style.lineStyles);
    record.drawsLines = style.hasLineStyles || style.showGrid;
    record.indentsRowLabels = style.indentLabels.rows;
    record.indentsColumnLabels = style.indentLabels.columns;
    record.isOlapGrid = isA<RDOlapGridObject>(grid);
    record.rowTotalsOnTop = style.totalsFirst.rows;
    record.columnTotalsOnLeft = style.totalsFirst.columns;
    record.suppressesEmptyRows = style.suppressEmpty.rows;
    record.suppressesEmptyColumns = style.suppressEmpty.columns;
    // The layout of the summaries is given for a cross-tab that has a body cell. Other grids keep
    // the initial layout.
    if (const RDGridCell* cell = definition.getBodyCell(); cell && isA<RDCrossTabObject>(grid)) {
        using enum QPFGridRecord::SummaryLayout;
        record.summaryLayout = cell->content.orientation == RDSummaryOrientation::stacked ? stacked : sideBySide;
        record.showsSummaryLabels = style.showSummaryLabels;
    }
    // This comes last, so describeOlapGrid receives a record whose common members are already
    // filled in.
    if (isA<RDOlapGridObject>(grid))
        describeOlapGrid(record, grid);
    return &record;
}

// Builds on the general object record, without its XML tag, and then settles the background.
// ExportGridTable keeps the result by object and colour, so the colour must not depend on anything
// else.
const QPFObjectRecord* ExportJobContext::makeObjectRecord(RDReportObject& object, std::uint32_t background)
{
    QPFObjectRecord* record = makeObjectRecord(object, Tag::omitted);
    // A colour of the object's own wins over that of its place. Otherwise a border record with the
    // same source replaces the one that the general record came with.
    if (object.getAdornment()->backgroundColour == RDAdornmentTypeInstance::noColour) {
        QPFBorderRecord* border = makeBorderRecord(sourceOf(*record));
        border->backgroundColour = background;
        record->border = border;
    }
    return record;
}

// Searches the sections once for each place in the order below, so the place counts before the
// position in the report. A grid in a group header is found before one in a report header, even if
// the report header comes first.
RDGridObject* findFirstGridObject(const DSReportDefinitionInterface& definition)
{
    struct Place {
        RDAreaPairKind kind;
        bool isHeader;
    };
    using enum RDAreaPairKind;
    // This is an order of preference. Detail sections aren't in it, so a grid there isn't found.
    constexpr Place order[] = {
        {group, true}, {report, true}, {page, true}, {page, false}, {report, false}, {group, false}};
    for (auto [kind, isHeader] : order) {
        for (const RDSection* section : definition.getSections()) {
            if (section->getKind() != kind || section->isHeader() != isHeader)
                continue;
            for (const auto& object : section->getObjects()) {
                if (auto* grid = castTo<RDGridObject>(object.get()))
                    return grid;
            }
        }
    }
    return nullptr;
}
