#pragma once

#include "formulas/base/FLFormulaEvaluator.h"
#include "formulas/base/FLFormulaInterface.h"
#include "formulas/evaluator/FLConstantSet.h"
#include "formulas/evaluator/FLOperation.h"

#include <list>

// Code made ready to run: fixed instructions, objects and functions looked up, constant arrays and ranges made, common
// sequences joined. It also holds the local variables, so that nothing is allocated for a run. One run at a time.
struct FLProgram {
    struct Instruction {
        FLOperation operation = FLOperation::other;
        FLOpcode opcode = FLOpcode::End;
        std::uint16_t parameter = 0; // kind of the result, comparison, record, flags, type, number of arguments
        std::uint32_t index = 0; // of an instruction, a variable, a parameter list, a function; a count
        std::uint32_t textStart = 0;
        std::uint32_t textEnd = 0;
        union {
            FLFormulaValue* value = nullptr; // a constant, or where the variable is
            FLField* field;
            FLAlert* alert;
            FLFunctionHandler handler;
        };
    };

    std::vector<Instruction> instructions; // the last one is `end`
    std::list<FLFormulaValue> constants; // where instructions point to
    // Of a parameter, kept until it has others.
    struct ParameterValue {
        FLFieldValues source;
        FLFormulaValue value;
        std::optional<FLTextSet> texts; // if it is such a list
        std::optional<FLNumberSet> numbers;
    };
    std::vector<ParameterValue> parameterValues;
    std::vector<FLTextSet> textSets; // of those that are lists of texts
    std::vector<FLNumberSet> numberSets; // of those that are lists of numbers
    std::vector<std::uint32_t> parameters; // variables that take the arguments of a custom function, the last one first
    int depth = 0; // values on the stack at most
    static constexpr int mostNumbers = 8; // on the stack of a calculation
    bool isCalculation = false; // does nothing but add, multiply and so on; see FLMachine::calculate

    std::vector<FLFormulaVariable*> variables;
    std::vector<FLFormulaValue> defaults; // of the variables
    std::vector<FLFormulaValue> locals; // one for each variable, used by local ones
    std::vector<FLFormulaValue*> places; // where the variables are

    // Variables that aren't local are looked up again when this is no longer true.
    bool hasSharedVariables = false;
    const FLFormulaVariableValueSet* variableSet = nullptr;
    std::uint64_t changeCount = 0; // of all sets

    bool isRunning = false;
    bool isDiscarded = false; // discarded while running; the running machine deletes it
};

void joinInstructions(FLProgram&);

// Returns null for malformed code.
std::shared_ptr<FLProgram> decode(const FLCode&, FLFormulaEvaluator&);
