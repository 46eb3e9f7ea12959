#pragma once

#include "formulas/base/FLNode.h"
#include "ktlib/base/KTResult.h"

class FLFormulaInterface;
class FLFormulaVariable;

// Finds out how long the texts of a formula can become before it runs.
class FLStringSizeEstimator final {
public:
    static constexpr std::uint32_t maxSize = 131070; // also: unknown

    // Returns the maximum size in bytes of the formula's result text, including its terminating 0. Each text in the
    // tree gets its size, too. The variables are those that the formula uses.
    static KTResult<std::uint32_t> estimate(
        FLFormulaInterface&, const FLFormula&, std::span<FLFormulaVariable* const> variables, FLNodePtr& root);
};
