/*
 * Turns the instructions of a compiled formula into an FLProgram that can run without further
 * checks of its structure. One pass looks up operands and folds constants, which removes
 * instructions, so jump targets are translated to program indices only afterwards. Then all ways
 * through the code are followed to verify the stack, variables get their places, and common
 * sequences are joined. Malformed input clears a shared flag or fails a later step, and the caller
 * gets null.
 */
#include "formulas/evaluator/FLProgram.h"

#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionTables.h"
#include "formulas/base/FLTypes.h"
#include "formulas/evaluator/FLMachine.h"

#include <set>

namespace {

using Instruction = FLProgram::Instruction;

// Relies on the order of the opcodes: whatever is declared between the two ends is folded when its
// operands are constant.
bool isConversion(FLOpcode opcode)
{
    return isBetween(FLOpcode::ValueToRange, opcode, FLOpcode::DateRangeArrayToDateTimeRangeArray)
        || opcode == FLOpcode::MakeRange || opcode == FLOpcode::MakeArray;
}

// Serves for one decoding: call decode once, and use `program` only if it returned true. The code
// and the evaluator are held by reference and must outlive the decoder.
class Decoder {
public:
    Decoder(const FLCode& code, FLFormulaEvaluator& evaluator)
        : m_code(code.instructions)
        , m_evaluator(evaluator)
    {
    }

    bool decode()
    {
        program->instructions.reserve(m_code.size() + 1);
        m_positions.reserve(m_code.size() + 1);
        // Targets have to be known before the first fold, because a jump further down may lead
        // back between constants that would be merged.
        for (const FLInstruction& source : m_code) {
            if (rowOf(source.opcode).operands == FLOperands::target)
                m_targets.insert(source.number);
        }
        // Stops at the first malformed instruction, as later steps rely on what earlier ones have
        // set.
        for (; m_isSound && m_position < m_code.size(); ++m_position)
            take(m_code[m_position]);
        // Here m_position equals the size of the code, so a jump just past the last instruction
        // finds this `end`. With five instructions, a jump to 5 is valid.
        add({.operation = FLOperation::end});
        // The order matters: measuring follows jumps by their index in the program, which
        // resolveTargets has just put in place of the index in the code.
        if (!m_isSound || !resolveTargets() || !measureDepth())
            return false;
        placeVariables();
        // Has to be decided before joining, since fused operations aren't among those that
        // `calculates` accepts.
        program->isCalculation =
            program->depth <= FLProgram::mostNumbers && std::ranges::all_of(program->instructions, calculates);
        joinInstructions(*program);
        return true;
    }

    std::unique_ptr<FLProgram> program = std::make_unique<FLProgram>();

private:
    // The only place that appends, so that both lists keep the same length and order.
    void add(const Instruction& instruction)
    {
        program->instructions.push_back(instruction);
        m_positions.push_back(m_position);
    }

    void take(const FLInstruction& source)
    {
        Instruction instruction;
        instruction.opcode = source.opcode;
        instruction.operation = operationOf(source.opcode);
        instruction.textStart = source.textStart;
        instruction.textEnd = source.textEnd;
        // An opcode whose row has no name isn't a known instruction.
        m_isSound &= !rowOf(source.opcode).name.empty();
        takeOperands(instruction, source);
        // Folding moves m_position back to the first instruction it removes, so that the
        // replacement is recorded there. With constants at 3 and 4 and a conversion at 5, the
        // folded push gets position 3, and a jump to 3 still finds it. Afterwards the loop must go
        // on from 5.
        const std::uint32_t position = m_position; // of what it is folded with, if it is
        // Conversions come first because they produce constants for comparisons. Three numbers,
        // MakeArray and InNumberArray can thus shrink to a single findInNumbers.
        if (!foldConversion(instruction, source) && !compareWithConstant(instruction))
            add(instruction);
        m_position = position;
    }

    void takeOperands(Instruction& instruction, const FLInstruction& source)
    {
        const FLOpcodeRow& row = rowOf(source.opcode);
        switch (row.operands) {
        case FLOperands::none:
            // Without an operand the parameter is free for what the shared operation no longer
            // tells: which comparison, or the kind of the result.
            instruction.parameter = row.comparison ? static_cast<std::uint16_t>(*row.comparison)
                                                   : static_cast<std::uint16_t>(resultKindOf(source.opcode));
            // Pop shares its operation with PopValues but brings no count of its own.
            if (source.opcode == FLOpcode::Pop)
                instruction.index = 1;
            break;
        case FLOperands::constant:
            if (const auto* value = std::get_if<FLFormulaValue>(&source.operand))
                setConstant(instruction, *value);
            else
                m_isSound = false;
            break;
        case FLOperands::variable:
            setVariable(instruction, source.getObject<FLFormulaVariable>());
            break;
        case FLOperands::field:
            setField(instruction, source.getObject<FLField>());
            break;
        case FLOperands::alert:
            instruction.alert = source.getObject<FLAlert>();
            m_isSound &= instruction.alert != nullptr;
            break;
        case FLOperands::flags:
            instruction.parameter = static_cast<std::uint16_t>(source.number);
            break;
        case FLOperands::call:
            setCall(instruction, source);
            break;
        case FLOperands::parameters:
            setParameters(instruction, source);
            break;
        case FLOperands::array:
            instruction.parameter = static_cast<std::uint16_t>(source.number);
            instruction.index = source.count;
            break;
        case FLOperands::limit:
        case FLOperands::target: // an index in the code until all instructions are known
            instruction.index = source.number;
            break;
        case FLOperands::count:
            instruction.index = source.count;
            break;
        }
    }

    void setConstant(Instruction& instruction, FLFormulaValue value)
    {
        // Relies on the order of the kinds: those before `string` have neither text nor parts.
        instruction.operation = value.kind < FLValueKind::string ? FLOperation::pushSingle : FLOperation::push;
        // The constants are in a list because its elements stay where they are when others are
        // added; in a vector, this pointer would dangle after the next growth.
        instruction.value = &program->constants.emplace_back(std::move(value));
    }

    // Gives each variable one index, however often the code mentions it; `variables` and
    // `defaults` grow together and share that index. For null it clears m_isSound and returns an
    // index past the end, so callers must look at the flag before they use the result.
    std::uint32_t findVariable(FLFormulaVariable* variable)
    {
        m_isSound &= variable != nullptr;
        auto found = std::ranges::find(program->variables, variable);
        auto index = static_cast<std::uint32_t>(found - program->variables.begin());
        if (found == program->variables.end() && variable) {
            program->variables.push_back(variable);
            program->defaults.push_back(defaultValueOf(variable->getType()));
            program->hasSharedVariables |= variable->getScope() != FLScope::local;
            // A type without a default value can't be the type of a variable.
            m_isSound &= program->defaults.back().kind != FLValueKind::none;
        }
        return index;
    }

    void setVariable(Instruction& instruction, FLFormulaVariable* variable)
    {
        instruction.index = findVariable(variable);
        // Also protects the next line from a null variable.
        if (!m_isSound)
            return;
        const FLType type = variable->getType();
        instruction.parameter = static_cast<std::uint16_t>(type);
        // Strings are scalar but own text, so they take the general way. Variable instructions
        // other than these pushes and stores keep the operation they had.
        const bool isSingle = isScalarType(type) && type != FLType::string;
        if (instruction.opcode == FLOpcode::PushVariable)
            instruction.operation = isSingle ? FLOperation::pushSingle : FLOperation::push;
        else if (instruction.opcode == FLOpcode::StoreVariable && isSingle)
            instruction.operation = FLOperation::storeSingle;
    }

    void setField(Instruction& instruction, FLField* field)
    {
        using enum FLOpcode;
        const FLOpcode opcode = instruction.opcode;
        // Instructions that name neither the previous nor the next record refer to the current
        // one.
        const FLRecord record = opcode == PushPreviousFieldValue || opcode == PushPreviousIsNull ? FLRecord::previous
            : opcode == PushNextFieldValue || opcode == PushNextIsNull                           ? FLRecord::next
                                                                                                 : FLRecord::current;
        instruction.parameter = static_cast<std::uint16_t>(record);
        instruction.field = field;
        m_isSound &= field != nullptr;
        const bool isSingle = field && !field->holdsMultipleValues() && !field->holdsRanges();
        // Depends on the opcodes that push field values being declared side by side, from previous
        // to next.
        if (isSingle && isBetween(PushPreviousFieldValue, opcode, PushNextFieldValue)) {
            instruction.operation = FLOperation::pushField;
        } else if (field && opcode == PushFieldValue && field->getFieldKind() == FLFieldKind::parameter) {
            instruction.operation = FLOperation::pushParameter;
            // Each such push gets a slot of its own, even for the same field. It is kept as an
            // index because the vector may still grow and move its elements.
            instruction.index = static_cast<std::uint32_t>(program->parameterValues.size());
            program->parameterValues.emplace_back();
        }
    }

    void setCall(Instruction& instruction, const FLInstruction& source)
    {
        // Distinguishes three sorts of call: a custom function by its field, a user function by
        // the number in its operand, and a built-in one by its id, whose handler is looked up now
        // rather than at each run.
        const auto function = static_cast<FLFunctionId>(source.number);
        instruction.parameter = source.count;
        if (function == FLFunctionId::CustomFunction) {
            instruction.field = source.getObject<FLField>();
            m_isSound &= instruction.field != nullptr;
        } else if (const auto* userFunction = std::get_if<std::uint32_t>(&source.operand)) {
            // A null field marks the difference from a custom function, which must have one.
            instruction.field = nullptr;
            instruction.index = *userFunction;
        } else {
            instruction.operation = FLOperation::callFunction;
            instruction.index = source.number;
            instruction.handler = getFunctionHandler(function);
        }
    }

    void setParameters(Instruction& instruction, const FLInstruction& source)
    {
        instruction.parameter = source.count;
        instruction.index = source.number;
        const auto* variables = std::get_if<std::vector<FLFormulaVariable*>>(&source.operand);
        // The list must be as long as the count says, and the number of arguments can't exceed it.
        // A program holds just one such list, so a second one after it is malformed.
        m_isSound &= variables && variables->size() == source.count && source.number <= source.count
            && program->parameters.empty();
        // Ends early if findVariable meets a null variable and clears the flag.
        for (std::size_t i = 0; m_isSound && i < variables->size(); ++i)
            program->parameters.push_back(findVariable((*variables)[i]));
    }

    // --- Constants

    static bool isConstant(const Instruction& instruction)
    {
        // Goes by the operation and not by the opcode, because a folded conversion keeps its own
        // opcode although it now pushes a constant. Variables share these operations and have to
        // be excluded.
        return (instruction.operation == FLOperation::pushSingle || instruction.operation == FLOperation::push)
            && instruction.opcode != FLOpcode::PushVariable;
    }

    // Takes a position in the code, not an index in the program.
    bool isTarget(std::uint32_t position) const { return m_targets.contains(position); }

    // The last `count` instructions push constants, and nobody jumps between them or to what follows.
    bool endsWithConstants(std::size_t count) const
    {
        const auto& instructions = program->instructions;
        // A jump to the current instruction would arrive with other values on the stack than these
        // constants.
        if (count == 0 || count > instructions.size() || isTarget(m_position))
            return false;
        for (std::size_t i = instructions.size() - count; i < instructions.size(); ++i) {
            // A jump to the first of them does no harm, as the replacement takes over its
            // position. For constants at 4, 5 and 6, a jump to 4 is allowed, but one to 5 or 6
            // prevents folding.
            if (!isConstant(instructions[i]) || (i > instructions.size() - count && isTarget(m_positions[i])))
                return false;
        }
        return true;
    }

    void removeLast(std::size_t count)
    {
        // Must be read before the positions are cut off. Whatever is added next is recorded at the
        // place of the first removed instruction.
        m_position = m_positions[m_positions.size() - count];
        program->instructions.resize(program->instructions.size() - count);
        m_positions.resize(m_positions.size() - count);
    }

    // An array or range of constants is made once.
    bool foldConversion(const Instruction& instruction, const FLInstruction& source)
    {
        auto count = static_cast<std::size_t>(source.takes());
        if (!isConversion(instruction.opcode) || !endsWithConstants(count))
            return false;
        std::vector<FLFormulaValue> operands;
        // The operands are copied, and nothing is removed until folding has succeeded; otherwise
        // the conversion simply stays and is done at run time.
        for (const Instruction& push : std::span(program->instructions).last(count))
            operands.push_back(*push.value);
        std::optional<FLFormulaValue> value = FLMachine::fold(m_evaluator, operands, instruction);
        if (!value)
            return false;
        removeLast(count);
        // The copy keeps the opcode and text range of the conversion; only operation and value
        // change.
        Instruction push = instruction;
        setConstant(push, std::move(*value));
        add(push);
        return true;
    }

    bool compareWithConstant(const Instruction& instruction)
    {
        if (instruction.operation != FLOperation::compare || !endsWithConstants(1))
            return false;
        Instruction comparison = instruction;
        comparison.operation = FLOperation::compareWithConstant;
        // Removing the push leaves its value in `constants`, so the pointer remains good.
        comparison.value = program->instructions.back().value;
        removeLast(1);
        // A set replaces the search through the list if one can be made of it. If not, the
        // comparison with the constant stays as it is.
        if (comparison.opcode == FLOpcode::InStringArray) {
            if (std::optional<FLTextSet> texts = FLTextSet::create(*comparison.value)) {
                comparison.operation = FLOperation::findInTexts;
                comparison.index = static_cast<std::uint32_t>(program->textSets.size());
                program->textSets.push_back(std::move(*texts));
            }
        } else if (comparison.opcode == FLOpcode::InNumberArray) {
            if (std::optional<FLNumberSet> numbers = FLNumberSet::create(*comparison.value)) {
                comparison.operation = FLOperation::findInNumbers;
                comparison.index = static_cast<std::uint32_t>(program->numberSets.size());
                program->numberSets.push_back(std::move(*numbers));
            }
        }
        add(comparison);
        return true;
    }

    // Accepts only straight arithmetic on numbers and currencies. As jumps, calls, stores and
    // variables are refused, such a program runs from its first instruction to `end` in order.
    static bool calculates(const Instruction& instruction)
    {
        // Generic because a field tells its type with another enumeration than a value does; both
        // have these two names.
        auto isNumber = [](auto type) { return type == decltype(type)::number || type == decltype(type)::currency; };
        switch (instruction.operation) {
        case FLOperation::pushField: // Reading a column again changes nothing, unlike the value of another formula.
            return instruction.field->getFieldKind() == FLFieldKind::database
                && isNumber(instruction.field->getValueType());
        case FLOperation::pushSingle:
            // pushSingle also serves variables, whose value can change, so the test for a constant
            // comes first.
            return isConstant(instruction) && isNumber(instruction.value->kind);
        case FLOperation::negate:
        case FLOperation::add:
        case FLOperation::subtract:
        case FLOperation::multiply:
        case FLOperation::divide:
        case FLOperation::end:
            return true;
        default:
            return false;
        }
    }

    // --- Jumps

    bool resolveTargets()
    {
        for (Instruction& instruction : program->instructions) {
            if (rowOf(instruction.opcode).operands != FLOperands::target)
                continue;
            // Positions ascend, which allows a binary search. With 0, 1, 4 and 5 left after
            // folding, a jump to 4 becomes index 2, while one to 3 finds nothing and makes the
            // code malformed.
            auto found = std::ranges::lower_bound(m_positions, instruction.index);
            if (found == m_positions.end() || *found != instruction.index)
                return false;
            instruction.index = static_cast<std::uint32_t>(found - m_positions.begin());
        }
        return true;
    }

    // How many values an instruction takes from the stack, and how many it puts there.
    std::pair<int, int> getEffect(std::size_t index) const
    {
        const Instruction& instruction = program->instructions[index];
        switch (instruction.operation) {
        case FLOperation::push: // whatever it was folded from
        case FLOperation::pushSingle:
            return {0, 1};
        case FLOperation::compareWithConstant:
        case FLOperation::findInTexts:
        case FLOperation::findInNumbers:
            return {1, 1};
        // The `end` that decode appends has no counterpart in the code, so it must not reach the
        // default, which would read past the last source instruction.
        case FLOperation::end:
            return {0, 0};
        default:
            // The number of values taken can depend on the operand, so the original instruction is
            // asked.
            return {m_code[m_positions[index]].takes(), rowOf(instruction.opcode).gives};
        }
    }

    // Follows all ways through the code. Each instruction must find the same number of values on the stack whichever
    // way leads there, and enough of them; then the machine needn't look.
    bool measureDepth()
    {
        constexpr int unknown = -1;
        const auto& instructions = program->instructions;
        // Instructions that no way reaches remain unknown and aren't checked.
        std::vector<int> depths(instructions.size(), unknown);
        std::vector<std::uint32_t> ways {0};
        depths[0] = 0;
        bool isConsistent = true;
        auto reach = [&](std::uint32_t index, int depth) {
            // Only the first arrival queues an instruction; later ones just compare depths. That
            // is why loops come to an end here.
            if (depths[index] == unknown)
                ways.push_back(index);
            else
                isConsistent &= depths[index] == depth;
            depths[index] = depth;
        };
        while (!ways.empty() && isConsistent) {
            const std::uint32_t index = ways.back();
            ways.pop_back();
            const Instruction& instruction = instructions[index];
            auto [takes, gives] = getEffect(index);
            int depth = depths[index] - takes;
            isConsistent &= depth >= 0;
            depth += gives;
            // All values on the stack at this point are the arguments, and their number must match
            // the index. The body then starts with an empty stack: with an index of 2, a depth of
            // 2 becomes 0.
            if (instruction.opcode == FLOpcode::FunctionPrologue) {
                isConsistent &= depth == static_cast<int>(instruction.index);
                depth = 0;
            }
            program->depth = std::max({program->depth, depth, depths[index]});
            if (rowOf(instruction.opcode).operands == FLOperands::target)
                reach(instruction.index, depth);
            // A conditional jump goes both ways with the same depth. The next index exists, since
            // the last instruction is an `end` and leads nowhere.
            if (instruction.operation != FLOperation::end && instruction.operation != FLOperation::jump)
                reach(index + 1, depth);
        }
        return isConsistent;
    }

    void placeVariables()
    {
        // Runs when all variables are known, because `places` points into `locals`, which must not
        // change its size from here on. Shared variables start with a place there, too.
        program->locals = program->defaults;
        for (FLFormulaValue& local : program->locals)
            program->places.push_back(&local);
        // The parameters of a custom function aren't touched: they are indices of variables and
        // not pointers.
        for (Instruction& instruction : program->instructions) {
            if (rowOf(instruction.opcode).operands == FLOperands::variable)
                instruction.value = program->places[instruction.index];
        }
    }

    const std::vector<FLInstruction>& m_code;
    FLFormulaEvaluator& m_evaluator;
    // Positions in the code, as the jumps state them.
    std::set<std::uint32_t> m_targets;
    // Ascending, one for each instruction of the program.
    std::vector<std::uint32_t> m_positions; // of the instructions in the code
    std::uint32_t m_position = 0;
    // Once cleared, it is never set again.
    bool m_isSound = true;
};

} // namespace

std::shared_ptr<FLProgram> decode(const FLCode& code, FLFormulaEvaluator& evaluator)
{
    Decoder decoder(code, evaluator);
    // The decoder still owns the unfinished program at this point and frees it on return.
    if (!decoder.decode())
        return nullptr;
    // A formula can be compiled anew while its old code runs.
    return {decoder.program.release(), [](FLProgram* program) {
                // Deleting it now would take instructions and local variables away from the
                // machine that is using them.
                if (program->isRunning)
                    program->isDiscarded = true;
                else
                    delete program;
            }};
}
