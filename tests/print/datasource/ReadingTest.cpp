#include "ktlib/module/DiagnosticLogger.h"
#include "main/ScratchSettings.h"
#include "messages/ktlib.h"
#include "print/datasource/Sales.h"
#include "print/datasource/designers/DSDataDateText.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/fieldmgr/totals/RDSortField.h"

#include <thread>

#include <unistd.h>

namespace {

TEST(Reading, staysAHundredRecordsAheadInOnePass)
{
    NumbersRun run(1000);
    DSDataSource& source = run.check().getReader();
    EXPECT_EQ(source.getData().recordsRead, 0U);
    KTRef<DSDataContext> context = run.start(source);
    EXPECT_EQ(source.getData().recordsRead, 101U);
    while (context->getRecordNumber() < 150)
        require(context->advanceRecord());
    EXPECT_EQ(run.line(*context), "151");
    EXPECT_LE(source.getData().recordsRead, 252U);
    EXPECT_FALSE(source.isComplete());
}

TEST(Reading, readsEverythingFirstWhenARecordNeedsTheGrandTotal)
{
    NumbersRun run(1000);
    run.show(u"Sum({numbers.n}) - {numbers.n}");
    DSDataSourceBase& source = run.check();
    EXPECT_EQ(run.line(*run.start(source)), "1 500499");
    EXPECT_TRUE(source.isComplete());
}

TEST(Reading, writesNothingBesideTheRecordForAFieldOfNoKnownType)
{
    SalesRun run;
    run.show(run.column(u"id"));
    RDFieldDefinition& region = run.show(run.column(u"region"));
    DSDataSourceBase& source = run.check();
    region.setValueType(static_cast<RDValueType>(0x7900000B), 42); // as a damaged file may say
    EXPECT_EQ(run.list(source), "1 null|2 null|3 null|4 null|5 null|6 null");
}

TEST(Reading, givesTheSameRecordsWhoeverSorts)
{
    for (bool sortsLocally : {false, true}) {
        SalesRun run;
        run.report.definition.options.useIndexForSpeed = !sortsLocally;
        run.report.addGroup(run.column(u"region"), 0, vxDescendingOrder);
        run.report.definition.sorting.addRecordField(run.column(u"amount"), vxAscendingOrder);
        run.show(run.column(u"id"));
        run.show(u"Sum({sales.amount}, {sales.region})");
        EXPECT_EQ(run.list(), "6 70|1 70|3 70|2 22|5 22|4 22");
        EXPECT_EQ(run.check().getReader().getData().origin.isPreSorted, !sortsLocally);
    }
}

TEST(Reading, givesTheSameTotalsOfManyGroupsWhoeverSorts)
{
    std::string records[2];
    for (const bool sortsLocally : {false, true}) {
        NumbersRun run(12'000);
        run.report.definition.options.useIndexForSpeed = !sortsLocally;
        run.report.addGroup(run.report.databaseField(u"numbers.rest"), 0, vxDescendingOrder);
        run.report.addGroup(run.n, 0, vxDescendingOrder);
        run.show(u"Sum({numbers.n}, {numbers.rest}) + Sum({numbers.n}, {numbers.n})");
        records[sortsLocally] = run.list();
        EXPECT_EQ(run.check().getReader().getData().origin.isPreSorted, !sortsLocally);
    }
    EXPECT_TRUE(records[0].starts_with("11997 10298568|11990 ")) << records[0].substr(0, 100);
    EXPECT_TRUE(records[0] == records[1]);
}

TEST(Reading, keepsLongTextsAndNullsAsDefaults)
{
    DataFile data("create table t (line varchar(1000), n integer); "
                  "insert into t values (replace(hex(zeroblob(350)), '0', 'x'), null), ('short', 2)");
    TestRun run(data, u"t");
    run.report.definition.options.convertNullFieldToDefault = true;
    run.report.definition.sorting.addRecordField(run.report.formula(u"long", u"{t.line} + '!'"), vxAscendingOrder);
    run.show(u"WhilePrintingRecords; Length({t.line}) + Length({@long})");
    run.show(run.report.databaseField(u"t.n"));
    EXPECT_EQ(run.list(), "11 2|1401 0");
}

TEST(Reading, fetchesMemosAndPicturesForTheSelectedRows)
{
    DataFile data(
        "create table t (n integer, memo clob, picture blob); "
        "insert into t values (1, 'one', x'0102'), (2, 'two', x'03'), (3, null, null), (4, 'four', x'040506')");
    for (auto selection : {u"{t.n} mod 4 <> 2", u"IsNull({t.memo}) or Length({t.memo} + 'x') <> 4 or {t.n} = 1"}) {
        TestRun run(data, u"t");
        RDFieldDefinition& memo = run.show(run.report.databaseField(u"t.memo"));
        RDFieldDefinition& picture = run.report.databaseField(u"t.picture");
        run.report.definition.sorting.addRecordField(run.report.databaseField(u"t.n"), vxDescendingOrder);
        run.report.addField(run.report.details(), picture);
        require(run.report.select(selection));
        ASSERT_TRUE(isMemoType(memo.getValueType()));
        std::string values;
        for (auto context = run.start(run.check()); !context->isEndOfData(); require(context->advanceRecord()))
            values += run.line(*context) + std::to_string(require(context->getPictureBytes(picture)).size());
        EXPECT_EQ(values, "four3null0one2");
    }
}

TEST(Reading, makesUpTenRecordsWithoutTheDatabase)
{
    SalesRun run;
    DBDatabaseDefinition::of(run.report.definition).usesDummyValues = true;
    for (auto name : {u"customer", u"amount", u"note"})
        run.show(run.column(name));
    require(run.report.select(u"{sales.amount} < 0"));
    std::string records = run.list();
    EXPECT_EQ(std::ranges::count(records, '|'), 9);
    EXPECT_EQ(records.find("null"), records.npos);
    EXPECT_TRUE(run.takeQueries().empty());
}

TEST(Reading, takesConstantColumnsFromTheFirstRow)
{
    SalesRun run;
    for (const auto& field : DBDatabaseDefinition::of(run.report.definition).getTable(0)->getEngineTable().getFields())
        field->setConstant(field->getName() == u"region");
    run.show(run.column(u"id"));
    RDFieldDefinition& region = run.show(run.column(u"region"));
    run.show(u"Left({sales.region}, 1)");
    require(run.report.select(u"{sales.id} in 2 to 3"));
    EXPECT_EQ(run.list(), "2 East E|3 East E");

    require(run.report.select(u"{sales.id} > 6"));
    EXPECT_EQ(run.text(*run.start(run.check()), region), "null");
}

TEST(Reading, cutsToAnNFromAFormulaThatExceedsSixteenBits)
{
    NumbersRun run(33000);
    TestReport& report = run.report;
    RDGroupAreaPair& group = report.addGroup(run.n);
    report.definition.sorting.addGroupField(report.summary(run.n, &group), vxDescendingOrder);
    auto& n = report.fields().createFormulaField({}, {.kind = FLFormulaKind::topNValue});
    group.getGroupOptions()->setGroupSortLimits(1, true, false);
    group.getGroupOptions()->setNFormula(&n, 0);
    n.setFormulaText(u"32900", FLSyntax::vortane);
    require(n.check());
    DSDataSourceBase& source = run.check();
    require(source.startBackgroundProcessing());
    EXPECT_EQ(require(source.getReader().getTotaller())->getNodeCount(1), 32900u);
}

TEST(Reading, continuesInPortionsAndTellsItsDate)
{
    NumbersRun run(30);
    DSDataSource& source = run.check().getReader();
    for (std::uint32_t total : {12, 24, 30}) {
        require(source.continueFirstPass(12));
        EXPECT_EQ(source.getNRecordsTotalled(), total);
    }
    EXPECT_TRUE(source.isComplete());

    const KTTime fivePastTwo = (14 * 60 + 5) * 60;
    EXPECT_EQ(formatDataDateTime(source.getDataDate(), fivePastTwo, DSSeconds::hidden).toUtf8(), "Today  14:05");
    std::string earlier = formatDataDateTime(source.getDataDate() - 1, fivePastTwo, DSSeconds::shown).toUtf8();
    EXPECT_TRUE(earlier.ends_with("  14:05:00") && !earlier.starts_with("Today")) << earlier;
}

TEST(Reading, showsItsQuery)
{
    SalesRun run;
    run.show(run.column(u"id"));
    std::string text = require(getSQLQueryText(run.check().getReader())).toUtf8();
    EXPECT_TRUE(text.starts_with("SELECT") && text.ends_with("\r\n\r\n")) << text;

    require(run.report.select(u"1 = 2"));
    EXPECT_EQ(require(getSQLQueryText(run.check().getReader())).toUtf8(),
        "No SQL Query is used because the record selection formula returns no records.\r\n\r\n");
    EXPECT_EQ(run.list(), "");
    EXPECT_TRUE(run.takeQueries().empty());
}

// --- Changes of the report

TEST(Changes, readAgainOnlyWhenRowsOrColumnsAreMissing)
{
    SalesRun run;
    TestReport& report = run.report;
    RDFieldDefinition& id = run.show(run.column(u"id"));
    RDFormulaFieldDefinition& weight = report.formula(u"weight", u"{sales.id} * 10");
    for (auto name : {u"customer", u"note"})
        report.addField(report.pageHeader(), run.column(name));
    report.addGroup(run.column(u"region"));
    report.addGroup(run.column(u"customer"));
    run.show(report.summary(weight, report.definition.getGroupAreaPair(0)));
    auto setWeight = [&](const char16_t* text) {
        report.definition.changeFormulaText(weight, text, FLSyntax::vortane);
    };
    auto select = [&](const char16_t* text) { require(report.select(text)); };

    const struct {
        const char* name;
        std::function<void()> change;
        std::size_t queries;
        const char* records;
    } steps[] = {
        {"first run", [] {}, 1, "4 110|2 110|5 110|1 100|6 100|3 100"},
        {"nothing", [] {}, 0, "4 110|2 110|5 110|1 100|6 100|3 100"},
        {"sort", [&] { report.definition.sorting.addRecordField(id, vxDescendingOrder); }, 1,
            "4 110|5 110|2 110|6 100|1 100|3 100"},
        {"formula", [&] { setWeight(u"{sales.id}"); }, 0, "4 11|5 11|2 11|6 10|1 10|3 10"},
        {"fewer groups", [&] { report.definition.deleteGroupAreaPair(*report.definition.getGroupAreaPair(1)); }, 1,
            "5 11|4 11|2 11|6 10|3 10|1 10"},
        {"first selection", [&] { select(u"{sales.id} > 2"); }, 0, "5 9|4 9|6 9|3 9"},
        {"other selection", [&] { select(u"{sales.id} > 1"); }, 0, "5 11|4 11|2 11|6 9|3 9"},
        {"new column", [&] { setWeight(u"{sales.amount}"); }, 1, "5 22|4 22|2 22|6 40|3 40"},
        {"wider than the query", [&] { select(u"{sales.id} mod 2 = 1"); }, 1, "5 7|3 70|1 70"},
        {"wider than the local selection", [&] { select(u""); }, 1, "5 22|4 22|2 22|6 70|3 70|1 70"},
        {"print-time formula", [&] { run.show(u"Previous({sales.note})"); }, 0,
            "5 22 null|4 22 fifth|2 22 same|6 70 null|3 70 last|1 70 same"},
        {"group selection",
            [&] { require(report.select(u"Sum({@weight}, {sales.region}) < 50", FLFormulaKind::groupSelection)); }, 0,
            "5 22 null|4 22 fifth|2 22 same"},
        {"discard", [&] { report.document.discardSavedData(); }, 1, "5 22 null|4 22 fifth|2 22 same"},
    };
    for (const auto& [name, change, queries, records] : steps) {
        change();
        EXPECT_EQ(run.list(), records) << name;
        EXPECT_EQ(run.takeQueries().size(), queries) << name;
    }
}

TEST(Changes, tellTheDiagnosticLogWhatTheyCost)
{
    ScratchSettings settings("[Logging]\nDiagnostics = Yes\n");
    ASSERT_FALSE(plat::writeSetting(plat::SettingsRoot::user, u"Logging", u"Folder", settings.folder.path).failed());
    SalesRun run;
    run.show(run.column(u"id"));
    InitDiagnosticLogging("test");
    run.list();
    run.report.definition.sorting.addRecordField(run.column(u"id"), vxDescendingOrder);
    run.list();
    ExitDiagnosticLogging();

    std::string log;
    std::u16string name = plat::fromUtf8("test-diagnostics-" + std::to_string(getpid()) + ".log");
    ASSERT_FALSE(plat::readFile(settings.folder / name, log).failed());
    std::size_t endOfReading = log.find("Finished running the first pass");
    ASSERT_NE(endOfReading, log.npos);
    log.erase(0, endOfReading);
    EXPECT_THAT(log, testing::HasSubstr("Sort order was changed"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("Invalidating saved records")));
}

TEST(Changes, ofTheSelectionAreAnnouncedOnce)
{
    NumbersRun run(3);
    auto countHints = [&](const char16_t* selection) {
        require(run.report.select(selection));
        run.report.hints.clear();
        run.list();
        return std::ranges::count(run.report.hints, RDChange::alerts);
    };
    EXPECT_EQ(countHints(u"{numbers.n} > 1"), 0);
    EXPECT_EQ(countHints(u"{numbers.n} > 2"), 1);
    EXPECT_EQ(countHints(u"{numbers.n} > 2"), 0);
}

TEST(Changes, keepGroupsInOriginalOrder)
{
    SalesRun run;
    run.show(run.column(u"id"));
    run.report.addField(run.report.pageHeader(), run.column(u"region"));
    EXPECT_EQ(run.list(), "1|2|3|4|5|6");
    run.report.addGroup(run.column(u"region"), 0, vxOriginalOrder);
    run.report.definition.sorting.addRecordField(run.column(u"id"), vxDescendingOrder);
    EXPECT_EQ(run.list(), "1|2|3|5|4|6");
    require(run.report.select(u"{sales.id} <> 3"));
    EXPECT_EQ(run.list(), "1|5|4|2|6");
    EXPECT_EQ(run.takeQueries().size(), 1U);
}

TEST(Changes, cutAndDiscardGroups)
{
    SalesRun run;
    run.report.definition.sorting.addRecordField(run.show(run.column(u"id")), vxAscendingOrder);
    RDGroupAreaPair& group = run.report.addGroup(run.column(u"customer"));
    RDGroupOptions& options = *group.getGroupOptions();
    RDFieldDefinition& total = run.show(run.report.summary(run.column(u"amount"), &group));
    EXPECT_EQ(run.list(), "4 10|2 12|5 12|1 30|6 30|3 40");

    run.report.definition.sorting.addGroupField(total, vxDescendingOrder);
    options.setGroupSortLimits(2, true, false);
    EXPECT_EQ(run.list(), "3 40|1 30|6 30");
    EXPECT_EQ(run.takeQueries().size(), 1U);
    run.report.definition.sorting.deleteGroupField(0, RDReportSorting::ResetGroup::yes);

    options.setSortDirection(vxSpecifiedOrder);
    options.setValueRanges({{{u"late", u"{sales.customer} >= 'C'"}, {u"first", u"{sales.customer} < 'B'"}},
        RDValueRangeList::Others::discarded});
    EXPECT_EQ(run.list(), "1 70|3 70|6 70|4 10");
    run.report.document.discardSavedData();
    EXPECT_EQ(run.list(), "1 70|3 70|6 70|4 10");
    options.setSortDirection(vxAscendingOrder);
    EXPECT_EQ(run.list(), "4 10|2 12|5 12|1 30|6 30|3 40");
}

TEST(Groups, ofASpecifiedOrderMarkThoseWithTheOtherValues)
{
    for (const bool marksOthers : {false, true}) {
        SalesRun run;
        run.show(run.column(u"id"));
        RDGroupOptions& options = *run.report.addGroup(run.column(u"customer")).getGroupOptions();
        options.setSortDirection(vxSpecifiedOrder);
        options.setValueRanges({{{u"late", u"{sales.customer} >= 'C'"}}, RDValueRangeList::Others::oneGroup});
        options.spareOption = marksOthers;
        DSDataSourceBase& source = run.check();
        require(source.startBackgroundProcessing());
        EXPECT_FALSE(require(source.getGroupIterator(1, 0))->isMarkedByOrderFormula());
        EXPECT_EQ(require(source.getGroupIterator(1, 5))->isMarkedByOrderFormula(), marksOthers);
    }
}

TEST(Changes, otherParameterValuesHaveOtherRecords)
{
    SalesRun run;
    auto& least =
        *require(run.report.fields().addOrUpdatePromptingVarField(u"least", {.valueType = RDValueType::number}));
    run.show(u"{sales.id} - {?least}");
    require(run.report.select(u"{sales.id} >= {?least}"));
    for (auto [value, records] : {std::pair(500.0, "0|1"), std::pair(300.0, "0|1|2|3")}) {
        run.setParameter(least, toValueBytes(value));
        EXPECT_EQ(run.list(), records);
        EXPECT_EQ(run.list(), records);
        EXPECT_EQ(run.takeQueries().size(), 1U);
        EXPECT_EQ(run.getManager().getDataSources().size(), 1U);
    }
}

// --- Interruptions

// Calls an action when SQLite is about to deliver the row with a certain number. If the action returns false,
// the query fails there.
class Interruption {
public:
    Interruption(int row, std::function<bool()> action)
    {
        s_row = row;
        s_action = std::move(action);
    }
    ~Interruption() { s_action = {}; }

    static int install(sqlite3* database, char**, const void*)
    {
        auto pass = [](sqlite3_context* context, int, sqlite3_value** arguments) {
            if (s_action && sqlite3_value_int(arguments[0]) == s_row && !std::exchange(s_action, {})())
                sqlite3_result_error(context, "the database failed", -1);
            else
                sqlite3_result_value(context, arguments[0]);
        };
        return sqlite3_create_function(
            database, "kt_watched", 1, SQLITE_UTF8 | SQLITE_INNOCUOUS, nullptr, pass, nullptr, nullptr);
    }

private:
    static inline int s_row = 0;
    static inline std::function<bool()> s_action;
};

TEST(Interruption, isUndoneByTheNextRun)
{
    sqlite3_auto_extension(reinterpret_cast<void (*)()>(reinterpret_cast<void*>(&Interruption::install)));
    DataFile data((numbersData(3000) + "create view v as select n, rest from numbers where kt_watched(n)").c_str());
    enum class Way { cancel, cancelWithSubreports, halt, failure };
    for (bool needsTwoPasses : {false, true}) {
        for (Way way : {Way::cancel, Way::cancelWithSubreports, Way::halt, Way::failure}) {
            TestRun run(data, u"v");
            run.show(u"WhileReadingRecords; NumberVar sum := sum + {v.n}");
            if (needsTwoPasses)
                run.report.addGroup(run.report.formula(u"rest", u"{v.rest}"));
            const std::string expected = run.list();

            for (int row : {1, 1100, 2100}) {
                if (way == Way::failure && row == 1)
                    continue; // a kept statement that fails at once is prepared and run again
                run.report.document.discardSavedData();
                DSDataSourceBase& source = run.check();
                std::thread canceller; // it returns only when the statement has stopped
                Interruption interruption(row, [&] {
                    if (way == Way::halt) {
                        run.report.document.notifyReportChanged();
                    } else if (way != Way::failure) {
                        using enum DSDataSourceBase::Subreports;
                        canceller =
                            std::thread([&] { source.setCancelled(true, way == Way::cancel ? excluded : included); });
                        while (!source.isCancelled())
                            std::this_thread::yield();
                    }
                    return way != Way::failure;
                });
                KTCode code = source.startBackgroundProcessing();
                if (canceller.joinable())
                    canceller.join();
                EXPECT_EQ(code.failed() && code != codes::userCancelled, way == Way::failure);
                EXPECT_FALSE(source.isComplete());
                EXPECT_FALSE(source.usesPartialData() && (way >= Way::halt || needsTwoPasses));
                EXPECT_EQ(run.list(), expected) << needsTwoPasses << static_cast<int>(way) << " " << row;
            }
        }
    }
}

TEST(Interruption, ofRecyclingKeepsTheRecords)
{
    // It cancels at the first progress that it is shown.
    struct Canceller : DSStatusSink {
        void setProgress(std::uint32_t, std::uint32_t) override { source->setCancelled(true); }
        DSDataSourceBase* source;
    };
    NumbersRun run(100);
    RDFormulaFieldDefinition& key = run.report.formula(u"key", u"{numbers.n}");
    run.report.definition.sorting.addRecordField(key, vxAscendingOrder);
    run.list();
    run.report.definition.changeFormulaText(key, u"-{numbers.n}", FLSyntax::vortane);
    require(run.report.select(u"{numbers.n} > 97"));

    Canceller sink;
    sink.source = &run.check();
    require(sink.source->startBackgroundProcessing(&sink));
    EXPECT_TRUE(sink.source->isCancelled() && sink.source->hasRecords() && !sink.source->isComplete());
    EXPECT_EQ(run.list(), "100|99|98");
    EXPECT_EQ(run.takeQueries().size(), 1U);
}

TEST(Interruption, leavesPartialDataToItsOwnRun)
{
    NumbersRun run(1000);
    DSDataSourceBase& source = run.check();
    KTRef<DSDataContext> context = run.start(source);
    source.setCancelled(true);
    while (!context->isEndOfData())
        require(context->advanceRecord());
    EXPECT_EQ(source.getNSavedRecords(), 101U);

    EXPECT_EQ(std::ranges::count(run.list(), '|'), 999);
}

TEST(Interruption, aFailedReadingFailsEachRequestUntilItIsMended)
{
    NumbersRun run(500);
    RDFormulaFieldDefinition& formula = run.report.formula(u"f", u"WhileReadingRecords; 1 / (300 - {numbers.n})");
    run.report.addField(run.report.reportFooter(), run.report.summary(formula));
    DSDataSourceBase& source = run.check();
    KTCode code = source.startBackgroundProcessing();
    KTString message;
    GetKTErrorChain(code).findErrorCode(code, message);
    EXPECT_EQ(message.toUtf8(), "Division by zero.\nFormula 'f': 1 / (300 - {numbers.n})");
    EXPECT_TRUE(DSDataContext::create(source)->moveTo({}).failed());
    EXPECT_THROW(run.list(), std::runtime_error);

    run.report.definition.changeFormulaText(formula, u"{numbers.n}", FLSyntax::vortane);
    EXPECT_EQ(std::ranges::count(run.list(), '|'), 499);
}

// --- Alerts

TEST(Alerts, countTheirRecordsAndGroupsAndShowThem)
{
    SalesRun run;
    run.show(run.column(u"id"));
    run.report.addGroup(run.column(u"region"));
    auto addAlert = [&](const KTString& name, const KTString& condition) {
        KTRef<RDReportAlert> alert = RDReportAlert::create(run.report.definition);
        auto& formula = run.report.fields().createFormulaField(name, {FLFormulaKind::alertCondition});
        formula.setFormulaText(condition, FLSyntax::vortane);
        alert->setName(name);
        alert->setDefaultMessage(name + u"!");
        alert->setEnabled(true);
        alert->setConditionFormula(&formula);
        alert->computeEvaluationLevel();
        run.report.definition.alerts.add(*alert);
        return alert;
    };
    KTRef<RDReportAlert> small = addAlert(u"small", u"{sales.amount} <= 10");
    KTRef<RDReportAlert> large = addAlert(u"large", u"Sum({sales.amount}, {sales.region}) > 50");
    require(run.report.select(u"{sales.id} <> 2"));

    DSDataSourceBase& source = run.check();
    require(source.startBackgroundProcessing());
    EXPECT_EQ(source.getTriggerCount(*small, DSDataSourceBase::Subreports::included), 2U);
    EXPECT_EQ(source.getTriggerCount(*large, DSDataSourceBase::Subreports::included), 1U);
    EXPECT_EQ(large->alertMessage, u"large!");
    EXPECT_EQ(source.getTriggerMessage(*small, 1, DSDataSourceBase::Subreports::included), u"small!");

    run.takeQueries();
    for (auto [alert, records] : {std::pair(small, "4|5"), std::pair(large, "1|3|6")}) {
        std::unique_ptr<DSDataSourceRef> view = run.getReference().createCopy();
        view->getParameters().findDataSourceParameters(&run.report.document)->addAlert(alert.get());
        EXPECT_EQ(run.list(run.check(*view)), records);
    }
    EXPECT_EQ(run.getManager().countAlertUses(*small), 1U);
    EXPECT_EQ(run.list(), "4|5|1|3|6");

    // Alerts that were changed are evaluated again on the records at hand.
    auto count = [&](const RDReportAlert& alert) {
        require(run.check().startBackgroundProcessing());
        return run.check().getTriggerCount(alert, DSDataSourceBase::Subreports::excluded);
    };
    run.report.definition.changeFormulaText(*small->getConditionFormula(), u"{sales.amount} <= 30", FLSyntax::vortane);
    EXPECT_EQ(count(*small), 3U);
    large->setEnabled(false);
    EXPECT_EQ(count(*large), 0U);
    EXPECT_EQ(run.getManager().countAlertUses(*large), 0U);
    EXPECT_EQ(count(*addAlert(u"odd", u"{sales.id} mod 2 = 1")), 3U);
    EXPECT_TRUE(run.takeQueries().empty());
}

} // namespace
