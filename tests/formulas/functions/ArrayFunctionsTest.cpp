/*
 * Checks the functions that summarise arrays and ranges, from sums and deviations to bounds and
 * counts. Formula texts are evaluated and compared as strings, errors included. Empty arrays have
 * a test of their own, because their error text is put together from the call.
 */
#include "formulas/functions/FormulaCases.h"

TEST(ArrayFunctions, summaries)
{
    // The eight numbers have a mean of 5 and squared deviations of 32 in sum: divided by 7 that is
    // the variance, by 8 the population variance of 4. The values near 100000000 have squares too
    // large for a double to hold exactly, so subtracting sums of squares would lose the result of
    // 1. DistinctCount ignores case and trailing spaces, and 3 to 1 equals 1 to 3.
    expectResults({
        {"Sum([1.5, 2, 3])", "6.5"},
        {"Average([1, 2, 6])", "3"},
        {"Variance([2, 4, 4, 4, 5, 5, 7, 9])", "4.5714285714"},
        {"PopulationVariance([2, 4, 4, 4, 5, 5, 7, 9])", "4"},
        {"PopulationStdDev([2, 4, 4, 4, 5, 5, 7, 9])", "2"},
        {"StdDev([1, 2, 3])", "1"},
        {"StdDev([100000001, 100000002, 100000003])", "1"},
        {"StdDev([5000000.25, 5000000.25, 5000000.25])", "0"},
        {"StdDev([0.1, 0.1, 0.1])", "0"},
        {"PopulationStdDev([7])", "0"},
        {"StdDev([7])", "error: The size of the array must be greater than 1 <StdDev([7])>"},
        {"Variance([7])", "error: The size of the array must be greater than 1 <Variance([7])>"},
        {"Maximum([2, 7, 7, 3])", "7"},
        {"Minimum([2, 7, 7, 3])", "2"},
        {"Maximum([\"b\", \"C\", \"a\"])", "\"C\""},
        {"Minimum([#2024-02-01#, #2023-05-05#])", "#2023-05-05 00:00:00#"},
        {"Maximum([1 to 3, 9 to 7, 2 to 8])", "9"},
        {"Minimum(9 to 5)", "5"},
        {"Count([3, 3, 4])", "3"},
        {"UBound([3, 3, 4])", "3"},
        {"DistinctCount([3, 0.1 + 0.2, 3, 0.3])", "2"},
        {"DistinctCount([\"a\", \"A \", \"b\"])", "2"},
        {"DistinctCount([1 to 3, 3 to 1, 1 to 4, 1 _to 3, 1 to_ 3])", "4"},
    });
}

TEST(ArrayFunctions, emptyArrays)
{
    // A declared array that is given no value is empty, and each formula declares it anew.
    const std::string declaration = "local numbervar array a; ";
    const std::string tooSmall = "error: The size of the array must be greater than ";
    FLTableInterface table;
    EXPECT_EQ(table.evaluate(declaration + "Sum(a)"), "0");
    EXPECT_EQ(table.evaluate(declaration + "Count(a)"), "0");
    EXPECT_EQ(table.evaluate(declaration + "DistinctCount(a)"), "0");
    EXPECT_EQ(table.evaluate(declaration + "UBound(a)"), "0");
    for (const char* call : {"Average(a)", "PopulationStdDev(a)", "PopulationVariance(a)", "Maximum(a)", "Minimum(a)"})
        EXPECT_EQ(table.evaluate(declaration + call), tooSmall + "0 <" + call + ">");
    for (const char* call : {"StdDev(a)", "Variance(a)"})
        EXPECT_EQ(table.evaluate(declaration + call), tooSmall + "1 <" + call + ">");
}

TEST(ArrayFunctions, endsOfRanges)
{
    // In an array the outermost range decides: 1 _to 2 begins lowest, so the lower bound is not
    // included. In 5 _to 1 the ends change places, and the excluded 5 is the upper one. Joined to
    // a text, a missing number makes the result null, a missing date only adds nothing.
    expectResults({
        {"HasLowerBound(upto 5)", "false"},
        {"HasUpperBound(upto 5)", "true"},
        {"HasLowerBound([1 to 2, upto 5])", "false"},
        {"HasUpperBound([1 to 2, upto 5])", "true"},
        {"IncludesLowerBound(1 _to 5)", "false"},
        {"IncludesUpperBound(1 _to 5)", "true"},
        {"IncludesLowerBound(5 _to 1)", "true"},
        {"IncludesUpperBound(upfrom 1)", "false"},
        {"IncludesLowerBound([3 to 4, 1 _to 2])", "false"},
        {"IncludesUpperBound([3 to_ 4, 1 to 9])", "true"},
        {"IncludesLowerBound(3)", "true"},

        // An open end is no number.
        {"Minimum(upfrom 5)", "5"},
        {"\"up to \" & Maximum(upfrom 5)", "null"},
        {"Minimum([1 to 2, upto $5])", "null"},
        {"if HasUpperBound(upfrom 5) then Maximum(upfrom 5) else 7", "7"},
        {"\"until \" & Maximum(upfrom #2024-03-05#)", "\"until \""},
    });
}

TEST(ArrayFunctions, countDaysAndSeconds)
{
    // Both ends count unless excluded, so a minute has 61 seconds. An open range counts 0, and the
    // range from 23:59:59 to 0:00:00 passes midnight.
    expectResults({
        {"Count(CDate(2024, 1, 1) to CDate(2024, 1, 31))", "31"},
        {"Count(CDate(2024, 1, 1) to_ CDate(2024, 1, 31))", "30"},
        {"Count(CDate(2024, 1, 1) _to_ CDate(2024, 1, 1))", "0"},
        {"Count(upfrom CDate(2024, 1, 1))", "0"},
        {"Count(CTime(10, 0, 0) to CTime(10, 1, 0))", "61"},
        {"DistinctCount(CTime(23, 59, 59) to CTime(0, 0, 0))", "2"},
    });
}
