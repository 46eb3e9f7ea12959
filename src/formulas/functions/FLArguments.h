#pragma once

#include "formulas/base/FLFormulaEvaluator.h"

// What the functions of this folder have in common. Arguments count from 1, in the order of the call.

inline int depthOf(const FLFunctionCall& call, int argument) { return call.argumentCount - argument; }
inline bool hasArgument(const FLFunctionCall& call, int argument) { return argument <= call.argumentCount; }

// False when the argument is no whole number within the limits. One that isn't given leaves the value as it is.
bool readInteger(FLFormulaEvaluator&, const FLFunctionCall&, int argument, std::int32_t& value, std::int32_t lowest,
    std::int32_t highest = INT32_MAX);

// The text of an argument, which may be changed in place.
KTString& getText(FLFormulaEvaluator&, const FLFunctionCall&, int argument);

// The result takes the place of all arguments.
bool answerNumber(FLFormulaEvaluator&, const FLFunctionCall&, double); // an error when it isn't finite
bool answerBoolean(FLFormulaEvaluator&, const FLFunctionCall&, bool);
bool answerString(FLFormulaEvaluator&, const FLFunctionCall&, std::u16string_view); // an error when it is too long
bool answerValue(FLFormulaEvaluator&, const FLFunctionCall&, FLFormulaValue);
bool answerFirstArgument(FLFormulaEvaluator&, const FLFunctionCall&); // as it is now

// An empty text to build the result in. It lies above the arguments and keeps its memory from record to record, so that
// nothing is allocated. Read all arguments before; texts that were got stay where they are.
KTString& startResult(FLFormulaEvaluator&);
bool answerResult(FLFormulaEvaluator&, const FLFunctionCall&); // an error when it is too long

inline constexpr std::size_t longestString = 65534; // in code units

bool raiseErrorAtArgument(FLFormulaEvaluator&, const FLFunctionCall&, int argument, KTCode);
