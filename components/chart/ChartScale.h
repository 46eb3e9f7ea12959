#pragma once

#include "chart/ChartGraph.h"

// The smallest and the largest of some values.
struct ChartExtent {
    double low = INFINITY;
    double high = -INFINITY;

    bool isEmpty() const { return low > high; }
    void include(double value) { *this = {std::min(low, value), std::max(high, value)}; }
};

// What the scale of an axis must be like.
struct ChartScaleRules {
    enum class Zero : std::uint8_t {
        included,
        leftOutIfFar, // from values that lie close together
        ignored,
    };
    Zero zero = Zero::included;
    bool isDate = false; // the values are days
    bool isWhole = false; // the values are counts
    std::optional<ChartExtent> fixedRange {};
    int divisions = 0; // 0 leaves their number to the scale

    bool includesZeroFor(ChartExtent) const;

    static ChartScaleRules of(const ChartGraph&, ChartAttribute autoScale, ChartAttribute range, ChartAttribute grid);
};

// The range of an axis, and the round values on it that are labelled.
struct ChartScale {
    double low = 0;
    double high = 1;
    double step = 1; // between ticks; for months and years roughly
    std::vector<double> ticks {};

    // The scale has about as many divisions as there is room for.
    static ChartScale fit(ChartExtent data, const ChartScaleRules&, double roomForDivisions);

    double getFraction(double value) const; // 0 at the low end, 1 at the high end
    double limit(double value) const { return std::clamp(value, low, high); }
    bool contains(double value) const { return getFraction(value) > -1e-9 && getFraction(value) < 1 + 1e-9; }
    std::vector<double> getMinorTicks() const;
};
