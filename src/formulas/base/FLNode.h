#pragma once

#include "formulas/base/FLField.h"
#include "formulas/base/FLFormula.h"
#include "formulas/base/FLFunctionId.h"

class FLUserFunctionManager;

// The kinds of nodes. Tokens share the numbering: the node of an operator keeps its token's number.
enum class FLNodeKind : std::int32_t {
    none = 0,
    numberLiteral = 3,
    booleanLiteral = 4,
    dateTimeLiteral = 5,
    stringLiteral = 6,
    fieldReference = 7,
    functionName = 8,
    optionLoop = 10,
    unknownName = 11,
    functionDefinition = 12, // parameter list, body
    optionalParameter = 13, // variable, default value
    variable = 14,
    assign = 29, // variable, value
    sequence = 30, // first item, rest
    listCell = 35, // item, rest
    percent = 36,
    notOperator = 37,
    multiply = 38,
    divide = 39,
    power = 40,
    integerDivide = 41,
    modulo = 42,
    concatenate = 43,
    add = 44,
    subtract = 45,
    currencyOf = 46,
    rangeTo = 47,
    rangeToExcludingLow = 48,
    rangeToExcludingHigh = 49,
    rangeToExcludingBoth = 50,
    upTo = 51,
    upToExcluding = 52,
    upFrom = 53,
    upFromExcluding = 54,
    in = 56,
    less = 57,
    greater = 58,
    equal = 61,
    andOperator = 63,
    orOperator = 64,
    xorOperator = 65,
    eqv = 66,
    imp = 67,
    ifStatement = 68, // condition, thenElse
    forLoop = 74, // list of forStart, end value and step; body
    like = 90,
    startsWith = 91,
    reDim = 92, // variable, new size
    reDimPreserve = 93,
    currencyLiteral = 94,
    integerLiteral = 95,
    dateLiteral = 96,
    timeLiteral = 97,
    numberRangeLiteral = 98,
    currencyRangeLiteral = 99,
    integerRangeLiteral = 100,
    dateRangeLiteral = 101,
    timeRangeLiteral = 102,
    dateTimeRangeLiteral = 103,
    stringRangeLiteral = 104,
    // Made by the checker.
    variableValue = 105, // a variable that is read
    evaluateAfterCall = 106, // function name, field
    previousCall = 107,
    nextCall = 108,
    previousIsNullCall = 109,
    isNullCall = 110,
    nextIsNullCall = 111,
    isAlertEnabledCall = 112, // none, alert
    isAlertTriggeredCall = 113,
    alertMessageCall = 114,
    alertReference = 115,
    // Made by the parser.
    arrayLiteral = 116, // list of elements
    functionCall = 117, // function name, argument list
    subscript = 118, // expression, index
    variableSubscript = 119, // variable, index
    assignElement = 120, // list cell of variable and index; value
    unaryPlus = 121,
    negate = 122,
    thenElse = 123,
    whileDo = 124, // condition, body
    whileWend = 125,
    doWhile = 126, // body, condition
    exitWhile = 127,
    exitFor = 128,
    exitFunction = 129,
    forStart = 130, // variable, start value
    // Conversions, made by the checker above their operand.
    toRange = 131,
    toArray = 132,
    toRangeArray = 133,
    toCurrencyRange = 134,
    toCurrencyArray = 135,
    toCurrencyRangeArray = 136,
    toDateTimeAtStart = 137,
    toDateTimeAtEnd = 138,
    toDateTimeRange = 139,
    toDateTimeArray = 140,
    toDateTimeRangeArray = 141,
};

struct FLNode;
using FLNodePtr = std::unique_ptr<FLNode>;

// What a node holds besides its children. Members that its kind doesn't use keep their defaults.
struct FLNodeData {
    // A literal, as the evaluator holds its value: text, number (also for currency), integer, date or time.
    struct End {
        double number = 0; // hundredths
        std::int32_t integer = 0; // the number itself
        std::int32_t date = -1;
        std::int32_t time = -1;
        KTString text; // also the name of a variable and of an unknown word
    };

    FLNodeKind kind = FLNodeKind::none;
    FLType type = FLType::none;
    std::uint32_t size = 0; // bytes of a string value at most, its terminating 0 included
    std::uint32_t textStart = 0; // the formula text that it was made from
    std::uint32_t textEnd = 0;
    std::uint32_t height = 1; // see updateHeight

    End low; // the one value of a literal that is no range
    End high;
    std::uint8_t flags = 0; // rangeFlags
    bool boolean = false;

    FLFieldUse field; // field references and names of custom functions
    FLFunctionId function = FLFunctionId::BeforeReadingRecords;
    FLConstancy constancy = FLConstancy::none; // of a checked function
    std::uint16_t userFunction = 0; // index of a function of a user-function library
    KTRef<FLAlert> alert;
    FLScope scope = FLScope::global; // of a variable
};

// A node of the syntax tree: the parser builds the tree, the checker types and rewrites it in place, the simplifier
// folds parts of it, the encoder walks it.
//
// Lists and sequences are chains through `second`: of three items, a cell of the first item and a cell of the two
// others. A single item has no cell. The parser never nests a sequence directly in another.
struct FLNode : FLNodeData {
    FLNodePtr first;
    FLNodePtr second;

    FLNode() = default;
    FLNode(FLNodeKind nodeKind, std::uint32_t start, std::uint32_t end)
    {
        kind = nodeKind;
        textStart = start;
        textEnd = end;
    }
    ~FLNode();
    FLNode(FLNode&&) = default;
    FLNode& operator=(FLNode&&) noexcept; // also from a node below this one
};

// --- Depth
//
// Formulas can be long: thousands of statements, list items, else-ifs, or operands of a + b + c. Such a chain counts
// as one level of the tree, so every pass follows it in a loop and recurses only into its side branches.

// Returns the child that continues the node's chain, or null: `second` of lists, sequences and ifs, `first` of
// operators such as +.
FLNode* nextInChain(const FLNode&);

// The maximum height of a tree. A higher one is refused, so that no pass runs out of stack.
inline constexpr std::uint32_t maxTreeHeight = 1000;

// Sets the height from the children and returns false if the tree is too high (codes::formulaTooLong). Code that gives
// a node other children must call it, from the lowest such node upwards.
[[nodiscard]] bool updateHeight(FLNode&);

// Calls the function for each node until it returns false: a node before its children, in the order of the text.
// Returns false if it was ended early.
bool visitNodes(const FLNode* root, const std::function<bool(const FLNode&)>&);

// --- Making nodes

FLNodePtr copyTree(const FLNode&);

FLNodePtr newNumberLiteral(double hundredths, bool isCurrency, std::uint32_t start, std::uint32_t end);
FLNodePtr newBooleanLiteral(bool, std::uint32_t start, std::uint32_t end);
FLNodePtr newStringLiteral(KTString, std::uint32_t start, std::uint32_t end);
FLNodePtr newDateLiteral(std::int32_t date, std::uint32_t start, std::uint32_t end);
FLNodePtr newTimeLiteral(std::int32_t time, std::uint32_t start, std::uint32_t end);
FLNodePtr newDateTimeLiteral(std::int32_t date, std::int32_t time, std::uint32_t start, std::uint32_t end);
FLNodePtr newFieldReference(FLField*, std::uint32_t start, std::uint32_t end);
FLNodePtr newAlertReference(KTRef<FLAlert>, std::uint32_t start, std::uint32_t end);
FLNodePtr newVariable(KTString name, FLType, FLScope, std::uint32_t start, std::uint32_t end);

// --- Lists, none and single items included

// Builds a list or sequence. Returns null for no items and the item itself for one. Every cell ends where the last item
// ends.
FLNodePtr makeList(FLNodeKind cellKind, std::vector<FLNodePtr> items);

std::uint32_t listLength(const FLNode*);
FLNode* listCell(FLNode*, std::uint32_t n); // the cell that begins with the n-th item, null behind the end
FLNode* listItem(FLNode*, std::uint32_t n);
std::vector<FLNodePtr*> listSlots(FLNodePtr& list); // the pointers that own the items, so they can be replaced
bool unpackList(FLNode*, std::span<FLNode*> items); // null for missing items; false when the list has more

// --- Queries

const FLNode& lastItemOf(const FLNode&); // of a sequence; any other node is its own
bool isLiteral(const FLNode&);
bool isLiteralList(const FLNode&);
bool isConstantArray(const FLNode&);
// Whether the result of a function of a user-function library depends on nothing but its arguments and the run.
bool isRunConstantUserFunction(const FLNode& functionName, const FLUserFunctionManager&);

// The type of a field in a formula.
FLType fieldFormulaType(const FLField&);

// --- Changes

void swapChildren(FLNode&);

// Converts hundredths to an integer if the number is whole and fits.
std::optional<std::int32_t> toInteger(double hundredths);
bool makeIntegerLiteral(FLNode&); // a number literal becomes an integer literal
bool makeIntegerRange(FLNode&); // likewise a range of two number literals

// Returns the tree as text, such as Add(1, Multiply({Orders.Amount}, Left("ab", 1))). Checked nodes show their type,
// Add:number, and variables their scope, too.
KTString dump(const FLNode&);
