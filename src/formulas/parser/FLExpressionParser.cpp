/*
 * Parses expressions by operator precedence and supplies the parts of statements that the syntaxes
 * share, with m_syntax choosing between their tokens. Control goes from parseOperators() down
 * through parsePrefix(), parsePower() and parsePostfix() to parsePrimary(), which a derived parser
 * overrides, and comes back up with a node that owns its operands. Null means that no value begins
 * at the current token; require() turns this into an error where a value is needed. A node's
 * extent runs from a given start to m_previousEnd, the end of the last token consumed, so nodes
 * are made right after their last token.
 */
#include "formulas/parser/FLExpressionParser.h"

#include "formulas/base/FLTypes.h"

namespace {

// A row of the table of binary operators. A negated one is stored as Not around its opposite: a <=
// b becomes Not (a > b), which spares a node kind of its own.
struct Operator {
    FLTokenKind token;
    int level;
    FLNodeKind node;
    bool isNegated = false;
};

// From the loosest to the tightest. Prefixes bind tighter than all of these, and ^ tighter still.
constexpr Operator operators[] = {
    {FLTokenKind::imp, FLPrecedence::implication, FLNodeKind::imp},
    {FLTokenKind::eqv, FLPrecedence::equivalence, FLNodeKind::eqv},
    {FLTokenKind::xorOperator, FLPrecedence::exclusiveOr, FLNodeKind::xorOperator},
    {FLTokenKind::orOperator, FLPrecedence::disjunction, FLNodeKind::orOperator},
    {FLTokenKind::andOperator, FLPrecedence::conjunction, FLNodeKind::andOperator},
    {FLTokenKind::equal, FLPrecedence::equality, FLNodeKind::equal},
    {FLTokenKind::notEqual, FLPrecedence::equality, FLNodeKind::equal, true},
    {FLTokenKind::startsWith, FLPrecedence::equality, FLNodeKind::startsWith},
    {FLTokenKind::like, FLPrecedence::equality, FLNodeKind::like},
    {FLTokenKind::in, FLPrecedence::equality, FLNodeKind::in},
    {FLTokenKind::less, FLPrecedence::order, FLNodeKind::less},
    {FLTokenKind::greater, FLPrecedence::order, FLNodeKind::greater},
    {FLTokenKind::lessOrEqual, FLPrecedence::order, FLNodeKind::greater, true},
    {FLTokenKind::greaterOrEqual, FLPrecedence::order, FLNodeKind::less, true},
    {FLTokenKind::concatenate, FLPrecedence::concatenation, FLNodeKind::concatenate},
    {FLTokenKind::to, FLPrecedence::range, FLNodeKind::rangeTo},
    {FLTokenKind::toExcludingLow, FLPrecedence::range, FLNodeKind::rangeToExcludingLow},
    {FLTokenKind::toExcludingHigh, FLPrecedence::range, FLNodeKind::rangeToExcludingHigh},
    {FLTokenKind::toExcludingBoth, FLPrecedence::range, FLNodeKind::rangeToExcludingBoth},
    {FLTokenKind::plus, FLPrecedence::sum, FLNodeKind::add},
    {FLTokenKind::minus, FLPrecedence::sum, FLNodeKind::subtract},
    {FLTokenKind::modulo, FLPrecedence::modulo, FLNodeKind::modulo},
    {FLTokenKind::integerDivide, FLPrecedence::integerDivision, FLNodeKind::integerDivide},
    {FLTokenKind::multiply, FLPrecedence::product, FLNodeKind::multiply},
    {FLTokenKind::divide, FLPrecedence::product, FLNodeKind::divide},
    {FLTokenKind::percent, FLPrecedence::product, FLNodeKind::percent},
};
// Where parseOperators() starts its upper limit, so it has to be the highest level in the table:
// an operator above it would never be accepted.
constexpr int tightestLevel = FLPrecedence::product;

// Comparisons and ranges take one operator of their level at most: a = b = c is an error.
constexpr bool mayRepeat(int level)
{
    return level != FLPrecedence::equality && level != FLPrecedence::order && level != FLPrecedence::range;
}

const Operator* findOperator(FLTokenKind token)
{
    // Null for a token that isn't a binary operator, such as a comma or a closing parenthesis.
    // That is what ends an expression.
    auto found = std::ranges::find(operators, token, &Operator::token);
    return found == std::end(operators) ? nullptr : found;
}

FLNodeKind prefixNode(FLTokenKind token)
{
    // Plus and minus are in the table of binary operators too. The position decides: this is asked
    // only where an operand begins.
    switch (token) {
    case FLTokenKind::plus:
        return FLNodeKind::unaryPlus;
    case FLTokenKind::minus:
        return FLNodeKind::negate;
    case FLTokenKind::currencySign:
        return FLNodeKind::currencyOf;
    case FLTokenKind::notOperator:
        return FLNodeKind::notOperator;
    case FLTokenKind::upTo:
        return FLNodeKind::upTo;
    case FLTokenKind::upToExcluding:
        return FLNodeKind::upToExcluding;
    case FLTokenKind::upFrom:
        return FLNodeKind::upFrom;
    case FLTokenKind::upFromExcluding:
        return FLNodeKind::upFromExcluding;
    default:
        return FLNodeKind::none;
    }
}

// "is < 5" is another way to write "upTo_ 5".
FLNodeKind rangeNode(FLTokenKind comparison)
{
    // Other tokens give none, = and <> among them, so "is = 5" is reported as lacking a
    // comparison.
    switch (comparison) {
    case FLTokenKind::less:
        return FLNodeKind::upToExcluding;
    case FLTokenKind::lessOrEqual:
        return FLNodeKind::upTo;
    case FLTokenKind::greater:
        return FLNodeKind::upFromExcluding;
    case FLTokenKind::greaterOrEqual:
        return FLNodeKind::upFrom;
    default:
        return FLNodeKind::none;
    }
}

} // namespace

// --- Expressions

// Everything that holds together by operators at least as tight as the given level.
FLExpressionParser::Node FLExpressionParser::parseOperators(int loosest)
{
    const Depth depth(*this);
    TRY(depth.check());
    FLNodePtr left = TRY(parsePrefix());
    // No value begins here. Whether that is an error is up to the caller.
    if (!left)
        return left;
    // The upper limit falls as operators are taken. It matters after one that can't repeat: in "a
    // < b < c" the second < is left unread, and neither this loop nor an outer one may pick it up,
    // so it ends as an error.
    int tightest = tightestLevel;
    for (;;) {
        const Operator* next = findOperator(m_token.kind);
        if (!next || next->level < loosest || next->level > tightest)
            return left;
        nextToken();
        // The right operand takes only tighter operators. So "a + b * c" multiplies first, and "a
        // - b - c" becomes (a - b) - c, because the second minus is left for this loop.
        FLNodePtr right = TRY(require(parseOperators(next->level + 1), codes::valueExpected));
        // Read beforehand, since left is moved within the next call and the order in which
        // arguments are evaluated isn't fixed.
        const std::uint32_t start = left->textStart;
        left = TRY(makeNode(next->node, start, std::move(left), std::move(right)));
        if (next->isNegated)
            left = TRY(makeNode(FLNodeKind::notOperator, start, std::move(left)));
        // After an operator that can't repeat, its own level is shut out as well.
        tightest = mayRepeat(next->level) ? next->level : next->level - 1;
    }
}

FLExpressionParser::Node FLExpressionParser::parsePrefix()
{
    const std::uint32_t start = m_token.textStart;
    FLNodeKind kind = prefixNode(m_token.kind);
    // The word Is makes the comparison after it a prefix: "is < 5" yields the node upToExcluding.
    // The start was taken before, so the extent includes Is.
    if (accept(FLTokenKind::is)) {
        kind = rangeNode(m_token.kind);
        if (kind == FLNodeKind::none)
            return reportError(codes::comparisonExpected);
    }
    if (kind == FLNodeKind::none)
        return parsePower();

    nextToken();
    const Depth depth(*this);
    TRY(depth.check());
    // The operand is another prefix or a power, not a whole expression. So "- - a" is possible,
    // "-2 ^ 2" is -(2 ^ 2), and "not a = b" compares (not a) with b.
    FLNodePtr operand = TRY(require(parsePrefix(), codes::valueExpected));
    return makeNode(kind, start, std::move(operand));
}

FLExpressionParser::Node FLExpressionParser::parsePower()
{
    FLNodePtr left = TRY(parsePostfix());
    while (left && accept(FLTokenKind::power)) {
        // The loop groups from the left: "2 ^ 3 ^ 2" is (2 ^ 3) ^ 2 = 64. The right side is read
        // by parsePostfix(), which doesn't look for a prefix.
        FLNodePtr right = TRY(require(parsePostfix(), codes::valueExpected));
        const std::uint32_t start = left->textStart;
        left = TRY(makeNode(FLNodeKind::power, start, std::move(left), std::move(right)));
    }
    return left;
}

FLExpressionParser::Node FLExpressionParser::parsePostfix()
{
    FLNodePtr value = TRY(parsePrimary());
    // Indexes may follow one another, each applied to the result so far. In Basic "a(1)(2)" is a
    // subscript of a variableSubscript, since only the first one applies to the variable itself.
    while (value) {
        FLNodePtr index = TRY(parseIndex());
        if (!index)
            break;
        const FLNodeKind kind =
            value->kind == FLNodeKind::variable ? FLNodeKind::variableSubscript : FLNodeKind::subscript;
        const std::uint32_t start = value->textStart;
        value = TRY(makeNode(kind, start, std::move(value), std::move(index)));
    }
    return value;
}

FLExpressionParser::Node FLExpressionParser::parseIndex()
{
    // Basic puts an index in parentheses, the other syntax in brackets. Null means that there is
    // no index, but an opened one can't be empty.
    const bool isBasic = m_syntax == FLSyntax::basic;
    if (!accept(isBasic ? FLTokenKind::openParenthesis : FLTokenKind::openBracket))
        return FLNodePtr();
    FLNodePtr index = TRY(requireExpression());
    TRY(isBasic ? expect(FLTokenKind::closeParenthesis, codes::closeParenthesisMissing)
                : expect(FLTokenKind::closeBracket, codes::closeBracketMissing));
    return index;
}

FLExpressionParser::Node FLExpressionParser::parseExpressionList()
{
    Nodes items;
    // A value is required on both sides of a comma, so a trailing comma is an error and the list
    // has at least one item.
    do
        items.push_back(TRY(requireExpression()));
    while (accept(FLTokenKind::comma));
    return makeList(FLNodeKind::listCell, std::move(items));
}

FLExpressionParser::Node FLExpressionParser::parseFunctionCall()
{
    // The caller has made sure that the token is a function name. The parentheses are optional,
    // and "f" and "f()" give the same node without arguments.
    FLNodePtr name = takeLeaf();
    FLNodePtr arguments;
    if (accept(FLTokenKind::openParenthesis)) {
        if (!is(FLTokenKind::closeParenthesis))
            arguments = TRY(parseExpressionList());
        TRY(expect(FLTokenKind::closeParenthesis, codes::closeParenthesisMissing));
    }
    const std::uint32_t start = name->textStart;
    return makeNode(FLNodeKind::functionCall, start, std::move(name), std::move(arguments));
}

FLExpressionParser::Node FLExpressionParser::parseSimpleValue()
{
    switch (m_token.kind) {
    case FLTokenKind::number:
    case FLTokenKind::boolean:
    case FLTokenKind::dateTime:
    case FLTokenKind::string:
    case FLTokenKind::field:
        return takeLeaf();
    case FLTokenKind::functionName:
        return parseFunctionCall();
    default:
        return FLNodePtr();
    }
}

// --- What is expected

FLExpressionParser::Node FLExpressionParser::require(Node node, KTCode whenMissing)
{
    // An error in the node passes through unchanged, and only a null without an error becomes the
    // given one.
    if (node.succeeded() && !*node)
        return reportError(whenMissing);
    return node;
}

FLExpressionParser::Node FLExpressionParser::requireVariable()
{
    if (!is(FLTokenKind::variable))
        return reportError(codes::variableNameExpected);
    return takeLeaf();
}

KTCode FLExpressionParser::expect(FLTokenKind kind, KTCode whenMissing, const KTString& argument)
{
    // On failure the unexpected token stays the current one while the error is reported.
    return accept(kind) ? success : reportError(whenMissing, argument);
}

KTCode FLExpressionParser::expectKeyword(FLTokenKind kind, const KTString& word)
{
    return accept(kind) ? success : reportError(codes::keywordMissing, showWord(word));
}

KTString FLExpressionParser::showWord(const KTString& word) const
{
    // Callers give keywords in lower case, and Basic shows them with a capital: "then" becomes
    // "Then".
    if (m_syntax == FLSyntax::vortane)
        return word;
    KTString capital = word.left(1);
    capital.makeUpper();
    return capital + word.mid(1);
}

KTCode FLExpressionParser::expectAssignment()
{
    // Basic has one token for assigning and comparing, so there the position alone tells which is
    // meant.
    return m_syntax == FLSyntax::basic ? expect(FLTokenKind::equal, codes::equalsExpected)
                                       : expect(FLTokenKind::assign, codes::assignmentExpected);
}

KTCode FLExpressionParser::expectEnd()
{
    if (is(FLTokenKind::end))
        return success;
    // Stretches the current token over all the text left, so that the error is reported for the
    // whole rest and not just its first word.
    m_token.textEnd = static_cast<std::uint32_t>(m_text.size());
    return reportError(codes::remainingText);
}

// --- Parts of statements

FLExpressionParser::Node FLExpressionParser::parseOptionLoop()
{
    const std::uint32_t start = m_token.textStart;
    nextToken();
    TRY(expectKeyword(FLTokenKind::loop, u"loop"));
    // The leaf is handed to makeIntegerLiteral() while it is still in the token, so a number
    // refused there is reported at its own place.
    if (!is(FLTokenKind::number) || !makeIntegerLiteral(*m_token.leaf))
        return reportError(codes::positiveIntegerExpected);
    // takeLeaf() runs before the body of makeNode(), so the node's extent already includes the
    // number.
    return makeNode(FLNodeKind::optionLoop, start, takeLeaf());
}

FLExpressionParser::Node FLExpressionParser::parseForHeader()
{
    nextToken();
    FLNodePtr counter = TRY(requireVariable());
    TRY(expectAssignment());
    // Only a sum, not a full expression: To is also the range operator, so a full expression would
    // read "1 To 10" as one range and leave no To for the loop.
    FLNodePtr startValue = TRY(require(parseSum(), codes::valueExpected));

    // The list holds the forStart node with counter and first value, then the last value, then the
    // step if there is one. It has at least two items, on which parseFor() in the Basic parser
    // relies.
    Nodes items;
    const std::uint32_t start = counter->textStart;
    items.push_back(TRY(makeNode(FLNodeKind::forStart, start, std::move(counter), std::move(startValue))));
    TRY(expectKeyword(FLTokenKind::to, u"to"));
    items.push_back(TRY(require(parseSum(), codes::valueExpected)));
    if (accept(FLTokenKind::step))
        items.push_back(TRY(require(parseSum(), codes::valueExpected)));
    return makeList(FLNodeKind::listCell, std::move(items));
}

FLExpressionParser::Node FLExpressionParser::parseParameters(const std::function<Node()>& parseParameter)
{
    Nodes parameters;
    // The caller has consumed the opening parenthesis. Empty parentheses give null, like none at
    // all.
    if (accept(FLTokenKind::closeParenthesis))
        return FLNodePtr();
    bool isOptional = false;
    do {
        const std::uint32_t start = m_token.textStart;
        if (isOptional) // so is every later one
            TRY(expectKeyword(FLTokenKind::optional, u"optional"));
        else
            isOptional = accept(FLTokenKind::optional);
        FLNodePtr parameter = TRY(parseParameter());
        if (isOptional) {
            // An optional parameter has to have a default value, which becomes the second child of
            // the node around it. The node's extent begins at the word Optional.
            TRY(expectAssignment());
            FLNodePtr value = TRY(requireExpression());
            parameter = TRY(makeNode(FLNodeKind::optionalParameter, start, std::move(parameter), std::move(value)));
        }
        parameters.push_back(std::move(parameter));
    } while (accept(FLTokenKind::comma));
    TRY(expect(FLTokenKind::closeParenthesis, codes::closeParenthesisMissing));
    return makeList(FLNodeKind::listCell, std::move(parameters));
}

KTResult<FLType> FLExpressionParser::parseType(const char16_t* exampleWord)
{
    // The kinds from numberType to stringType have to stay next to each other, as the cast below
    // carries over the distance: two places after numberType gives the type two places after
    // number.
    if (m_token.kind < FLTokenKind::numberType || m_token.kind > FLTokenKind::stringType)
        return reportError(codes::variableTypeMissing, exampleWord);
    // The words are in the order of the types.
    auto type = static_cast<FLType>(
        static_cast<int>(m_token.kind) - static_cast<int>(FLTokenKind::numberType) + static_cast<int>(FLType::number));
    nextToken();
    // Range comes before Array, so both together mean an array of ranges. There are no ranges of
    // booleans.
    if (is(FLTokenKind::range)) {
        if (type == FLType::boolean)
            return reportError(codes::booleanRangeVariable);
        type = rangeTypeOf(type);
        nextToken();
    }
    return accept(FLTokenKind::array) ? arrayTypeOf(type) : type;
}

KTResult<std::u16string_view> FLExpressionParser::parseNewName(KTCode whenDeclared)
{
    if (is(FLTokenKind::variable))
        return reportError(whenDeclared);
    // A new variable may take the name of a function, but not that of a variable, which was
    // refused above.
    if (!is(FLTokenKind::unknownName) && !is(FLTokenKind::functionName))
        return reportError(codes::variableNameExpected);
    // Taken from the formula's text and not from the token, so the name outlasts the nextToken()
    // below.
    std::u16string_view name = m_text.substr(m_token.textStart, m_token.textEnd - m_token.textStart);
    nextToken();
    return name;
}

FLNodePtr FLExpressionParser::newDeclaration(std::u16string_view name, FLType type, FLScope scope, std::uint32_t start)
{
    // From here on the name counts as declared. Callers come here after the type has been read, so
    // that m_previousEnd is the end of the whole declaration.
    declare(name, {type, scope});
    return newVariable(name, type, scope, start, m_previousEnd);
}

// --- Nodes

FLNodePtr FLExpressionParser::takeLeaf()
{
    // The leaf has to be moved out first, because nextToken() replaces the token. Callers check
    // the token's kind before.
    FLNodePtr leaf = std::move(m_token.leaf);
    nextToken();
    return leaf;
}

FLExpressionParser::Node FLExpressionParser::makeNode(
    FLNodeKind kind, std::uint32_t start, FLNodePtr first, FLNodePtr second)
{
    auto node = std::make_unique<FLNode>(kind, start, m_previousEnd);
    node->first = std::move(first);
    node->second = std::move(second);
    // The depth checks limit recursion only. A long chain such as a + b + c + ... is built by a
    // loop, yet makes the tree higher with each operator, so the height is checked here too.
    if (!updateHeight(*node))
        return reportError(codes::formulaTooLong);
    return node;
}

FLExpressionParser::Node FLExpressionParser::makeList(FLNodeKind cellKind, Nodes items)
{
    FLNodePtr list = ::makeList(cellKind, std::move(items));
    if (list && list->height > maxTreeHeight)
        return reportError(codes::formulaTooLong);
    return list;
}

FLExpressionParser::Node FLExpressionParser::makeAssignment(
    std::uint32_t start, FLNodePtr variable, FLNodePtr index, FLNodePtr value)
{
    if (!index)
        return makeNode(FLNodeKind::assign, start, std::move(variable), std::move(value));
    // A node has two children, so variable and index are joined in a list to leave the second
    // place for the value.
    Nodes element;
    element.push_back(std::move(variable));
    element.push_back(std::move(index));
    FLNodePtr target = TRY(makeList(FLNodeKind::listCell, std::move(element)));
    return makeNode(FLNodeKind::assignElement, start, std::move(target), std::move(value));
}

void FLExpressionParser::addStatements(Nodes& statements, FLNodePtr node)
{
    // Opens a sequence cell by cell: first is a statement, second the rest, and the last rest may
    // be a plain statement. Null adds nothing. The rest is moved out before its old cell is
    // destroyed.
    while (node && node->kind == FLNodeKind::sequence) {
        statements.push_back(std::move(node->first));
        node = std::move(node->second);
    }
    if (node)
        statements.push_back(std::move(node));
}

FLExpressionParser::Node FLExpressionParser::makeIf(std::vector<Branch> branches, FLNodePtr elseBody)
{
    FLNodePtr rest = std::move(elseBody);
    // Built from the last branch back, as each If is the else part of the one before. "If a ...
    // ElseIf b ... Else ..." first becomes the If for b with the Else body, then the If for a
    // around it. Without Else the innermost part is null.
    for (auto branch = branches.rbegin(); branch != branches.rend(); ++branch) {
        rest = TRY(makeNode(FLNodeKind::thenElse, branch->thenStart, std::move(branch->body), std::move(rest)));
        rest = TRY(makeNode(FLNodeKind::ifStatement, branch->start, std::move(branch->condition), std::move(rest)));
    }
    return rest;
}

FLExpressionParser::Select FLExpressionParser::beginSelect(FLNodePtr value)
{
    // The running number keeps the hidden variables of several Selects apart, nested ones
    // included.
    KTString number;
    number.formatInt32u(++m_selectCount);
    // Both positions are read here because the value is moved before they are set in the result
    // below.
    const std::uint32_t start = value->textStart;
    const std::uint32_t end = value->textEnd;
    return {.variable = u"__selectExprVar" + number,
        .value = std::move(value),
        .valueStart = start,
        .valueEnd = end,
        .cases = {}};
}

FLExpressionParser::Node FLExpressionParser::makeCaseCondition(Select& select, FLNodePtr values)
{
    const std::uint32_t start = values->textStart;
    FLNodePtr set = TRY(makeNode(FLNodeKind::arrayLiteral, start, std::move(values)));
    FLNodePtr value =
        newVariable(select.variable, FLType::unassigned, FLScope::local, select.valueStart, select.valueEnd);
    // Only the first case still finds the value here and assigns it to the hidden variable; later
    // cases just read that. With the cases 1 and 2, "Select Case x + 1" tests (v = x + 1) in 1,
    // then v in 2, so the expression is evaluated once.
    if (select.value) {
        value = TRY(makeNode(FLNodeKind::assign, select.valueStart, std::move(value), std::move(select.value)));
        // The case's own values have been read by now, so makeNode() set an end beyond them. This
        // puts back the end of the Select value.
        value->textEnd = select.valueEnd;
    }
    return makeNode(FLNodeKind::in, start, std::move(value), std::move(set));
}

FLExpressionParser::Node FLExpressionParser::makeSelect(Select select, FLNodePtr elseBody)
{
    if (!select.cases.empty())
        return makeIf(std::move(select.cases), std::move(elseBody));
    // Without a condition to carry it, the value becomes a statement of its own, so it is still
    // evaluated. Then comes the Case Else body, or True if there is none, which matches the value
    // of a branch.
    Nodes statements;
    addStatements(statements, std::move(select.value));
    addStatements(statements, elseBody ? std::move(elseBody) : newBooleanLiteral(true, m_previousEnd, m_previousEnd));
    return makeList(FLNodeKind::sequence, std::move(statements));
}
