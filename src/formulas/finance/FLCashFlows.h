#pragma once

#include "formulas/finance/FLRootFinder.h"
#include "ktlib/calendar/KTCalendar.h"

bool flHasBothSigns(std::span<const double> values);

// The present value of amounts that come at the end of each period.
class FLCashFlowFunction final : public FLRootFinder {
public:
    explicit FLCashFlowFunction(std::span<const double> values)
        : m_values(values)
    {
    }
    double valueAt(double rate) const override;

private:
    std::span<const double> m_values;
};

// The value, on the first of the dates, of amounts that come on these dates. The rate is for a year of 365 days.
class FLXirrFunction final : public FLRootFinder {
public:
    FLXirrFunction(std::span<const double> values, std::span<const KTDate> dates)
        : m_values(values)
        , m_dates(dates)
    {
    }
    double valueAt(double rate) const override;

private:
    std::span<const double> m_values;
    std::span<const KTDate> m_dates; // as many
};

// The internal rate of return when the payments out are financed at one rate and those in are invested at another.
double flModifiedInternalRate(std::span<const double> values, double financeRate, double reinvestRate);
