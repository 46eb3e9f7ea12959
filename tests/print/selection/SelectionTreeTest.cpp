/*
 * Turns record selection formulas into a PFSelectionTree and compares its dump with the expected
 * text. The fixture declares the fields of one table T. Its reduce method stores a formula in the
 * report, builds the tree from the stored formula and options, and returns the dump with the mark
 * for exactness. Formulas and parameters that a test adds to the shared report have to be there
 * before reduce is called with a text that names them.
 */
#include "print/parameters/DSDataSourceParameters.h"
#include "print/selection/PFSelectionBuilder.h"
#include "reportdef/TestReport.h"

class SelectionTree : public testing::Test {
protected:
    SelectionTree()
    {
        report.database.add(u"T", u"n", RDValueType::number, 8);
        report.database.add(u"T", u"m", RDValueType::number, 8);
        // A signed byte ends at 127, so the cases below can use 128 as a bound that this field
        // can't hold.
        report.database.add(u"T", u"tiny", RDValueType::int8s, 1);
        report.database.add(u"T", u"code", RDValueType::string, 8); // three characters
        report.database.add(u"T", u"flag", RDValueType::boolean, 2);
        report.database.add(u"T", u"at", RDValueType::time, 4);
        report.database.add(u"T", u"day", RDValueType::date, 4);
    }

    // A tree that lets more records through than the formula begins with "~".
    std::string reduce(const KTString& text, const PFSelectionOptions& options = {})
    {
        EXPECT_TRUE(report.select(text).succeeded()) << text.toUtf8();
        PFSelectionTree tree;
        buildSelectionFromFormula(report.definition.getRecordSelectionFormula(), options, tree);
        return (tree.isExact() ? "" : "~") + tree.dump().toUtf8();
    }

    TestReport report;
};

TEST_F(SelectionTree, reducesFormulasToConditionsThatLoseNoRecord)
{
    // Has to exist before the loop, because one case refers to {@big} and reduce expects each text
    // to be accepted.
    report.formula(u"big", u"{T.n} > 100");
    // In the dumps a round bracket leaves the end out, a square one includes it and _ means no
    // bound. The ends are put in order first: 5 to_ 1 excludes the 1 and becomes (1, 5].
    struct {
        const char16_t* formula;
        const char* tree;
    } const cases[] = {
        {u"", "true"},
        {u"3 < {T.n}", "{T.n} in (3, _)"},
        {u"{T.n} >= 1 and ({T.m} = 2 and {T.n} < 5)", "({T.n} in [1, 5) and {T.m} in 2)"},
        {u"{T.n} in 5 to_ 1", "{T.n} in (1, 5]"},
        {u"{T.n} in [1 to 3, 2 to 5] or {T.n} = 9", "{T.n} in [1, 5] 9"},
        {u"{T.n} in 1 to 9 and {T.n} <> 4", "{T.n} in [1, 4) (4, 9]"},
        {u"{T.n} in 1 to 5 and {T.n} in 7 to 9", "({T.n} in [1, 5] and {T.n} in [7, 9])"},
        {u"{T.n} in upto 5 or {T.n} in upfrom 3", "~true"},
        {u"not ({T.n} = 1 or {T.flag})", "({T.n} not in 1 and {T.flag} not in true)"},
        {u"{T.n} > {T.m}", "{T.n} in ({T.m}, _)"},
        {u"not {@big}", "{T.n} not in (100, _)"},
        {u"{T.n} = 1 and False", "false"},
        // A formula stops at a null value, but a database tries the next alternative.
        {u"IsNull({T.n}) or {T.n} = 1", "({T.n} null or {T.n} in 1)"},
        {u"{T.n} = 1 or {T.m} = 2", "~({T.n} in 1 or {T.m} in 2)"},
        // Terms that are no simple conditions
        {u"{T.n} = 1 and {T.m} * 2 = 4", "~{T.n} in 1"},
        {u"not ({T.n} = 1 and {T.m} * 2 = 4)", "~true"},
        {u"({T.flag} xor {T.m} = 1) and {T.n} = 1", "~{T.n} in 1"},
        {u"{T.code}[1 to 2] = 'ab'", "~{T.code} in [\"ab\", _)"},
        {u"{T.code}[1 to 2] < 'abc'", "~true"},
        // Constants that the field can't hold
        {u"{T.code} <> 'ABCDEF'", "~true"},
        {u"{T.tiny} in 1 to 128", "~{T.tiny} in [1, _)"},
        {u"not ({T.tiny} in [1, 2.5])", "~true"},
        {u"{T.code} startswith 'a' or {T.code} startswith 'b'", "{T.code} startsWith \"a\" \"b\""},
        {u"{T.at} = Time(10, 0, 0)", "{T.at} in [#10:00:00#, #10:00:01#)"},
        // Moments are compared with whole days, but a day lies in a range when it begins there.
        {u"{T.day} = #3/5/2024#", "{T.day} in #2024-03-05#"},
        {u"{T.day} in #3/5/2024 10:00# to_ #3/7/2024#", "{T.day} in (#2024-03-05#, #2024-03-07#)"},
        {u"#3/5/2024 10:00# > {T.day}", "{T.day} in (_, #2024-03-05#)"},
        {u"not ({T.day} > #3/5/2024#)", "{T.day} not in (#2024-03-05#, _)"},
    };
    // A term that can't be expressed may be dropped from an "and", since that only lets more
    // records through: {T.n} in 1 remains, marked with "~". Under a "not" the same step would lose
    // records. With n = 1 and m = 3 the negated formula is true, but "n not in 1" would reject the
    // record, so the tree has to become true.
    for (const auto& [formula, tree] : cases)
        EXPECT_EQ(reduce(formula), tree) << KTString(formula).toUtf8();
}

TEST_F(SelectionTree, letsNullsThroughWhereTheirDefaultWouldPass)
{
    // A null reads as 0 with this option. It therefore passes "= 0" and needs its own alternative,
    // but can't pass "= 1".
    EXPECT_EQ(reduce(u"{T.n} = 0", {.convertsNulls = true}), "({T.n} null or {T.n} in 0)");
    EXPECT_EQ(reduce(u"{T.n} = 1", {.convertsNulls = true}), "{T.n} in 1");
    EXPECT_EQ(reduce(u"not IsNull({T.n})", {.convertsNulls = true}), "~true");
}

TEST_F(SelectionTree, takesTheValuesOfParameters)
{
    RDParameterSettings settings {
        .valueType = RDValueType::number, .allowsMultipleValues = true, .allowsRangeValues = true};
    auto& field = *report.fields().addOrUpdatePromptingVarField(u"p", settings).take();
    DSDataSourceParameters parameters(&report.document);
    // The parameter has no value yet, so nothing can be said about the field and every record has
    // to pass.
    EXPECT_EQ(reduce(u"{T.n} = {?p}", {&parameters}), "~true");

    DSPromptingVarValue& value = parameters.getOrAddPromptingVarValue(field);
    // Number values are given in hundredths: 100.0 is the 1 in the dump and 500.0 the 5. The empty
    // end leaves the range open upwards, and its start is excluded.
    value.addValue(toValueBytes(100.0));
    ASSERT_TRUE(value.addRange(toValueBytes(500.0), {}, 0).succeeded());
    EXPECT_EQ(reduce(u"{T.n} = {?p}", {&parameters}), "{T.n} in 1 (5, _)");
}

TEST_F(SelectionTree, staysSmallForLongChainsAndDoublingFormulas)
{
    auto number = [](int n) { return KTString::fromUtf8(std::to_string(n)); };
    // The 2000 ranges touch at their ends (0 to 1, 1 to 2, up to 1999 to 2000), so they have to
    // merge into a single one.
    KTString chain = u"{T.n} in 0 to 1";
    for (int i = 1; i < 2000; ++i)
        chain += u" or {T.n} in " + number(i) + u" to " + number(i + 1);
    EXPECT_EQ(reduce(chain), "{T.n} in [0, 2000]");

    report.formula(u"f0", u"{T.n} > 0");
    // Each formula names its predecessor twice, so f40 written out in full would hold 2^40 copies
    // of f0. The builder has to stop early, which makes the tree inexact.
    for (int i = 1; i <= 40; ++i)
        report.formula(u"f" + number(i), u"{@f" + number(i - 1) + u"} and {@f" + number(i - 1) + u"}");
    EXPECT_TRUE(reduce(u"{@f40}").starts_with("~"));
}
