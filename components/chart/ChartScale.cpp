/*
 * Turns the range of some values into an axis scale with round steps and ticks. ChartScale::fit
 * first has the extent prepared, so that it has a size and includes 0 where the rules ask for it.
 * A given number of divisions is then laid out evenly; otherwise the step follows from the room,
 * is rounded up to a number or a span of time, and is repeated until it covers the extent. Plots
 * later place their values by the low and high ends of the result, which therefore must differ.
 */
#include "chart/ChartScale.h"

#include "ktlib/calendar/KTCalendar.h"

namespace {

constexpr double tolerance = 1e-9; // of a step
constexpr int maxDivisions = 100;
constexpr double daysPerMonth = 30.44;
constexpr double firstDay = -100'000, lastDay = 400'000; // beyond about 1625 to 2995, days are scaled like numbers

// Returns the smallest of 1, 2, 2.5 and 5 times a power of ten that is at least as large.
double roundStepUp(double step)
{
    const double power = std::pow(10, std::floor(std::log10(step)));
    for (const double factor : {1.0, 2.0, 2.5, 5.0}) {
        // 2.5 is left out at the power 1, so steps from 1 upwards are whole: 2.3 becomes 5, but 23
        // becomes 25 and 0.23 becomes 0.25. The step must be above 0 for the logarithm.
        if (factor * power >= step * (1 - tolerance) && (factor != 2.5 || power != 1))
            return factor * power;
    }
    return 10 * power;
}

double roundDaysUp(double days)
{
    constexpr double minute = 1.0 / 1440, hour = 1.0 / 24, month = daysPerMonth;
    for (const double step : {minute / 60, minute / 6, minute, 5 * minute, 15 * minute, 30 * minute, hour, 2 * hour,
             3 * hour, 6 * hour, 12 * hour, 1.0, 2.0, 7.0, 14.0, month, 2 * month, 3 * month, 6 * month}) {
        if (step >= days)
            return step;
    }
    // Beyond half a year the step is a whole number of years. 1000 days are about 2.7 years and
    // become 5.
    return 12 * month * roundStepUp(std::max(1.0, days / (12 * month)));
}

// Returns the multiples of the step from the last one at or below the extent to the first one at or above it.
std::vector<double> coverWithSteps(ChartExtent extent, double step)
{
    // The tolerance absorbs rounding errors: 0.3 / 0.1 comes out just below 3 and would otherwise
    // start a step too early.
    const double first = std::floor(extent.low / step + tolerance);
    const double count = std::clamp<double>(std::ceil(extent.high / step - tolerance) - first, 1, maxDivisions);
    std::vector<double> ticks;
    // Each tick is computed from its index, so errors don't add up.
    for (int i = 0; i <= count; ++i)
        ticks.push_back((first + i) * step);
    return ticks;
}

std::vector<double> coverWithMonths(ChartExtent extent, int monthsPerStep)
{
    std::int32_t year = 0, month = 0, day = 0;
    DateToYearMonthDay(oleOrigin + static_cast<KTDate>(extent.low), year, month, day);
    std::vector<double> ticks;
    // Months are counted from year 0 and rounded down to a multiple of the step, so quarters begin
    // in January, April, July and October. May 2023 is 24280, which a step of 3 takes down to
    // 24279, April. At least two ticks are made, so that the scale has a size.
    for (int index = (year * 12 + month - 1) / monthsPerStep * monthsPerStep;
         ticks.size() < 2 || (ticks.back() < extent.high && ticks.size() <= maxDivisions); index += monthsPerStep)
        ticks.push_back(DateTo1900Format(YearMonthDayToDate(index / 12, index % 12 + 1, 1)));
    return ticks;
}

// Widens the extent so that it has a size, and includes 0 if it should.
ChartExtent prepare(ChartExtent data, const ChartScaleRules& rules)
{
    if (data.isEmpty() || rules.includesZeroFor(data))
        data.include(0);
    const double magnitude = std::max(std::abs(data.low), std::abs(data.high));
    // Also catches an empty extent, which has become 0 to 0 by now.
    if (magnitude < 1e-290)
        return {0, 1};
    if (data.high - data.low > magnitude * 1e-12)
        return data;
    // A single value gets space on both sides: 50 becomes 45 to 55, and a day gets one day before
    // and after.
    const double margin = rules.isDate && magnitude < lastDay ? 1 : magnitude / 10;
    return {data.low - margin, data.high + margin};
}

ChartScale divideEvenly(ChartExtent extent, const ChartScaleRules& rules)
{
    double step = (extent.high - extent.low) / rules.divisions;
    if (!rules.fixedRange) {
        // One division can't have round ends on both sides of 0, so the search is limited.
        double round = roundStepUp(step);
        // A larger step is tried when rounding the low end down leaves the high end uncovered. For
        // 18 to 42 in 3 divisions, a step of 10 reaches only from 10 to 40, so 20 is taken, from 0
        // to 60. If no attempt fits, the extent keeps its own ends.
        for (int attempt = 0; attempt < 6; ++attempt, round = roundStepUp(round * 1.01)) {
            const double low = std::floor(extent.low / round + tolerance) * round;
            if (low + round * (rules.divisions + tolerance) >= extent.high) {
                extent = {low, low + round * rules.divisions};
                step = round;
                break;
            }
        }
    }
    ChartScale scale {extent.low, extent.high, step};
    for (int i = 0; i <= rules.divisions; ++i)
        scale.ticks.push_back(extent.low + i * step);
    return scale;
}

} // namespace

// An axis that doesn't begin at 0 makes values look more different than they are.
bool ChartScaleRules::includesZeroFor(ChartExtent data) const
{
    constexpr double closeShare = 1.0 / 6; // of the largest value
    const double largest = std::max(std::abs(data.low), std::abs(data.high));
    // 90 to 100 differ by 10, less than a sixth of 100, and are close. 50 to 100 are not.
    const bool areClose = data.high - data.low < largest * closeShare;
    return !isDate && (zero == Zero::included || (zero == Zero::leftOutIfFar && !areClose));
}

ChartScaleRules ChartScaleRules::of(
    const ChartGraph& graph, ChartAttribute autoScale, ChartAttribute range, ChartAttribute grid)
{
    ChartScaleRules rules {.zero = graph.isOn(autoScale) ? Zero::leftOutIfFar : Zero::included};
    const ChartValue& ends = graph.get(range);
    const ChartExtent fixed {ends.numbers[chartRange::minimum], ends.numbers[chartRange::maximum]};
    // The limits keep the difference of the ends finite.
    if (ends.integer(chartRange::isFixed) && fixed.low < fixed.high && fixed.low > -1e305 && fixed.high < 1e305)
        rules.fixedRange = fixed;
    if (const ChartValue& lines = graph.get(grid); lines.integer(chartGrid::isManual))
        rules.divisions = std::clamp(lines.integer(chartGrid::divisions), 1, maxDivisions);
    return rules;
}

ChartScale ChartScale::fit(ChartExtent data, const ChartScaleRules& rules, double roomForDivisions)
{
    const ChartExtent extent =
        rules.fixedRange ? prepare(*rules.fixedRange, {.zero = ChartScaleRules::Zero::ignored}) : prepare(data, rules);
    if (rules.divisions > 0)
        return divideEvenly(extent, rules);

    const double rawStep = (extent.high - extent.low) / std::clamp(roomForDivisions, 1.0, 8.0);
    const bool isDate = rules.isDate && extent.low > firstDay && extent.high < lastDay;
    ChartScale scale;
    // Counts get no step below 1, since there are no ticks between whole numbers to label.
    scale.step = isDate ? roundDaysUp(rawStep) : roundStepUp(rules.isWhole ? std::max(rawStep, 1.0) : rawStep);
    scale.ticks = isDate && scale.step >= daysPerMonth
        ? coverWithMonths(extent, static_cast<int>(std::lround(scale.step / daysPerMonth)))
        : coverWithSteps(extent, scale.step);
    // A fixed range keeps its exact ends, and ticks outside it are erased below. From 5 to 47 with
    // a step of 10, the ticks 10 to 40 remain.
    scale.low = rules.fixedRange ? extent.low : scale.ticks.front();
    scale.high = rules.fixedRange ? extent.high : scale.ticks.back();
    std::erase_if(scale.ticks, [&](double tick) { return !scale.contains(tick); });
    return scale;
}

// Isn't limited to 0 to 1, so that contains() can recognise values outside. The clamp only keeps
// very distant ones from giving huge coordinates.
double ChartScale::getFraction(double value) const
{
    constexpr double farthest = 1e6;
    return std::clamp((value - low) / (high - low), -farthest, farthest);
}

std::vector<double> ChartScale::getMinorTicks() const
{
    std::vector<double> minor;
    for (std::size_t i = 1; i < ticks.size(); ++i)
        minor.push_back((ticks[i - 1] + ticks[i]) / 2);
    return minor;
}
