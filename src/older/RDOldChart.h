#pragma once

#include "charts/object/RDChartObject.h"

class DSChartInterface;

// What the charts of all older reports have in common.
struct RDOldChart {
    static constexpr std::uint16_t singleCondition = 0xFFFF;

    std::int32_t type = 0; // see convertOldGraphType
    std::uint16_t marker = singleCondition;
    std::int32_t layoutKind = 1;
    double minimum = 0; // of the data axis; 0 means none
    double maximum = 0;
    std::array<KTString, RDChartOptions::titleCount> titles;

    KTString& title(RDChartTitle which) { return titles[static_cast<std::size_t>(which)]; }
    bool hasSecondCondition() const { return marker != singleCondition; }

    // `loadGraph` returns whether it could load the stored look. Otherwise the template of the type is used.
    KTResult<std::shared_ptr<RDChartStyle>> createStyle(
        RDReportDefinition&, const std::function<bool(DSChartInterface&)>& loadGraph) const;
    // Gives a chart on the report's groups its data. Call it when the groups have their options.
    void showGroups(RDChartObject&, RDFieldDefinition* summary) const;
    std::unique_ptr<RDValueGridDefinitionBase> createCrossTabValues(RDReportDefinition&, RDCrossTabObject*) const;
};
