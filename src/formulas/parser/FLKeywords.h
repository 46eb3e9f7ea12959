#pragma once

#include "formulas/base/FLCodes.h"
#include "ktlib/base/KTString.h"

class FLUserFunctionManager;

// The kinds of tokens. Operators have the number of the node that is made of them.
enum class FLTokenKind : std::int32_t {
    invalid = 0,
    end = 1,
    number = 3,
    boolean = 4,
    dateTime = 5,
    string = 6,
    field = 7,
    functionName = 8,
    option = 9,
    unknownName = 11,
    function = 12,
    optional = 13,
    variable = 14,
    shared = 15,
    global = 16,
    local = 17,
    dim = 18,
    as = 19,
    numberType = 20,
    currencyType = 21,
    booleanType = 22,
    dateType = 23,
    timeType = 24,
    dateTimeType = 25,
    stringType = 26,
    range = 27,
    array = 28,
    assign = 29, // :=
    semicolon = 30,
    openParenthesis = 31,
    closeParenthesis = 32,
    openBracket = 33,
    closeBracket = 34,
    comma = 35,
    percent = 36,
    notOperator = 37,
    multiply = 38,
    divide = 39,
    power = 40,
    integerDivide = 41,
    modulo = 42,
    concatenate = 43,
    plus = 44,
    minus = 45,
    currencySign = 46,
    to = 47,
    toExcludingLow = 48, // _to
    toExcludingHigh = 49, // to_
    toExcludingBoth = 50, // _to_
    upTo = 51,
    upToExcluding = 52,
    upFrom = 53,
    upFromExcluding = 54,
    is = 55,
    in = 56,
    less = 57,
    greater = 58,
    greaterOrEqual = 59,
    lessOrEqual = 60,
    equal = 61,
    notEqual = 62,
    andOperator = 63,
    orOperator = 64,
    xorOperator = 65,
    eqv = 66,
    imp = 67,
    ifWord = 68,
    then = 69,
    elseWord = 70,
    elseIf = 71,
    endWord = 72,
    doWord = 73,
    forWord = 74,
    whileWord = 75,
    until = 76,
    loop = 77,
    exit = 78,
    wend = 79,
    next = 80,
    step = 81,
    select = 82,
    caseWord = 83,
    defaultWord = 84,
    rem = 85,
    let = 86,
    call = 87,
    lineEnd = 88,
    colon = 89,
    like = 90,
    startsWith = 91,
    reDim = 92,
    preserve = 93,
};

// Returns the keyword that a word is in a syntax, ignoring letter case.
std::optional<FLTokenKind> lookUpKeyword(std::u16string_view word, FLSyntax);
// True, False, Yes and No.
std::optional<bool> lookUpBoolean(std::u16string_view word);

// Names consist of letters, digits and underscores and begin with no digit.
inline constexpr std::size_t maxNameLength = 254;
std::size_t measureName(std::u16string_view text); // the length of the name with which a text begins, 0 for none
bool isValidName(std::u16string_view);
// Whether the language has the word already, in either syntax. The functions are those of the main report.
bool isReservedName(std::u16string_view, const FLUserFunctionManager&);
