// What a report prints must not depend on when, where and under which name its records were read.

#include "UserLocale.h"
#include "ktlib/calendar/KTCalendar.h"
#include "ktlib/documents/KTSummInfo.h"
#include "messages/document.h"
#include "print/datasource/Sales.h"
#include "reportdef/fieldmgr/parameters/RDPromptingVarFieldDefinition.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

#include <filesystem>

namespace {

// Gives each test a database of four records, two of March and two of April 2024, whose names are
// their ids as text. The tests read it, change something around the records, such as the date, the
// title, the locale or the table itself, and then check what the report lists.
class Surroundings : public testing::Test {
protected:
    Surroundings()
        : data("create table t (id integer, day date, name varchar(5)); insert into t values (1, '2024-03-01', '1'), "
               "(2, '2024-03-28', '2'), (3, '2024-04-02', '3'), (4, '2024-04-20', '4')")
    {
        std::filesystem::create_directories(folder);
    }
    ~Surroundings() override { std::filesystem::remove_all(folder); }

    KTString path(const char* name) const { return KTString::fromUtf8(folder + "/" + name); }
    // Fixes the print date. CurrentDate and MonthToDate in the formulas follow it too, so the
    // results don't depend on the day of the test.
    static void setDate(TestRun& run, int month, int day)
    {
        run.report.document.setPrintDate(YearMonthDayToDate(2024, month, day), RDReportDocument::Fixed::yes);
    }

    // The process id keeps test processes that run side by side out of each other's files.
    const std::string folder = testing::TempDir() + "surroundings-" + std::to_string(getpid());
    DataFile data;
};

// A report lists its records in March and again in April, and a copy saved in March is opened in
// April. The records of March don't fit April, so neither report may go on using them.
TEST_F(Surroundings, aSelectionFollowsTheDay)
{
    // The day is 28 March with the title 2, then 28 April with the title 3. With {t.name} <>
    // ReportTitle and {t.day} < CurrentDate that leaves record 1 in March, as 2 is both the title
    // and of that very day, and 1, 2 and 4 in April.
    struct {
        const char16_t* selection;
        const char* inMarch;
        const char* inApril;
    } const cases[] = {
        {u"{t.day} in MonthToDate", "1|2", "3|4"}, {u"{t.day} <= CurrentDate", "1|2", "1|2|3|4"},
        {u"{t.day} > CurrentDate", "3|4", ""},
        {u"{t.day} in {@start} to CurrentDate", "1|2", "3|4"}, // the day also stands in a formula behind it
        {u"{t.day} <= PrintDate", "1|2", "1|2|3|4"}, {u"ToText({t.id}, 0) <= {@title}", "1|2", "1|2|3"},
        {u"{t.name} = ReportTitle", "2", "3"}, {u"{t.name} <> ReportTitle and {t.day} < CurrentDate", "1", "1|2|4"},
        {u"{t.name} <> ReportComments and {t.day} <= CurrentDate", "1|2", "1|2|3|4"}, // there are none
    };
    for (const auto& [selection, inMarch, inApril] : cases) {
        TestRun run(data, u"t");
        run.show(run.report.databaseField(u"t.id"));
        run.report.formula(u"start", u"Minimum(MonthToDate)");
        run.report.formula(u"title", u"ReportTitle");
        // Puts the records into the file, so that the opened report has old ones that it could
        // wrongly show.
        run.report.document.setSaveDataWithReport(true);
        require(run.report.select(selection));
        setDate(run, 3, 28);
        run.report.document.getSummInfo()->SetTitle(u"2");
        EXPECT_EQ(run.list(), inMarch) << KTString(selection).toUtf8();
        require(run.report.document.saveAs(path("march.rpt")));

        setDate(run, 4, 28);
        run.report.document.getSummInfo()->SetTitle(u"3");
        EXPECT_EQ(run.list(), inApril) << KTString(selection).toUtf8();

        TestRun opened(path("march.rpt"));
        setDate(opened, 4, 28);
        opened.report.document.getSummInfo()->SetTitle(u"3");
        EXPECT_EQ(opened.list(), inApril) << "opened: " << KTString(selection).toUtf8();
    }
}

// The text 3/4/2024 is 4 March for an American and 3 April for a Briton. So the same selection
// gives record 1 in one locale and 1, 2 and 3 in the other, and the saved records can't serve
// both.
TEST_F(Surroundings, aSavedSelectionFollowsTheLocale)
{
    // readsAgain tells whether the opened report has to query the database. It has to where the
    // selection depends on the locale, even if the result is the same as with Asc, and must not
    // where a text merely looks like a date.
    struct {
        const char16_t* selection;
        const char* american;
        const char* british;
        bool readsAgain;
    } const cases[] = {
        {u"{t.day} < CDate('3/4/2024')", "1", "1|2|3", true},
        {u"{t.day} < {@limit}", "1", "1|2|3", true}, // which is the same date
        {u"{t.day} < Date(2024, 4, 3) and {t.id} > 1.5 and {t.name} <> '3/4/2024'", "2|3", "2|3", false},
        {u"{t.id} * 2 > 3 and Length({t.name}) = 1", "2|3|4", "2|3|4", false},
        {u"Asc({t.name}) > 49", "2|3|4", "2|3|4", true}, // by the code page
    };
    for (const auto& [selection, american, british, readsAgain] : cases) {
        std::optional<UserLocale> locale(std::in_place, "en_US.UTF-8");
        TestRun run(data, u"t");
        run.show(run.report.databaseField(u"t.id"));
        run.report.formula(u"limit", u"CDate('3/4/2024')");
        run.report.document.setSaveDataWithReport(true);
        require(run.report.select(selection));
        EXPECT_EQ(run.list(), american) << KTString(selection).toUtf8();
        require(run.report.document.saveAs(path("american.rpt")));
        run.takeQueries();

        locale.reset();
        locale.emplace("en_GB.UTF-8");
        TestRun opened(path("american.rpt"));
        EXPECT_EQ(opened.list(), british) << KTString(selection).toUtf8();
        EXPECT_EQ(!opened.takeQueries().empty(), readsAgain) << KTString(selection).toUtf8();
    }
}

// The saved record is enough here, as just the formulas depend on the day and the file. Record 3
// is of 2 April, which is before 1 May and gives 1, but not before 1 February and then gives 0.
// The file name is empty until the report has been saved.
TEST_F(Surroundings, savedFormulasFollowTheDayAndTheFile)
{
    TestRun run(data, u"t");
    run.report.document.setSaveDataWithReport(true);
    run.show(u"if {t.day} < CurrentDate then 1 else 0");
    run.show(u"Sum({@shown1})");
    run.show(u"ToText(CurrentDate + 14)");
    run.show(u"Right(Filename, 8)");
    require(run.report.select(u"{t.id} = 3"));
    setDate(run, 5, 1);
    EXPECT_EQ(run.list(), "1 1 5/15/2024 ");
    require(run.report.document.saveAs(path("file.rpt")));
    run.takeQueries();

    TestRun opened(path("file.rpt"));
    setDate(opened, 2, 1);
    EXPECT_EQ(opened.list(), "0 0 2/15/2024 file.rpt");
    EXPECT_TRUE(opened.takeQueries().empty());
}

// --- Records that are kept

TEST_F(Surroundings, aFormulaIsEvaluatedForSelectedRecordsOnly)
{
    // The new sort key fails for record 2, so it may be evaluated only after the selection has
    // dropped that record. The second selection needs a formula itself, which must not bring the
    // key forward. Keys of 0.5 for 4 and 1 for 3 give the order 4, 3, and record 1 with -1 comes
    // before them.
    for (auto selection : {u"{t.id} > 2", u"{t.id} > 2 and {@safe} > 0"}) {
        TestRun run(data, u"t");
        run.show(run.report.databaseField(u"t.id"));
        run.report.formula(u"safe", u"{t.id} * 1");
        RDFormulaFieldDefinition& key = run.report.formula(u"key", u"0 - {t.id}");
        run.report.definition.sorting.addRecordField(key, vxAscendingOrder);
        EXPECT_EQ(run.list(), "4|3|2|1");
        require(run.report.select(selection));
        key.setFormulaText(u"1 / ({t.id} - 2)", FLSyntax::vortane);
        EXPECT_EQ(run.list(), "4|3") << KTString(selection).toUtf8();
        require(run.report.select(u"{t.id} <> 2"));
        EXPECT_EQ(run.list(), "1|4|3");
    }
}

// With the table dropped, a change that needs another reading must fail, yet leave the old records
// in place for when the change is undone. This holds for the report that read them and for one
// opened from a file.
TEST_F(Surroundings, recordsOutlastAReadingThatFails)
{
    TestRun run(data, u"t");
    run.show(run.report.databaseField(u"t.id"));
    run.report.document.setSaveDataWithReport(true);
    require(run.report.select(u"{t.id} < 3"));
    EXPECT_EQ(run.list(), "1|2");
    require(run.report.document.saveAs(path("first.rpt")));
    data.run("drop table t");

    for (const bool isOpened : {false, true}) {
        std::optional<TestRun> opened;
        if (isOpened)
            opened.emplace(path("first.rpt"));
        TestRun& report = isOpened ? *opened : run;
        for (int round = 0; round < 2; ++round) { // another column, another selection
            if (round == 0)
                report.show(report.report.databaseField(u"t.day"));
            else
                require(report.report.select(u"{t.id} < 4"));
            EXPECT_THROW(report.list(), std::exception) << isOpened << round;
            // The second attempt shows that a failed reading isn't taken for a finished one.
            EXPECT_THROW(report.list(), std::exception) << isOpened << round;
            EXPECT_TRUE(report.report.document.hasSavedData());
            if (round == 0) {
                report.shown.pop_back();
                RDSection& details = report.report.details();
                details.deleteObject(*details.getObjects().back());
            } else {
                require(report.report.select(u"{t.id} < 3"));
            }
            EXPECT_EQ(report.list(), "1|2") << isOpened << round;
        }
        require(report.report.document.saveAs(path("second.rpt")));
        EXPECT_EQ(TestRun(path("second.rpt")).list(), "1|2") << isOpened;
    }
}

TEST_F(Surroundings, recordsOfASortedReportOutlastAnEditAndItsUndoing)
{
    TestRun run(data, u"t");
    run.show(run.report.databaseField(u"t.id"));
    run.report.definition.sorting.addRecordField(run.report.databaseField(u"t.day"), vxDescendingOrder);
    RDFormulaFieldDefinition& formula = run.report.formula(u"f", u"{t.id}");
    run.show(formula);
    require(run.report.select(u"{t.id} < 3"));
    EXPECT_EQ(run.list(), "2 2|1 1");
    data.run("alter table t rename to u");

    require(run.report.select(u"{t.id} < 4"));
    EXPECT_THROW(run.list(), std::exception);
    require(run.report.select(u"{t.id} < 3"));
    EXPECT_TRUE(run.report.document.hasSavedData());
    // This fails on a kept record and not in the database, as record 2 divides by zero. The
    // records have to survive that as well.
    formula.setFormulaText(u"1 / ({t.id} - 2)", FLSyntax::vortane);
    EXPECT_THROW(run.list(), std::exception);
    formula.setFormulaText(u"{t.id}", FLSyntax::vortane);
    EXPECT_EQ(run.list(), "2 2|1 1");
}

TEST_F(Surroundings, recordsOutlastAnotherValueOfAParameter)
{
    TestRun run(data, u"t");
    run.show(run.report.databaseField(u"t.id"));
    run.report.document.setSaveDataWithReport(true);
    auto* least =
        require(run.report.fields().addOrUpdatePromptingVarField(u"least", {.valueType = RDValueType::number}));
    require(run.report.select(u"{t.id} >= {?least}"));
    // Numbers are held in hundredths, so 300.0 is the value 3.
    run.setParameter(*least, toValueBytes(300.0));
    EXPECT_EQ(run.list(), "3|4");
    data.run("drop table t");

    // Both values ask for records below 3, which were not read before the table went.
    for (const double other : {200.0, 100.0}) {
        run.setParameter(*least, toValueBytes(other));
        EXPECT_THROW(run.list(), std::exception);
    }
    EXPECT_TRUE(run.report.document.hasSavedData());
    EXPECT_EQ(run.report.document.saveAs(path("first.rpt")), codes::savedDataIncomplete)
        << "They aren't of this value.";
    run.setParameter(*least, toValueBytes(300.0));
    EXPECT_EQ(run.list(), "3|4");
    require(run.report.document.saveAs(path("first.rpt")));
    EXPECT_EQ(TestRun(path("first.rpt")).list(), "3|4");
}

} // namespace
