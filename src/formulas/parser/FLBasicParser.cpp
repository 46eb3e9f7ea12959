/*
 * Parses formulas in Basic syntax by recursive descent into a tree of nodes, on top of the
 * expression parser it derives from. parse() declares the result variable, reads the statements or
 * the function definition, and ends the tree with a read of that variable. Methods start at the
 * current token, m_token, and leave it at the first one they don't use. A null node without an
 * error means that nothing was found, while errors go up through TRY. Statement lists stop at any
 * word that may close a block, and the method that opened the block checks whether it is the right
 * one.
 */
#include "formulas/parser/FLBasicParser.h"

#include "formulas/base/FLTypes.h"

FLBasicParser::FLBasicParser(FLFormulaInterface& formulaInterface, const FLFormula& formula)
    : FLExpressionParser(formulaInterface, &formula, FLSyntax::basic, formula.getFormulaText())
    , m_isCustomFunction(formula.getFormulaKind() == FLFormulaKind::customFunction)
    , m_resultName(m_isCustomFunction ? formula.getName() : KTString(u"Formula"))
{
}

FLBasicParser::Node FLBasicParser::parse()
{
    // Comes before the first nextToken(), because parseFunctionDefinition() expects the function's
    // own name to arrive as a variable token, which takes a declaration.
    declare(m_resultName, {m_resultType, FLScope::local});
    nextToken();
    FLNodePtr root = TRY(m_isCustomFunction ? parseFunctionDefinition() : parseTopLevel());
    TRY(expectEnd());
    // Nothing but empty lines and comments: the tree stays null, without a read of the result.
    if (!root)
        return root;
    // Read before root is moved away. The added variable has no text of its own, so it gets an
    // empty extent at the end.
    const std::uint32_t end = root->textEnd;
    // The statements are taken out of their sequence and put into a new one, so that the result
    // variable follows them directly instead of a nested list.
    Nodes statements;
    addStatements(statements, std::move(root));
    statements.push_back(newVariable(m_resultName, m_resultType, FLScope::local, end, end));
    return makeList(FLNodeKind::sequence, std::move(statements));
}

FLBasicParser::Node FLBasicParser::parseTopLevel()
{
    skipEmptyLines(true);
    // Option Loop can only be the first statement, as parseStatement() doesn't know it. More
    // statements need a line end or a colon after it; otherwise expectEnd() in parse() reports the
    // rest.
    if (!is(FLTokenKind::option))
        return parseStatementList();
    Nodes statements;
    statements.push_back(TRY(parseOptionLoop()));
    if (accept(FLTokenKind::lineEnd) || accept(FLTokenKind::colon))
        addStatements(statements, TRY(parseStatementList()));
    return makeList(FLNodeKind::sequence, std::move(statements));
}

// --- Lines

void FLBasicParser::skipComment()
{
    // The words of a comment are passed over as text, not read as tokens. The token read next is
    // what follows the comment, so callers still see the line end.
    skipToLineEnd();
    nextToken();
}

void FLBasicParser::skipEmptyLines(bool colons)
{
    // With colons, empty statements are skipped too. Without, a colon stays the current token, and
    // the caller reports it where a keyword such as Function or Case has to follow.
    for (;;) {
        if (is(FLTokenKind::rem))
            skipComment();
        else if (!accept(FLTokenKind::lineEnd) && !(colons && accept(FLTokenKind::colon)))
            return;
    }
}

KTCode FLBasicParser::expectLineEnd() { return expect(FLTokenKind::lineEnd, codes::newLineExpected); }

// "End If" and its kind.
KTCode FLBasicParser::expectBlockEnd(FLTokenKind kind, const KTString& word)
{
    TRY(expect(FLTokenKind::endWord, codes::tokenExpected, u"End " + showWord(word)));
    return expectKeyword(kind, word);
}

// --- Statements

FLBasicParser::Node FLBasicParser::parseStatementList(Extent extent)
{
    // An empty statement comes back as null and adds nothing, so "a = 1 : : b = 2" gives two
    // statements. With oneLine the list leaves the line end to its caller, which is what ends an
    // If written on one line.
    Nodes statements;
    do
        addStatements(statements, TRY(parseStatement()));
    while (accept(FLTokenKind::colon) || (extent == Extent::lines && accept(FLTokenKind::lineEnd)));
    return makeList(FLNodeKind::sequence, std::move(statements));
}

FLBasicParser::Node FLBasicParser::parseStatement()
{
    // Blocks within blocks come through here again, so the nesting is checked before it goes
    // deeper.
    const Depth depth(*this);
    TRY(depth.check());
    switch (m_token.kind) {
    // These end a statement or the whole list. They aren't consumed: the list loop takes the
    // separators, and the method that opened the block takes its closing word.
    case FLTokenKind::end:
    case FLTokenKind::elseWord:
    case FLTokenKind::elseIf:
    case FLTokenKind::endWord:
    case FLTokenKind::loop:
    case FLTokenKind::wend:
    case FLTokenKind::next:
    case FLTokenKind::caseWord:
    case FLTokenKind::lineEnd:
    case FLTokenKind::colon:
        return FLNodePtr();
    case FLTokenKind::rem:
        skipComment();
        return FLNodePtr();
    case FLTokenKind::functionName:
    case FLTokenKind::call:
        return parseCall();
    case FLTokenKind::variable:
    case FLTokenKind::let:
        return parseAssignment();
    case FLTokenKind::dim:
    case FLTokenKind::global:
    case FLTokenKind::shared:
    case FLTokenKind::local:
        return parseDeclaration();
    case FLTokenKind::reDim:
        return parseReDim();
    case FLTokenKind::ifWord:
        return parseIf();
    case FLTokenKind::doWord:
        return parseDo();
    case FLTokenKind::whileWord:
        return parseWhile();
    case FLTokenKind::forWord:
        return parseFor();
    case FLTokenKind::exit:
        return parseExit();
    case FLTokenKind::select:
        return parseSelect();
    default:
        return reportError(codes::statementExpected);
    }
}

FLBasicParser::Node FLBasicParser::parseBranch(Extent extent)
{
    // The list is followed by a literal True, so the branch has this value whatever its last
    // statement is: "x = 1" becomes the sequence x = 1, True. An empty branch is True alone, with
    // an empty extent at the current token.
    std::uint32_t start = m_token.textStart;
    FLNodePtr list = TRY(parseStatementList(extent));
    const std::uint32_t end = list ? list->textEnd : start;
    if (list)
        start = list->textStart;
    Nodes statements;
    addStatements(statements, std::move(list));
    statements.push_back(newBooleanLiteral(true, start, end));
    return makeList(FLNodeKind::sequence, std::move(statements));
}

FLBasicParser::Node FLBasicParser::parseCall()
{
    // The word Call is optional, so it doesn't matter whether it was there.
    accept(FLTokenKind::call);
    if (!is(FLTokenKind::functionName))
        return reportError(codes::functionNameExpected);
    return parseFunctionCall();
}

FLBasicParser::Node FLBasicParser::parseAssignment()
{
    const std::uint32_t start = m_token.textStart;
    accept(FLTokenKind::let);
    FLNodePtr variable = TRY(requireVariable());
    // Null without an opening parenthesis, and then makeAssignment() assigns to the variable
    // itself instead of an element.
    FLNodePtr index = TRY(parseIndex());
    // Only the first = assigns. In "a = b = c" the second belongs to the value, so a gets the
    // result of comparing b with c.
    TRY(expectAssignment());
    FLNodePtr value = TRY(requireExpression());
    return makeAssignment(start, std::move(variable), std::move(index), std::move(value));
}

FLBasicParser::Node FLBasicParser::parseIf()
{
    std::vector<Branch> branches;
    // Reads a condition and its Then, for If and ElseIf alike. thenStart is the position of Then,
    // where the node for the two outcomes will begin.
    auto beginBranch = [&](std::uint32_t start) -> KTCode {
        Branch& branch = branches.emplace_back();
        branch.start = start;
        branch.condition = TRY(requireExpression());
        branch.thenStart = m_token.textStart;
        return expectKeyword(FLTokenKind::then, u"then");
    };
    std::uint32_t start = m_token.textStart;
    nextToken();
    TRY(beginBranch(start));

    FLNodePtr elseBody;
    // What follows Then decides the form. A line end opens a block that needs End If; anything
    // else is a one-line If, which ends with its line and has no End If.
    if (!accept(FLTokenKind::lineEnd)) {
        branches[0].body = TRY(parseBranch(Extent::oneLine));
        if (accept(FLTokenKind::elseWord))
            elseBody = TRY(parseBranch(Extent::oneLine));
        return makeIf(std::move(branches), std::move(elseBody));
    }

    branches[0].body = TRY(parseBranch());
    // The start is taken before accept() moves past ElseIf, so the branch's extent includes that
    // word. However many branches there are, they share one End If.
    for (start = m_token.textStart; accept(FLTokenKind::elseIf); start = m_token.textStart) {
        TRY(beginBranch(start));
        TRY(expectLineEnd());
        branches.back().body = TRY(parseBranch());
    }
    if (accept(FLTokenKind::elseWord)) {
        TRY(expectLineEnd());
        elseBody = TRY(parseBranch());
    }
    TRY(expectBlockEnd(FLTokenKind::ifWord, u"if"));
    return makeIf(std::move(branches), std::move(elseBody));
}

FLBasicParser::Node FLBasicParser::parseSelect()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    TRY(expectKeyword(FLTokenKind::caseWord, u"case"));
    // The value is kept in select until the first Case with a condition takes it over.
    Select select = beginSelect(TRY(requireExpression()));
    TRY(expectLineEnd());
    // Only empty lines and comments may stand between the Select line and the first Case.
    skipEmptyLines(false);

    FLNodePtr elseBody;
    while (is(FLTokenKind::caseWord)) {
        // The first case begins at the word Select, so the outermost If made from the cases covers
        // the whole statement. Later ones begin at their own Case.
        Branch branch {.start = select.cases.empty() ? start : m_token.textStart};
        nextToken();
        if (accept(FLTokenKind::elseWord)) {
            TRY(expectLineEnd());
            elseBody = TRY(parseBranch());
            // Case Else has to be the last: another Case after it fails at the check for End
            // Select.
            break;
        }
        branch.condition = TRY(makeCaseCondition(select, TRY(parseExpressionList())));
        branch.thenStart = m_token.textStart;
        TRY(expectLineEnd());
        branch.body = TRY(parseBranch());
        select.cases.push_back(std::move(branch));
    }
    TRY(expectBlockEnd(FLTokenKind::select, u"select"));
    return makeSelect(std::move(select), std::move(elseBody));
}

// --- Loops

FLBasicParser::Node FLBasicParser::parseLoopCondition()
{
    const std::uint32_t start = m_token.textStart;
    const bool isUntil = accept(FLTokenKind::until);
    if (!isUntil)
        TRY(expectKeyword(FLTokenKind::whileWord, u"while"));
    FLNodePtr condition = TRY(requireExpression());
    if (!isUntil)
        return condition;
    // "Until x > 5" becomes Not (x > 5), so the loop nodes know just one kind of condition.
    return makeNode(FLNodeKind::notOperator, start, std::move(condition));
}

FLBasicParser::Node FLBasicParser::parseDo()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    // A line end right after Do means that the condition comes after Loop.
    const bool isTestedFirst = !accept(FLTokenKind::lineEnd);
    FLNodePtr condition;
    if (isTestedFirst) {
        condition = TRY(parseLoopCondition());
        TRY(expectLineEnd());
    }
    FLNodePtr body = TRY(parseStatementList());
    TRY(expectKeyword(FLTokenKind::loop, u"loop"));
    if (isTestedFirst)
        return makeNode(FLNodeKind::whileDo, start, std::move(condition), std::move(body));
    condition = TRY(parseLoopCondition());
    // The children are in the order of the text, body before condition, the reverse of whileDo.
    return makeNode(FLNodeKind::doWhile, start, std::move(body), std::move(condition));
}

FLBasicParser::Node FLBasicParser::parseWhile()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    FLNodePtr condition = TRY(requireExpression());
    TRY(expectLineEnd());
    FLNodePtr body = TRY(parseStatementList());
    TRY(expectKeyword(FLTokenKind::wend, u"wend"));
    return makeNode(FLNodeKind::whileWend, start, std::move(condition), std::move(body));
}

FLBasicParser::Node FLBasicParser::parseFor()
{
    const std::uint32_t start = m_token.textStart;
    FLNodePtr header = TRY(parseForHeader());
    TRY(expectLineEnd());
    FLNodePtr body = TRY(parseStatementList());
    TRY(expectKeyword(FLTokenKind::next, u"next"));
    // The name after Next is optional, but has to be that of the counter if given, whatever its
    // case. The header is a list of at least two items whose first is the forStart node, and the
    // first child of that is the counter. The reference points into header, so the comparison
    // comes before header is moved.
    if (is(FLTokenKind::variable)) {
        const KTString& counter = header->first->first->low.text;
        if (!counter.equalsNoCase(m_token.leaf->low.text))
            return reportError(codes::forAndNextDiffer);
        nextToken();
    }
    return makeNode(FLNodeKind::forLoop, start, std::move(header), std::move(body));
}

FLBasicParser::Node FLBasicParser::parseExit()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    if (accept(FLTokenKind::forWord))
        return makeNode(FLNodeKind::exitFor, start, {});
    // Outside a custom function this is passed over, and Exit Function is reported as a missing
    // Do.
    if (m_isCustomFunction && accept(FLTokenKind::function))
        return makeNode(FLNodeKind::exitFunction, start, {});
    TRY(expectKeyword(FLTokenKind::doWord, u"do"));
    return makeNode(FLNodeKind::exitWhile, start, {});
}

// --- Declarations

FLBasicParser::Node FLBasicParser::parseDeclaration()
{
    // Dim and Local mean the same.
    const FLScope scope = is(FLTokenKind::global) ? FLScope::global
        : is(FLTokenKind::shared)                 ? FLScope::shared
                                                  : FLScope::local;
    if (m_isCustomFunction && scope != FLScope::local)
        return reportError(codes::onlyLocalVariablesInFunction);
    nextToken();
    Nodes items;
    do
        items.push_back(TRY(parseDeclaredItem(scope)));
    while (accept(FLTokenKind::comma));
    return makeList(FLNodeKind::sequence, std::move(items));
}

FLBasicParser::Node FLBasicParser::parseDeclaredItem(FLScope scope)
{
    const std::uint32_t start = m_token.textStart;
    const std::u16string_view name = TRY(parseNewName(codes::variableRedeclared));
    const bool isArray = accept(FLTokenKind::openParenthesis);
    FLNodePtr size;
    if (isArray) {
        // May be null: "Dim a()" declares an array without giving it a size.
        size = TRY(parseExpression());
        TRY(expect(FLTokenKind::closeParenthesis, codes::closeParenthesisMissing));
    }
    FLType type = FLType::unassigned;
    if (accept(FLTokenKind::as))
        type = TRY(parseType(u"String"));
    else if (size)
        return reportError(codes::asClauseRequired);
    // Declared only after the size has been parsed, so the size can't refer to the new variable.
    FLNodePtr variable = newDeclaration(name, isArray ? arrayTypeOf(type) : type, scope, start);
    if (!size)
        return variable;
    // With a size, the declaration becomes the variable of a resizing node, the same as for ReDim
    // Preserve.
    return makeNode(FLNodeKind::reDimPreserve, start, std::move(variable), std::move(size));
}

FLBasicParser::Node FLBasicParser::parseReDim()
{
    std::uint32_t start = m_token.textStart;
    nextToken();
    const FLNodeKind kind = accept(FLTokenKind::preserve) ? FLNodeKind::reDimPreserve : FLNodeKind::reDim;
    Nodes items;
    do {
        FLNodePtr variable = TRY(requireVariable());
        // The first item's extent includes the word ReDim, and later ones begin at their own
        // variable.
        if (!items.empty())
            start = variable->textStart;
        // Unlike in an assignment, the parentheses are required here, so a missing index is an
        // error.
        FLNodePtr size = TRY(require(parseIndex(), codes::openParenthesisExpected));
        items.push_back(TRY(makeNode(kind, start, std::move(variable), std::move(size))));
    } while (accept(FLTokenKind::comma));
    return makeList(FLNodeKind::sequence, std::move(items));
}

// --- Custom functions

FLBasicParser::Node FLBasicParser::parseFunctionDefinition()
{
    skipEmptyLines(false);
    const std::uint32_t start = m_token.textStart;
    TRY(expectKeyword(FLTokenKind::function, u"function"));
    // The name is known as a variable because parse() has declared it.
    if (!is(FLTokenKind::variable))
        return reportError(codes::customFunctionNameExpected, m_resultName);
    nextToken();
    FLNodePtr parameters;
    if (accept(FLTokenKind::openParenthesis))
        parameters = TRY(parseParameters([this] { return parseParameter(); }));
    if (accept(FLTokenKind::as)) {
        m_resultType = TRY(parseType(u"String"));
        // Declares the result again, now with its type. This has to precede expectLineEnd(), which
        // already reads the first token of the body, and that may be the function's name.
        declare(m_resultName, {m_resultType, FLScope::local});
    }
    TRY(expectLineEnd());

    FLNodePtr body = TRY(parseStatementList());
    // A typed function with an empty body gets a read of its result as the body, with an empty
    // extent. Without a type the body stays null.
    if (!body && m_resultType != FLType::unassigned)
        body = newVariable(m_resultName, m_resultType, FLScope::local, m_previousEnd, m_previousEnd);
    TRY(expectBlockEnd(FLTokenKind::function, u"function"));
    FLNodePtr definition = TRY(makeNode(FLNodeKind::functionDefinition, start, std::move(parameters), std::move(body)));
    // Lets parse() find the end of the text right after the definition.
    skipEmptyLines(true);
    return definition;
}

FLBasicParser::Node FLBasicParser::parseParameter()
{
    const std::uint32_t start = m_token.textStart;
    const std::u16string_view name = TRY(parseNewName(codes::variableRedeclared));
    const bool isArray = accept(FLTokenKind::openParenthesis);
    if (isArray)
        TRY(expect(FLTokenKind::closeParenthesis, codes::closeParenthesisMissing));
    // Unlike in Dim, the type is required. Optional and the default value are left to
    // parseParameters(), which calls this.
    TRY(expectKeyword(FLTokenKind::as, u"as"));
    const FLType type = TRY(parseType(u"String"));
    return newDeclaration(name, isArray ? arrayTypeOf(type) : type, FLScope::local, start);
}

// --- Values

FLBasicParser::Node FLBasicParser::parsePrimary()
{
    switch (m_token.kind) {
    case FLTokenKind::variable:
        return takeLeaf();
    case FLTokenKind::openParenthesis: {
        const std::uint32_t start = m_token.textStart;
        nextToken();
        FLNodePtr value = TRY(requireExpression());
        TRY(expect(FLTokenKind::closeParenthesis, codes::closeParenthesisMissing));
        // Parentheses make no node; the value's extent grows to include them instead. In "(a + b)
        // * c" the product then begins at the parenthesis, since it takes its start from its left
        // operand.
        value->textStart = start;
        value->textEnd = m_previousEnd;
        return value;
    }
    default:
        return parseSimpleValue();
    }
}
