#pragma once

#include <optional>

// A function of an interest rate whose root is wanted. Rates lie above -1, where everything is lost: what a formula
// gives from there on downwards means nothing.
class FLRootFinder {
public:
    virtual ~FLRootFinder() = default;

    virtual double valueAt(double rate) const = 0;

    // The root that is reached from the guess, to within 0.0000001; none when none is found.
    std::optional<double> findRoot(double guess) const;

private:
    std::optional<double> refine(double low, double high) const; // between two places of different sign
    std::optional<double> searchAround(double guess) const;
};
