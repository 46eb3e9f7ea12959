// Sequences that formulas are full of become one instruction each.
#include "formulas/evaluator/FLProgram.h"

static bool isNumber(const FLFormulaValue& value)
{
    return value.kind == FLValueKind::number || value.kind == FLValueKind::currency;
}

// Changes nothing but the operation of the first instruction in a sequence. The others stay in
// place, so jump targets remain right, and the machine can fall back to the single steps when a
// value isn't as expected.
void joinInstructions(FLProgram& program)
{
    static constexpr struct {
        FLOperation operation, withOperand, assigned;
    } arithmetic[] = {
        {FLOperation::add, FLOperation::addOperand, FLOperation::assignSum},
        {FLOperation::subtract, FLOperation::subtractOperand, FLOperation::assignDifference},
        {FLOperation::multiply, FLOperation::multiplyOperand, FLOperation::assignProduct},
        {FLOperation::divide, FLOperation::divideOperand, FLOperation::assignQuotient},
    };
    std::vector<FLProgram::Instruction>& all = program.instructions;
    auto isAt = [&](std::size_t index, FLOperation operation) {
        return index < all.size() && all[index].operation == operation;
    };
    auto pushesNumber = [&](std::size_t index) {
        return isAt(index, FLOperation::pushSingle) && isNumber(*all[index].value);
    };
    auto isDropped = [&](std::size_t index) { return isAt(index, FLOperation::pop) && all[index].index == 1; };

    // An instruction is joined with those behind it, which are still as they were.
    for (std::size_t i = 0; i < all.size(); ++i) {
        // The end of a counting loop: step, jump back, test. nextRound does all three at once.
        if (isAt(i, FLOperation::forStep) && isNumber(*all[i].value) && isAt(i + 1, FLOperation::jump)
            && isAt(all[i + 1].index, FLOperation::forTest)) {
            const std::size_t body = all[i + 1].index + 1;
            // The body must be exactly the five instructions push, push, operation, store and pop,
            // and was joined earlier in this pass. A body that assigns to the loop's own variable
            // is left out, since its rounds can't be counted ahead.
            const bool isCalculation = body + 5 == i && all[body + 3].index != all[i].index
                && (isAt(body, FLOperation::assignSum) || isAt(body, FLOperation::assignDifference)
                    || isAt(body, FLOperation::assignProduct));
            all[i].operation = isCalculation ? FLOperation::repeatCalculation : FLOperation::nextRound;
        }
        if (isAt(i, FLOperation::storeSingle) && isDropped(i + 1))
            all[i].operation = FLOperation::assign;
        if (!pushesNumber(i))
            continue;
        for (const auto& row : arithmetic) {
            // For `a = b + c`, the push of b becomes assignSum and, in its own turn, the push of c
            // becomes addOperand. The kind stored must equal the kind calculated, because the
            // joined assignment writes only the number.
            if (isAt(i + 1, row.operation))
                all[i].operation = row.withOperand;
            else if (pushesNumber(i + 1) && isAt(i + 2, row.operation) && isAt(i + 3, FLOperation::storeSingle)
                && isDropped(i + 4) && all[i + 3].value->kind == static_cast<FLValueKind>(all[i + 2].parameter))
                all[i].operation = row.assigned;
        }
    }
}
