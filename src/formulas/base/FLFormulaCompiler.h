#pragma once

#include "formulas/base/FLFormula.h"
#include "ktlib/base/KTResult.h"

class FLFormulaInterface;
struct FLNode;

// Finds fields by a text written as in a formula: {Orders.Amount}, Sum ({Orders.Amount}, {Orders.Country}), PageNumber.
// Summaries and special fields are made when the report lacks them.
class FLFieldNameParser {
public:
    explicit FLFieldNameParser(FLFormulaInterface& formulaInterface)
        : m_interface(formulaInterface)
    {
    }

    KTResult<FLFieldUse> parseFieldName(std::u16string_view text) const; // never without a field

protected:
    FLFormulaInterface& m_interface;
};

// Turns formulas into code. The result is stored in the formula. A formula that fails is left without
// compiled state and keeps its error in the thread's error chain. Formulas that it refers to are compiled first.
// The class is implemented in formulas/checker.
class FLFormulaCompiler final : public FLFieldNameParser {
public:
    using FLFieldNameParser::FLFieldNameParser;

    // Accepts any result type.
    KTCode compile(FLFormula&);
    // The result must be a number, a currency amount, a Boolean or a text.
    KTCode compileWithResultType(FLFormula&, RDValueType);
    // The result must be a Boolean.
    KTCode compileSelection(FLFormula&);

    // --- For designers
    // Replaces a tree that is the call of a summary function by a reference to the summary field.
    KTCode createSummaryFromCall(FLFormula&, std::unique_ptr<FLNode>& root);
};
