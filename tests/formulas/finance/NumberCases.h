/*
 * Evaluates formulas in one table and compares their results with expected numbers, for values
 * known only to a few digits.
 */
#pragma once

#include "formulas/functions/FormulaCases.h"

struct NumberCase {
    const char* formula;
    double number;
};

// To six digits, as published tables give them.
inline void expectNumbers(std::initializer_list<NumberCase> cases)
{
    FLTableInterface table;
    for (const auto& [formula, number] : cases) {
        std::string result = table.evaluate(formula);
        char* end = nullptr;
        // The margin grows with the number but is at least 1e-6: for 125000 it is 0.125.
        EXPECT_NEAR(std::strtod(result.c_str(), &end), number, 1e-6 * std::max(1.0, std::fabs(number))) << formula;
        // An error text reads as 0 and would pass where 0 is expected, so the whole result must be
        // a number.
        EXPECT_EQ(*end, 0) << formula << ": " << result;
    }
}
