/*
 * Lets a test put together formula code without a text or a compiler. Each method appends one
 * instruction and returns the builder, so that calls can be chained in the order in which the
 * instructions run; values therefore come before the instruction that uses them. end() closes the
 * code and hands it over.
 */
#pragma once

#include "formulas/base/FLCode.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionId.h"
#include "formulas/console/FLTableFormula.h"

// Writes code by hand, an instruction after the other.
class CodeBuilder {
public:
    // The general form that the other methods end in. The count is cut to 16 bits, so it must lie
    // between 0 and 65535.
    CodeBuilder& op(FLOpcode opcode, int count = 0, std::uint32_t number = 0, FLOperand operand = {})
    {
        m_code.instructions.push_back({opcode, static_cast<std::uint16_t>(count), number, 0, 0, std::move(operand)});
        return *this;
    }
    // Numbers are held in hundredths, so 2.5 is pushed as 250. Integers below are not scaled.
    CodeBuilder& number(double value) { return with(FLOpcode::PushNumber, FLFormulaValue::ofNumber(value * 100)); }
    CodeBuilder& integer(std::int32_t value) { return with(FLOpcode::PushInteger, FLFormulaValue::ofInteger(value)); }
    CodeBuilder& date(std::int32_t day) { return with(FLOpcode::PushDate, FLFormulaValue::ofDate(day)); }
    CodeBuilder& boolean(bool value) { return with(FLOpcode::PushBoolean, FLFormulaValue::ofBoolean(value)); }
    CodeBuilder& text(std::u16string_view value)
    {
        return with(FLOpcode::PushString, FLFormulaValue::ofString(KTString(value)));
    }
    CodeBuilder& with(FLOpcode opcode, FLOperand operand) { return op(opcode, 0, 0, std::move(operand)); }
    // The flags travel in the number of the instruction; its count of 2 stands for the two ends.
    CodeBuilder& range(std::uint8_t flags) { return op(FLOpcode::MakeRange, 2, flags); }
    // Takes the last count values as elements, so these have to be pushed before.
    CodeBuilder& array(FLType type, int count)
    {
        return op(FLOpcode::MakeArray, count, static_cast<std::uint32_t>(type));
    }
    // The arguments are pushed first, from left to right.
    CodeBuilder& call(FLFunctionId function, int argumentCount, FLOperand which = {})
    {
        return op(FLOpcode::CallFunction, argumentCount, static_cast<std::uint32_t>(function), std::move(which));
    }
    // The variables are listed from the last parameter to the first. Their number becomes the
    // count of the instruction.
    CodeBuilder& parameters(std::uint32_t optionalCount, const std::vector<FLFormulaVariable*>& lastFirst)
    {
        return op(FLOpcode::FunctionPrologue, static_cast<int>(lastFirst.size()), optionalCount, lastFirst);
    }

    // Moves the code out, so a builder is used for one piece of code.
    FLCode end()
    {
        op(FLOpcode::End);
        return std::move(m_code);
    }

private:
    FLCode m_code;
};

// The text is compared as a whole, including the two spaces after the first sentence.
inline constexpr const char* badCode = "Error in formula code.  Please contact Pellmark.";
