/*
 * Searches for a rate at which valueAt is 0. findRoot widens a small interval around the guess
 * until its ends differ in sign, and refine then narrows it down. If that fails, searchAround
 * walks away from the guess on both sides and calls refine at each change of sign. An empty result
 * means that no root was found within the limited number of rounds.
 */
#include "formulas/finance/FLRootFinder.h"

static constexpr double accuracy = 1e-7;

static bool differInSign(double a, double b) { return (a > 0 && b < 0) || (a < 0 && b > 0); }

std::optional<double> FLRootFinder::findRoot(double guess) const
{
    if (!std::isfinite(guess))
        guess = 0.1;
    // Keeps the first interval above -1: its lower end is at least -0.995.
    guess = std::max(guess, -0.99);

    double low = guess - 0.005, high = guess + 0.005;
    double atLow = valueAt(low), atHigh = valueAt(high);
    for (int round = 0; round < 50; ++round) {
        if (differInSign(atLow, atHigh)) {
            if (std::optional<double> root = refine(low, high))
                return root;
            break;
        }
        if (atLow == 0)
            return low;
        if (atHigh == 0)
            return high;
        const double step = 0.2 * (high - low);
        // Widens at the end whose value is closer to 0, where a root is more likely. Near -1 it
        // has to grow upwards, as the function has no meaning there.
        if (std::fabs(atHigh) <= std::fabs(atLow) || low - step <= -1) {
            high += step;
            atHigh = valueAt(high);
        } else {
            low -= step;
            atLow = valueAt(low);
        }
    }
    return searchAround(guess);
}

// Finds what the widening interval misses, such as two roots inside it or one near -1: moves away from the guess in
// both directions, in steps that grow with the distance from -1.
std::optional<double> FLRootFinder::searchAround(double guess) const
{
    struct {
        double factor, rate, value;
    } ends[] = {{0.8, guess, valueAt(guess)}, {1.25, guess, valueAt(guess)}};
    for (int round = 0; round < 40; ++round) {
        for (auto& [factor, rate, value] : ends) {
            // The distance from -1 is multiplied, so the rate can't reach -1. From 0.1 the first
            // steps lead to 1.1 * 0.8 - 1 = -0.12 and 1.1 * 1.25 - 1 = 0.375. The new rate has to
            // be stored before its value is computed.
            const double last = std::exchange(rate, (1 + rate) * factor - 1);
            const double lastValue = std::exchange(value, valueAt(rate));
            if (!differInSign(value, lastValue))
                continue;
            if (std::optional<double> root = refine(std::min(last, rate), std::max(last, rate)))
                return root;
        }
    }
    return {};
}

// Ridders' method.
std::optional<double> FLRootFinder::refine(double low, double high) const
{
    double atLow = valueAt(low), atHigh = valueAt(high);
    std::optional<double> root;
    for (int round = 0; round < 60; ++round) {
        const double middle = (low + high) * 0.5;
        const double atMiddle = valueAt(middle);
        // Ends of different sign make the product negative, so the root is taken of a positive
        // number.
        const double scale = std::sqrt(atMiddle * atMiddle - atLow * atHigh);
        if (scale == 0)
            return {};
        double next = middle + (middle - low) * (atLow >= atHigh ? 1 : -1) * atMiddle / scale;
        if (!std::isfinite(next)) // the values are too large for more than halving
            next = middle;
        if (root && std::fabs(next - *root) <= accuracy)
            return root;
        root = next;
        const double atNext = valueAt(next);
        if (atNext == 0)
            return root;

        // Keeps the narrowest pair with different signs. Next may lie below the middle, so low can
        // become the greater one; the width is therefore compared without its sign.
        if (differInSign(atMiddle, atNext)) {
            low = middle;
            atLow = atMiddle;
            high = next;
            atHigh = atNext;
        } else if (differInSign(atLow, atNext)) {
            high = next;
            atHigh = atNext;
        } else if (differInSign(atHigh, atNext)) {
            low = next;
            atLow = atNext;
        }
        if (std::fabs(high - low) <= accuracy)
            return root;
    }
    return {};
}
