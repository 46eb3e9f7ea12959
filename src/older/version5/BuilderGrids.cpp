/*
 * Builds today's cross-tabs and charts from archived ones, and fills what cross-tabs and OLAP
 * grids have in common. createCrossTabs has to run before the objects are built: it makes an empty
 * cross-tab for each archived one, which charts find through m_crossTabs and which
 * m_unplacedCrossTabs owns until takeCrossTab fills it and hands it over. From there fillGrid
 * passes the data on to cells and groups. A chart goes through createChart, which joins a style
 * and a value grid into its definition.
 */
#include "charts/DSChartInterface.h"
#include "charts/object/RDChartDefinition.h"
#include "charts/object/RDChartStyle.h"
#include "older/version5/Builder.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/fieldmgr/totals/RDSummaryFieldDefinition.h"
#include "reportdef/reportobj/sections/RDSection.h"

namespace v5 {

// --- Cross-tabs

KTCode Builder::createCrossTabs()
{
    for (const Section* section : m_sectionOrder) {
        for (const Object* object : section->objects) {
            // An object listed twice gets one cross-tab, since a second one would replace the
            // pointer that charts look up.
            if (!castTo<CrossTab>(object) || m_crossTabs.contains(object))
                continue;
            std::unique_ptr<RDCrossTabObject> crossTab = TRY(RDCrossTabObject::create(*m_sections.at(section)));
            m_crossTabs[object] = crossTab.get();
            m_unplacedCrossTabs[object] = std::move(crossTab);
        }
    }
    return success;
}

// Today's cross-tab creates its own cells and labels, which then take the formats of the archived ones.
Builder::ObjectResult Builder::takeCrossTab(const CrossTab& old)
{
    // at() needs the entry made by createCrossTabs, and the move leaves a null pointer there, so
    // an archived cross-tab can be taken once.
    std::unique_ptr<RDCrossTabObject> crossTab = std::move(m_unplacedCrossTabs.at(&old));
    RDCrossTabDefinition& grid = crossTab->getDefinition();
    // The code below reads the first cell of the first row and skips the first group of each axis
    // with subspan(1), which empty lists would not allow.
    if (old.rows.empty() || old.columns.empty() || old.rows.front()->cells.empty())
        return refuseArchive();
    TRY(claimCells(old));
    // The summarized fields are read from the first cell alone, so the other cells must hold as
    // many objects. If the first has two, a cell with one or three refuses the archive.
    for (const GridGroup* row : old.rows) {
        for (const Cell* cell : row->cells) {
            if (cell->objects.size() != old.rows.front()->cells.front()->objects.size())
                return refuseArchive();
        }
    }

    // The first group of each axis gets no addGroup call, yet fillGrid addresses it as level 0.
    // Three archived row groups lead to two calls and to levels 0, 1 and 2.
    for (const RDGridAxis axis : bothAxes) {
        for (const GridGroup* group : std::span(old.getGroups(axis)).subspan(1))
            TRY(grid.addGroup(axis, *TRY(createOptions(group->options))));
    }
    // The order counts, because fillCells pairs the content of a cell with the archived objects by
    // index.
    for (const FieldObject* object : old.rows.front()->cells.front()->objects) {
        const auto* summary = castTo<RDSummaryFieldDefinition>(findField(object->field));
        if (!summary)
            return refuseArchive();
        TRY(grid.addSummarizedField(summary->getSettings()));
    }
    TRY(fillGrid(*crossTab, old));
    return crossTab;
}

// --- What all grids have

KTCode Builder::claimCells(const Grid& old)
{
    // An active row has to list one cell for each active column: with four columns, three of them
    // active, it needs three. The length of an inactive row is not checked.
    const auto activeColumns = std::ranges::count_if(old.columns, &GridGroup::isActive);
    for (const GridGroup* row : old.rows) {
        if (row->isActive && std::ssize(row->cells) != activeColumns)
            return refuseArchive();
        for (const Cell* cell : row->cells)
            TRY(claim(*cell));
    }
    return success;
}

KTCode Builder::fillGrid(RDGridObject& grid, const Grid& old)
{
    grid.style.showGrid = old.showGrid;
    grid.style.hasLineStyles = old.hasLineStyles;
    grid.style.styleWord = old.styleWord;
    TRY(fillCells(grid.getDefinition(), old));
    for (const RDGridAxis axis : bothAxes) {
        const List<GridGroup>& groups = old.getGroups(axis);
        for (std::size_t level = 0; level < groups.size(); ++level)
            TRY(fillGridGroup(grid.getDefinition().getGroup(axis, level), *groups[level]));
    }
    return success;
}

KTCode Builder::fillGridGroup(RDGridGroup& group, const GridGroup& old)
{
    group.backgroundColour = withoutFourthByte(old.backgroundColour);
    // A header or label is filled only if both today's group and the archived one have it;
    // otherwise it is passed over without an error.
    if (RDFieldObject* header = group.getHeaderFieldObject(); header && old.headerField) {
        fillFormats(*header, *old.headerField);
        TRY(fillFieldObject(*header, *old.headerField));
        header->setSize(old.headerField->getSize());
    }
    if (RDTextObject* label = group.getTotalLabel(); label && old.totalLabel) {
        fillFormats(*label, *old.totalLabel);
        TRY(fillTextObject(*label, *old.totalLabel));
        label->setSize(old.totalLabel->getSize());
    }
    return success;
}

KTCode Builder::fillCells(RDGridObjectDefinition& grid, const Grid& old)
{
    for (std::size_t column = 0; column < old.columns.size(); ++column) {
        // The cell at a crossing is the one that both the row and the column list. If the row
        // lists A and B and the column lists B and D, it is B. A plain index would fail where a
        // list leaves out cells of inactive groups.
        const std::unordered_set<const Cell*> ofColumn(
            old.columns[column]->cells.begin(), old.columns[column]->cells.end());
        for (std::size_t row = 0; row < old.rows.size(); ++row) {
            if (!grid.getCell(row, column))
                continue;
            const List<Cell>& ofRow = old.rows[row]->cells;
            const auto oldCell = std::ranges::find_if(ofRow, [&](const Cell* cell) { return ofColumn.contains(cell); });
            if (oldCell == ofRow.end())
                return refuseArchive();
            RDGridCell& cell = *grid.getCell(row, column);
            cell.margins = (*oldCell)->margins;
            cell.content.gaps = (*oldCell)->gaps;
            // Only takeCrossTab compares the numbers of objects, so for other grids the shorter
            // list sets the limit.
            for (std::size_t i = 0; i < std::min(cell.content.size(), (*oldCell)->objects.size()); ++i) {
                const FieldObject& oldObject = *(*oldCell)->objects[i];
                TRY(claim(oldObject));
                fillFormats(cell.content[i], oldObject);
                TRY(fillFieldObject(cell.content[i], oldObject));
                cell.content[i].RDFieldObject::setSize(oldObject.getSize());
            }
        }
    }
    return success;
}

// --- Charts

KTResult<std::unique_ptr<RDValueGridDefinitionBase>> Builder::createDetailValues(
    const DetailChartDefinition& old, const RDChartOptions& options)
{
    auto values = std::make_unique<RDDetailValueGridDefinition>(m_definition);
    values->setLayoutKind(old.settings.layoutKind);
    for (const Field* value : old.values) {
        // The summaries of such a chart may be in no list of the report.
        const auto* summary = findField(value) ? nullptr : castTo<Summary>(value);
        // A summary unknown to findField brings its own field and operation. Other values go
        // through getField, whose failure ends the build.
        if (summary)
            values->addSummary({.field = TRY(getField(summary->field)), .operation = summary->operation});
        else
            values->pendingValueSources.push_back(TRY(getField(value)));
    }
    values->showsTotals = options.isSinglePie() && old.values.size() > 1; // each value is a slice
    // A single pie with three values shows totals and gets no condition field; with one value it
    // shows none and takes the archived field.
    if (!values->showsTotals)
        values->pendingConditionField = findField(old.conditionField);
    return values;
}

KTResult<std::shared_ptr<RDChartDefinition>> Builder::createChartDefinition(const ChartDefinition& old)
{
    const RDOldChart& settings = old.settings;
    // The style comes first because its options decide whether a detail chart shows totals.
    std::shared_ptr<RDChartStyle> style = TRY(settings.createStyle(m_definition, [&](DSChartInterface& charts) {
        return charts.loadGraph(
            m_definition.getReportDocument(), old.streamNumber, DSChartInterface::Compression::implode, {});
    }));

    std::unique_ptr<RDValueGridDefinitionBase> values;
    // A definition that matches none of the derived kinds is taken as a chart on groups. The
    // cross-tab and cube cases look up grids that must be registered by now.
    if (const auto* ofDetails = castTo<DetailChartDefinition>(&old))
        values = TRY(createDetailValues(*ofDetails, style->options));
    else if (const auto* ofGrid = castTo<CrossTabChartDefinition>(&old))
        values = settings.createCrossTabValues(m_definition, findBuilt(m_crossTabs, ofGrid->crossTab));
    else if (const auto* ofCube = castTo<OlapChartDefinition>(&old))
        values = TRY(createOlapValues(*ofCube));
    else
        values = std::make_unique<RDGroupValueGridDefinition>(m_definition);
    return std::make_shared<RDChartDefinition>(m_definition, std::move(values), std::move(style));
}

// Copies of a chart name the same definition. Those on a cube go on sharing it; the others depend on their section.
Builder::ObjectResult Builder::createChart(RDSection& section, const Chart& old)
{
    if (!old.definition)
        return refuseArchive();
    // The first look-up inserts an empty pointer. For two copies of one definition, a cube chart
    // builds once, while another kind builds twice and overwrites the entry.
    std::shared_ptr<RDChartDefinition>& definition = m_chartDefinitions[old.definition];
    if (!definition || !castTo<OlapChartDefinition>(old.definition))
        definition = TRY(createChartDefinition(*old.definition));

    auto chart = std::make_unique<RDChartObject>(section, definition);
    chart->setChartSize(old.chartSize);
    if (chart->getValueGridKind() == RDValueGridKind::group)
        old.definition->settings.showGroups(*chart, findField(old.definition->summary));
    return chart;
}

} // namespace v5
