#pragma once

#include "reportdef/designers/expert/FormulaExpertValue.h"

class FLFormulaInterface;

// One argument of a call: a field, which stays in use while the argument exists, or a value.
class FormulaExpertArgument {
public:
    enum class Kind {
        field,
        constant, // read from the formula
        plainValue,
        optionalValue, // given for an optional argument
    };

    explicit FormulaExpertArgument(FLFieldUse field);
    FormulaExpertArgument(Kind, FormulaExpertValue);

    Kind getKind() const { return m_kind; }
    FLField* getField() const { return m_field.get(); } // null for a value
    const std::optional<FormulaExpertValue>& getValue() const { return m_value; }
    KTString getDisplayText() const;
    KTString getFormulaText(FLSyntax) const;

private:
    Kind m_kind;
    FLFieldUse m_field;
    std::optional<FormulaExpertValue> m_value;
};

// A formula that consists of one call of a custom function with fields and constants.
struct FormulaExpertCall {
    FLFieldUse function;
    std::vector<FormulaExpertArgument> arguments;
};

// Describes the checked tree of a formula. Returns nothing for a formula of any other shape.
KTResult<std::optional<FormulaExpertCall>> analyseFormulaExpertCall(
    FLFormula&, const FLNode* tree, FLFormulaInterface&);
