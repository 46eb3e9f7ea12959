/*
 * Implements the fields for OLAP data: dimensions of a cube, levels of a dimension and the value
 * of a cell. The getOrCreate functions search the manager's fields first and add a new one only if
 * none fits, so callers share one field for the same thing. In records, a dimension refers to its
 * cube and a level to its dimension by index, so the cubes must be known before the dimensions are
 * loaded, and the dimensions before the levels.
 */
#include "reportdef/fieldmgr/RDOlapFieldDefinitions.h"

#include "cube/OlapView.h"
#include "ktlib/archive/RecordType.h"
#include "messages/olap.h"
#include "reportdef/fieldmgr/RDFieldManager.h"
#include "reportdef/olap/OlapTexts.h"
#include "reportdef/olap/RDOLAPCubeManager.h"
#include "reportdef/report/RDRecordFields.h"

// --- Dimensions

RDOlapDimensionFieldDefinition::RDOlapDimensionFieldDefinition(
    RDFieldManager* manager, std::shared_ptr<RDOlapCubeInfo> cube)
    : RDOlapFieldDefinition(manager)
    , m_cube(std::move(cube))
{
}

void RDOlapDimensionFieldDefinition::setNames(const KTString& dimensionName, const KTString& uniqueName)
{
    m_dimensionName = dimensionName;
    m_uniqueName = uniqueName;
    setName(dimensionName);
}

std::uint16_t RDOlapDimensionFieldDefinition::getCubeIndex() const
{
    return getReport()->getCubeManager().getIndexOf(m_cube.get());
}

void RDOlapDimensionFieldDefinition::setCubeIndex(std::uint16_t index)
{
    // The cube is shared with other holders, so it lives at least as long as this field refers to
    // it.
    m_cube = getReport()->getCubeManager().getCube(index);
}

KTRecordLayout RDOlapDimensionFieldDefinition::getLayout() const
{
    using Field = RDOlapDimensionFieldDefinition;
    static constexpr KTRecordField fields[] = {
        baseRecord<Field, RDFieldDefinition>("field"),
        stored<&Field::m_dimensionName>("dimensionName"),
        exchanged<&Field::getCubeIndex, &Field::setCubeIndex>("cube"),
        stored<&Field::m_uniqueName>("uniqueName"),
    };
    return {RecordType::olapDimensionField, 0x0700, 2, fields};
}

RDOlapDimensionFieldDefinition& getOrCreateOlapDimensionField(
    RDFieldManager& manager, const std::shared_ptr<RDOlapCubeInfo>& cube, const OlapDimension& dimension)
{
    for (auto* field : manager.getFields<RDOlapDimensionFieldDefinition>()) {
        // The cube is compared as well, because two cubes may have dimensions of the same name.
        if (field->getCubeInfo() == cube.get() && dimension.isNamed(field->getKey()))
            return *field;
    }
    // The manager owns the new field; the caller gets only a reference.
    auto& field = manager.add(std::make_unique<RDOlapDimensionFieldDefinition>(&manager, cube));
    field.setNames(dimension.name, dimension.getUniqueName());
    return field;
}

// --- Levels

RDOlapGenerationFieldDefinition::RDOlapGenerationFieldDefinition(RDFieldManager* manager)
    : RDOlapFieldDefinition(manager)
{
}

RDOlapGenerationFieldDefinition::RDOlapGenerationFieldDefinition(
    RDFieldManager* manager, RDOlapDimensionFieldDefinition& dimension, std::int16_t level)
    : RDOlapFieldDefinition(manager)
    , m_dimension(*this, &dimension)
    , m_level(level)
{
    rebuildName();
}

void RDOlapGenerationFieldDefinition::rebuildName()
{
    // m_level counts from 1 but the name is formed from a level counted from 0, so level 3 is
    // passed as 2. Without a dimension the former name stays.
    if (m_dimension)
        storeName(formatLevelQualifiedName({m_dimension->getLookupName(), static_cast<std::int16_t>(m_level - 1)}));
}

void RDOlapGenerationFieldDefinition::dependeeChanged(KTObject& sender, const KTChange& change)
{
    // The handle must be emptied before the dimension is gone. The name isn't rebuilt, so the
    // level keeps its last one.
    if (change.code == KTChange::goingAway && &sender == m_dimension.get())
        m_dimension.set(nullptr);
}

std::uint16_t RDOlapGenerationFieldDefinition::getDimensionIndex() const
{
    const auto dimensions = getFieldManager()->getFields(RDFieldKind::olapDimension);
    // A missing dimension gives the number of dimensions, one past the last place: 3 if there are
    // three.
    return static_cast<std::uint16_t>(std::ranges::find(dimensions, m_dimension.get()) - dimensions.begin());
}

void RDOlapGenerationFieldDefinition::setDimensionIndex(std::uint16_t index)
{
    m_dimension.set(
        castTo<RDOlapDimensionFieldDefinition>(getFieldManager()->getField(RDFieldKind::olapDimension, index)));
    // The name depends on the dimension, so it is formed anew as soon as that is known.
    rebuildName();
}

KTRecordLayout RDOlapGenerationFieldDefinition::getLayout() const
{
    using Field = RDOlapGenerationFieldDefinition;
    // The level must be read before the dimension, because setDimensionIndex builds the name from
    // m_level.
    static constexpr KTRecordField fields[] = {
        baseRecord<Field, RDFieldDefinition>("field"),
        stored<&Field::m_level>("level"),
        exchanged<&Field::getDimensionIndex, &Field::setDimensionIndex>("dimension"),
    };
    return {RecordType::olapGenerationField, 0x0700, 2, fields};
}

RDOlapGenerationFieldDefinition& getOrCreateOlapGenerationField(
    RDOlapDimensionFieldDefinition& dimension, std::int16_t level)
{
    RDFieldManager& manager = *dimension.getFieldManager();
    for (auto* field : manager.getFields<RDOlapGenerationFieldDefinition>()) {
        // A level number alone isn't enough, as each dimension has its own levels.
        if (field->getDimensionField() == &dimension && field->getLevel() == level)
            return *field;
    }
    return manager.add(std::make_unique<RDOlapGenerationFieldDefinition>(&manager, dimension, level));
}

// --- The value of a cell

RDOlapGridSummaryFieldDefinition::RDOlapGridSummaryFieldDefinition(RDFieldManager* manager)
    : RDOlapFieldDefinition(manager)
{
    const KTString name = KTString::fromStringTable(codes::olapValueFieldName);
    storeName(name);
    // The value type is fixed here, a number with the size of a double, as no database column
    // supplies it.
    storeValueType(RDValueType::number, sizeof(double));
}

KTRecordLayout RDOlapGridSummaryFieldDefinition::getLayout() const
{
    static constexpr KTRecordField fields[] = {
        baseRecord<RDOlapGridSummaryFieldDefinition, RDFieldDefinition>("field")};
    return {RecordType::olapGridSummaryField, 0x0700, 2, fields};
}

RDOlapGridSummaryFieldDefinition& getOlapGridSummaryField(RDFieldManager& manager)
{
    // A manager needs just one such field, so place 0 is the only one looked at, and the field is
    // added at the first request.
    if (RDFieldDefinition* field = manager.getField(RDFieldKind::olapGridSummary, 0))
        return static_cast<RDOlapGridSummaryFieldDefinition&>(*field);
    return manager.add(std::make_unique<RDOlapGridSummaryFieldDefinition>(&manager));
}
