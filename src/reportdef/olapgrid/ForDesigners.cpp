// What waits for a designer of reports: nothing else calls these functions.

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/olapgrid/RDOlapGridConversion.h"
#include "reportdef/olapgrid/RDOlapGridDefinition.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

#include <ranges>

// Starts from the largest shown level, or from 0 if no levels are set. A selected member counts at
// its own level, an opened one a level deeper, where its children appear. With shown levels up to
// 1, a selected member at level 1 and an opened one at level 2, the result is 3.
static KTResult<int> findDeepestShownLevel(const OlapView& view, const OlapDimension& dimension)
{
    int deepest = dimension.shownLevels ? dimension.shownLevels->largest : 0;
    for (const KTString& member : dimension.selected)
        deepest = std::max(deepest, TRY(getLevelNumberOfNamedMember(view, dimension.name, member)));
    for (const KTString& member : dimension.opened)
        deepest = std::max(deepest, TRY(getLevelNumberOfNamedMember(view, dimension.name, member)) + 1);
    return deepest;
}

// Needs a dimension that stands in the view itself, not a copy, because its address is compared
// below. One group is made for each level, from the smallest to the largest.
KTCode RDOlapGridDefinition::addDimension(RDGridAxis axis, const OlapDimension& dimension, Levels wanted)
{
    OlapLevels levels = TRY(getLevelRange(*view, dimension.name));
    if (wanted == Levels::shown) {
        // An opened member on the cube's lowest level would give one level too many: if the cube
        // ends at 3, the 4 found becomes 3.
        levels.largest = static_cast<std::uint16_t>(
            std::clamp<int>(TRY(findDeepestShownLevel(*view, dimension)), levels.smallest, levels.largest));
    }
    const RDFieldHold<RDOlapDimensionFieldDefinition> field(
        &getOrCreateOlapDimensionField(m_grid.getReport()->getFieldManager(), cubeInfo, dimension));
    for (int level = levels.smallest; level <= levels.largest; ++level) {
        auto group = std::make_unique<RDOlapGridGroup>(
            m_grid, axis, &getOrCreateOlapGenerationField(*field, static_cast<std::int16_t>(level)));
        group->isActive = &dimension == &view->getAxis(toAxisNumber(axis)).dimensions.front();
        TRY(insertGroup(std::move(group)));
    }
    return success;
}

KTCode RDOlapGridDefinition::addDimensionsOfView(Levels levels)
{
    for (const RDGridAxis axis : bothAxes) {
        // Reversed, because the view starts with the innermost dimension and the groups are kept
        // from the outermost inwards.
        for (const OlapDimension& dimension : std::views::reverse(view->getAxis(toAxisNumber(axis)).dimensions))
            TRY(addDimension(axis, dimension, levels));
    }
    if (!getCells().empty())
        TRY(addSummarizedField(getOlapGridSummaryField(m_grid.getReport()->getFieldManager())));
    // The ranges come last because they are handed out over the complete list of groups.
    TRY(addMissingConditions());
    return buildLevelRanges();
}

KTResult<std::unique_ptr<RDOlapGridObject>> RDOlapGridObject::create(
    RDSection& section, const RDOlapCubeInfo& cube, std::shared_ptr<OlapView> view, Levels levels)
{
    if (!view)
        return KTRStoreError(codes::notSupported);
    std::unique_ptr<RDOlapGridObject> grid = TRY(createEmpty(section));
    grid->m_objectFormat.change().canGrow = true;
    grid->m_objectFormat.change().keepTogether = false;
    grid->style.totalsFirst = {true, true};

    RDOlapGridDefinition& definition = grid->getDefinition();
    // Cube and view must be in place before the grid is bound, and it is bound before levels are
    // asked for. After a failure the half-built grid is destroyed with its pointer.
    definition.cubeInfo = grid->getReport()->getCubeManager().addOrFindCube(cube);
    definition.view = std::move(view);
    TRY(grid->bindToCube());
    TRY(definition.addDimensionsOfView(levels));
    TRY(grid->showLabels());
    return grid;
}

KTCode RDOlapGridObject::pivot()
{
    // Binding moves the selections of an older grid into the view, so they are there when the axes
    // change places.
    TRY(bindToCube());
    TRY(m_definition->pivot());
    changed(KTChange::axesExchanged);
    return success;
}

KTCode RDOlapGridObject::showLabels(const RDOlapGridSectionHeadingObject::Settings& settings)
{
    // The names are copied before binding, so conditions that binding might add or drop don't
    // alter this list.
    std::vector<KTString> dimensions;
    for (const auto& condition : m_definition->qualifyConditions)
        dimensions.push_back(condition->getLookupName());
    TRY(bindToCube());
    TRY(m_labels->applySettings(settings, dimensions));
    layout();
    return success;
}
