/*
 * Turns the values of a theme into coloured ranges and finds the range of a value. makeRanges
 * sorts the values, and findLimits picks one of four ways to place the limits between them.
 * Splitting by count and at natural breaks yields positions in the sorted values, which
 * limitsBefore turns into round numbers; the other two ways compute evenly spaced limits directly.
 * Limits that would leave an outer range without values are then dropped, the values are counted
 * with findRange, and the colours are spread over the ranges that remain.
 */
#include "map/MapTheme.h"

#include <numeric>

using Values = std::span<const double>; // ascending, at least one
using Limits = std::vector<double>; // between the ranges

double roundUpToStep(double value)
{
    // Written as a negation so that NaN also ends here, as zero and negative values do, before the
    // logarithm. Otherwise 30 has a power of 10, passes over 10 and 20 and gives 50, while 70
    // gives 100.
    if (!(value > 0))
        return 1;
    const double power = std::pow(10, std::floor(std::log10(value)));
    for (const double step : {1, 2, 5}) {
        if (step * power >= value)
            return step * power;
    }
    return 10 * power;
}

// Returns the number with the fewest digits that lies above `below` and not above `above`.
static double findRoundLimit(double below, double above)
{
    // Starts at a power of ten no smaller than either number and refines it. Between 12 and 17,
    // the steps 100, 50 and 10 give 0, 0 and 10, which are too low; step 5 gives 15. After 15
    // digits, or for equal numbers, the upper one is the limit.
    double step = std::pow(10, std::ceil(std::log10(std::max(std::abs(below), std::abs(above)))));
    for (int digits = 0; below < above && digits < 15; ++digits, step /= 10) {
        for (const double part : {step, step / 2}) {
            if (const double limit = std::floor(above / part) * part; limit > below && limit <= above)
                return limit;
        }
    }
    return above;
}

static Limits limitsBefore(Values values, const std::vector<std::size_t>& starts)
{
    Limits limits;
    for (const std::size_t start : starts) {
        // Moves back to the first of equal values, so that equals stay in one range. In 1, 2, 2,
        // 2, 5 a start at the third value becomes a limit between 1 and the first 2. A start that
        // ends up at the smallest value needs no limit.
        auto first = std::ranges::lower_bound(values, values[start]);
        if (first != values.begin())
            limits.push_back(findRoundLimit(first[-1], *first));
    }
    // Several starts may move back to the same value. Starts ascend, so equal limits are
    // neighbours.
    limits.erase(std::unique(limits.begin(), limits.end()), limits.end());
    return limits;
}

static Limits splitByCount(Values values, std::size_t count)
{
    std::vector<std::size_t> starts;
    // Ten values in four ranges start at 2, 5 and 7. With fewer values than ranges some starts
    // repeat, and limitsBefore removes them.
    for (std::size_t i = 1; i < count; ++i)
        starts.push_back(i * values.size() / count);
    return limitsBefore(values, starts);
}

static Limits splitEvenly(double first, double step, std::size_t count)
{
    Limits limits;
    // A step of zero means that all values are equal, and no limit can part them.
    for (std::size_t i = 0; step > 0 && i + 1 < count; ++i)
        limits.push_back(first + static_cast<double>(i) * step);
    return limits;
}

// The middle range lies around the mean, and each is one standard deviation wide.
static Limits splitByDeviation(Values values, std::size_t count)
{
    auto size = static_cast<double>(values.size());
    const double mean = std::accumulate(values.begin(), values.end(), 0.0) / size;
    double squares = 0;
    for (const double value : values)
        squares += (value - mean) * (value - mean);
    const double deviation = std::sqrt(squares / size);
    // Five ranges get limits at 1.5 and 0.5 deviations on both sides of the mean. With an even
    // count the mean itself is a limit.
    return splitEvenly(mean - (static_cast<double>(count) / 2 - 1) * deviation, deviation, count);
}

// Cuts one range after the other, each time where that brings the values closest to the means of their ranges.
static Limits splitAtNaturalBreaks(Values values, std::size_t count)
{
    std::vector<double> sums {0};
    std::partial_sum(values.begin(), values.end(), std::back_inserter(sums));
    // The sum of squares of all values is fixed, so the larger these weights, the smaller the
    // squared distances from the means. The running sums make each weight cheap to compute.
    auto weigh = [&](std::size_t from, std::size_t to) {
        return std::pow(sums[to] - sums[from], 2) / static_cast<double>(to - from);
    };
    // The last entry marks the end and is not a start, so there is always one range fewer than
    // entries. It is removed before limitsBefore, which reads a value at each start.
    std::vector<std::size_t> starts {0, values.size()};
    while (starts.size() <= count) {
        std::pair<double, std::size_t> best {0, 0}; // the gain of a cut, and its place
        for (std::size_t range = 0; range + 1 < starts.size(); ++range) {
            const std::size_t from = starts[range];
            const std::size_t to = starts[range + 1];
            for (std::size_t cut = from + 1; cut < to; ++cut) {
                // Equal values are never cut apart. When no cut is left, best keeps its place of
                // 0, which no cut can have, and fewer ranges result.
                if (values[cut - 1] < values[cut])
                    best = std::max(best, {weigh(from, cut) + weigh(cut, to) - weigh(from, to), cut});
            }
        }
        if (best.second == 0)
            break;
        starts.insert(std::ranges::upper_bound(starts, best.second), best.second);
    }
    starts.pop_back();
    return limitsBefore(values, starts);
}

static Limits findLimits(MapDistribution distribution, Values values, std::size_t count)
{
    switch (distribution) {
    case MapDistribution::equalCount:
        return splitByCount(values, count);
    case MapDistribution::naturalBreaks:
        return splitAtNaturalBreaks(values, count);
    case MapDistribution::standardDeviation:
        return splitByDeviation(values, count);
    case MapDistribution::equalSize:
        break;
    }
    const double step = (values.back() - values.front()) / static_cast<double>(count);
    return splitEvenly(values.front() + step, step, count);
}

static plat::Colour blend(plat::Colour from, plat::Colour to, double share)
{
    plat::Colour result = 0;
    for (const int shift : {0, 8, 16})
        result |= static_cast<plat::Colour>(std::lround(std::lerp(from >> shift & 0xFF, to >> shift & 0xFF, share)))
            << shift;
    return result;
}

std::vector<MapRange> makeRanges(const MapTheme& theme, std::vector<double> values)
{
    constexpr std::size_t mostRanges = 32;
    if (values.empty())
        return {};
    std::ranges::sort(values);
    // At least one range is needed, as the count serves as a divisor.
    Limits limits = findLimits(theme.distribution, values, std::clamp<std::size_t>(theme.rangeCount, 1, mostRanges));
    // A limit equal to the highest value may stay, because that value then belongs to the range
    // above it.
    std::erase_if(limits, [&](double limit) { return limit <= values.front() || limit > values.back(); });

    std::vector<MapRange> ranges {{values.front(), values.back()}};
    for (const double limit : limits) {
        ranges.back().high = limit;
        ranges.push_back({limit, values.back()});
    }
    for (const double value : values)
        ++ranges[static_cast<std::size_t>(findRange(ranges, value) - ranges.data())].count;
    // Must come before the colours, so that these run from first to last over what is left. The
    // gaps do no harm to findRange, which goes by the lower limits alone.
    if (!theme.allowsEmptyRanges)
        std::erase_if(ranges, [](const MapRange& range) { return range.count == 0; });
    for (std::size_t i = 0; i < ranges.size(); ++i) {
        const double share = ranges.size() > 1 ? static_cast<double>(i) / static_cast<double>(ranges.size() - 1) : 0.5;
        ranges[i].colour = blend(theme.firstColour, theme.lastColour, share);
    }
    return ranges;
}

const MapRange* findRange(std::span<const MapRange> ranges, double value)
{
    // Values below the first range get the first one, and values beyond the last get the last.
    auto above = std::ranges::upper_bound(ranges, value, {}, &MapRange::low);
    return ranges.empty() ? nullptr : &*(above == ranges.begin() ? above : above - 1);
}
