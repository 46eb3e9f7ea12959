#pragma once

#include "formulas/base/FLNode.h"
#include "ktlib/base/KTResult.h"

#include <span>

class FLFormulaInterface;
class FLFormulaVariable;

// Finds out how long the texts of a formula can become before it runs.
class FLStringSizeEstimator final {
public:
    static constexpr std::uint32_t maxSize = 131070; // also: unknown

    // The bytes that the text in which the formula results needs at most, its terminating 0 included. Each text in the
    // tree gets its size, too. The variables are those that the formula uses.
    static KTResult<std::uint32_t> estimate(
        FLFormulaInterface&, const FLFormula&, std::span<FLFormulaVariable* const> variables, FLNodePtr& root);
};
