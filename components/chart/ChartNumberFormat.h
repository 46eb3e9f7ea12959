#pragma once

#include "chart/ChartAttribute.h"

// How a chart writes a number or a date. Separators and the currency symbol are those of the user's locale.
struct ChartNumberFormat {
    enum class Kind : std::int32_t { general = 0, plain = 1, fixed = 2, percent = 4, currency = 6, date = 7 };

    Kind kind = Kind::general;
    std::int32_t decimals = 0;
    double scale = 1; // the value is divided by it
    KTString text; // the suffix, or for dates a pattern such as "M'/'d'/'yyyy"

    static ChartNumberFormat from(const ChartValue&);
    ChartValue toValue() const { return {{static_cast<double>(kind), static_cast<double>(decimals), scale}, text}; }

    // `step` is the distance between the numbers of an axis. The general format takes its decimals from it.
    KTString format(double value, double step = 0) const;
    // Returns the format with as many more decimals as it takes to give each mark of an axis a label of its own. The
    // general format also gets those of the marks, which may lie between the multiples of the step.
    ChartNumberFormat tellingApart(std::span<const double> marks, double step) const;

    // Returns as many decimals as show the number well.
    static int countNeededDecimals(double number);
    double getFactor() const { return (kind == Kind::percent ? 100 : 1) / (scale >= 1 ? scale : 1); }

    bool operator==(const ChartNumberFormat&) const = default;
};
