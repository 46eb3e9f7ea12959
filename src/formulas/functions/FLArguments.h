#pragma once

#include "formulas/base/FLFormulaEvaluator.h"
#include "ktlib/calendar/KTCalendar.h"

// Helpers shared by the functions of this folder. Arguments count from 1, in the order of the call.

inline int depthOf(const FLFunctionCall& call, int argument) { return call.argumentCount - argument; }
inline bool hasArgument(const FLFunctionCall& call, int argument) { return argument <= call.argumentCount; }

// Returns false if the argument isn't a whole number within the limits. An omitted one leaves the value unchanged.
bool readInteger(FLFormulaEvaluator&, const FLFunctionCall&, int argument, std::int32_t& value, std::int32_t lowest,
    std::int32_t highest = INT32_MAX);

// The text of an argument, which may be changed in place.
KTString& getText(FLFormulaEvaluator&, const FLFunctionCall&, int argument);

// These replace all arguments by the result.
bool returnNumber(FLFormulaEvaluator&, const FLFunctionCall&, double); // an error when it isn't finite
bool returnBoolean(FLFormulaEvaluator&, const FLFunctionCall&, bool);
bool returnDate(FLFormulaEvaluator&, const FLFunctionCall&, KTDate);
bool returnString(FLFormulaEvaluator&, const FLFunctionCall&, std::u16string_view); // an error when it is too long
bool returnValue(FLFormulaEvaluator&, const FLFunctionCall&, FLFormulaValue);
bool returnFirstArgument(FLFormulaEvaluator&, const FLFunctionCall&); // as it is now

// Returns an empty text to build the result in. It is above the arguments and keeps its memory from record to record,
// so that nothing is allocated. Read all arguments first; references to their texts stay valid.
KTString& startResult(FLFormulaEvaluator&);
bool returnResult(FLFormulaEvaluator&, const FLFunctionCall&); // an error when it is too long

bool raiseErrorAtArgument(FLFormulaEvaluator&, const FLFunctionCall&, int argument, KTCode);
