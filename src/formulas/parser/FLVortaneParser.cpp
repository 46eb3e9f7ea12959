/*
 * Parses formulas in the Vortane syntax into a tree of nodes by recursive descent. parse() reads
 * the first token and then takes either a function definition or a list of statements, and the
 * whole text must be used up. Loops and exits are handled by parseStatement(), while conditions,
 * declarations and assignments are values that parsePrimary() accepts inside expressions. A null
 * node means that nothing was there, which is valid in some places and made an error by the
 * require functions in others. TRY passes a failure straight up to the caller.
 */
#include "formulas/parser/FLVortaneParser.h"

// The scanner holds a view of the formula's text, not a copy, so the text must stay unchanged
// while the parser is in use.
FLVortaneParser::FLVortaneParser(FLFormulaInterface& formulaInterface, const FLFormula& formula)
    : FLExpressionParser(formulaInterface, &formula, FLSyntax::vortane, formula.getFormulaText())
    , m_isCustomFunction(formula.getFormulaKind() == FLFormulaKind::customFunction)
{
}

FLVortaneParser::Node FLVortaneParser::parse()
{
    // The parse functions expect their first token in m_token already, and each leaves the first
    // token it didn't use there for its caller.
    nextToken();
    FLNodePtr root = TRY(m_isCustomFunction ? parseFunctionDefinition() : parseTopLevel());
    TRY(expectEnd());
    return root;
}

FLVortaneParser::Node FLVortaneParser::parseTopLevel()
{
    // An option loop is accepted only as the first statement. The result is a sequence even if
    // nothing follows it.
    if (!is(FLTokenKind::option))
        return parseStatementList();
    Nodes statements;
    statements.push_back(TRY(parseOptionLoop()));
    if (accept(FLTokenKind::semicolon))
        addStatements(statements, TRY(parseStatementList()));
    return makeList(FLNodeKind::sequence, std::move(statements));
}

// --- Statements

FLVortaneParser::Node FLVortaneParser::parseStatementList()
{
    FLNodePtr first = TRY(parseStatement());
    // A single statement isn't wrapped in a sequence, so the node of a plain expression is itself
    // the root or the value of its parentheses.
    if (!is(FLTokenKind::semicolon))
        return first; // with the brackets around it
    Nodes statements;
    addStatements(statements, std::move(first));
    while (accept(FLTokenKind::semicolon))
        addStatements(statements, TRY(parseStatement()));
    return makeList(FLNodeKind::sequence, std::move(statements));
}

FLVortaneParser::Node FLVortaneParser::parseStatement()
{
    switch (m_token.kind) {
    case FLTokenKind::doWord:
        return parseDoWhile();
    case FLTokenKind::forWord:
        return parseFor();
    case FLTokenKind::whileWord:
        return parseWhile();
    case FLTokenKind::exit:
        return parseExit();
    default:
        return parseExpression();
    }
}

// What a condition or a loop guards.
FLVortaneParser::Node FLVortaneParser::requireStatement()
{
    // Must be a named variable: it has to last until parseStatement() is done for nested bodies to
    // count as deeper levels.
    const Depth depth(*this);
    TRY(depth.check());
    return require(parseStatement(), codes::valueExpected);
}

FLVortaneParser::Node FLVortaneParser::parseDoWhile()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    FLNodePtr body = TRY(requireStatement());
    TRY(expectKeyword(FLTokenKind::whileWord, u"while"));
    FLNodePtr condition = TRY(requireExpression());
    // The children stand in the order of the text: here the body comes first, in parseWhile() the
    // condition.
    return makeNode(FLNodeKind::doWhile, start, std::move(body), std::move(condition));
}

FLVortaneParser::Node FLVortaneParser::parseFor()
{
    const std::uint32_t start = m_token.textStart;
    // The word "for" is still the current token here, unlike in parseWhile(), since
    // parseForHeader() takes it along with the rest.
    FLNodePtr header = TRY(parseForHeader());
    TRY(expectKeyword(FLTokenKind::doWord, u"do"));
    FLNodePtr body = TRY(requireStatement());
    return makeNode(FLNodeKind::forLoop, start, std::move(header), std::move(body));
}

FLVortaneParser::Node FLVortaneParser::parseWhile()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    FLNodePtr condition = TRY(requireExpression());
    TRY(expectKeyword(FLTokenKind::doWord, u"do"));
    FLNodePtr body = TRY(requireStatement());
    return makeNode(FLNodeKind::whileDo, start, std::move(condition), std::move(body));
}

FLVortaneParser::Node FLVortaneParser::parseExit()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    if (accept(FLTokenKind::forWord))
        return makeNode(FLNodeKind::exitFor, start, {});
    // With neither word behind "exit", the error asks for "while".
    TRY(expectKeyword(FLTokenKind::whileWord, u"while"));
    return makeNode(FLNodeKind::exitWhile, start, {});
}

// --- Values

FLVortaneParser::Node FLVortaneParser::parsePrimary()
{
    // Loops are missing here on purpose of the grammar: inside an expression they need
    // parentheses, which lead back to parseStatementList().
    switch (m_token.kind) {
    case FLTokenKind::variable:
        return parseVariable();
    case FLTokenKind::openParenthesis:
        return parseParentheses();
    case FLTokenKind::openBracket:
        return parseArray();
    case FLTokenKind::ifWord:
        return parseIf();
    case FLTokenKind::select:
        return parseSelect();
    case FLTokenKind::reDim:
        return parseReDim();
    case FLTokenKind::shared:
    case FLTokenKind::global:
    case FLTokenKind::local:
    case FLTokenKind::numberType:
    case FLTokenKind::currencyType:
    case FLTokenKind::booleanType:
    case FLTokenKind::dateType:
    case FLTokenKind::timeType:
    case FLTokenKind::dateTimeType:
    case FLTokenKind::stringType:
        return parseDeclaration();
    default:
        return parseSimpleValue();
    }
}

FLVortaneParser::Node FLVortaneParser::parseVariable()
{
    FLNodePtr variable = takeLeaf();
    // The start comes from the leaf, as it is needed after the variable has been moved into
    // another node.
    const std::uint32_t start = variable->textStart;
    FLNodePtr index = TRY(parseIndex());
    // Null if no subscript follows. An assignment takes it either way, so "x := 1" and "x[2] := 1"
    // share this path.
    if (accept(FLTokenKind::assign)) {
        // The value is a full expression, which can itself begin with an assignment: "a := b := 3"
        // assigns 3 to b within the value for a.
        FLNodePtr value = TRY(requireExpression());
        return makeAssignment(start, std::move(variable), std::move(index), std::move(value));
    }
    if (!index)
        return variable;
    return makeNode(FLNodeKind::variableSubscript, start, std::move(variable), std::move(index));
}

// Statements in parentheses are a value, too: that of the last one.
FLVortaneParser::Node FLVortaneParser::parseParentheses()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    FLNodePtr value = TRY(parseStatementList());
    TRY(expect(FLTokenKind::closeParenthesis, codes::closeParenthesisMissing));
    // The node is widened to include the parentheses. In "x + (a)" the range of a grows from 5-6
    // to 4-7; m_previousEnd is the end of the closing one, which was just taken. Empty parentheses
    // give null, and it is up to the caller whether that will do.
    if (value) {
        value->textStart = start;
        value->textEnd = m_previousEnd;
    }
    return value;
}

FLVortaneParser::Node FLVortaneParser::parseArray()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    FLNodePtr elements = TRY(parseExpressionList());
    TRY(expect(FLTokenKind::closeBracket, codes::closeBracketMissing));
    return makeNode(FLNodeKind::arrayLiteral, start, std::move(elements));
}

FLVortaneParser::Node FLVortaneParser::parseIf()
{
    std::vector<Branch> branches;
    FLNodePtr elseBody;
    // A chain of "else if" is gathered into one list by this loop rather than by recursion, so its
    // length adds no depth. For "if a then 1 else if b then 2 else 3" the first round stores a
    // with 1 and leaves the second "if" as the current token; the second round stores b with 2 and
    // sets elseBody to 3, which ends the loop.
    do {
        Branch& branch = branches.emplace_back();
        branch.start = m_token.textStart;
        nextToken();
        branch.condition = TRY(requireExpression());
        branch.thenStart = m_token.textStart;
        TRY(expectKeyword(FLTokenKind::then, branches.size() == 1 ? u"then" : u"Then"));
        // A condition inside this body takes the next "else" first: in "if a then if b then 1 else
        // 2" the 2 belongs to b.
        branch.body = TRY(requireStatement());
        if (!accept(FLTokenKind::elseWord))
            break;
        if (!is(FLTokenKind::ifWord))
            elseBody = TRY(requireStatement());
    } while (!elseBody);
    return makeIf(std::move(branches), std::move(elseBody));
}

FLVortaneParser::Node FLVortaneParser::parseSelect()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    Select select = beginSelect(TRY(requireExpression()));
    auto parseBody = [this]() -> Node {
        TRY(expect(FLTokenKind::colon, codes::colonExpected));
        return requireStatement();
    };
    while (is(FLTokenKind::caseWord)) {
        // The first branch begins at the word "select", later ones at their own "case".
        Branch branch {.start = select.cases.empty() ? start : m_token.textStart};
        nextToken();
        branch.condition = TRY(makeCaseCondition(select, TRY(parseExpressionList())));
        branch.thenStart = m_token.textStart;
        branch.body = TRY(parseBody());
        select.cases.push_back(std::move(branch));
    }
    FLNodePtr elseBody;
    if (accept(FLTokenKind::defaultWord))
        elseBody = TRY(parseBody());
    return makeSelect(std::move(select), std::move(elseBody));
}

FLVortaneParser::Node FLVortaneParser::parseReDim()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    const FLNodeKind kind = accept(FLTokenKind::preserve) ? FLNodeKind::reDimPreserve : FLNodeKind::reDim;
    FLNodePtr variable = TRY(requireVariable());
    // parseIndex() returns null when no bracket follows, but a new size is compulsory here.
    FLNodePtr size = TRY(require(parseIndex(), codes::openBracketExpected));
    return makeNode(kind, start, std::move(variable), std::move(size));
}

// --- Declarations

static std::optional<FLScope> scopeOf(FLTokenKind word)
{
    switch (word) {
    case FLTokenKind::shared:
        return FLScope::shared;
    case FLTokenKind::global:
        return FLScope::global;
    case FLTokenKind::local:
        return FLScope::local;
    default:
        return {};
    }
}

FLVortaneParser::Node FLVortaneParser::parseDeclaration()
{
    const std::uint32_t start = m_token.textStart;
    const std::optional<FLScope> scope = scopeOf(m_token.kind);
    if (scope) {
        // Reported before the word is passed, so that the error marks the scope and not the type
        // behind it.
        if (m_isCustomFunction && scope != FLScope::local)
            return reportError(codes::onlyLocalVariablesInFunction);
        nextToken();
    }
    const FLType type = TRY(parseType(u"numberVar"));

    // A variable may be declared again as what it is.
    std::u16string_view name;
    // The scanner already knows such a name as a variable, so it doesn't count as new. With
    // another type it goes to parseNewName(), which is given the code for that error.
    if (is(FLTokenKind::variable) && m_token.leaf->type == type) {
        // Taken before nextToken() replaces the token. The view points into m_text and stays valid
        // afterwards.
        name = m_text.substr(m_token.textStart, m_token.textEnd - m_token.textStart);
        nextToken();
    } else {
        name = TRY(parseNewName(codes::variableRedeclaredWithType));
    }
    // Without a scope word, variables are global in formulas and local in custom functions, where
    // no other scope is allowed.
    const FLScope usualScope = m_isCustomFunction ? FLScope::local : FLScope::global;
    FLNodePtr variable = newDeclaration(name, type, scope.value_or(usualScope), start);
    if (!accept(FLTokenKind::assign))
        return variable;
    FLNodePtr value = TRY(requireExpression());
    // "local numberVar x := 5" becomes one assign node that starts at "local", with the
    // declaration as its first child and 5 as its second.
    return makeNode(FLNodeKind::assign, start, std::move(variable), std::move(value));
}

// --- Custom functions

FLVortaneParser::Node FLVortaneParser::parseFunctionDefinition()
{
    const std::uint32_t start = m_token.textStart;
    TRY(expectKeyword(FLTokenKind::function, u"function"));
    TRY(expect(FLTokenKind::openParenthesis, codes::openParenthesisExpected));
    // Parameters have to be parsed before the body, because names are classified as they are
    // scanned. Each is a type and a name; a scope word isn't accepted, as they are local in any
    // case.
    FLNodePtr parameters = TRY(parseParameters([this]() -> Node {
        const std::uint32_t parameterStart = m_token.textStart;
        const FLType type = TRY(parseType(u"numberVar"));
        const std::u16string_view name = TRY(parseNewName(codes::variableRedeclaredWithType));
        return newDeclaration(name, type, FLScope::local, parameterStart);
    }));
    FLNodePtr body = TRY(require(parseStatementList(), codes::valueExpected));
    return makeNode(FLNodeKind::functionDefinition, start, std::move(parameters), std::move(body));
}
