#pragma once

#include "older/version5/Grids.h"
#include "reportdef/olap/RDOlapCubeInfo.h"
#include "reportdef/olapgrid/RDOlapDimensionSelection.h"

namespace v5 {

// --- Cubes and their fields. The field of a cell's value is a plain Field.

struct Cube final : KTObject {
    RDOlapCubeInfo info;

    KTCode serialize(KTArchive&) override;
};

struct DimensionField final : Field {
    KTString dimensionName;
    Cube* cube = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct LevelField final : Field {
    std::int16_t level = -1;
    DimensionField* dimension = nullptr;

    KTCode serialize(KTArchive&) override;
};

// --- Members

struct SelectedMember : RDOlapFieldInfo {
    KTCode serialize(KTArchive& archive) { return loadValues(archive, memberName, kind); }
};

// A part of a selection of the first version.
struct Hierarchy final : KTObject {
    TextList<SelectedMember> members; // until the selection takes them

    KTCode serialize(KTArchive&) override;
};

struct Selection final : KTObject {
    std::shared_ptr<RDOlapDimensionSelection> selection = std::make_shared<RDOlapDimensionSelection>();

    KTCode serialize(KTArchive&) override;
};

// Names the member of a page dimension, or the fields that give it.
struct PageCondition final : KTObject {
    DimensionField* dimension = nullptr;
    KTString memberName;
    List<Field> memberFields;

    KTCode serialize(KTArchive&) override;
};

// --- Grids and the charts on them

struct OlapCell final : Cell {
    KTCode serialize(KTArchive&) override;
};

struct OlapGroup final : GridGroup {
    Selection* selection = nullptr;
    LevelField* field = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct OlapGrid final : Grid {
    Cube* cube = nullptr;
    List<PageCondition> conditions;
    bool qualifiesDimensions = true;

    KTCode serialize(KTArchive&) override;
};

struct OlapChartDefinition final : ChartDefinition {
    OlapGrid* grid = nullptr;
    List<PageCondition> conditions;
    std::int32_t valueKind = 0;
    TextList<KTString> names;

    KTCode serialize(KTArchive&) override;
};

} // namespace v5
