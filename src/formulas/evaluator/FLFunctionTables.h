#pragma once

#include "formulas/base/FLFormulaEvaluator.h"

#include <span>

// The functions of the language, by the room that has their bodies. The evaluator joins them once.
std::span<const FLFunctionRow> getReportFunctions(); // formulas/evaluator: records, clock, calendar, selection
std::span<const FLFunctionRow> getMathFunctions(); // formulas/functions
std::span<const FLFunctionRow> getArrayFunctions();
std::span<const FLFunctionRow> getStringFunctions();
std::span<const FLFunctionRow> getConversionFunctions();
std::span<const FLFunctionRow> getDateFunctions();
std::span<const FLFunctionRow> getFinancialFunctions(); // formulas/finance
std::span<const FLFunctionRow> getBondFunctions();
std::span<const FLFunctionRow> getTextFunctions(); // formulas/texts

// The handler of any function; one that raises an error for functions that are no calls at run time.
FLFunctionHandler getFunctionHandler(FLFunctionId);

// Operators whose bodies belong to the library. The two operands lie on the stack like arguments.
bool power(FLFormulaEvaluator&, FLFunctionCall&); // formulas/functions
bool concatenateTexts(FLFormulaEvaluator&, FLFunctionCall&); // formulas/texts: the operator &
