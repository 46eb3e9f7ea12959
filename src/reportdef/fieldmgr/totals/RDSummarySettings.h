#pragma once

#include "reportdef/Forward.h"
#include "values/RDSummaryOperation.h"

// Identifies a summary. Numbers from files may lie beyond the enumeration.
struct RDSummarySettings {
    // Where it is computed. At most one of the two is set; running totals have neither.
    RDAreaPair* group = nullptr; // or the whole report
    RDCrossTabObject* crossTab = nullptr;

    RDFieldDefinition* field = nullptr;
    RDSummaryOperation operation = RDSummaryOperation::sum;
    RDFieldDefinition* secondField = nullptr; // of correlation, covariance and weighted average
    std::uint16_t parameter = 0; // N or P
    bool isPercentage = false;
    std::uint16_t percentageLevel = 0; // the group level whose total is the whole
    RDAreaPair* whole = nullptr; // the group of that level, which counts where groups have moved since
    std::int32_t crossTabAxis = 0; // of percentages in a cross-tab: 1 of the columns, else of the rows; 0: none
    std::int32_t hierarchicalType = 0; // 1: across the hierarchy

    // The whole is compared only where it is meaningful.
    bool isSameAs(const RDSummarySettings&) const;
    // Returns the report's group whose total is the whole; null for the report itself, and in a cross-tab or chart. In
    // place of a group that is being deleted it is the one around it.
    RDAreaPair* findWhole() const;
};
