#pragma once

#include "values/RDValueType.h"

// The enumerations of the formula engine. Their values are used in code and stored records and must never change.

// The type of an expression and of a variable.
enum class FLType : std::uint32_t {
    none = 0, // not checked yet
    number = 1,
    currency = 2,
    boolean = 3,
    date = 4,
    time = 5,
    dateTime = 6,
    string = 7,
    function = 8, // of a function's name, never of a value
    numberRange = 9,
    currencyRange = 10,
    dateRange = 11,
    timeRange = 12,
    dateTimeRange = 13,
    stringRange = 14,
    numberArray = 15,
    currencyArray = 16,
    booleanArray = 17,
    dateArray = 18,
    timeArray = 19,
    dateTimeArray = 20,
    stringArray = 21,
    numberRangeArray = 22,
    currencyRangeArray = 23,
    dateRangeArray = 24,
    timeRangeArray = 25,
    dateTimeRangeArray = 26,
    stringRangeArray = 27,
    unassigned = 28, // takes the type of the first value
    unassignedArray = 29,
};

// The kind of a value while a formula runs.
enum class FLValueKind : std::uint32_t {
    none = 0,
    number = 1, // hundredths
    currency = 2, // hundredths
    integer = 3, // the value itself; made only for whole number literals
    boolean = 4,
    date = 5,
    time = 6,
    dateTime = 7,
    string = 8,
    range = 9,
    array = 10,
};

enum class FLCompareOp : std::uint32_t {
    like = 11,
    startsWith = 12,
    equal = 13,
    less = 14,
    greater = 15,
    greaterOrEqual = 16,
    lessOrEqual = 17,
    in = 18,
};

// Which ends a range has and which of them belong to it.
namespace rangeFlags {
inline constexpr std::uint8_t highIncluded = 1;
inline constexpr std::uint8_t lowIncluded = 2;
inline constexpr std::uint8_t noHigh = 4;
inline constexpr std::uint8_t noLow = 8;
inline constexpr std::uint8_t bothIncluded = 3;
} // namespace rangeFlags

enum class FLSyntax : std::uint16_t { vortane = 0, basic = 1 };

enum class FLScope : std::int32_t { shared = 0, global = 1, local = 2 };

// The purpose of a formula.
enum class FLFormulaKind : std::uint32_t {
    formulaField = 0,
    recordSelection = 1,
    groupSelection = 2,
    recordSearch = 3,
    groupSearch = 4,
    groupOrder = 5, // which group of a specified order a record belongs to
    formatting = 6,
    runningTotalCondition = 8,
    whileReading = 9,
    reportCondition = 10, // a further condition of the report itself
    customFunction = 11,
    alertCondition = 12,
    alertMessage = 13,
    topNValue = 15,
    groupSortOrder = 16,
};

// When a field's value is known.
enum class FLEvaluationTime : std::uint32_t {
    notStated = 0,
    beforeReadingRecords = 1,
    whileReadingRecords = 2,
    whilePrintingRecords = 3,
};

// What a formula depends on, in the order in which a compile reports it.
enum class FLDependency : std::uint8_t {
    recurring,
    summaries,
    runningTotals,
    printTime,
    parameters,
    adjacentRecords,
    currentDate,
    stringComparison,
    defaultAttribute,
    currentFieldValue,
    spelledOutNumbers,
    alerts,
    totalPageCount,
    memoFields,
    pageValues,
    groupLevels,
    recordTimeUserFunctions,
    randomNumbers,
    userIdentity,
    currentTime, // and currentDate with it
};
inline constexpr int dependencyCount = 20;

// For how long a function gives the same result for the same arguments.
enum class FLConstancy : std::uint8_t {
    none, // it asks the records, the pages or the report
    call, // it asks none of them, but is called each time
    run,
    always,
};
