// Formulas that reports contain every day, also on the days and with the data for which they were written.
#include "ktlib/calendar/KTCalendar.h"
#include "lumo/Host.h"

// Prints small reports whose formulas depend on the print date, on nulls, on groups or on a
// parameter, and compares the printed text. A test fills table t or takes orders, puts its
// formulas on the report and calls print(), often several times, so that a result kept from an
// earlier run would show. Formulas read the date as CurrentDate, so setPrintDate() has to come
// before the print() that depends on it.
class EverydayFormulas : public HostTest {
protected:
    void setPrintDate(std::int32_t year, std::int32_t month, std::int32_t day) const
    {
        // PrintDate is a count of days from oleOrigin, so 1 January 2024 becomes 45292, without a
        // time of day.
        const KTDate date = YearMonthDayToDate(year, month, day);
        report.put(u"PrintDate", plat::VariantDate {static_cast<double>(date - oleOrigin)});
    }
    void addFormula(const char16_t* name, const char16_t* text) const { report(u"FormulaFields")(u"Add", name, text); }
    void useTable(const char* statements)
    {
        data.run(statements);
        addTable(u"t");
    }
};

// The branch that isn't taken has no value on some days.
TEST_F(EverydayFormulas, selectTheMonthBefore)
{
    useTable("create table t (id varchar(2), day date);"
             "insert into t values (1, '2023-11-30'), (2, '2023-12-31'), (3, '2024-01-01'), (4, '2024-11-15')");
    addField(u"{t.id}");
    // The range to_ leaves its end out, so the first branch needs no length of a month: on 31
    // December 2024 it runs from 1 November up to, but without, 1 December.
    const char16_t* const selection =
        u"if Month(CurrentDate) > 1 then {t.day} in Date(Year(CurrentDate), Month(CurrentDate) - 1, 1) to_ "
        u"Date(Year(CurrentDate), Month(CurrentDate), 1) else {t.day} in Date(Year(CurrentDate) - 1, 12, 1) to "
        u"Date(Year(CurrentDate) - 1, 12, 31)";
    setPrintDate(2024, 12, 31);
    report.put(u"RecordSelectionFormula", selection);
    EXPECT_EQ(print(), "4");
    // Month 1 minus 1 is no month, so the first branch must not be worked out here; the other
    // gives 1 to 31 December 2023, which is record 2.
    setPrintDate(2024, 1, 1);
    EXPECT_EQ(print(), "2");
    const std::string query = report(u"SQLQueryString").string();
    EXPECT_NE(query.find("2023-12-01"), std::string::npos) << query; // the database selects the records
    setPrintDate(2024, 2, 29);
    EXPECT_EQ(print(), "3");
    setPrintDate(2024, 1, 31);
    report.put(u"RecordSelectionFormula", selection);
    EXPECT_EQ(print(), "2");
}

// The month before may have its own formula, which fails in January, where nothing but the other branch reads it.
TEST_F(EverydayFormulas, guardAgainstFormulasThatFail)
{
    useTable("create table t (id varchar(2), day date);"
             "insert into t values (1, '2023-12-31'), (2, '2024-01-01'), (3, '2024-11-15'), (4, null)");
    addField(u"{t.id}");
    addFormula(u"before", u"Date(Year(CurrentDate), Month(CurrentDate) - 1, 1)");
    addFormula(u"title", u"if Month(CurrentDate) = 1 then 'New year' else ToText({@before}, 'MMMM')");
    report(u"Sections")[u"RF"](u"AddFieldObject", u"{@title}", 0, 0);
    report.put(
        u"RecordSelectionFormula", u"if Month(CurrentDate) = 1 then {t.day} < CurrentDate else {t.day} >= {@before}");
    // The second round starts after a December run, so {@before} goes from a value back to a
    // failure on the same report.
    for (int round = 0; round < 2; ++round) {
        setPrintDate(2024, 1, 1);
        EXPECT_EQ(print(), "1 New year");
        reopen(); // with the records
        setPrintDate(2024, 1, 1);
        EXPECT_EQ(print(), "1 New year");
        setPrintDate(2024, 12, 31);
        EXPECT_EQ(print(), "3 November");
    }
    // Now the report shows {@before} itself, so its failure in January can't be passed over and
    // exportPdf must return a message.
    report(u"Sections")[u"RF"](u"AddFieldObject", u"{@before}", 0, 300);
    setPrintDate(2024, 1, 1);
    EXPECT_NE(exportPdf(report, folder / "x.pdf"), "");
}

// A date without a year lies in that of the run, also among records that are there already.
TEST_F(EverydayFormulas, readDatesInTheYearOfTheRun)
{
    useTable("create table t (id varchar(2), day date);"
             "insert into t values (1, '2023-03-05'), (2, '2031-03-05'), (3, '2024-02-29')");
    addField(u"{t.id}");
    addFormula(u"marked", u"if {t.day} = CDate('3/5') then '!' else ''");
    // Neither 2023 nor 2031 has a 29 February, yet the last range must begin early enough for 5
    // March and, in 2031, too late for record 3 of 2024.
    for (const char16_t* selection :
        {u"{t.day} = #3/5#", u"{t.day} = CDate('March 5')", u"{@marked} = '!'", u"{t.day} in #2/29# to #12/31#"}) {
        report.put(u"RecordSelectionFormula", selection);
        for (const auto& [year, expected] : {std::pair(2031, "2"), {2023, "1"}, {2031, "2"}}) {
            setPrintDate(year, 12, 31);
            EXPECT_EQ(print(), expected) << KTString(selection).toUtf8();
        }
    }
}

// Two purchases and many withdrawals of a stock with three decimals leave nothing.
TEST_F(EverydayFormulas, totalsThatCancelOutAreZero)
{
    // The withdrawals are 0.107 times 1 + 2 + ... + 60 = 1830, so 195.81, just what 95.81 and 100
    // bring in. Binary fractions can't hold 0.107 exactly, and a remainder would make Sgn 1 or -1
    // and the comparison False.
    useTable("create table t (kg decimal(8,3));"
             "with recursive n(i) as (select 1 union all select i + 1 from n where i < 60)"
             "insert into t select -i * 0.107 from n; insert into t values (95.81), (100); ");
    addFormula(u"sign", u"ToText(Sgn(Sum({t.kg})), 0) + ToText(Sum({t.kg}) = 0)");
    report(u"Sections")[u"RF"](u"AddFieldObject", u"{@sign}", 0, 0);
    EXPECT_EQ(print(), "0True");
}

// A formula without a text is a null for others.
TEST_F(EverydayFormulas, canGiveNull)
{
    addTable(u"orders");
    addFormula(u"null", u"");
    // Above 15 are 20, 40 and 80, of two customers. The null for the order of 10 must neither
    // count as a third value nor pass through CDbl as a 0 that Minimum would take.
    addFormula(u"large", u"if {orders.amount} > 15 then ToText({orders.customer}, 0) else {@null}");
    addFormula(u"amount", u"if {orders.amount} > 15 then {orders.amount} else CDbl({@null})");
    addFormula(u"shown", u"ToText(DistinctCount({@large}), 0) + '/' + ToText(Minimum({@amount}), 0)");
    report(u"Sections")[u"RF"](u"AddFieldObject", u"{@shown}", 0, 0);
    EXPECT_EQ(print(), "2/20");
}

// Ascending order puts the null group first. Its heading must not join 'Region: ' to a null name,
// so IsNull is asked before.
TEST_F(EverydayFormulas, nameTheGroupWithoutAValue)
{
    useTable("create table t (region varchar(9)); insert into t values ('North'), (null), ('South')");
    report(u"AddGroup", -1, report(u"Database")(u"Tables")[1](u"Fields")[1], +vxGCAnyValue, +vxAscendingOrder);
    addFormula(u"heading", u"if IsNull (GroupName ({t.region})) then 'None' else 'Region: ' + GroupName ({t.region})");
    report(u"Sections")[u"GH1"](u"AddFieldObject", u"{@heading}", 0, 0);
    EXPECT_EQ(print(), "None Region: North Region: South");
}

// A parameter's list is kept for a run, and others get theirs.
TEST_F(EverydayFormulas, seeTheChosenValuesOfEachRun)
{
    addTable(u"orders");
    const Late chosen = report(u"ParameterFields")(u"Add", u"chosen", +vxNumberField);
    chosen.put(u"EnableMultipleValues", true);
    addFormula(u"mark", u"if {orders.id} = {?chosen} then 'x' else 'o'");
    addField(u"{@mark}");
    for (const auto& [values, marks] :
        {std::pair(std::vector {1, 4}, "x o o x"), {std::vector {2}, "o x o o"}, {std::vector {3, 4}, "o o x x"}}) {
        // Without this the values would add up: after {1, 4} the run for {2} would mark orders 1,
        // 2 and 4.
        chosen(u"ClearCurrentValueAndRange");
        for (const int value : values)
            chosen(u"AddCurrentValue", value);
        EXPECT_EQ(print(), marks);
    }
}

// A factor that is a text makes the formula fail, and the footer's total and the cross-tab's
// summary must both report that same error.
TEST_F(EverydayFormulas, totalsNameTheFaultOfTheirFormula)
{
    addTable(u"orders");
    addFormula(u"faulty", u"{orders.amount} * 'x'");
    const Late footer = report(u"Sections")[u"RF"];
    const std::string error =
        footer.invoke(u"AddSummaryFieldObject", CallKind::method, {u"{@faulty}", +vxSTSum, 0, 0}).error;
    EXPECT_NE(error.find("number"), std::string::npos) << error;
    const Late crossTab = report(u"Sections")[u"RH"](u"AddCrossTabObject", 0, 0);
    EXPECT_EQ(crossTab(u"SummaryFields").invoke(u"Add", CallKind::method, {u"{@faulty}"}).error, error);
}
