/*
 * Rebuilds OLAP grids, and the values of charts on cubes, from their archived forms.
 * createOlapGrids fills each grid completely before any chart is built, because createOlapValues
 * refreshes a chart from the finished grid. Cubes, dimensions and page conditions are resolved by
 * small helpers that grids and charts share, with m_cubes keeping one result for each archived
 * cube. Finished grids wait in m_unplacedOlapGrids until their section takes them.
 */
#include "older/version5/Builder.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

namespace v5 {

// --- Cubes, fields and conditions

KTResult<std::shared_ptr<RDOlapCubeInfo>> Builder::getCube(const Cube* old)
{
    constexpr std::size_t mostCubes = UINT8_MAX; // one for each grid that a report can have
    // A missing cube is no error here: the caller gets an empty pointer and goes on.
    if (!old)
        return std::shared_ptr<RDOlapCubeInfo>();
    std::shared_ptr<RDOlapCubeInfo>& cube = m_cubes[old];
    // The look-up has already inserted the entry, so the size includes this cube. The 255th
    // distinct cube still passes and the 256th is refused; a cube met again adds no entry.
    if (m_cubes.size() > mostCubes)
        return refuseArchive();
    if (!cube)
        cube = m_definition.getCubeManager().addOrFindCube(old->info);
    return cube;
}

KTResult<RDOlapDimensionFieldDefinition*> Builder::getDimensionField(const DimensionField* old)
{
    if (!old)
        return refuseArchive();
    RDOlapDimensionFieldDefinition& field =
        getOrCreateOlapDimensionField(m_fieldManager, TRY(getCube(old->cube)), {old->dimensionName});
    field.setNames(old->dimensionName, {}); // only the cube knows the unique name
    return &m_heldFields.hold(field);
}

KTResult<std::unique_ptr<RDOlapGridQualifyDimCondition>> Builder::createPageCondition(const PageCondition& old)
{
    TRY(claim(old));
    RDOlapDimensionFieldDefinition* dimension = TRY(getDimensionField(old.dimension));
    auto condition = std::make_unique<RDOlapGridQualifyDimCondition>(*dimension, old.memberName);
    std::vector<RDFieldDefinition*> fields;
    for (const Field* field : old.memberFields)
        fields.push_back(TRY(getField(field)));
    // A condition without member fields rests on the member name alone, and setMemberFields is not
    // called with an empty list.
    if (!fields.empty())
        condition->setMemberFields(fields);
    return condition;
}

// --- Grids

KTCode Builder::createOlapGrids()
{
    for (const Section* section : m_sectionOrder) {
        for (const Object* object : section->objects) {
            const auto* old = castTo<OlapGrid>(object);
            if (!old || m_olapGrids.contains(old))
                continue;
            std::unique_ptr<RDOlapGridObject> grid = TRY(RDOlapGridObject::createEmpty(*m_sections.at(section)));
            TRY(fillOlapGrid(*grid, *old));
            // The grid is registered only once it is filled, so a look-up cannot find a half-built
            // one.
            m_olapGrids[old] = grid.get();
            m_unplacedOlapGrids[old] = std::move(grid);
        }
    }
    return success;
}

// The cube stays closed. The groups keep their selections, and the view stays empty, until the grid is bound to it.
KTCode Builder::fillOlapGrid(RDOlapGridObject& grid, const OlapGrid& old)
{
    RDOlapGridDefinition& definition = grid.getDefinition();
    definition.cubeInfo = TRY(getCube(old.cube));
    definition.view = std::make_shared<OlapView>();
    definition.qualifiesDimensions = old.qualifiesDimensions;
    for (const PageCondition* condition : old.conditions)
        definition.qualifyConditions.push_back(TRY(createPageCondition(*condition)));

    TRY(grid.getLabelsObject().applySettings({.layoutMode = RDOlapGridSectionHeadingObject::LayoutMode::hidden}, {}));

    TRY(claimCells(old));
    // Groups have to be inserted before fillGrid, which addresses them by axis and level. A group
    // of another kind turns into null in the cast, and addOlapGroup refuses it.
    for (const RDGridAxis axis : bothAxes) {
        for (const GridGroup* group : old.getGroups(axis))
            TRY(addOlapGroup(grid, axis, castTo<OlapGroup>(group)));
    }
    auto showsValues = [](const GridGroup* row) {
        return std::ranges::any_of(row->cells, [](const Cell* cell) { return !cell->objects.empty(); });
    };
    // One archived cell with an object is enough to add the summary field; if all cells are empty,
    // none is added. This comes before fillGrid so that the cells have content to take the
    // archived formats.
    if (!definition.getCells().empty() && std::ranges::any_of(old.rows, showsValues))
        TRY(definition.addSummarizedField(m_heldFields.hold(getOlapGridSummaryField(m_fieldManager))));
    return fillGrid(grid, old);
}

KTCode Builder::addOlapGroup(RDOlapGridObject& grid, RDGridAxis axis, const OlapGroup* old)
{
    if (!old || !old->field)
        return refuseArchive();
    TRY(claim(*old));
    RDOlapDimensionFieldDefinition* dimension = TRY(getDimensionField(old->field->dimension));
    RDOlapGenerationFieldDefinition& field = getOrCreateOlapGenerationField(*dimension, old->field->level);
    // An empty archived name leaves the name that the level field already has.
    if (!old->field->name.isEmpty())
        field.setName(old->field->name);
    auto group = std::make_unique<RDOlapGridGroup>(grid, axis, &field);
    group->isActive = old->isActive;
    if (old->selection)
        group->selection = old->selection->selection;
    return grid.getDefinition().insertGroup(std::move(group));
}

// --- Charts

KTResult<std::unique_ptr<RDValueGridDefinitionBase>> Builder::createOlapValues(const OlapChartDefinition& old)
{
    auto values = std::make_unique<RDOlapValueGridDefinition>(m_definition);
    values->setLayoutKind(old.settings.layoutKind);
    values->usesSecondCondition = old.settings.hasSecondCondition();
    values->valueKind = old.valueKind;
    values->storedNames = old.names;
    for (const PageCondition* condition : old.conditions)
        values->qualifications.push_back(TRY(createPageCondition(*condition)));
    // A chart whose grid is not found keeps the archived settings alone. Otherwise the grid must
    // be set before the refresh, which reads from it.
    if (RDOlapGridObject* grid = findBuilt(m_olapGrids, old.grid)) {
        values->setGridObject(grid);
        TRY(values->refreshFromGrid()); // which chooses its dimensions
    }
    return values;
}

} // namespace v5
