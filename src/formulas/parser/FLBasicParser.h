#pragma once

#include "formulas/parser/FLExpressionParser.h"

// The syntax in which statements end with lines and a formula's value is what it assigns to its result variable:
// "Formula", or the name of a custom function.
class FLBasicParser final : FLExpressionParser {
public:
    FLBasicParser(FLFormulaInterface&, const FLFormula&);

    Node parse();

private:
    // Whether statements end with their line, as after "If x Then" on the same line.
    enum class Extent { lines, oneLine };

    Node parsePrimary() override;
    Node parseTopLevel();
    Node parseStatementList(Extent = Extent::lines);
    Node parseStatement();

    // Blocks that If and Select choose from always have a boolean value.
    Node parseBranch(Extent = Extent::lines);
    Node parseCall();
    Node parseAssignment();
    Node parseDeclaration();
    Node parseDeclaredItem(FLScope);
    Node parseReDim();
    Node parseIf();
    Node parseDo();
    Node parseLoopCondition(); // of While or Until, as a condition for continuing
    Node parseWhile();
    Node parseFor();
    Node parseExit();
    Node parseSelect();
    Node parseFunctionDefinition();
    Node parseParameter();

    void skipComment();
    void skipEmptyLines(bool colons);
    KTCode expectLineEnd();
    KTCode expectBlockEnd(FLTokenKind, const KTString& word);

    bool m_isCustomFunction;
    KTString m_resultName;
    FLType m_resultType = FLType::unassigned;
};
