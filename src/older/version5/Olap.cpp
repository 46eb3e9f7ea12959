/*
 * Loads the OLAP side of a version 5 report: cubes, the dimension and level fields that lead back
 * to them, member selections, page conditions, and the grids and charts that use these. Differing
 * layouts are brought into one form while loading, so a selection ends up as a single list of
 * members. Cells and groups read a layout of their own instead of calling the base's serialize(),
 * whereas grids and charts do call it.
 */
#include "older/version5/Olap.h"

namespace v5 {

// --- Cubes and their fields

static KTString mapLegacyDriverName(const KTString& name)
{
    // Both older names stand for the same current driver. A name that isn't listed is returned
    // unchanged.
    static constexpr std::pair<std::u16string_view, std::u16string_view> drivers[] = {
        {u"vdcube.dll", u"vxdb_olap.dll"},
        {u"vdcube32.dll", u"vxdb_olap.dll"},
    };
    for (const auto& [older, current] : drivers) {
        if (RDOlapCubeInfo::equalsDriverName(name, older))
            return current;
    }
    return name;
}

KTCode Cube::serialize(KTArchive& archive)
{
    KTString connectionText;
    TRY(loadPart(archive, this, {unusedObject}));
    TRY(loadValues(archive, info.provider, info.text2, info.driverDll, info.serverName, info.databaseName,
        info.userName, connectionText));
    info.driverDll = mapLegacyDriverName(info.driverDll);
    info.setConnectionText(connectionText);
    return success;
}

KTCode DimensionField::serialize(KTArchive& archive)
{
    TRY(Field::serialize(archive));
    return loadPart(archive, this, {archived<&DimensionField::dimensionName>(), archived<&DimensionField::cube>()});
}

KTCode LevelField::serialize(KTArchive& archive)
{
    TRY(Field::serialize(archive));
    return loadPart(archive, this, {archived<&LevelField::level>(), archived<&LevelField::dimension>()});
}

// --- Members

KTCode Hierarchy::serialize(KTArchive& archive)
{
    return loadPart(archive, this, {passedOver<KTString>(), archived<&Hierarchy::members>()});
}

KTCode Selection::serialize(KTArchive& archive)
{
    // Appends, so that several hierarchies end in one list in the order of the archive: two with 2
    // and 3 members give 5.
    auto take = [&](TextList<SelectedMember>& members) {
        selection->members.insert(selection->members.end(), members.begin(), members.end());
        members.clear();
    };
    // Read apart from the values because the layout of the members depends on it.
    const std::uint16_t version = TRY(loadVersion(archive, secondVersion));
    TRY(loadValues(
        archive, selection->dimensionName, selection->firstLevel, selection->lastLevel, selection->selectionKind));
    if (version == firstVersion) {
        List<Hierarchy> hierarchies;
        TRY(hierarchies.serialize(archive));
        std::ranges::for_each(hierarchies, take, &Hierarchy::members);
        return success;
    }
    TextList<SelectedMember> members;
    // Here the members follow an empty part directly, without hierarchies around them.
    TRY(loadPart(archive));
    TRY(members.serialize(archive));
    take(members);
    return success;
}

KTCode PageCondition::serialize(KTArchive& archive)
{
    const std::uint16_t version = TRY(loadVersion(archive, secondVersion));
    bool hasFields = false;
    TRY(loadValues(archive, dimension, hasFields));
    // Either the fields or a fixed name follow, never both, so memberName stays empty here.
    if (hasFields)
        return memberFields.serialize(archive);
    TRY(archive.load(memberName));
    std::int32_t memberKind = 0; // binding the grid to its cube resets it
    return version >= secondVersion ? archive.load(memberKind) : success;
}

// --- Grids and the charts on them

KTCode OlapCell::serialize(KTArchive& archive)
{
    // The cast is there because the fields belong to Cell. Its gaps are not loaded and keep their
    // default.
    TRY(loadPart(archive, static_cast<Cell*>(this),
        {archived<&Cell::margins>(), passedOver<std::uint16_t>(), passedOver<TwipPoint>(), passedOver<TwipSize>(),
            unusedObject}));
    std::uint16_t count = 0;
    FieldObject* object = nullptr;
    TRY(loadPart(archive));
    // With a count of 0 no object follows, and the cell's list stays empty. A null reference is
    // left out, too.
    TRY(archive.load(count));
    if (count != 0) // any number stands for one
        TRY(archive.loadObject(object));
    if (object)
        objects.push_back(object);
    return success;
}

KTCode OlapGroup::serialize(KTArchive& archive)
{
    TRY(loadPart(archive, static_cast<GridGroup*>(this),
        {archived<&GridGroup::backgroundColour>(), passedOver<TwipSize>(), passedOver<TwipPoint>(),
            archived<&GridGroup::cells>(), archived<&GridGroup::headerField>()}));
    TRY(loadPart(archive, this, {archived<&OlapGroup::selection>(), archived<&OlapGroup::field>()}));
    // This offset and the grid are read to reach what follows them, then dropped.
    TwipSize headerOffset;
    KTObject* grid = nullptr;
    TRY(loadValues(archive, totalLabel, headerOffset, isActive, grid));
    return skipIndex(archive);
}

KTCode OlapGrid::serialize(KTArchive& archive)
{
    TRY(Grid::serialize(archive));
    return loadPart(archive, this,
        {archived<&OlapGrid::cube>(), archived<&OlapGrid::conditions>(), archived<&OlapGrid::qualifiesDimensions>()});
}

KTCode OlapChartDefinition::serialize(KTArchive& archive)
{
    using Self = OlapChartDefinition;
    static constexpr KTArchiveField values[] = {
        archived<&Self::conditions>(), archived<&Self::valueKind>(), archived<&Self::names>()};
    TRY(ChartDefinition::serialize(archive));
    TRY(loadPart(archive, this, {archived<&Self::grid>()}));
    // Both limits are the second version, so this part has no older layout to allow for.
    return loadMembers(archive, {.oldest = secondVersion, .newest = secondVersion, .fields = values}, this);
}

} // namespace v5
