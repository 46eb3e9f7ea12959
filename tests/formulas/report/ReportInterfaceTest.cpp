/*
 * Checks the report and table interfaces directly, with no report being printed: conditions found
 * by name, names refused for new functions, evaluation without a record, variables passed through
 * an archive, and what a subreport takes from its main report. Formulas are first compiled into a
 * table, since compiling declares the variables that later checks look for. The calendar and the
 * main report come from overridden getters, so a test sets them through plain pointers.
 */
#include "formulas/console/FLTableInterface.h"
#include "formulas/functions/RDBusinessCalendar.h"
#include "ktlib/archive/KTRecordArchive.h"
#include "ktlib/files/KTMemFile.h"

TEST(ReportInterface, conditionsOfGroups)
{
    FLReportInterface report;
    EXPECT_EQ(report.findTimeGroupCondition(u"By Hour"), 2);
    EXPECT_EQ(report.findDateTimeGroupCondition(u"monthly"), 4);
    EXPECT_EQ(report.findDateTimeGroupCondition(u"by hour"), 10);
    EXPECT_EQ(report.findBooleanGroupCondition(u"next is no"), 6);
    // An empty name is an answer, the condition 0. It differs from nullopt, which a date gets for
    // "by hour" although a date-time knows that condition as 10.
    EXPECT_EQ(report.findDateGroupCondition(u""), 0);
    EXPECT_EQ(report.findDateGroupCondition(u"by hour"), std::nullopt);
}

TEST(ReportInterface, newNamesOfCustomFunctions)
{
    FLTableInterface table;
    table.addFormula("Twice", "Function () 2", FLSyntax::vortane, FLFormulaKind::customFunction);
    // Compiling declares the variable rate in the table. "Rate" nevertheless gets 18103, the code
    // of Sum, and not 18104, which a name gets that is only a variable, like Share below. Case
    // doesn't matter: "twice" meets Twice.
    FLTableFormula user(u"numberVar rate := 1");
    ASSERT_TRUE(table.compile(user).succeeded());
    const struct {
        const char16_t* name;
        std::uint32_t code;
    } cases[] = {{u"", 18101}, {u"twice", 18100}, {u"2nd", 18102}, {u"Sum", 18103}, {u"Rate", 18103}, {u"rAtE2", 0}};
    for (const auto& [name, code] : cases)
        EXPECT_EQ(table.checkNewCustomFunctionName(name).value(), code) << KTString(name).toUtf8();
    FLTableFormula other(u"numberVar share := 1");
    ASSERT_TRUE(table.compile(other).succeeded());
    EXPECT_EQ(table.checkNewCustomFunctionName(u"Share").value(), 18104);
}

TEST(ReportInterface, answersWithoutARecord)
{
    FLTableInterface table;
    table.addField("A", "number", "1", "2", "3");
    table.setEvaluationContext(nullptr);
    // The field has the values 1, 2 and 3, yet without a context it reads as null. The other
    // answers are plain values, not errors: false, 0 and -1.
    EXPECT_EQ(table.evaluate("{A}"), "null");
    EXPECT_EQ(table.evaluate("OnFirstRecord or OnLastRecord or InRepeatedGroupHeader"), "false");
    EXPECT_EQ(table.evaluate("DrillDownGroupLevel"), "0");
    EXPECT_EQ(table.evaluate("CountHierarchicalChildren(1)"), "-1");
}

TEST(ReportInterface, storesItsVariables)
{
    FLTableInterface table, loaded;
    FLTableFormula first(u"numberVar a := 1"), second(u"shared stringVar array b := [\"\"]; 1"),
        third(u"local numberVar c := 1");
    for (FLTableFormula* formula : {&first, &second, &third})
        ASSERT_TRUE(table.compile(*formula).succeeded());

    KTMemFile file;
    KTRecordArchive archive(file);
    ASSERT_TRUE(table.store(archive).succeeded());
    // The same archive is written and then read, so it must go back to its start before the second
    // table loads from it.
    ASSERT_TRUE(archive.rewind().succeeded());
    ASSERT_TRUE(loaded.load(archive, false).succeeded());
    // Three variables were compiled but two come back: a and b. The local c isn't among them.
    EXPECT_EQ(loaded.getVariableManager().getVariableCount(false), 2);
    EXPECT_EQ(loaded.getVariableManager().findVariable(u"B", FLScope::shared, nullptr)->getType(), FLType::stringArray);
}

TEST(ReportInterface, calendarAndMainReport)
{
    struct Report : FLReportInterface {
        FLFormulaInterface* getMainReport() override { return main; }
        const RDBusinessCalendar* getBusinessCalendar() override { return calendar; }
        FLFormulaInterface* main = nullptr;
        const RDBusinessCalendar* calendar = nullptr;
    } main, inner;
    // Both are initialized before they are linked, and main has no main report itself, so its
    // shared variables are null.
    ASSERT_TRUE(main.initialize(false).succeeded() && inner.initialize(false).succeeded());
    EXPECT_EQ(main.getSharedVariableManager(), nullptr);
    inner.main = &main;
    // Addresses are compared: a subreport must use the very managers of its main report, not equal
    // copies.
    EXPECT_EQ(inner.getSharedVariableManager(), &main.getVariableManager());
    EXPECT_EQ(&inner.getUserFunctions(), &main.getUserFunctionManager());

    EXPECT_EQ(main.isBusinessDay(100).code(), KTCode(14598));
    // The calendar covers the days 100 to 103, of which 101 is no business day. Two business days
    // from 100 on are therefore 100 itself and 102. The day 104 lies just past the end and gives
    // the same error as having no calendar.
    RDBusinessCalendar calendar(100, {true, false, true, true});
    main.calendar = &calendar;
    std::vector<std::int32_t> found;
    ASSERT_TRUE(main.getNextBusinessDays(100, 2, found).succeeded());
    EXPECT_EQ(found, (std::vector {100, 102}));
    EXPECT_FALSE(*main.isBusinessDay(101));
    EXPECT_EQ(main.isBusinessDay(104).code(), KTCode(14598));
}
