// The three ways to run a formula. They may be used while another formula runs.
#include "formulas/base/FLFormulaErrorInfo.h"
#include "formulas/evaluator/FLMachine.h"
#include "ktlib/base/KTText.h"
#include "messages/formulas.h"

// Writes the raw bytes and no kind, so whoever reads the result must know the type from elsewhere.
// The buffer is resized only if its size differs, so a formula run for many records keeps its
// buffer.
template <typename T>
static void store(FLFormulaResult& result, const T& value)
{
    if (result.bytes.size() != sizeof value)
        result.bytes.resize(sizeof value);
    std::memcpy(result.bytes.data(), &value, sizeof value);
    result.isPresent = true;
}

// At most the size that the formula declares, its terminating 0 included; a declared size of 0 sets no limit.
static void storeText(FLFormulaResult& result, std::u16string_view text, std::uint32_t declaredSize)
{
    // A declared size of 22 bytes leaves room for 22 / 2 - 1 = 10 code units and the 0. The test
    // keeps the subtraction from wrapping around for sizes 0 and 1, which both set no limit.
    if (declaredSize >= sizeof(char16_t))
        text = KTUTF16SafeLeft(text, declaredSize / sizeof(char16_t) - 1);
    const std::size_t size = text.size() * sizeof(char16_t);
    result.bytes.resize(size + sizeof(char16_t));
    std::memcpy(result.bytes.data(), text.data(), size);
    std::memset(result.bytes.data() + size, 0, sizeof(char16_t));
    result.isPresent = true;
}

// False for values that no result can hold.
static bool storeResult(const FLFormulaValue& value, const FLFormula& formula, FLFormulaResult& result)
{
    switch (value.kind) {
    case FLValueKind::number:
    case FLValueKind::currency:
        store(result, value.number);
        return true;
    case FLValueKind::boolean:
        store(result, static_cast<std::int16_t>(value.boolean));
        return true;
    case FLValueKind::date:
        store(result, value.date);
        return true;
    case FLValueKind::time:
        store(result, value.time);
        return true;
    case FLValueKind::dateTime:
        // Date first, then time, side by side in one block.
        store(result, std::array {value.date, value.time});
        return true;
    case FLValueKind::string: {
        const FLCompiledFormula* compiled = formula.getCompiled(); // may have changed during the run
        storeText(result, value.text, compiled ? compiled->valueSize : 0);
        return true;
    }
    // Counts as stored although nothing is written: isPresent stays false, as evaluate() left it.
    // An array of ranges is an error instead.
    case FLValueKind::array: // has no place in a result
        return value.parts->elementKind != FLValueKind::range;
    default:
        return false;
    }
}

// The result is marked absent before anything else, so an empty formula, an error and a run that
// ends without a value all leave it absent.
KTCode FLFormulaEvaluator::evaluate(FLFormula& formula, bool caseSensitive, const FLEvaluationContext& context)
{
    FLFormulaResult& result = formula.getResult();
    result.isPresent = false;
    const FLCompiledFormula* compiled = formula.getCompiled();
    if (!compiled || compiled->code.isEmpty())
        return success;
    const FLProgram* program = compiled->code.program.get();
    // Tries the plain calculation on doubles first. An empty answer is no error: the machine then
    // runs the formula from its start and raises whatever error there is, such as that of a
    // division by zero.
    const auto number = program && program->isCalculation ? FLMachine::calculate(*program, m_interface) : std::nullopt;
    if (number) {
        store(result, *number);
        return success;
    }
    FLMachine machine(*this, formula, caseSensitive, context);
    if (machine.run(compiled->code) != FLMachine::Outcome::value)
        return machine.getError();
    // The value still lies on the machine's stack, so it is stored while the machine exists.
    const FLFormulaValue& value = *machine.getResults();
    if (value.kind == FLValueKind::string && value.text.view().size() > longestString)
        machine.fail(codes::stringResultTooLong);
    else if (!storeResult(value, formula, result))
        machine.fail(codes::errorInFormulaCode);
    return machine.getError();
}

KTCode FLFormulaEvaluator::evaluateCondition(FLFormula& formula, bool caseSensitive, bool& result)
{
    const FLCompiledFormula* compiled = formula.getCompiled();
    // A missing condition is fulfilled. From here on result is false, and it stays so after an
    // error or a run without a value.
    result = !compiled || compiled->code.isEmpty();
    if (result)
        return success;
    FLMachine machine(*this, formula, caseSensitive);
    if (machine.run(compiled->code) == FLMachine::Outcome::value) {
        const FLFormulaValue& value = *machine.getResults();
        if (value.kind == FLValueKind::boolean)
            result = value.boolean;
        else
            machine.fail(codes::errorInFormulaCode);
    }
    return machine.getError();
}

KTCode FLFormulaEvaluator::run(FLFormula& formula, const FLCode& code, bool caseSensitive,
    std::uint16_t expectedResults, std::vector<FLFormulaValue>& results)
{
    results.clear();
    if (code.isEmpty())
        return success;
    FLMachine machine(*this, formula, caseSensitive);
    // Set between making the machine and running it, so that the mark holds for the whole run.
    m_run->isFindingConstant = true;
    if (machine.run(code, expectedResults) == FLMachine::Outcome::value) {
        FLFormulaValue* first = machine.getResults();
        // The results lie next to each other on the stack, the first one lowest. They are moved
        // out before the machine goes; after a failure the vector stays empty.
        results.assign(std::make_move_iterator(first), std::make_move_iterator(first + expectedResults));
    }
    return machine.getError();
}
