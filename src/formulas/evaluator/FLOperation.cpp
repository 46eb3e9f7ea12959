/*
 * Sorts opcodes into the operations a machine carries out and tells which kind of value arithmetic
 * yields. operationOf makes a first choice from the opcode alone; the decoder in FLProgram.cpp
 * refines it once it knows the operand. Where number and currency opcodes share an operation,
 * resultKindOf keeps the difference.
 */
#include "formulas/evaluator/FLOperation.h"

FLOperation operationOf(FLOpcode opcode)
{
    using enum FLOpcode;
    switch (opcode) {
    case End:
        return FLOperation::end;
    case Pop:
    case PopValues:
        return FLOperation::pop;
    case Jump:
    case LoopJump:
        return FLOperation::jump;
    case JumpIfFalse:
        return FLOperation::jumpIfFalse;
    case LoopTest:
        return FLOperation::loopTest;
    case ForTest:
        return FLOperation::forTest;
    case ForStep:
        return FLOperation::forStep;
    case NegateNumber:
    case NegateCurrency:
        return FLOperation::negate;
    case AddNumber:
    case AddCurrency:
        return FLOperation::add;
    case SubtractNumber:
    case SubtractCurrency:
        return FLOperation::subtract;
    case MultiplyNumber:
    case MultiplyCurrency:
        return FLOperation::multiply;
    case DivideNumber:
    case DivideCurrencyByCurrency:
    case DivideCurrencyByNumber:
        return FLOperation::divide;
    case Not:
        return FLOperation::invert;
    case EqualNumber:
    case EqualCurrency:
    case LessNumber:
    case LessCurrency:
    case GreaterNumber:
    case GreaterCurrency:
        return FLOperation::compareNumbers;
    // Listed ahead of the default, which would turn them into `compare` if their rows name a
    // comparison.
    case EqualDate: // of date-times, too
    case LessDate:
    case GreaterDate:
    case EqualTime:
    case LessTime:
    case GreaterTime:
        return FLOperation::other;
    default:
        return rowOf(opcode).comparison ? FLOperation::compare : FLOperation::other;
    }
}

FLValueKind resultKindOf(FLOpcode opcode)
{
    using enum FLOpcode;
    switch (opcode) {
    case NegateCurrency:
    case AddCurrency:
    case SubtractCurrency:
    case MultiplyCurrency:
    case DivideCurrencyByNumber:
    case IntDivideCurrencyByNumber:
    case ModCurrencyByCurrency:
    case ModCurrencyByNumber:
        return FLValueKind::currency;
    // A currency divided by a currency is a plain number, so DivideCurrencyByCurrency lands here,
    // while a currency divided by a number stays a currency.
    default:
        return FLValueKind::number;
    }
}
