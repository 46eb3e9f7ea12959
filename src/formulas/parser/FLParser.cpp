/*
 * Picks the parser for a formula by its syntax, and parses the text of a single field or call with
 * a narrow parser that always reads Vortane.
 */
#include "formulas/parser/FLParser.h"

#include "formulas/parser/FLBasicParser.h"
#include "formulas/parser/FLVortaneParser.h"

KTResult<FLNodePtr> parseFormula(FLFormulaInterface& formulaInterface, const FLFormula& formula)
{
    if (formula.getSyntax() == FLSyntax::basic)
        return FLBasicParser(formulaInterface, formula).parse();
    return FLVortaneParser(formulaInterface, formula).parse();
}

namespace {

// One call or one literal, in the Vortane syntax.
class CallParser final : FLExpressionParser {
public:
    CallParser(FLFormulaInterface& formulaInterface, std::u16string_view text)
        : FLExpressionParser(formulaInterface, nullptr, FLSyntax::vortane, text)
    {
    }

    Node parse()
    {
        nextToken();
        // A function name has to be recognised first, because parseExpression() takes nothing but
        // a leaf. expectEnd() then refuses text behind the call or literal.
        FLNodePtr root = TRY(is(FLTokenKind::functionName) ? parseFunctionCall() : parseExpression());
        TRY(expectEnd());
        return root;
    }

private:
    Node parsePrimary() override { return parseExpression(); }
    // Narrows expressions to one number, string or field. Anything else is an error at once, not
    // the null that other parse functions return.
    Node parseExpression() override
    {
        if (is(FLTokenKind::number) || is(FLTokenKind::string) || is(FLTokenKind::field))
            return takeLeaf();
        return reportError(codes::valueExpected);
    }
};

} // namespace

KTResult<FLNodePtr> parseCall(FLFormulaInterface& formulaInterface, std::u16string_view text)
{
    return CallParser(formulaInterface, text).parse();
}
