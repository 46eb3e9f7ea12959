#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTError.h"

class FLFormula;

// One named value of the evaluator's state at the time of an error.
struct FLErrorContextItem {
    enum class Kind : std::uint32_t { field = 0, variable = 1, subexpression = 3 };

    KTString name;
    KTString value;
    Kind kind = Kind::field;
};

// An error that knows its formula and the span of text that caused it.
class FLFormulaErrorInfo final : public KTErrorInfo {
public:
    FLFormulaErrorInfo(KTCode, const FLFormula*, std::uint32_t textStart, std::uint32_t textEnd,
        std::shared_ptr<const KTErrorInfo> previous, KTString argument, std::source_location);

    const FLFormula* getFormula() const { return m_formula; } // for comparison only: it may have been destroyed
    std::uint32_t getTextStart() const { return m_textStart; }
    std::uint32_t getTextEnd() const { return m_textEnd; }
    bool isCustomFunctionError() const { return m_isCustomFunction; }
    KTString getPlace() const override { return m_place; } // the formula's name and the failing piece of its text

    std::vector<FLErrorContextItem> context;

private:
    const FLFormula* m_formula;
    std::uint32_t m_textStart;
    std::uint32_t m_textEnd;
    bool m_isCustomFunction;
    KTString m_place;
};

// Records the error and returns its code. With a cause it continues the newest chain that begins with that code.
KTCode recordFormulaError(KTCode, const FLFormula*, std::uint32_t textStart, std::uint32_t textEnd, KTCode cause = {},
    const KTString& argument = {}, std::vector<FLErrorContextItem> context = {},
    std::source_location = std::source_location::current());

// Returns the newest error of the formula. If there is none, or no formula is given, returns the oldest formula error.
std::shared_ptr<const FLFormulaErrorInfo> findFormulaErrorInfo(const KTErrorChain&, const FLFormula*);

// --- For designers

// Shows the formula's errors, each with the errors of the custom functions behind it, and clears the chain.
void displayFormulaErrors(const KTErrorChain&, const FLFormula*);
