#pragma once

#include "ktlib/base/KTCode.h"

// What a summary or a running total computes. The numbers are stored in reports.
enum class RDSummaryOperation : std::int32_t {
    sum = 0,
    average = 1,
    sampleVariance = 2,
    sampleStandardDeviation = 3,
    maximum = 4,
    minimum = 5,
    count = 6,
    populationVariance = 7,
    populationStandardDeviation = 8,
    distinctCount = 9,
    correlation = 10,
    covariance = 11,
    weightedAverage = 12,
    median = 13,
    percentile = 14,
    nthLargest = 15,
    nthSmallest = 16,
    mode = 17,
    nthMostFrequent = 18,
    placeholder = 19,
};

enum class RDSummaryResult : std::uint8_t {
    number,
    amount, // currency stays what it is
    value, // one of the values
    count,
    text,
    asField,
};
enum class RDSummaryArgument : std::uint8_t {
    none,
    percent, // from 0 to 100
    position, // from 1 to 100
    field,
};
enum class RDSummaryCalls : std::uint8_t {
    fields,
    arrays, // too
    shares, // arrays, and as "PercentOfSum" the share in the total of an outer group
};

// What an operation takes and gives. Formulas, hosts and the report's own fields all go by its row.
struct RDSummaryOperationRow {
    std::u16string_view function; // empty: formulas can't write it
    KTCode text; // "Sum of %1s"
    RDSummaryResult result;
    RDSummaryArgument argument = RDSummaryArgument::none;
    RDSummaryCalls calls = RDSummaryCalls::fields;

    constexpr bool needsNumbers() const
    {
        return result == RDSummaryResult::number || result == RDSummaryResult::amount;
    }
    constexpr bool takesNumber() const
    {
        return argument == RDSummaryArgument::percent || argument == RDSummaryArgument::position;
    }
    constexpr bool hasPercentage() const { return calls == RDSummaryCalls::shares; }
};

// Returns null for a number from outside that is no operation.
const RDSummaryOperationRow* findSummaryOperationRow(RDSummaryOperation);
struct RDSummaryFunction {
    RDSummaryOperation operation {};
    const RDSummaryOperationRow* row = nullptr;
    bool isPercentage = false;
};
// The name may begin with "PercentOf". Without a row it is no such function.
RDSummaryFunction findSummaryFunction(std::u16string_view name);
