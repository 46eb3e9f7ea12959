#pragma once

#include <cstdint>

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
