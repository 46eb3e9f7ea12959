#pragma once

#include "formulas/parser/FLScanner.h"
#include "messages/formulas.h"

// How tightly the operators bind, from the loosest to the tightest.
struct FLPrecedence {
    enum : int {
        implication,
        equivalence,
        exclusiveOr,
        disjunction,
        conjunction,
        equality,
        order,
        concatenation,
        range,
        sum,
        modulo,
        integerDivision,
        product,
    };
};

// The expressions of both syntaxes, and what their statements have in common.
//
// A parse function returns null if the text at the current position isn't of its kind; require() makes that an error.
class FLExpressionParser : protected FLScanner {
protected:
    using Node = KTResult<FLNodePtr>;
    using Nodes = std::vector<FLNodePtr>;

    using FLScanner::FLScanner;
    ~FLExpressionParser() = default;

    virtual Node parsePrimary() = 0;

    // --- Expressions
    virtual Node parseExpression() { return parseOperators(FLPrecedence::implication); }
    // A sum holds no comparison and no range without parentheses.
    Node parseSum() { return parseOperators(FLPrecedence::sum); }
    Node parseExpressionList(); // one or more with commas between
    Node parseIndex(); // with the brackets of the syntax
    Node parseFunctionCall(); // with or without parentheses
    Node parseSimpleValue(); // a literal, a field or a call

    // --- What is expected
    Node require(Node, KTCode whenMissing);
    Node requireExpression() { return require(parseExpression(), codes::valueExpected); }
    Node requireVariable();
    KTCode expect(FLTokenKind, KTCode whenMissing, const KTString& argument = {});
    KTCode expectKeyword(FLTokenKind, const KTString& word);
    KTString showWord(const KTString&) const; // a keyword in small letters as the syntax writes it
    KTCode expectAssignment(); // the sign of the syntax
    KTCode expectEnd();

    // --- Parts of statements
    Node parseOptionLoop();
    Node parseForHeader();
    // Of a custom function, up to the closing parenthesis. The callback reads one up to its default value.
    Node parseParameters(const std::function<Node()>& parseParameter);
    KTResult<FLType> parseType(const char16_t* exampleWord);
    KTResult<std::u16string_view> parseNewName(KTCode whenDeclared);
    FLNodePtr newDeclaration(std::u16string_view name, FLType, FLScope, std::uint32_t start);

    // --- Nodes. Making one fails when the tree becomes too high.
    FLNodePtr takeLeaf(); // the token's
    Node makeNode(FLNodeKind, std::uint32_t start, FLNodePtr first, FLNodePtr second = {}); // ends with the last token
    Node makeList(FLNodeKind cellKind, Nodes items);
    Node makeAssignment(std::uint32_t start, FLNodePtr variable, FLNodePtr index, FLNodePtr value);
    static void addStatements(Nodes& statements, FLNodePtr); // of a sequence each; nothing for null

    // One condition of an if and what it guards.
    struct Branch {
        std::uint32_t start;
        FLNodePtr condition;
        std::uint32_t thenStart;
        FLNodePtr body;
    };
    Node makeIf(std::vector<Branch>, FLNodePtr elseBody);

    // A select is an if for each case. The first condition keeps the selected value in a hidden variable.
    struct Select {
        KTString variable;
        FLNodePtr value; // until the first case takes it
        std::uint32_t valueStart;
        std::uint32_t valueEnd;
        std::vector<Branch> cases;
    };
    Select beginSelect(FLNodePtr value);
    Node makeCaseCondition(Select&, FLNodePtr values);
    Node makeSelect(Select, FLNodePtr elseBody);

    // Counts how deep the parser is within itself.
    class Depth {
    public:
        explicit Depth(FLExpressionParser& parser)
            : m_depth(++parser.m_depth)
            , m_parser(parser)
        {
        }
        ~Depth() { --m_parser.m_depth; }
        Depth(const Depth&) = delete;
        KTCode check() const { return m_depth > maxTreeHeight ? m_parser.reportError(codes::formulaTooLong) : success; }

    private:
        std::uint32_t m_depth;
        FLExpressionParser& m_parser;
    };

private:
    Node parseOperators(int loosest);
    Node parsePrefix();
    Node parsePower();
    Node parsePostfix();

    std::uint32_t m_depth = 0;
    std::uint32_t m_selectCount = 0;
};
