#pragma once

#include "formulas/base/FLFormulaEvaluator.h"

// The functions of the language, grouped by the library that implements them. The evaluator joins them once.
std::span<const FLFunctionRow> getReportFunctions(); // formulas/evaluator: records, clock, calendar, selection
std::span<const FLFunctionRow> getMathFunctions(); // formulas/functions
std::span<const FLFunctionRow> getArrayFunctions();
std::span<const FLFunctionRow> getStringFunctions();
std::span<const FLFunctionRow> getConversionFunctions();
std::span<const FLFunctionRow> getDateFunctions();
std::span<const FLFunctionRow> getFinancialFunctions(); // formulas/finance
std::span<const FLFunctionRow> getBondFunctions();
std::span<const FLFunctionRow> getTextFunctions(); // formulas/texts

// Returns the handler of a function. For functions that the compiler resolves, the handler raises an error.
FLFunctionHandler getFunctionHandler(FLFunctionId);

// Operators that are implemented like functions. Their two operands are on the stack like arguments.
bool power(FLFormulaEvaluator&, FLFunctionCall&); // formulas/functions
bool concatenateTexts(FLFormulaEvaluator&, FLFunctionCall&); // formulas/texts: the operator &
