/*
 * Describes the summary operations in a table and finds a row by its number or by the name that a
 * formula uses. A row's index is its operation's number, so the lookup by number is plain
 * indexing, and the lookup by name gets the number back from the row's position. The rows must
 * therefore stay in the order of the enumeration.
 */
#include "values/RDSummaryOperation.h"

#include "messages/definition.h"

#include <iterator>

using Result = RDSummaryResult;
using Argument = RDSummaryArgument;
using Calls = RDSummaryCalls;

// By the number of the operation.
static constexpr RDSummaryOperationRow rows[] = {
    {u"Sum", codes::sumOf, Result::amount, Argument::none, Calls::shares},
    {u"Average", codes::averageOf, Result::amount, Argument::none, Calls::shares},
    {u"Variance", codes::varianceOf, Result::number, Argument::none, Calls::arrays},
    {u"StdDev", codes::standardDeviationOf, Result::amount, Argument::none, Calls::arrays},
    {u"Maximum", codes::maximumOf, Result::value, Argument::none, Calls::shares},
    {u"Minimum", codes::minimumOf, Result::value, Argument::none, Calls::shares},
    {u"Count", codes::countOf, Result::count, Argument::none, Calls::shares},
    {u"PopulationVariance", codes::populationVarianceOf, Result::number, Argument::none, Calls::arrays},
    {u"PopulationStdDev", codes::populationDeviationOf, Result::amount, Argument::none, Calls::arrays},
    {u"DistinctCount", codes::distinctCountOf, Result::count, Argument::none, Calls::shares},
    {u"Correlation", codes::correlationOf, Result::number, Argument::field},
    {u"Covariance", codes::covarianceOf, Result::number, Argument::field},
    {u"WeightedAverage", codes::weightedAverageOf, Result::amount, Argument::field},
    {u"Median", codes::medianOf, Result::amount},
    {u"PthPercentile", codes::percentileOf, Result::amount, Argument::percent},
    {u"NthLargest", codes::nthLargestOf, Result::value, Argument::position},
    {u"NthSmallest", codes::nthSmallestOf, Result::value, Argument::position},
    {u"Mode", codes::modeOf, Result::value},
    {u"NthMostFrequent", codes::nthMostFrequentOf, Result::value, Argument::position},
    {{}, codes::summaryPlaceholder, Result::text},
};

const RDSummaryOperationRow* findSummaryOperationRow(RDSummaryOperation operation)
{
    // A negative number turns into a huge index here, so the one comparison below rejects it along
    // with those past the last row.
    const auto index = static_cast<std::size_t>(operation);
    return index < std::size(rows) ? &rows[index] : nullptr;
}

RDSummaryFunction findSummaryFunction(std::u16string_view name)
{
    constexpr std::u16string_view percentOf = u"PercentOf";
    const bool isPercentage = name.starts_with(percentOf);
    if (isPercentage)
        name.remove_prefix(percentOf.size());
    // The last row has an empty function. An empty name, as is left of a bare "PercentOf", would
    // find that placeholder, so it isn't searched for.
    const auto* row = name.empty() ? std::end(rows) : std::ranges::find(rows, name, &RDSummaryOperationRow::function);
    // "PercentOfSum" gives the row of "Sum", which has shares, while "PercentOfMedian" finds a row
    // without them and is refused.
    if (row == std::end(rows) || (isPercentage && !row->hasPercentage()))
        return {};
    return {static_cast<RDSummaryOperation>(row - rows), row, isPercentage};
}
