#pragma once

#include "formulas/console/FLTableInterface.h"

struct FormulaCase {
    const char* formula;
    const char* result; // a literal, or "error: " with the message and the place of it
};

inline void expectResults(FLTableInterface& table, std::initializer_list<FormulaCase> cases)
{
    for (const auto& [formula, result] : cases)
        EXPECT_EQ(table.evaluate(formula), result) << formula;
}

inline void expectResults(std::initializer_list<FormulaCase> cases)
{
    FLTableInterface table;
    expectResults(table, cases);
}
