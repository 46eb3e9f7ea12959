#pragma once

#include "reportdef/fieldmgr/totals/RDSummarySettings.h"

class DSCountedValueList;
struct DSSummaryValue;

// How one kind of summary is computed. Most keep a few numbers, which are all 0 at first; values and results are in
// hundredths. The others collect their values in a list, and pick the result from it.
struct DSSummaryOperation {
    std::uint32_t numberCount = 0;
    void (*accumulate)(double* state, double x, double y) = nullptr;
    void (*merge)(double* state, const double* other) = nullptr;
    std::optional<double> (*getResult)(const double* state) = nullptr;
    bool needsSecondValue = false;

    void (*pick)(DSCountedValueList&, std::uint32_t parameter, DSSummaryValue&) = nullptr;
};

const DSSummaryOperation* findSummaryOperation(RDSummaryOperation); // null for one that computes nothing
