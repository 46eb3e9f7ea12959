#pragma once

#include "formulas/base/FLCode.h"
#include "formulas/base/FLCodes.h"

// What the machine does for an instruction. Many opcodes share an operation and differ in its parameter.
enum class FLOperation : std::uint8_t {
    end,
    pushSingle, // a constant or variable without text or parts
    push, // any other
    storeSingle,
    pushField,
    pushParameter, // one that holds several values or a range
    pop,
    jump,
    jumpIfFalse,
    loopTest,
    forTest,
    forStep,
    negate,
    add,
    subtract,
    multiply,
    divide,
    compareNumbers,
    compare,
    compareWithConstant, // which needn't be copied to the stack
    findInTexts, // a list of constants
    findInNumbers,
    invert,
    callFunction,
    other, // by its opcode

    // Fused instructions. Each replaces the first of a sequence and reads the operands of the others,
    // which remain in place: they may be jump targets, and they serve as the fallback for unexpected values.
    addOperand, // push, add
    subtractOperand,
    multiplyOperand,
    divideOperand,
    assign, // store, pop
    assignSum, // push, push, add, store, pop
    assignDifference,
    assignProduct,
    assignQuotient,
    nextRound, // step, jump, test
    repeatCalculation, // the same where the body is just an assigned sum, difference or product
};

FLOperation operationOf(FLOpcode);
FLValueKind resultKindOf(FLOpcode); // of arithmetic

constexpr bool isBetween(FLOpcode first, FLOpcode opcode, FLOpcode last) { return first <= opcode && opcode <= last; }
