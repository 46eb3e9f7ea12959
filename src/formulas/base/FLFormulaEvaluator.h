#pragma once

#include "formulas/base/FLFormula.h"
#include "formulas/base/FLFormulaValue.h"
#include "formulas/base/FLFunctionId.h"
#include "ktlib/base/KTCode.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

class FLFormulaInterface;
class FLGridContext;

// What a formatting formula may ask for; each may be missing.
struct FLEvaluationContext {
    FLDataValue* defaultAttribute = nullptr;
    FLDataValue* currentFieldValue = nullptr;
    FLGridContext* grid = nullptr;
};

// Runs byte code on a stack of values. One evaluator serves one report and one thread at a time; a formula that
// needs another formula's value while it runs may use it again.
class FLFormulaEvaluator final {
public:
    explicit FLFormulaEvaluator(FLFormulaInterface&);
    ~FLFormulaEvaluator();

    // Evaluates the formula for the current record and stores the result in it.
    KTCode evaluate(FLFormula&, bool caseSensitive, const FLEvaluationContext& = {});
    // True without code and without a value, false when it fails.
    KTCode evaluateCondition(FLFormula&, bool caseSensitive, bool& result);
    // Runs code that belongs to no formula's result, such as a constant part of one. `results` stays empty when the
    // code ends without a value.
    KTCode run(FLFormula&, const FLCode&, bool caseSensitive, std::uint16_t expectedResults,
        std::vector<FLFormulaValue>& results);

    // --- For the function library. Depth 0 is the top of the stack, the last argument. Readers that meet a wrong
    // kind record an error and answer a neutral value.
    FLFormulaInterface& getInterface() const;
    FLFormula& getFormula() const; // the one that is running
    const FLEvaluationContext& getContext() const;
    bool isCaseSensitive() const;

    FLFormulaValue& peekValue(int depth);
    double getNumber(int depth); // hundredths
    std::optional<std::int32_t> getInteger(int depth); // none when it isn't whole or doesn't fit
    std::optional<std::int32_t> getRoundedInteger(int depth); // halves away from zero
    bool getBoolean(int depth);
    std::int32_t getDate(int depth); // also of a date-time; -1: none
    std::int32_t getTime(int depth);
    std::u16string_view getString(int depth); // valid until the stack changes

    // Takes the arguments off the stack.
    void popValues(int count);
    // A new value on top of the stack, with the span of the current instruction. Slots are used again, so their
    // texts keep their memory.
    FLFormulaValue& push(FLValueKind);
    void push(FLFormulaValue&&);
    void pushNumber(double hundredths, FLValueKind = FLValueKind::number);
    void pushBoolean(bool);
    void pushDate(std::int32_t);
    void pushTime(std::int32_t);
    void pushDateTime(std::int32_t date, std::int32_t time);
    void pushString(std::u16string_view);
    void pushDefaultValue(FLType);
    // Pushes the bytes of a field's value, by its type. False when there is nothing to push.
    bool pushFieldBytes(RDValueType, const void* buffer);

    // All answer false, so that a function can return them.
    bool raiseError(KTCode, const KTString& argument = {});
    bool raiseErrorAt(KTCode, std::uint32_t textStart, std::uint32_t textEnd, const KTString& argument = {});
    // "Argument #2 of 'Left' is out of range.", at that argument.
    bool raiseArgumentError(std::u16string_view function, int argument, int argumentCount);
    bool raiseArgumentOrderError(std::u16string_view function, int first, int second, int argumentCount);
    bool raiseArgumentSizeError(std::u16string_view function, int first, int second, int argumentCount);

private:
    struct State;
    std::unique_ptr<State> m_state;
};

// A call of a built-in function. Its arguments lie on the stack; it replaces them by its result.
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
