/*
 * Computes summaries from small arrays of doubles, which the caller owns and must start as zeros,
 * because an empty state is recognised by them. findSummaryOperation returns a row of functions:
 * one adds a value to a state, one merges another state into it, and one reads the result without
 * changing it. Medians, modes and their like have a pick function instead, which asks a list of
 * values. Values and results are in hundredths, so products and quotients are rescaled.
 */
#include "print/totaller/DSSummaryOperations.h"

#include "ktlib/base/KTNumber.h"
#include "print/totaller/DSCountedValueList.h"

namespace {

using Result = std::optional<double>;

// A product of two numbers in hundredths is in ten-thousandths.
constexpr double scale = 100;

// --- Counts, sums and extremes

enum { count, total, extreme = total, rest };

void addOne(double* state, double, double) { ++state[count]; }
void addCounts(double* state, const double* other) { state[count] += other[count]; }

// Whole hundredths are exact below this, and so are their sums.
constexpr double exactBelow = 0x1p53;

// An infinity or NaN in the rest would stay there and spoil every later result, so it is left out.
void addRest(double* state, double x)
{
    if (std::isfinite(x))
        state[rest] += x;
}

// The rest is what doesn't fit into the total.
void addPart(double* state, double x)
{
    const double before = state[total];
    const double sum = state[total] = AddNumbers(before, x);
    // The comparison is negated so that a NaN takes this branch too.
    if (!(std::abs(x) + std::abs(sum) < exactBelow)) [[unlikely]] {
        // Recovers what rounding took from either operand. If 1 is added to 0x1p53 and the sum
        // stays 0x1p53, added is 0 and the 1 goes into the rest.
        const double added = sum - before;
        addRest(state, (before - (sum - added)) + (x - added));
    }
}

void addValue(double* state, double x, double)
{
    ++state[count];
    addPart(state, x);
    // std::fma rounds only once, so it yields the small difference between x and a hundred times
    // its converted number, which a separately rounded product could lose.
    if (!(std::abs(x) < exactBelow)) [[unlikely]]
        addRest(state, std::fma(HundredthsToNumber(x), scale, -x));
}

void addTotals(double* state, const double* other)
{
    addCounts(state, other);
    // Adding two totals can round just as adding a value can, so this goes through addPart as
    // well.
    addPart(state, other[total]);
    state[rest] += other[rest];
}

template <typename IsBetter>
void takeExtreme(double* state, double x, double)
{
    // The zero in an empty state is no value, so the first one is taken without comparing: the
    // maximum of -500 alone is -500. A tie keeps the earlier value.
    if (state[count]++ == 0 || IsBetter()(x, state[extreme]))
        state[extreme] = x;
}

template <typename IsBetter>
void mergeExtremes(double* state, const double* other)
{
    // This raises the count by one, however many values the other state has seen. For extremes the
    // count only tells whether there is a value.
    if (other[count] > 0)
        takeExtreme<IsBetter>(state, other[extreme], 0);
}

// Three records give 300. No records give 0, where a sum or an extreme has no value.
Result getCount(const double* state) { return state[count] * scale; }
Result getExtreme(const double* state) { return state[count] > 0 ? Result(state[extreme]) : std::nullopt; }
Result getTotal(const double* state) { return state[count] > 0 ? Result(state[total] + state[rest]) : std::nullopt; }
Result getAverage(const double* state)
{
    return state[count] != 0 ? Result((state[total] + state[rest]) / state[count]) : std::nullopt;
}

// --- Spread. The state is a running mean and the sum of the squared deviations from it, because sums of squares cancel
// out when the values are large and close together. The mean counts from the first value, which keeps its digits.

enum { meanX = 1, squaresX, originX, meanY, squaresY, originY, products };

// Multiplies the distance from the old mean by that from the new one, which keeps the sum of
// squares exact in principle without a second pass. For 1000 and 1200 the origin is 1000, the
// second distance is 200, the mean becomes 100 and the squares grow by 200 * 100 = 20000.
void addDeviation(double* state, double x, double)
{
    if (state[count] == 0)
        state[originX] = x;
    const double distance = x - state[originX];
    const double before = distance - state[meanX];
    state[meanX] += before / ++state[count];
    state[squaresX] += before * (distance - state[meanX]);
}

void addDeviations(double* state, double x, double y)
{
    if (state[count] == 0) {
        state[originX] = x;
        state[originY] = y;
    }
    const double distance = y - state[originY];
    // Both distances must be taken before addDeviation, which moves the mean of x and raises the
    // count. The lines after it rely on the raised count.
    const double beforeX = x - state[originX] - state[meanX];
    const double beforeY = distance - state[meanY];
    addDeviation(state, x, 0);
    state[meanY] += beforeY / state[count];
    state[squaresY] += beforeY * (distance - state[meanY]);
    state[products] += beforeX * (distance - state[meanY]);
}

double getDistance(const double* state, const double* other, int mean, int origin)
{
    // The means count from different origins, so the distance between the origins is added.
    // Subtracting those first keeps the digits that large, close values share.
    return other[origin] - state[origin] + (other[mean] - state[mean]);
}

void mergeDeviation(double* state, const double* other)
{
    if (other[count] == 0)
        return;
    if (state[count] == 0)
        state[originX] = other[originX];
    // The squares grow by the squared distance of the means times n * m / (n + m). Merging 1200
    // into 1000 gives a share of 0.5 and 200 * 200 * 1 * 0.5 = 20000, the same as adding both to
    // one state. The count changes last because the squares need the old one.
    const double share = other[count] / (state[count] + other[count]);
    const double distance = getDistance(state, other, meanX, originX);
    state[squaresX] += other[squaresX] + distance * distance * state[count] * share;
    state[meanX] += distance * share;
    state[count] += other[count];
}

void mergeDeviations(double* state, const double* other)
{
    if (other[count] == 0)
        return;
    if (state[count] == 0) {
        state[originX] = other[originX];
        state[originY] = other[originY];
    }
    const double share = other[count] / (state[count] + other[count]);
    const double distance = getDistance(state, other, meanY, originY);
    state[squaresY] += other[squaresY] + distance * distance * state[count] * share;
    state[products] += other[products] + getDistance(state, other, meanX, originX) * distance * state[count] * share;
    state[meanY] += distance * share;
    // This comes last because it changes the count and the mean of x, which the lines above still
    // need as they were.
    mergeDeviation(state, other);
}

// --- Weighted averages. The weights take the place of the count, and the total is that of the distances from the first
// value.

enum { origin = rest };

// Weights can be zero or cancel out, so the count alone doesn't tell. When both are zero, nothing
// depends on the origin and it may be replaced.
bool isEmpty(const double* state) { return state[count] == 0 && state[total] == 0; }

void addWeighted(double* state, double x, double weight)
{
    if (isEmpty(state))
        state[origin] = x;
    state[count] += weight;
    state[total] += (x - state[origin]) * weight;
}

void mergeWeighted(double* state, const double* other)
{
    if (isEmpty(state))
        state[origin] = other[origin];
    state[count] += other[count];
    // Moves the other total to this origin: each of its distances shifts by the same amount, times
    // its weight.
    state[total] += other[total] + (other[origin] - state[origin]) * other[count];
}

Result getWeightedAverage(const double* state)
{
    // The unit of the weights cancels out. Values 1000 and 1600 with weights 100 and 200 give 1000
    // + 120000 / 300 = 1400.
    return state[count] != 0 ? Result(state[origin] + state[total] / state[count]) : std::nullopt;
}

enum class Of { population, sample };

// A sample of one value tells nothing of the spread.
template <Of of>
Result getVariance(const double* state)
{
    const double divisor = of == Of::sample ? state[count] - 1 : state[count];
    // The squares are in ten-thousandths, so one division by the scale brings them to hundredths:
    // 20000 over two values gives 100, a variance of 1.
    return divisor > 0 ? Result(state[squaresX] / divisor / scale) : std::nullopt;
}

template <Of of>
Result getStandardDeviation(const double* state)
{
    Result variance = getVariance<of>(state);
    // The root of ten-thousandths is in hundredths, so the variance is scaled up again first.
    return variance ? Result(std::sqrt(*variance * scale)) : std::nullopt;
}

Result getCovariance(const double* state)
{
    return state[count] > 0 ? Result(state[products] / state[count] / scale) : std::nullopt;
}

Result getCorrelation(const double* state)
{
    if (state[count] == 0)
        return std::nullopt;
    const double divisor = std::sqrt(state[squaresX] * state[squaresY]);
    // The divisor is also zero if just one side is constant; then the squares differ and there is
    // no correlation.
    if (divisor == 0) // two constants agree perfectly
        return state[squaresX] == state[squaresY] ? Result(scale) : std::nullopt;
    return state[products] / divisor * scale;
}

// --- Values from lists

using List = DSCountedValueList;

// Sets hasValue itself, so that a count of zero is a result too.
void pickDistinctCount(List& list, std::uint32_t, DSSummaryValue& result)
{
    result.hasValue = true;
    result.number = static_cast<double>(list.getDistinctCount()) * scale;
}
void pickMedian(List& list, std::uint32_t, DSSummaryValue& result) { list.getPercentile(50, result); }
void pickPercentile(List& list, std::uint32_t p, DSSummaryValue& result) { list.getPercentile(p, result); }
void pickNthLargest(List& list, std::uint32_t n, DSSummaryValue& result) { list.getNth(n, List::End::largest, result); }
void pickNthSmallest(List& list, std::uint32_t n, DSSummaryValue& result)
{
    list.getNth(n, List::End::smallest, result);
}
void pickMode(List& list, std::uint32_t, DSSummaryValue& result) { list.getNthMostFrequent(1, result); }
void pickNthMostFrequent(List& list, std::uint32_t n, DSSummaryValue& result) { list.getNthMostFrequent(n, result); }

// --- The table

using Operation = RDSummaryOperation;

struct Row {
    Operation operation;
    DSSummaryOperation computation;
};

// The first number is the size of the state and must cover the highest index its functions use: 8
// for pairs, as products is 7. A row has either getResult or pick, and DSSummaryInfoList::add
// chooses a list by the latter.
constexpr Row rows[] = {
    {Operation::sum, {3, addValue, addTotals, getTotal}},
    {Operation::average, {3, addValue, addTotals, getAverage}},
    {Operation::sampleVariance, {4, addDeviation, mergeDeviation, getVariance<Of::sample>}},
    {Operation::sampleStandardDeviation, {4, addDeviation, mergeDeviation, getStandardDeviation<Of::sample>}},
    {Operation::maximum, {2, takeExtreme<std::greater<>>, mergeExtremes<std::greater<>>, getExtreme}},
    {Operation::minimum, {2, takeExtreme<std::less<>>, mergeExtremes<std::less<>>, getExtreme}},
    {Operation::count, {1, addOne, addCounts, getCount}},
    {Operation::populationVariance, {4, addDeviation, mergeDeviation, getVariance<Of::population>}},
    {Operation::populationStandardDeviation, {4, addDeviation, mergeDeviation, getStandardDeviation<Of::population>}},
    {Operation::distinctCount, {.pick = pickDistinctCount}},
    {Operation::correlation, {8, addDeviations, mergeDeviations, getCorrelation, true}},
    {Operation::covariance, {8, addDeviations, mergeDeviations, getCovariance, true}},
    {Operation::weightedAverage, {3, addWeighted, mergeWeighted, getWeightedAverage, true}},
    {Operation::median, {.pick = pickMedian}},
    {Operation::percentile, {.pick = pickPercentile}},
    {Operation::nthLargest, {.pick = pickNthLargest}},
    {Operation::nthSmallest, {.pick = pickNthSmallest}},
    {Operation::mode, {.pick = pickMode}},
    {Operation::nthMostFrequent, {.pick = pickNthMostFrequent}},
};

// Each value that is totalled asks for its operation, so they are found by their numbers.
constexpr auto operations = [] {
    constexpr Operation last = std::ranges::max(rows, {}, &Row::operation).operation;
    // The size follows the highest operation in the table. Numbers without a row keep an empty
    // entry.
    std::array<DSSummaryOperation, static_cast<std::size_t>(last) + 1> byNumber;
    for (const Row& row : rows)
        byNumber[static_cast<std::size_t>(row.operation)] = row.computation;
    return byNumber;
}();

} // namespace

const DSSummaryOperation* findSummaryOperation(RDSummaryOperation operation)
{
    const auto index = static_cast<std::size_t>(operation);
    // The range is checked before the entry is read. An entry with neither function is a gap in
    // the numbering.
    if (index >= operations.size() || (!operations[index].getResult && !operations[index].pick))
        return nullptr;
    return &operations[index];
}
