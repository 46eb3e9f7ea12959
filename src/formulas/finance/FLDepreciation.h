#pragma once

// An asset that is depreciated over the years. Periods count from 1.
struct FLAsset {
    double cost = 0;
    double salvage = 0; // what it is worth in the end
    double life = 0; // in periods
};

// A fixed part of what is left, until the salvage value is reached. A factor of 2 takes it twice as fast as equal
// amounts would start.
double flDecliningBalance(const FLAsset&, double period, double factor);

// The same with a rate of three decimals that leads to the salvage value in time. The first year may be shorter; its
// missing months follow in a last one.
double flFixedDecliningBalance(const FLAsset&, double period, double monthsInFirstYear);

double flSumOfYearsDigits(const FLAsset&, double period);

// The declining balance between two moments, which may lie within periods. It switches to equal amounts as soon as
// these are higher, unless that is unwanted.
double flVariableDecliningBalance(const FLAsset&, double start, double end, double factor, bool neverSwitches);

// The French depreciation methods. Their first period, 0, ends at a given date.
struct FLFrenchAsset {
    double cost = 0;
    double salvage = 0;
    double rate = 0; // for a year
    double firstPeriod = 0; // its length in years
};

double flFrenchLinear(const FLFrenchAsset&, double period);
double flFrenchDegressive(const FLFrenchAsset&, double period); // in whole amounts
