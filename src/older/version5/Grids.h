#pragma once

#include "older/RDOldChart.h"
#include "older/version5/Objects.h"
#include "reportdef/grid/RDGridAxis.h"

namespace v5 {

struct Cell : KTObject {
    TwipSize margins;
    TwipSize gaps;
    List<FieldObject> objects; // one for each summarised field

    KTCode serialize(KTArchive&) override;
};

// A level of the rows or of the columns.
struct GridGroup : KTObject {
    bool isActive = true; // only active levels have cells
    std::uint32_t backgroundColour = 0;
    List<Cell> cells;
    FieldObject* headerField = nullptr;
    GroupOptions options;
    TextObject* totalLabel = nullptr;

    KTCode serialize(KTArchive&) override;

protected:
    static KTCode skipIndex(KTArchive&);
};

struct Grid : Object {
    std::uint8_t gridID = 0;
    bool showGrid = true;
    bool hasLineStyles = true;
    std::uint32_t styleWord = 0;
    List<GridGroup> rows; // in a cross-tab both begin with the grand total
    List<GridGroup> columns;

    const List<GridGroup>& getGroups(RDGridAxis axis) const { return axis == RDGridAxis::rows ? rows : columns; }
    KTCode serialize(KTArchive&) override;
};
struct CrossTab final : Grid { };

// This class itself is that of charts on the report's groups.
struct ChartDefinition : KTObject {
    RDOldChart settings;
    std::uint32_t streamNumber = 0; // of the graph
    KTObject* summary = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct DetailChartDefinition final : ChartDefinition {
    Field* conditionField = nullptr;
    List<Field> values;

    KTCode serialize(KTArchive&) override;
};

struct CrossTabChartDefinition final : ChartDefinition {
    CrossTab* crossTab = nullptr;

    KTCode serialize(KTArchive&) override;
};

struct Chart final : Graphic {
    ChartDefinition* definition = nullptr;
    TwipSize chartSize;

    KTCode serialize(KTArchive&) override;
};

} // namespace v5
