/*
 * Declares a parser that callers can construct and run through parse(), but can't use as an
 * FLExpressionParser, since that base is private. The overridden parsePrimary() lets code of the
 * base come back to this syntax.
 */
#pragma once

#include "formulas/parser/FLExpressionParser.h"

// The syntax in which a formula is an expression and statements end with ";".
class FLVortaneParser final : FLExpressionParser {
public:
    FLVortaneParser(FLFormulaInterface&, const FLFormula&);

    Node parse();

private:
    Node parsePrimary() override;
    Node parseTopLevel();
    Node parseStatementList();
    Node parseStatement();
    Node requireStatement();

    Node parseVariable();
    Node parseParentheses();
    Node parseArray();
    Node parseIf();
    Node parseSelect();
    Node parseReDim();
    Node parseDeclaration();
    Node parseFor();
    Node parseWhile();
    Node parseDoWhile();
    Node parseExit();
    Node parseFunctionDefinition();

    bool m_isCustomFunction;
};
