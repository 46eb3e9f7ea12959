/*
 * Holds the groups of an OLAP grid, one for each level on an axis, keeps them in step with the
 * view, and stores them. Neighbouring groups with the same dimension field form one dimension;
 * getDimensions finds these runs, and the search for dimensions, the level ranges and the check
 * against the view build on it. Page dimensions have no groups but conditions, which are added and
 * removed to match the view's pages. Pivoting, level ranges and verification need a view to be
 * set.
 */
#include "reportdef/olapgrid/RDOlapGridDefinition.h"

#include "cube/OlapSession.h"
#include "ktlib/archive/RecordType.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/fieldmgr/RDFieldReferences.h"
#include "reportdef/olap/OlapMembers.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

static constexpr std::uint16_t olapRecordVersion = 0x0700;

OlapAxisNumber toAxisNumber(RDGridAxis axis)
{
    return axis == RDGridAxis::rows ? OlapAxisNumber::rows : OlapAxisNumber::columns;
}

// --- Groups

RDOlapGridGroup::RDOlapGridGroup(RDGridObject& grid, RDGridAxis axis, RDOlapGenerationFieldDefinition* field)
    : RDGridGroup(grid, axis)
{
    m_condition.field.set(field);
}

RDOlapGridGroup::~RDOlapGridGroup() = default;

// Null when the group has no field, which also happens after the field has gone away.
RDOlapDimensionFieldDefinition* RDOlapGridGroup::getDimensionField() const
{
    return m_condition.field ? m_condition.field->getDimensionField() : nullptr;
}

// True when a deeper level of the same dimension follows. If groups 0 to 2 are the levels of one
// dimension, 0 and 1 are total groups and 2 isn't. The index is tested first, so the last group
// never asks for one behind it.
bool RDOlapGridGroup::isTotalGroup() const
{
    const auto& definition = static_cast<const RDOlapGridDefinition&>(getGrid().getDefinition());
    return getIndex() + 1 < definition.getNLevels(getAxis())
        && definition.getGroup(getAxis(), getIndex() + 1).getDimensionField() == getDimensionField();
}

// Drops the pointer before the field is gone. Other changes, and other senders, are ignored.
void RDOlapGridGroup::Condition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    if (change.code == KTChange::goingAway && &sender == field.get())
        field.set(nullptr);
}

KTRecordLayout RDOlapGridGroup::Condition::layout()
{
    static constexpr KTRecordField fields[] = {fieldReference<&Condition::field>("field")};
    return {RecordType::olapCondition, olapRecordVersion, 1, fields, {}, RecordType::endOfOlapCondition};
}

KTRecordLayout RDOlapGridGroup::getLayout() const
{
    using Group = RDOlapGridGroup;
    static constexpr KTRecordField fields[] = {byHand<&Group::storeGroupRecord, &Group::loadGroupRecord>("group")};
    static constexpr KTRecordField parts[] = {byHand<&Group::storeComponents, &Group::loadComponents>("components")};
    // Rows and columns differ only in their record types; the contents are the same.
    if (getAxis() == RDGridAxis::rows)
        return {RecordType::olapRow, olapRecordVersion, 1, fields, parts, RecordType::endOfOlapRow};
    return {RecordType::olapColumn, olapRecordVersion, 1, fields, parts, RecordType::endOfOlapColumn};
}

KTCode RDOlapGridGroup::store(KTRecordArchive& archive) const { return storeRecord(archive, getLayout(), this); }

KTCode RDOlapGridGroup::load(KTRecordArchive& archive) { return loadRecord(archive, getLayout(), this); }

KTCode RDOlapGridGroup::storeComponents(KTRecordArchive& archive) const
{
    TRY(storeRecord(archive, m_condition));
    return storeHeaderObjects(archive);
}

// Reads in the order of storeComponents: the condition, then the header objects.
KTCode RDOlapGridGroup::loadComponents(KTRecordArchive& archive)
{
    TRY(loadRecord(archive, m_condition));
    return loadHeaderObjects(archive, 0);
}

// --- The definition

RDOlapGridObject& RDOlapGridDefinition::getGridObject() const { return static_cast<RDOlapGridObject&>(m_grid); }

RDOlapGridGroup& RDOlapGridDefinition::getGroup(RDGridAxis axis, std::size_t level) const
{
    return static_cast<RDOlapGridGroup&>(RDGridObjectDefinition::getGroup(axis, level));
}

std::unique_ptr<RDGridGroup> RDOlapGridDefinition::createGroup(RDGridAxis axis)
{
    return std::make_unique<RDOlapGridGroup>(m_grid, axis);
}

bool RDOlapGridDefinition::usesReportFields() const
{
    return !fieldLinks.empty()
        || std::ranges::any_of(qualifyConditions, &RDOlapGridQualifyDimCondition::usesMemberFields);
}

// Looks at the column groups alone. The conversion resets their selections, so a converted grid
// answers false.
bool RDOlapGridDefinition::isInOlderForm() const
{
    return std::ranges::any_of(getGroups(RDGridAxis::columns),
        [](const auto& group) { return static_cast<const RDOlapGridGroup&>(*group).selection != nullptr; });
}

// Style, view, links and groups have to turn together, or the groups would no longer fit the axes
// of the view.
KTCode RDOlapGridDefinition::pivot()
{
    m_grid.style.transpose();
    view->exchangeAxes();
    for (const auto& link : fieldLinks)
        link->axis = link->isOnRows() ? RDOlapGridFieldLink::Axis::columns : RDOlapGridFieldLink::Axis::rows;
    return RDGridObjectDefinition::pivot();
}

// --- Dimensions

std::vector<RDOlapGridDefinition::Dimension> RDOlapGridDefinition::getDimensions(RDGridAxis axis) const
{
    std::vector<Dimension> dimensions;
    for (std::size_t level = 0; level < getNLevels(axis); ++level) {
        RDOlapDimensionFieldDefinition* field = getGroup(axis, level).getDimensionField();
        // A new run starts where the field differs from that of the group before. Fields A, A, B
        // give A from 0 with 2 groups and B from 2 with 1. If A came again after B, it would be a
        // dimension of its own.
        if (dimensions.empty() || dimensions.back().field != field)
            dimensions.push_back({field, level, 0});
        ++dimensions.back().groupCount;
    }
    return dimensions;
}

std::optional<RDOlapGridDefinition::Dimension> RDOlapGridDefinition::findDimension(
    RDGridAxis axis, const OlapDimension& ofView) const
{
    for (const Dimension& dimension : getDimensions(axis)) {
        // Groups that have lost their field can't be matched and are passed over.
        if (dimension.field && ofView.isNamed(dimension.field->getKey()))
            return dimension;
    }
    return {};
}

std::size_t RDOlapGridDefinition::getFirstLevelOfLastDimension(RDGridAxis axis) const
{
    // An axis without groups has no last dimension to ask, so it gives 0. For the fields A, A, B
    // the result is 2.
    return getNLevels(axis) == 0 ? 0 : getDimensions(axis).back().firstGroup;
}

std::optional<OlapLevels> RDOlapGridDefinition::findLevelRange(RDGridAxis axis, const KTString& name) const
{
    // Empty if the view lacks the dimension, if it isn't on this axis, or if its groups have no
    // range.
    const OlapDimension* ofView = view->findDimension(name);
    const std::optional<Dimension> dimension = ofView ? findDimension(axis, *ofView) : std::nullopt;
    const RDOlapLevelRange* range = dimension ? getGroup(axis, dimension->firstGroup).levelRange.get() : nullptr;
    if (!range)
        return {};
    return OlapLevels {
        static_cast<std::uint16_t>(range->smallestLevel), static_cast<std::uint16_t>(range->largestLevel)};
}

// The groups of a dimension must hold the very same range object; equal numbers in separate
// objects don't count. A grid without groups passes.
bool RDOlapGridDefinition::hasLevelRanges() const
{
    for (const RDGridAxis axis : bothAxes) {
        for (const Dimension& dimension : getDimensions(axis)) {
            const auto& range = getGroup(axis, dimension.firstGroup).levelRange;
            for (std::size_t i = 0; i < dimension.groupCount; ++i) {
                if (!range || getGroup(axis, dimension.firstGroup + i).levelRange != range)
                    return false;
            }
        }
    }
    return true;
}

// If the cube lacks one of the dimensions, no group keeps a range.
KTCode RDOlapGridDefinition::buildLevelRanges()
{
    // Complete ranges are kept and not read again from the cube.
    if (hasLevelRanges())
        return success;
    std::vector<std::shared_ptr<RDOlapLevelRange>> ranges; // by group
    for (const RDGridAxis axis : bothAxes) {
        for (const Dimension& dimension : getDimensions(axis)) {
            // Leaving a dimension out makes the list shorter than the list of groups, which the
            // comparison below notices.
            if (!dimension.field || !view->findDimension(dimension.field->getKey()))
                continue;
            const OlapLevels levels = TRY(getLevelRange(*view, dimension.field->getKey()));
            // Puts the same pointer into each new place, so the groups of one dimension share
            // their range.
            ranges.resize(ranges.size() + dimension.groupCount,
                std::make_shared<RDOlapLevelRange>(RDOlapLevelRange {levels.smallest, levels.largest}));
        }
    }
    const std::vector<RDGridGroup*> groups = getAllGroups();
    // Ranges and groups are matched by position, so getAllGroups has to list the axes in the order
    // of bothAxes.
    for (std::size_t i = 0; i < groups.size(); ++i)
        static_cast<RDOlapGridGroup*>(groups[i])->levelRange = ranges.size() == groups.size() ? ranges[i] : nullptr;
    return success;
}

// --- Following the view

KTResult<bool> RDOlapGridDefinition::addMissingConditions()
{
    const std::size_t before = qualifyConditions.size();
    for (const OlapDimension& dimension : view->getAxis(OlapAxisNumber::pages).dimensions) {
        if (!findQualifyConditionByName(qualifyConditions, dimension.name)) {
            qualifyConditions.push_back(TRY(RDOlapGridQualifyDimCondition::createForProviderDimension(
                *view, dimension, m_grid.getReport()->getFieldManager(), cubeInfo)));
        }
    }
    // True if at least one condition was added; existing ones are never replaced here.
    return qualifyConditions.size() > before;
}

KTResult<RDOlapVerification> RDOlapGridDefinition::verifyAgainstView()
{
    auto isOn = [&](OlapAxisNumber axis, const RDOlapDimensionFieldDefinition* field) {
        // A dimension counts as present only if its field exists, the view has it on the expected
        // axis, and the session still knows it. One that has moved to another axis is therefore
        // missing here.
        const std::optional<OlapView::Place> place = field ? view->locate(field->getKey()) : std::nullopt;
        return place && place->axis == axis && view->getSession()->findDimension(field->getKey());
    };
    const bool hasNewConditions = TRY(addMissingConditions());
    RDOlapVerification result;
    for (const RDGridAxis axis : bothAxes) {
        for (const Dimension& dimension : getDimensions(axis))
            result.lacksDimension |= !isOn(toAxisNumber(axis), dimension.field);
    }
    auto isGone = [&](const auto& condition) { return !isOn(OlapAxisNumber::pages, condition->getDimensionField()); };
    // Runs after the missing conditions were added, so a new one is removed again if the session
    // doesn't know its dimension.
    result.lostPageDimension = std::erase_if(qualifyConditions, isGone) > 0;
    if (hasNewConditions || result.lostPageDimension)
        m_grid.changed(KTChange::dimensionsChanged);
    return result;
}

// --- Cells

static constexpr KTRecordLayout olapCellEnd {RecordType::endOfOlapCell, olapRecordVersion, 0};

KTCode RDOlapGridDefinition::storeCell(KTRecordArchive& archive, const RDGridCell& cell) const
{
    const bool hasObject = cell.content.size() > 0;
    TRY(archive.startRecord(RecordType::olapCell, olapRecordVersion, 1));
    TRY(cell.store(archive));
    // Tells loadCell whether an object follows the cell's record. Only the first object of the
    // content is stored.
    TRY(archive.store(hasObject));
    TRY(archive.endRecord());
    if (hasObject)
        TRY(cell.content[0].store(archive));
    return storeRecord(archive, olapCellEnd, this);
}

KTCode RDOlapGridDefinition::loadCell(KTRecordArchive& archive, RDGridCell& cell)
{
    std::uint16_t version = olapRecordVersion;
    std::uint32_t length = 0;
    bool hasObject = false;
    TRY(archive.loadNextRecordHeader(RecordType::olapCell, version, RecordType::endOfDocument, length));
    TRY(cell.load(archive, *this));
    TRY(archive.load(hasObject));
    // Moves past whatever is left of the record, so the next read starts at the object or at the
    // end record.
    TRY(archive.skipRestOfRecord(0, length));
    if (hasObject) {
        auto object = std::make_unique<RDFieldObjectInCrossTab>(m_grid);
        // The object joins the cell only after it has loaded; after a failure it is destroyed and
        // the cell stays without it.
        TRY(m_grid.loadContained(archive, *object));
        cell.content.add(std::move(object));
    }
    return loadRecord(archive, olapCellEnd, this);
}
