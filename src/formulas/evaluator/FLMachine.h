#pragma once

#include "formulas/evaluator/FLProgram.h"

// One run on an evaluator: a formula with the custom functions that it calls. An enclosing run continues when the
// machine is destroyed.
class FLMachine {
public:
    enum class Outcome { value, noValue, failed };

    FLMachine(FLFormulaEvaluator& evaluator, FLFormula& formula, bool caseSensitive,
        const FLEvaluationContext& context = FLFormulaEvaluator::noContext) // which must outlive the machine
        : m_evaluator(evaluator)
        , m_run {.formula = &formula, .context = &context, .caseSensitive = caseSensitive, .frame = evaluator.m_top + 1}
        , m_outerRun(std::exchange(evaluator.m_run, &m_run))
        , m_outerTop(evaluator.m_top)
        , m_outerNesting(evaluator.m_nesting++)
    {
    }
    ~FLMachine()
    {
        m_evaluator.m_run = m_outerRun;
        m_evaluator.m_top = m_outerTop;
        m_evaluator.m_nesting = m_outerNesting;
    }
    FLMachine(const FLMachine&) = delete;
    FLMachine& operator=(const FLMachine&) = delete;

    // Leaves the results on the stack, from getResults() on.
    Outcome run(const FLCode& code, int expectedResults = 1)
    {
        // Code that runs as part of itself needs variables of its own.
        if (code.program && !code.program->isRunning) [[likely]]
            return runProgram(*code.program, expectedResults);
        return runAnew(code, expectedResults);
    }
    FLFormulaValue* getResults() const { return m_run.frame; }
    Outcome fail(KTCode); // with an error that belongs to the run, but to none of its instructions
    KTCode getError() const { return m_run.error; }

    // Many formulas only multiply and add columns. For these programs, which are marked so, this takes less time than a
    // run. It returns nothing when a run must find out what to do: after a null or an error.
    static std::optional<double> calculate(const FLProgram&, FLFormulaInterface&);

    // Returns the result of a conversion, MakeRange or MakeArray for these operands, or nullopt if it fails.
    static std::optional<FLFormulaValue> fold(
        FLFormulaEvaluator&, std::span<const FLFormulaValue> operands, const FLProgram::Instruction&);

private:
    using Instruction = FLProgram::Instruction;

    Outcome runAnew(const FLCode&, int expectedResults);
    Outcome runProgram(FLProgram&, int expectedResults);
    void resetVariables(FLProgram&);
    void findSharedVariables(FLProgram&);
    bool reserveStack(int depth);
    Outcome execute(FLProgram&, int expectedResults);
    std::optional<bool> compareWithParameter(
        const FLFormulaValue&, const Instruction& comparison, const FLProgram::ParameterValue&) const;
    std::optional<bool> compareText(const FLProgram&, const Instruction& comparison, std::u16string_view) const;

    // Executes the less common instructions on the evaluator's stack. Returns false if an error was raised.
    bool executeOther(const FLProgram&, const Instruction&);

    // Operators (FLMachineOperators.cpp)
    bool calculate(const Instruction&);
    bool addDays(int sign);
    bool addSeconds(int sign);
    bool addFractionalDays(int sign);
    bool subtractDates();
    bool subtractTimes();
    bool subtractDateTimes();
    bool concatenateStrings();
    bool concatenateArrays();
    bool convert(FLOpcode);
    bool keepTop(int below); // removes that many values below the topmost one

    // Variables and subscripts (FLMachineVariables.cpp)
    bool assign(FLFormulaValue& variable, const FLFormulaValue&, FLType);
    bool storeElement(FLFormulaValue& array, FLType);
    bool redimension(FLFormulaValue& array, FLType, bool keepsElements);
    bool subscriptString(const KTString&);
    bool subscriptStringByRange(const KTString&);
    bool subscriptArray(const FLFormulaValue& array);
    bool subscriptArrayByRange(const FLFormulaValue& array);
    bool takeParameters(const FLProgram&, const Instruction&);

    bool mayLoopOn(); // false at the limit, or when the job was cancelled

    // Access to things outside the formula (FLMachineCalls.cpp)
    bool pushIsNull(FLRecord, FLField&);
    const FLProgram::ParameterValue* findParameterValue(FLProgram&, const Instruction&); // null without a value
    bool getAlertCondition(FLAlert&, bool& isTriggered);
    bool pushAlertMessage(FLAlert&);
    bool callCustomFunction(const Instruction&);
    bool callUserFunction(const Instruction&);

    FLFormulaEvaluator& m_evaluator;
    FLFormulaEvaluator::Run m_run;
    FLFormulaEvaluator::Run* const m_outerRun; // the enclosing run
    FLFormulaValue* const m_outerTop;
    const int m_outerNesting;
    std::uint32_t m_loopCount = 0; // of all loops together
    std::uint32_t m_loopLimit = 100000;
    std::uint32_t m_loopCheck = 0; // the count after which mayLoopOn is asked
    bool m_isCancelled = false;
    int m_argumentCount = 0; // of the custom function that runs
    bool m_hasNoValue = false;
};
