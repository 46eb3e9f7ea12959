#include "formulas/evaluator/FLProgram.h"

#include "formulas/base/FLFormulaInterface.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionTables.h"
#include "formulas/base/FLTypes.h"
#include "formulas/evaluator/FLMachine.h"

#include <set>

namespace {

using Instruction = FLProgram::Instruction;

// How many values an instruction takes from the stack, and how many it puts there.
struct Effect {
    int takes;
    int gives;
};

Effect effectOf(const Instruction& instruction)
{
    using enum FLOpcode;
    FLOpcode opcode = instruction.opcode;
    switch (instruction.operation) {
    case FLOperation::push: // whatever it was folded from
    case FLOperation::pushSingle:
        return {0, 1};
    case FLOperation::pop:
        return {static_cast<int>(instruction.index), 0};
    case FLOperation::compareWithConstant:
    case FLOperation::findInTexts:
    case FLOperation::findInNumbers:
        return {1, 1};
    case FLOperation::callFunction:
        return {instruction.parameter, 1};
    default:
        break;
    }
    switch (opcode) {
    case End:
    case Jump:
    case LoopJump:
    case FunctionPrologue: // sees to the stack itself
        return {0, 0};
    case JumpIfFalse:
    case LoopTest:
        return {1, 0};
    case ForTest:
    case ForStep:
        return {3, 3};
    case CallFunction:
        return {instruction.parameter, 1};
    case MakeArray:
        return {static_cast<int>(instruction.index), 1};
    case MakeRange:
        return {
            (instruction.parameter & rangeFlags::noLow ? 0 : 1) + (instruction.parameter & rangeFlags::noHigh ? 0 : 1),
            1};
    case StoreVariable:
    case Not:
    case ReDim:
    case ReDimPreserve:
        return {1, 1};
    case StoreArrayElement:
        return {2, 1};
    default:
        break;
    }
    if (opcode <= PushStringRange || isBetween(PushPreviousFieldValue, opcode, PushAlertMessage)
        || opcode == SetLoopLimit)
        return {0, 1};
    if (isBetween(ValueToRange, opcode, NegateCurrency)
        || isBetween(SubscriptStringVariable, opcode, SubscriptArrayVariableRange))
        return {1, 1};
    return {2, 1};
}

bool isConversion(FLOpcode opcode)
{
    return isBetween(FLOpcode::ValueToRange, opcode, FLOpcode::DateRangeArrayToDateTimeRangeArray)
        || opcode == FLOpcode::MakeRange || opcode == FLOpcode::MakeArray;
}

class Decoder {
public:
    Decoder(const FLCode& code, FLFormulaEvaluator& evaluator)
        : m_code(code)
        , m_reader(code)
        , m_evaluator(evaluator)
    {
    }

    bool decode()
    {
        findTargets();
        while (m_isSound && !m_reader.isAtEnd())
            readInstruction();
        m_position = m_reader.getPosition();
        add({.operation = FLOperation::end});
        if (!m_isSound || !resolveTargets() || !measureDepth())
            return false;
        placeVariables();
        joinInstructions(*program);
        return true;
    }

    std::unique_ptr<FLProgram> program = std::make_unique<FLProgram>();

private:
    void findTargets()
    {
        FLCodeReader reader(m_code);
        while (!reader.isAtEnd()) {
            std::uint32_t start = 0, end = 0;
            FLOpcode opcode = reader.readHeader(start, end);
            if (getInstruction(opcode).operands == FLOperands::target)
                m_targets.insert(reader.readU32());
            else
                reader.skipOperands(opcode);
        }
    }

    void add(const Instruction& instruction)
    {
        program->instructions.push_back(instruction);
        m_positions.push_back(m_position);
    }

    void readInstruction()
    {
        m_position = m_reader.getPosition();
        Instruction instruction;
        instruction.opcode = m_reader.readHeader(instruction.textStart, instruction.textEnd);
        if (getInstruction(instruction.opcode).name.empty())
            m_isSound = false;
        instruction.operation = operationOf(instruction.opcode);
        readOperands(instruction);
        if (!foldConversion(instruction) && !compareWithConstant(instruction))
            add(instruction);
    }

    void readOperands(Instruction& instruction)
    {
        switch (getInstruction(instruction.opcode).operands) {
        case FLOperands::none:
            if (std::optional<FLCompareOp> comparison = comparisonOf(instruction.opcode))
                instruction.parameter = static_cast<std::uint16_t>(*comparison);
            else
                instruction.parameter = static_cast<std::uint16_t>(resultKindOf(instruction.opcode));
            if (instruction.opcode == FLOpcode::Pop)
                instruction.index = 1;
            break;
        case FLOperands::integer:
            if (instruction.opcode == FLOpcode::SetLoopLimit) {
                instruction.index = m_reader.readU32();
                break;
            }
            [[fallthrough]];
        case FLOperands::number:
        case FLOperands::twoIntegers:
        case FLOperands::boolean:
        case FLOperands::string:
        case FLOperands::numberRange:
        case FLOperands::integerRange:
        case FLOperands::dateTimeRange:
        case FLOperands::stringRange:
            setConstant(instruction, m_reader.readConstant(instruction.opcode));
            break;
        case FLOperands::variable:
            setVariable(instruction);
            break;
        case FLOperands::field:
            instruction.field = readHandle<FLField>();
            setRecord(instruction);
            break;
        case FLOperands::alert:
            instruction.alert = readHandle<FLAlert>();
            break;
        case FLOperands::flags:
            instruction.parameter = m_reader.readU8();
            break;
        case FLOperands::call:
            readCall(instruction);
            break;
        case FLOperands::parameters:
            readParameters(instruction);
            break;
        case FLOperands::array:
            instruction.parameter = m_reader.readU16();
            instruction.index = m_reader.readU16();
            break;
        case FLOperands::target:
            instruction.index = m_reader.readU32(); // a position until all instructions are known
            break;
        case FLOperands::count:
            instruction.index = m_reader.readU8();
            break;
        }
    }

    void setConstant(Instruction& instruction, FLFormulaValue value)
    {
        instruction.operation = value.kind < FLValueKind::string ? FLOperation::pushSingle : FLOperation::push;
        instruction.value = &program->constants.emplace_back(std::move(value));
    }

    template <typename T>
    T* readHandle()
    {
        std::uint32_t index = m_reader.readU32();
        T* const* object = index < m_code.handles.size() ? std::get_if<T*>(&m_code.handles[index]) : nullptr;
        m_isSound &= object && *object;
        return object ? *object : nullptr;
    }

    std::uint32_t readVariable()
    {
        auto* variable = readHandle<FLFormulaVariable>();
        auto found = std::ranges::find(program->variables, variable);
        auto index = static_cast<std::uint32_t>(found - program->variables.begin());
        if (found == program->variables.end() && variable) {
            program->variables.push_back(variable);
            program->defaults.push_back(defaultValueOf(variable->getType()));
            program->hasSharedVariables |= variable->getScope() != FLScope::local;
            m_isSound &= program->defaults.back().kind != FLValueKind::none;
        }
        return index;
    }

    void setVariable(Instruction& instruction)
    {
        instruction.index = readVariable();
        if (!m_isSound)
            return;
        FLType type = program->variables[instruction.index]->getType();
        instruction.parameter = static_cast<std::uint16_t>(type);
        bool isSingle = isScalarType(type) && type != FLType::string;
        if (instruction.opcode == FLOpcode::PushVariable)
            instruction.operation = isSingle ? FLOperation::pushSingle : FLOperation::push;
        else if (instruction.opcode == FLOpcode::StoreVariable && isSingle)
            instruction.operation = FLOperation::storeSingle;
    }

    void setRecord(Instruction& instruction)
    {
        using enum FLOpcode;
        FLOpcode opcode = instruction.opcode;
        FLRecord record = opcode == PushPreviousFieldValue || opcode == PushPreviousIsNull ? FLRecord::previous
            : opcode == PushNextFieldValue || opcode == PushNextIsNull                     ? FLRecord::next
                                                                                           : FLRecord::current;
        instruction.parameter = static_cast<std::uint16_t>(record);
        if (m_isSound && isBetween(PushPreviousFieldValue, opcode, PushNextFieldValue)
            && !instruction.field->holdsMultipleValues() && !instruction.field->holdsRanges())
            instruction.operation = FLOperation::pushField;
    }

    void readCall(Instruction& instruction)
    {
        auto function = static_cast<FLFunctionId>(m_reader.readU16());
        instruction.parameter = m_reader.readU16();
        std::uint8_t userFunction = m_reader.readU8();
        if (function == FLFunctionId::CustomFunction) {
            instruction.field = readHandle<FLField>();
            return;
        }
        m_reader.readU32();
        if (function == FLFunctionId::UserFunction) {
            instruction.field = nullptr;
            instruction.index = userFunction;
            return;
        }
        instruction.operation = FLOperation::callFunction;
        instruction.index = static_cast<std::uint32_t>(function);
        instruction.handler = getFunctionHandler(function);
    }

    void readParameters(Instruction& instruction)
    {
        instruction.parameter = m_reader.readU16();
        m_optionalParameters = m_reader.readU16();
        m_isSound &= m_optionalParameters <= instruction.parameter && program->parameters.empty();
        instruction.index = static_cast<std::uint32_t>(m_optionalParameters);
        for (int i = 0; m_isSound && i < instruction.parameter; ++i)
            program->parameters.push_back(readVariable());
    }

    // --- Constants

    static bool isConstant(const Instruction& instruction)
    {
        return (instruction.operation == FLOperation::pushSingle || instruction.operation == FLOperation::push)
            && instruction.opcode != FLOpcode::PushVariable;
    }

    bool isTarget(std::uint32_t position) const { return m_targets.contains(position); }

    // The last `count` instructions push constants, and nobody jumps between them or to what follows.
    bool endsWithConstants(std::size_t count) const
    {
        const auto& instructions = program->instructions;
        if (count == 0 || count > instructions.size() || isTarget(m_position))
            return false;
        for (std::size_t i = instructions.size() - count; i < instructions.size(); ++i) {
            if (!isConstant(instructions[i]) || (i > instructions.size() - count && isTarget(m_positions[i])))
                return false;
        }
        return true;
    }

    void removeLast(std::size_t count)
    {
        m_position = m_positions[m_positions.size() - count];
        program->instructions.resize(program->instructions.size() - count);
        m_positions.resize(m_positions.size() - count);
    }

    // An array or range of constants is made once.
    bool foldConversion(const Instruction& instruction)
    {
        auto count = static_cast<std::size_t>(effectOf(instruction).takes);
        if (!isConversion(instruction.opcode) || !endsWithConstants(count))
            return false;
        std::vector<FLFormulaValue> operands;
        for (const Instruction& push : std::span(program->instructions).last(count))
            operands.push_back(*push.value);
        std::optional<FLFormulaValue> value = FLMachine::fold(m_evaluator, operands, instruction);
        if (!value)
            return false;
        removeLast(count);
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
        comparison.value = program->instructions.back().value;
        removeLast(1);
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

    // --- Jumps

    bool resolveTargets()
    {
        for (Instruction& instruction : program->instructions) {
            if (getInstruction(instruction.opcode).operands != FLOperands::target)
                continue;
            auto found = std::ranges::lower_bound(m_positions, instruction.index);
            if (found == m_positions.end() || *found != instruction.index)
                return false;
            instruction.index = static_cast<std::uint32_t>(found - m_positions.begin());
        }
        return true;
    }

    // Follows all ways through the code. Each instruction must find the same number of values on the stack whichever
    // way leads there, and enough of them; then the machine needn't look.
    bool measureDepth()
    {
        constexpr int unknown = -1;
        const auto& instructions = program->instructions;
        std::vector<int> depths(instructions.size(), unknown);
        std::vector<std::uint32_t> ways {0};
        depths[0] = 0;
        bool isConsistent = true;
        auto reach = [&](std::uint32_t index, int depth) {
            if (depths[index] == unknown)
                ways.push_back(index);
            else
                isConsistent &= depths[index] == depth;
            depths[index] = depth;
        };
        while (!ways.empty() && isConsistent) {
            std::uint32_t index = ways.back();
            ways.pop_back();
            const Instruction& instruction = instructions[index];
            auto [takes, gives] = effectOf(instruction);
            int depth = depths[index] - takes;
            isConsistent &= depth >= 0;
            depth += gives;
            if (instruction.opcode == FLOpcode::FunctionPrologue) {
                isConsistent &= depth == static_cast<int>(instruction.index);
                depth = 0;
            }
            program->depth = std::max({program->depth, depth, depths[index]});
            if (getInstruction(instruction.opcode).operands == FLOperands::target)
                reach(instruction.index, depth);
            if (instruction.operation != FLOperation::end && instruction.operation != FLOperation::jump)
                reach(index + 1, depth);
        }
        return isConsistent;
    }

    void placeVariables()
    {
        program->locals = program->defaults;
        for (FLFormulaValue& local : program->locals)
            program->places.push_back(&local);
        for (Instruction& instruction : program->instructions) {
            if (getInstruction(instruction.opcode).operands == FLOperands::variable)
                instruction.value = program->places[instruction.index];
        }
    }

    const FLCode& m_code;
    FLCodeReader m_reader;
    FLFormulaEvaluator& m_evaluator;
    std::set<std::uint32_t> m_targets;
    std::vector<std::uint32_t> m_positions; // of the instructions in the code
    std::uint32_t m_position = 0;
    int m_optionalParameters = 0;
    bool m_isSound = true;
};

} // namespace

std::shared_ptr<FLProgram> decode(const FLCode& code, FLFormulaEvaluator& evaluator)
{
    Decoder decoder(code, evaluator);
    if (!decoder.decode())
        return nullptr;
    // A formula can be compiled anew while its old code runs.
    return {decoder.program.release(), [](FLProgram* program) {
                if (program->isRunning)
                    program->isDiscarded = true;
                else
                    delete program;
            }};
}
