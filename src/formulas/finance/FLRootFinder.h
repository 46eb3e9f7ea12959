#pragma once

// A function of an interest rate whose root is wanted. Rates lie above -1, the total loss; the function's value
// at or below -1 is meaningless.
class FLRootFinder {
public:
    virtual ~FLRootFinder() = default;

    virtual double valueAt(double rate) const = 0;

    // Returns the root that is reached from the guess, to within 0.0000001, or nullopt if none is found.
    std::optional<double> findRoot(double guess) const;

private:
    std::optional<double> refine(double low, double high) const; // between two places of different sign
    std::optional<double> searchAround(double guess) const;
};
