/*
 * Gives a new OLAP grid its id, binds its view to the cube, describes its dimensions to charts and
 * computes its rectangle. The definition holds the cube, the view and the groups, while the labels
 * object stands for the page dimensions; the grid owns both. Verification and the access for
 * charts go through bindToCube first, which also brings an older grid into the present form.
 * Layout arranges the labels before the grid, because their room shifts it. Questions about a
 * contained object go to the labels if it is theirs, and otherwise to the base class.
 */
#include "reportdef/olapgrid/RDOlapGridObject.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/definition.h"
#include "messages/ktlib.h"
#include "messages/olap.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/olap/OlapViews.h"
#include "reportdef/olapgrid/RDOlapGridConversion.h"
#include "reportdef/report/RDObjectPath.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

RDOlapGridObject::RDOlapGridObject(RDSection* section)
    : RDGridObject(section)
    , m_definition(std::make_unique<RDOlapGridDefinition>(*this))
    , m_labels(std::make_unique<RDOlapGridSectionHeadingObject>(*this))
    , m_recordType(RecordType::olapGrid)
{
}

RDOlapGridObject::~RDOlapGridObject()
{
    // Sent from the body, while the definition and the labels still exist; dependents may look at
    // them a last time.
    changed(KTChange::goingAway);
    if (m_listedIn)
        std::erase((*m_listedIn).olapGrids, this);
}

// Needs a report, and an id that is already final, since others look for free ids in this list.
// The report is remembered so that the destructor takes the grid out of the same list, whatever
// its section is by then.
void RDOlapGridObject::enterReport()
{
    m_listedIn = getReport();
    (*m_listedIn).olapGrids.push_back(this);
}

KTResult<std::unique_ptr<RDOlapGridObject>> RDOlapGridObject::createEmpty(RDSection& section)
{
    auto grid = std::make_unique<RDOlapGridObject>(&section);
    RDReportDefinition* report = grid->getReport();
    int id = 1;
    // Takes the lowest free id: with 1, 2 and 4 in use it stops at 3. The new grid is not listed
    // yet, so it doesn't count itself. With 1 to 255 in use it reaches 256, which no longer fits
    // the id's byte.
    while (report && std::ranges::count(report->olapGrids, id, &RDOlapGridObject::getGridId) > 0)
        ++id;
    if (!report || id > UINT8_MAX)
        return KTRStoreError(codes::notSupported);
    grid->m_gridId = static_cast<std::uint8_t>(id);
    grid->fitsNames = true;
    grid->enterReport();
    return grid;
}

KTString RDOlapGridObject::getDefaultToolTip() const { return KTString::fromStringTable(codes::olapGridToolTip); }

// --- The cube

KTCode RDOlapGridObject::bindToCube()
{
    if (!m_definition->cubeInfo || !m_definition->view)
        return KTRStoreError(codes::olapCubeUnavailable);
    const bool isNewSession = TRY(bindViewToCube(*m_definition->cubeInfo, *m_definition->view));
    // A repeated call ends here, unless the session is new, the last binding stopped halfway or
    // the groups still hold selections to be moved.
    if (m_isBound && !isNewSession && !isInOlderForm())
        return success;
    // Cleared before the steps that can fail. Otherwise a failure after an earlier success would
    // go unnoticed by the next call, whose session is no longer new.
    m_isBound = false;
    TRY(applyOlapGridDefinitionToView(*m_definition));
    completeDimensionNames();
    TRY(m_definition->buildLevelRanges());
    m_isBound = true;
    return success;
}

// The fields of older files have no unique names.
void RDOlapGridObject::completeDimensionNames()
{
    // Fields with a unique name keep it. One whose key the view doesn't know stays unnamed, which
    // is no error.
    auto complete = [&](RDOlapDimensionFieldDefinition* field) {
        if (!field || !field->getUniqueName().isEmpty())
            return;
        if (const OlapDimension* dimension = m_definition->view->findDimension(field->getKey()))
            field->setNames(dimension->name, dimension->getUniqueName());
    };
    for (const RDGridAxis axis : bothAxes)
        std::ranges::for_each(m_definition->getDimensions(axis), complete, &RDOlapGridDefinition::Dimension::field);
    std::ranges::for_each(m_definition->qualifyConditions, complete, &RDOlapGridQualifyDimCondition::getDimensionField);
}

KTResult<std::shared_ptr<OlapView>> RDOlapGridObject::getBoundView()
{
    TRY(bindToCube());
    return m_definition->view;
}

KTResult<RDOlapVerification> RDOlapGridObject::verifyAgainstCube()
{
    TRY(bindToCube());
    // The view's page dimensions are put right first, because the definition then makes its
    // conditions follow them. The labels come after the conditions, and the layout last, since it
    // depends on the room of the labels.
    m_definition->view->removeUnknownPageDimensions();
    m_definition->view->addMissingDimensions();
    const RDOlapVerification result = TRY(m_definition->verifyAgainstView());
    TRY(m_labels->refreshFromGrid());
    layout();
    return result;
}

// --- For charts

std::vector<RDOlapDimension> RDOlapGridObject::describeDimensions(RDGridAxis axis) const
{
    std::vector<RDOlapDimension> result;
    for (const RDOlapGridDefinition::Dimension& dimension : m_definition->getDimensions(axis)) {
        RDOlapDimension& described = result.emplace_back();
        described.name = dimension.field ? dimension.field->getDimensionName() : KTString();
        // The groups of a dimension share their range, so the first one speaks for all. Without a
        // range both limits stay 0.
        if (const auto& range = m_definition->getGroup(axis, dimension.firstGroup).levelRange) {
            described.lowest = static_cast<std::uint16_t>(range->smallestLevel);
            described.highest = static_cast<std::uint16_t>(range->largestLevel);
        }
    }
    // The definition lists from the outermost inwards, but charts expect the innermost first.
    std::ranges::reverse(result);
    return result;
}

// Older charts name no dimensions, and count their levels from the first one that the grid shows.
void RDOlapGridObject::chooseChartDimensions(RDOlapGridConditions& conditions) const
{
    using enum RDOlapGridConditions::Layout;
    auto findSelection = [&](RDGridAxis axis, std::size_t index) -> const RDOlapDimensionSelection* {
        const auto dimensions = m_definition->getDimensions(axis);
        return index < dimensions.size() ? m_definition->getGroup(axis, dimensions[index].firstGroup).selection.get()
                                         : nullptr;
    };
    const RDGridAxis axis =
        conditions.layout == rows || conditions.layout == rowsThenColumns ? RDGridAxis::rows : RDGridAxis::columns;
    // Stays null for any other layout, which clears both names and both values below.
    std::array<const RDOlapDimensionSelection*, 2> chosen {};
    if (conditions.layout == rows || conditions.layout == columns)
        chosen = {findSelection(axis, 0), conditions.usesSecondCondition ? findSelection(axis, 1) : nullptr};
    else if (conditions.layout == rowsThenColumns || conditions.layout == columnsThenRows)
        chosen = {findSelection(axis, 0), findSelection(otherAxis(axis), 0)};

    // The loop overwrites names and values in place. If the old names are A, B and the chosen ones
    // B, A, the value of A is gone by the second pass and can only be found in this copy.
    const RDOlapGridConditions before = conditions;
    for (std::size_t i = 0; i < chosen.size(); ++i) {
        conditions.dimensionNames[i] = chosen[i] ? chosen[i]->dimensionName : KTString();
        conditions.values[i] = 0;
        if (!chosen[i] || conditions.valueKind == RDOlapGridConditions::asShown)
            continue;
        conditions.values[i] = static_cast<std::uint16_t>(chosen[i]->firstLevel);
        // The old value counts from the first shown level: with firstLevel 2 and an old value of 1
        // the result is 3. A dimension that had no condition before gets its first level.
        if (const auto* old = std::ranges::find(before.dimensionNames, chosen[i]->dimensionName);
            old != before.dimensionNames.end())
            conditions.values[i] += before.values[static_cast<std::size_t>(old - before.dimensionNames.begin())];
    }
}

// --- Layout

void RDOlapGridObject::layout()
{
    if (isFormatting())
        return;
    m_labels->layoutLines();
    // The base class works on the object's own size, so for its layout this is the grid alone; the
    // room for the labels is added again below.
    RDReportObject::setSize(m_gridSize); // which stays if there are no rows or no columns
    RDGridObject::layout();
    m_gridSize = getSize();

    const TwipSize offset = getGridOffset();
    const TwipRect labels = m_labels->isShown() ? m_labels->getRectWithBorder() : TwipRect();
    // The labels can reach further than the grid. A grid 3000 wide at offset 200 needs 3200, but
    // labels 3500 wide make it 3500.
    RDReportObject::setSize({std::max(toTwips(RDGridLength {m_gridSize.width} + offset.width), labels.width()),
        std::max(toTwips(RDGridLength {m_gridSize.height} + offset.height), labels.height())});
}

RDGridLength RDOlapGridObject::getIndentedExtent(
    RDGridAxis axis, const RDOlapGridDefinition::Dimension& dimension) const
{
    RDGridLength extent = 0;
    // The deepest level need not decide. With an indent of 200, fields of 1500, 1000 and 1100
    // reach 1500, 1200 and 1500, so the extent is 1500.
    for (std::size_t i = 0; i < dimension.groupCount; ++i) {
        const RDGridLength indent = static_cast<RDGridLength>(i) * style.labelIndent[axis];
        extent =
            std::max(extent, indent + m_definition->getGroup(axis, dimension.firstGroup + i).getHeaderFieldExtent());
    }
    return extent;
}

// With indented labels each dimension has one band for all its levels.
RDGridLength RDOlapGridObject::getLabelExtent(RDGridAxis axis) const
{
    using enum RDGridLine;
    if (!style.indentLabels[axis])
        return RDGridObject::getLabelExtent(axis);
    const Twips between = getLineWidth(forAxis(axis, rowLabelsVertical));
    // One line is taken off in advance because the loop adds one for each dimension, though they
    // only lie between them. Outer lines of 20, inner ones of 10 and dimensions of 1000 and 800
    // give 30 + 1010 + 810 = 1850.
    RDGridLength extent = RDGridLength {getLineWidth(forAxis(axis, rowLabelsLeft))}
        + getLineWidth(forAxis(axis, rowLabelsRight)) - between;
    for (const RDOlapGridDefinition::Dimension& dimension : m_definition->getDimensions(axis))
        extent += getIndentedExtent(axis, dimension) + between;
    return extent;
}

// --- The labels

bool RDOlapGridObject::resizeObject(RDReportObject& object, TwipSize size)
{
    if (&object != m_labels.get() && !m_labels->containsObject(object))
        return RDGridObject::resizeObject(object, size);
    // The labels take the change in size, not the new size. Everything is laid out again because
    // their room moves the grid.
    m_labels->resizeBy(object, {size.width - object.getWidth(), size.height - object.getHeight()});
    layout();
    return true;
}

bool RDOlapGridObject::containsObject(const RDReportObject& object) const
{
    return RDGridObject::containsObject(object) || &object == m_labels.get() || m_labels->containsObject(object);
}

// The path of a label holds its index, where that of a cell has an object's.
static constexpr std::size_t labelIndexInPath = 2;

bool RDOlapGridObject::getPathOfContainedObject(const RDReportObject& object, RDObjectPath& path) const
{
    const std::optional<std::size_t> index = m_labels->findLabelIndex(object);
    if (!index && &object != m_labels.get())
        return RDGridObject::getPathOfContainedObject(object, path);
    path.isOfLabels = true;
    // The labels object itself has no index and is marked with none, which getContainedObjectAt
    // turns back into it.
    path.inner[labelIndexInPath] = static_cast<std::uint16_t>(index.value_or(RDObjectPath::none));
    return true;
}

RDReportObject* RDOlapGridObject::getContainedObjectAt(const RDObjectPath& path) const
{
    if (!path.isOfLabels)
        return RDGridObject::getContainedObjectAt(path);
    const std::size_t index = path.inner[labelIndexInPath];
    if (index == RDObjectPath::none)
        return m_labels.get();
    return index < m_labels->getElements().size() ? m_labels->getElements()[index]->label.get() : nullptr;
}

KTCode RDOlapGridObject::setSection(RDSection* section)
{
    TRY(RDGridObject::setSection(section));
    return m_labels->setSection(section);
}

void RDOlapGridObject::visitConditionFormulas(RDFieldVisit& visit) const
{
    RDGridObject::visitConditionFormulas(visit);
    for (const auto& condition : m_definition->qualifyConditions)
        condition->visitFields(visit);
    m_labels->visitConditionFormulas(visit);
}

void RDOlapGridObject::propagateRefresh()
{
    RDGridObject::propagateRefresh();
    m_labels->propagateRefresh();
}

KTCode RDOlapGridObject::finishLoading()
{
    TRY(RDGridObject::finishLoading());
    // Needs no cube, so a grid whose file named none is laid out as well.
    layout();
    return m_definition->cubeInfo ? addSelectedMembersToGroups(*m_definition) : success;
}
