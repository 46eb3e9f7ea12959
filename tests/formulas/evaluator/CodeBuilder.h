#pragma once

#include "formulas/base/FLByteCode.h"
#include "formulas/base/FLFormulaVariable.h"
#include "formulas/base/FLFunctionId.h"
#include "formulas/console/FLTableFormula.h"

// Writes code by hand, an instruction after the other.
class CodeBuilder {
public:
    CodeBuilder& op(FLOpcode opcode)
    {
        m_writer.writeHeader(opcode, 0, 0);
        return *this;
    }
    CodeBuilder& number(double value)
    {
        op(FLOpcode::PushNumber);
        m_writer.writeNumber(value * 100);
        return *this;
    }
    CodeBuilder& integer(std::int32_t value, FLOpcode opcode = FLOpcode::PushInteger)
    {
        op(opcode);
        m_writer.writeI32(value);
        return *this;
    }
    CodeBuilder& boolean(bool value)
    {
        op(FLOpcode::PushBoolean);
        m_writer.writeU8(value);
        return *this;
    }
    CodeBuilder& text(std::u16string_view value)
    {
        op(FLOpcode::PushString);
        m_writer.writeString(value);
        return *this;
    }
    CodeBuilder& with(FLOpcode opcode, FLHandle object)
    {
        op(opcode);
        m_writer.writeHandle(object);
        return *this;
    }
    CodeBuilder& range(std::uint8_t flags)
    {
        op(FLOpcode::MakeRange);
        m_writer.writeU8(flags);
        return *this;
    }
    CodeBuilder& array(FLType type, int count)
    {
        op(FLOpcode::MakeArray);
        m_writer.writeU16(static_cast<std::uint16_t>(type));
        m_writer.writeU16(static_cast<std::uint16_t>(count));
        return *this;
    }
    CodeBuilder& call(FLFunctionId function, int argumentCount, int userFunction = 0, FLField* customFunction = nullptr)
    {
        op(FLOpcode::CallFunction);
        m_writer.writeU16(static_cast<std::uint16_t>(function));
        m_writer.writeU16(static_cast<std::uint16_t>(argumentCount));
        m_writer.writeU8(static_cast<std::uint8_t>(userFunction));
        if (customFunction)
            m_writer.writeHandle(customFunction);
        else
            m_writer.writeU32(0);
        return *this;
    }
    CodeBuilder& parameters(int optionalCount, std::initializer_list<FLFormulaVariable*> lastFirst)
    {
        op(FLOpcode::FunctionPrologue);
        m_writer.writeU16(static_cast<std::uint16_t>(lastFirst.size()));
        m_writer.writeU16(static_cast<std::uint16_t>(optionalCount));
        for (FLFormulaVariable* variable : lastFirst)
            m_writer.writeHandle(variable);
        return *this;
    }
    CodeBuilder& popValues(int count)
    {
        op(FLOpcode::PopValues);
        m_writer.writeU8(static_cast<std::uint8_t>(count));
        return *this;
    }

    // Jumps: forwards to a place that is named later, or back to one that is known.
    std::uint32_t here() const { return m_writer.getPosition(); }
    std::uint32_t jump(FLOpcode opcode, std::uint32_t target = 0)
    {
        op(opcode);
        std::uint32_t operand = m_writer.getPosition();
        m_writer.writeU32(target);
        return operand;
    }
    CodeBuilder& land(std::uint32_t jump)
    {
        m_writer.patchTarget(jump);
        return *this;
    }

    FLCode end()
    {
        op(FLOpcode::End);
        return std::move(m_code);
    }

private:
    FLCode m_code;
    FLCodeWriter m_writer {m_code};
};

inline constexpr const char* badCode = "Error in formula code.  Please contact Pellmark.";
