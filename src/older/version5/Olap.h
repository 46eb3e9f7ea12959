#pragma once

#include "older/version5/Grids.h"
#include "reportdef/olap/RDOlapCubeInfo.h"
#include "reportdef/olapgrid/RDOlapDimensionSelection.h"

namespace v5 {

// --- Cubes and their fields. The field of a cell's value is a plain Field.

struct Cube final : Archived<Cube> {
    RDOlapCubeInfo info;

    KTCode serialize(KTArchive&) override;
};

struct DimensionField final : Archived<DimensionField, Field> {
    KTString dimensionName;
    Cube* cube = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct LevelField final : Archived<LevelField, Field> {
    std::int16_t level = -1;
    DimensionField* dimension = nullptr;

    KTCode serialize(KTArchive&) override;
};

// --- Members

struct SelectedMember : RDOlapFieldInfo {
    KTCode serialize(KTArchive& archive) { return loadValues(archive, memberName, kind); }
};

// A part of a selection of the first version.
struct Hierarchy final : Archived<Hierarchy> {
    TextList<SelectedMember> members; // until the selection takes them

    KTCode serialize(KTArchive&) override;
};

struct Selection final : Archived<Selection> {
    std::shared_ptr<RDOlapDimensionSelection> selection = std::make_shared<RDOlapDimensionSelection>();

    KTCode serialize(KTArchive&) override;
};

// Names the member of a page dimension, or the fields that give it.
struct PageCondition final : Archived<PageCondition> {
    DimensionField* dimension = nullptr;
    KTString memberName;
    List<Field> memberFields;

    KTCode serialize(KTArchive&) override;
};

// --- Grids and the charts on them

struct OlapCell final : Archived<OlapCell, Cell> {
    KTCode serialize(KTArchive&) override;
};

struct OlapGroup final : Archived<OlapGroup, GridGroup> {
    Selection* selection = nullptr;
    LevelField* field = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct OlapGrid final : Archived<OlapGrid, Grid> {
    Cube* cube = nullptr;
    List<PageCondition> conditions;
    bool qualifiesDimensions = true;

    KTCode serialize(KTArchive&) override;
};

struct OlapChartDefinition final : Archived<OlapChartDefinition, ChartDefinition> {
    OlapGrid* grid = nullptr;
    List<PageCondition> conditions;
    std::int32_t valueKind = 0;
    TextList<KTString> names;

    KTCode serialize(KTArchive&) override;
};

} // namespace v5
