#pragma once

#include "formulas/base/FLFormula.h"
#include "formulas/base/FLFormulaValue.h"
#include "formulas/base/FLFunctionId.h"
#include "formulas/base/FLRandomGenerator.h"
#include "ktlib/base/KTCode.h"

class FLFormulaInterface;
class FLFormulaVariable;
class FLFormulaVariableValueSet;
class FLGridContext;
struct FLErrorContextItem;
enum class FLRecord : std::uint8_t;

// The extra values that are available to a formatting formula. Each may be null.
struct FLEvaluationContext {
    FLDataValue* defaultAttribute = nullptr;
    FLDataValue* currentFieldValue = nullptr;
    FLGridContext* grid = nullptr;
};

// Runs code on a stack of values. One evaluator serves one report and one thread at a time; a formula that
// needs another formula's value while it runs may use it again.
class FLFormulaEvaluator final {
public:
    explicit FLFormulaEvaluator(FLFormulaInterface&);
    ~FLFormulaEvaluator();

    // --- Running formulas (formulas/evaluator)

    // Evaluates the formula for the current record and stores the result in it.
    KTCode evaluate(FLFormula&, bool caseSensitive, const FLEvaluationContext& = {});
    // The result is true for a formula without code, and false if the formula has no value or fails.
    KTCode evaluateCondition(FLFormula&, bool caseSensitive, bool& result);
    // Runs code that belongs to no formula's result, such as a constant part of one. `results` stays empty when the
    // code ends without a value.
    KTCode run(FLFormula&, const FLCode&, bool caseSensitive, std::uint16_t expectedResults,
        std::vector<FLFormulaValue>& results);

    // --- For the function library. Depth 0 is the top of the stack, the last argument. Readers that meet a wrong
    // kind record an error, which ends the formula, and return a neutral value.
    FLFormulaInterface& getInterface() const { return m_interface; }
    FLFormula& getFormula() const { return *m_run->formula; } // the one that is running
    const FLEvaluationContext& getContext() const { return *m_run->context; }
    bool isCaseSensitive() const { return m_run->caseSensitive; }
    FLRandomGenerator& getRandomGenerator() { return m_randomGenerator; }

    FLFormulaValue& peekValue(int depth) { return m_top[-depth]; }
    double getNumber(int depth); // hundredths
    std::optional<std::int32_t> getInteger(int depth); // none when it isn't whole or doesn't fit
    std::optional<std::int32_t> getRoundedInteger(int depth); // halves away from zero; none when it doesn't fit
    bool getBoolean(int depth);
    std::int32_t getDate(int depth); // also of a date-time; -1: none
    std::int32_t getTime(int depth);
    std::u16string_view getString(int depth);

    // Takes the arguments off the stack. What they hold stays readable until the first push.
    void popValues(int count) { m_top -= count; }
    // Pops all arguments but one. That one becomes the result of the call and may be changed in place.
    FLFormulaValue& keepArgument(int argumentCount, int argument = 1);

    // Pushes a value with the text span of the current instruction. Slots are reused, so their
    // texts keep their memory.
    FLFormulaValue& push(FLValueKind kind)
    {
        if (m_top == m_limit) [[unlikely]]
            return pushOnNewSlot(kind);
        FLFormulaValue& value = *++m_top;
        value.kind = kind;
        value.textStart = m_run->textStart;
        value.textEnd = m_run->textEnd;
        return value;
    }
    void push(FLFormulaValue&&);
    void pushNumber(double hundredths, FLValueKind kind = FLValueKind::number) { push(kind).number = hundredths; }
    void pushBoolean(bool value) { push(FLValueKind::boolean).boolean = value; }
    void pushDate(std::int32_t date) { push(FLValueKind::date).date = date; }
    void pushTime(std::int32_t time) { push(FLValueKind::time).time = time; }
    void pushDateTime(std::int32_t date, std::int32_t time);
    void pushString(std::u16string_view); // may be a part of an argument that was taken off
    void pushDefaultValue(FLType);

    // Whether the value may be kept for later runs of the formula.
    bool isFindingConstant() const { return m_run->isFindingConstant; }

    // These return false if they raised an error.
    bool pushCheckedDate(std::int64_t date); // only from year 1 to year 9999
    bool pushDateTimePlusDays(std::int32_t date, std::int32_t time, double days);
    bool makeRange(std::uint8_t flags); // of the ends on top of the stack, the high one last
    bool makeArray(FLType, int count); // of the values on top of the stack; the type is that of the array
    // Takes the elements of an array, which may be more than the stack has room for. Returns null after an error.
    std::unique_ptr<FLFormulaValue::Parts> collectElements(FLType, std::span<FLFormulaValue>);

    bool pushFieldBytes(RDValueType, const void* bytes); // of a field's value; false for types that formulas don't know
    // For a null field this pushes the type's default if the formula converts nulls, and otherwise sets `hasNoValue`.
    bool pushFieldValue(FLRecord, FLField&, bool& hasNoValue);

    // These all return false, so that a function can return them.
    bool raiseError(KTCode, const KTString& argument = {});
    bool raiseErrorAt(KTCode, std::uint32_t textStart, std::uint32_t textEnd, const KTString& argument = {});
    bool raiseReceivedError(KTCode); // an error that the interface returned; continues its chain
    // "Argument #2 of 'Left' is out of range.", at that argument.
    bool raiseArgumentError(std::u16string_view function, int argument, int argumentCount);
    bool raiseArgumentOrderError(std::u16string_view function, int first, int second, int argumentCount);
    bool raiseArgumentSizeError(std::u16string_view function, int first, int second, int argumentCount);

private:
    friend class FLMachine; // runs the instructions

    static constexpr FLEvaluationContext noContext {};

    // The state of one evaluation.
    struct Run {
        FLFormula* formula = nullptr;
        const FLEvaluationContext* context = &noContext;
        std::uint32_t textStart = 0; // of the current instruction
        std::uint32_t textEnd = 0;
        bool caseSensitive = true;
        bool isFindingConstant = false;
        KTCode error; // the newest one
        FLFormulaValue* frame = nullptr; // the lowest value of the formula or of the custom function in it
        std::span<FLFormulaVariable* const> variables; // of the same
        FLFormulaValue* const* variableValues = nullptr;
    };

    class Stack;

    bool extendStack();
    FLFormulaValue& pushOnNewSlot(FLValueKind);
    bool pushFieldValues(FLRecord, FLField&, bool& hasNoValue); // of fields that hold several, or ranges
    bool pushValueOf(const FLField&, const void* bytes, bool& hasNoValue);
    bool raiseWrongKind();
    bool raiseAtArgument(KTCode text, std::initializer_list<KTMessageArgument>, int argument, int argumentCount);
    std::vector<FLErrorContextItem> describeState();
    FLFormulaVariableValueSet& getVariableValues(); // of the report's run, else the evaluator's own

    FLFormulaInterface& m_interface;
    Run m_idle; // while nothing runs
    Run* m_run = &m_idle; // the innermost one
    std::unique_ptr<Stack> m_stack;
    FLFormulaValue* m_top; // the topmost value
    FLFormulaValue* m_limit; // the last slot that is ready
    int m_nesting = 0; // runs and custom functions inside each other
    bool m_isReporting = false; // errors aren't recorded, as one is being described
    FLRandomGenerator m_randomGenerator;
    KTRef<FLFormulaVariableValueSet> m_ownVariableValues;
};

// A call of a built-in function. Its arguments are on the stack; it replaces them by its result.
struct FLFunctionCall {
    FLFunctionId id;
    int argumentCount;
    bool hasNoValue = false; // set to end the formula with a null result
};

using FLFunctionHandler = bool (*)(FLFormulaEvaluator&, FLFunctionCall&); // false: an error was raised

struct FLFunctionRow {
    FLFunctionId id;
    FLFunctionHandler handler;
};
