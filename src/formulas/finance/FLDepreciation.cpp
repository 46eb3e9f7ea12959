/*
 * Computes how much of an asset's cost is written off in one period, by declining, equal or
 * falling amounts. Each function starts from the asset's terms and derives the book value from the
 * period number, so periods can be asked for in any order. flVariableDecliningBalance covers a
 * span instead, as the difference of two running totals.
 */
#include "formulas/finance/FLDepreciation.h"

#include "ktlib/base/KTNumber.h"
#include "values/FLNumbers.h"

#include <ranges>

double flDecliningBalance(const FLAsset& asset, double period, double factor)
{
    const double rate = factor / asset.life;
    // A factor above life makes the rate exceed 1; the first period then takes everything and
    // nothing is left later.
    const double left = period <= 1 ? asset.cost : asset.cost * std::pow(std::max(1 - rate, 0.0), period - 1);
    // Stops at the salvage value: cost 1000, salvage 100, life 5 and factor 2 leave 129.6 before
    // period 5, which takes 29.6 and not 51.84.
    return std::max(std::min(left * rate, left - asset.salvage), 0.0);
}

double flFixedDecliningBalance(const FLAsset& asset, double period, double monthsInFirstYear)
{
    const double rate = flRoundAt(1 - std::pow(asset.salvage / asset.cost, 1 / asset.life), 5);
    const double first = asset.cost * rate * monthsInFirstYear / 12;
    if (period == 1)
        return first;
    const double year = (asset.cost - first) * std::pow(1 - rate, period - 2) * rate;
    // The year after the last one takes the months that the first lacked: 5 of 12 when that had 7.
    return period == asset.life + 1 ? year * (12 - monthsInFirstYear) / 12 : year;
}

double flSumOfYearsDigits(const FLAsset& asset, double period)
{
    return (asset.cost - asset.salvage) * (asset.life - period + 1) * 2 / (asset.life * (asset.life + 1));
}

double flVariableDecliningBalance(const FLAsset& asset, double start, double end, double factor, bool neverSwitches)
{
    double total = std::max(asset.cost - asset.salvage, 0.0);
    double rate = std::min(factor / asset.life, 1.0);

    // The first period for which equal amounts are higher. Once they are, they stay so; in the last period they take
    // all that is left.
    double firstEqual = asset.life;
    if (!neverSwitches) {
        // The cap keeps the cast within range and the period numbers exact as doubles.
        auto last = static_cast<std::int64_t>(std::min(std::ceil(asset.life) - 1, 0x1p52));
        auto periods = std::views::iota(std::int64_t {0}, last);
        auto isDeclining = [&](std::int64_t period) {
            const double left = asset.cost * std::pow(1 - rate, period);
            return left - asset.salvage <= left * rate * (asset.life - static_cast<double>(period));
        };
        // For cost 1000, no salvage, life 5 and factor 2 this is 3: equal amounts win once 0.4
        // times the periods left falls below 1.
        firstEqual = static_cast<double>(std::ranges::partition_point(periods, isDeclining) - periods.begin());
    }

    auto writtenOffUntil = [&](double time) {
        auto decline = [&](double periods) { return std::min(asset.cost * (1 - std::pow(1 - rate, periods)), total); };
        const double whole = std::min(std::floor(time), firstEqual);
        const double sum = decline(whole);
        // Also avoids a division by 0 below when whole is the full life.
        if (time == whole)
            return sum;
        // Within a period the amount grows evenly with time. From firstEqual on, one share serves
        // all remaining periods: 216 left over 2 periods is 108 each.
        const double share = whole == firstEqual ? (total - sum) / (asset.life - whole) : decline(whole + 1) - sum;
        return sum + share * (time - whole);
    };
    return writtenOffUntil(end) - writtenOffUntil(start);
}

double flFrenchLinear(const FLFrenchAsset& asset, double period)
{
    const double total = asset.cost - asset.salvage;
    const double year = asset.rate * asset.cost;
    const double first = asset.firstPeriod * year;
    if (period == 0)
        return std::min(first, total);
    // The last period takes the rest and later ones 0: with a total of 900 after the first, and
    // 250 a year, period 4 gets 150.
    return std::max(std::min(year, total - first - (period - 1) * year), 0.0);
}

double flFrenchDegressive(const FLFrenchAsset& asset, double period)
{
    const double life = NormalizeNumber(1 / asset.rate);
    const double years = std::floor(life);
    const double rate = asset.rate * (life <= 4 ? 1.5 : life < 6 ? 2 : 2.5);
    const double first = flRoundToWhole(std::min(asset.firstPeriod * rate * asset.cost, asset.cost - asset.salvage));
    if (period == 0)
        return first;
    if (period >= std::ceil(life))
        return 0;

    // The last two years take half of what is left, and so does the part of a year behind them.
    double left = (asset.cost - first) * std::pow(1 - rate, std::min(years - 2, period - 1));
    // At a rate of 0.15 years is 6, so periods 5 and 6 share the same `left`, whose exponent stops
    // at 4, and each takes half.
    const double amount = left * (period < years - 1 ? rate : 0.5);
    // Comes after `amount` is set: it lowers just the limit, to what the period before has left
    // over.
    if (period >= years)
        left /= 2;
    return std::max(std::min(flRoundToWhole(amount), flRoundToWhole(left - asset.salvage)), 0.0);
}
