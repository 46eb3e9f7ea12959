#include "print/TestRun.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

#include <random>

using Kind = RDRunningTotalCondition::Kind;

TEST(RunningTotal, evaluatesAndResetsByItsConditions)
{
    struct Condition {
        Kind kind = Kind::none;
        const char16_t* formula = nullptr;
        std::size_t level = 0;
    };
    const Condition onField {Kind::changeOfField};
    const Condition outerGroup {Kind::changeOfGroup, nullptr, 1};
    const Condition innerGroup {Kind::changeOfGroup, nullptr, 2};
    const Condition everyThird {Kind::formula, u"WhilePrintingRecords; NumberVar n := n + 1; n mod 3 = 0"};
    const struct {
        RDSummaryOperation operation;
        Condition evaluate;
        Condition reset;
        bool isPercentage;
        const char* values;
    } cases[] = {
        {RDSummaryOperation::sum, {}, {}, false, "10|40|50|100|100|200"},
        {RDSummaryOperation::sum, {}, onField, false, "10|40|10|60|null|100"},
        {RDSummaryOperation::sum, onField, {}, false, "10|10|20|20|20|20"},
        {RDSummaryOperation::distinctCount, onField, outerGroup, false, "1|1|1|1|1|1"},
        {RDSummaryOperation::count, onField, innerGroup, false, "1|1|1|1|1|1"},
        {RDSummaryOperation::sum, onField, innerGroup, true, "100|100|100|100|100|100"},
        {RDSummaryOperation::sum, {}, outerGroup, false, "10|40|50|50|50|150"},
        {RDSummaryOperation::count, innerGroup, outerGroup, false, "1|1|2|1|1|2"},
        {RDSummaryOperation::sum, {Kind::formula, u"{t.amount} > 10"}, {}, false, "null|30|30|80|80|180"},
        {RDSummaryOperation::sum, {Kind::formula, u"WhilePrintingRecords; {t.amount} > 30"}, {}, false,
            "null|null|null|50|50|150"},
        {RDSummaryOperation::median, {}, {}, false, "10|20|10|20|20|30"},
        {RDSummaryOperation::distinctCount, {}, outerGroup, false, "1|2|2|1|1|2"},
        {RDSummaryOperation::sum, {}, {}, true, "5|20|25|50|50|100"},
        {RDSummaryOperation::sum, {}, innerGroup, true, "25|100|100|100|100|100"},
        {RDSummaryOperation::count, {}, onField, true, "50|100|50|100|0|100"},
        {RDSummaryOperation::count, {}, everyThird, true, "50|100|50|100|100|100"},
    };
    DataFile data(R"(create table t (a integer, b integer, mark varchar(5), amount real); insert into t values
        (1, 1, null, 10), (1, 1, null, 30), (1, 2, 'x', 10), (2, 1, 'x', 50), (2, 1, 'y', null), (2, 2, 'y', 100))");
    for (const auto& row : cases) {
        TestRun run(data, u"t");
        TestReport& report = run.report;
        report.definition.settings.alwaysSortLocally = true;
        report.addGroup(report.databaseField(u"t.a"));
        report.addGroup(report.databaseField(u"t.b"));
        auto make = [&](const Condition& wanted) {
            auto condition = std::make_shared<RDRunningTotalCondition>();
            condition->setKind(wanted.kind);
            if (wanted.kind == Kind::changeOfField)
                condition->setField(&report.databaseField(u"t.mark"));
            if (wanted.kind == Kind::changeOfGroup)
                condition->setGroup(report.definition.getAreaPairOfLevel(wanted.level));
            if (wanted.kind == Kind::formula) {
                auto& formula = report.fields().createFormulaField({}, {FLFormulaKind::runningTotalCondition});
                formula.setFormulaText(wanted.formula, FLSyntax::vortane);
                condition->setFormula(&formula);
            }
            return condition;
        };
        RDSummarySettings summary {
            .field = &report.databaseField(u"t.amount"), .operation = row.operation, .isPercentage = row.isPercentage};
        run.show(
            report.fields().getOrCreateRunningTotalField(u"total", {summary, make(row.evaluate), make(row.reset)}));
        EXPECT_EQ(run.list(), row.values) << &row - cases;
    }
}

TEST(RunningTotal, followsChangesOfPicturesAndNotes)
{
    DataFile data(R"(create table t (n integer, picture blob, note text); insert into t values (1, null, 'a'),
        (2, x'0101', 'a'), (3, x'0101', null), (4, x'0102', null), (5, x'010203', 'b'), (6, null, 'b'))");
    for (const auto& [field, counts] : {std::pair(u"t.picture", "1|2|2|3|4|5"), {u"t.note", "1|1|2|2|3|3"}}) {
        TestRun run(data, u"t");
        auto condition = std::make_shared<RDRunningTotalCondition>();
        condition->setKind(Kind::changeOfField);
        condition->setField(&run.report.databaseField(field));
        const RDSummarySettings summary {
            .field = &run.report.databaseField(u"t.n"), .operation = RDSummaryOperation::count};
        run.show(run.report.fields().getOrCreateRunningTotalField(
            u"changes", {summary, condition, std::make_shared<RDRunningTotalCondition>()}));
        EXPECT_EQ(run.list(), counts) << KTString(field).toUtf8();
    }
}

// Pages go back to the records at which they begin.
TEST(RunningTotal, isTheSameWhicheverWayARecordIsReached)
{
    DataFile data(R"(create table t (n integer, word varchar(9)); with recursive r(i) as
        (select 0 union all select i + 1 from r where i < 40) insert into t select i * 7 % 13, 'w' || (i * 5 % 9) from r)");
    TestRun run(data, u"t");
    using enum RDSummaryOperation;
    for (const char16_t* field : {u"t.n", u"t.word"}) {
        for (const RDSummaryOperation operation : {distinctCount, median, mode, nthLargest, maximum}) {
            if (operation == median && field == std::u16string_view(u"t.word"))
                continue;
            const KTString name = KTString(field) + KTString::fromUtf8(std::to_string(static_cast<int>(operation)));
            const RDSummarySettings summary {
                .field = &run.report.databaseField(field), .operation = operation, .parameter = 3};
            run.show(run.report.fields().getOrCreateRunningTotalField(name,
                {summary, std::make_shared<RDRunningTotalCondition>(), std::make_shared<RDRunningTotalCondition>()}));
        }
    }
    struct Stop {
        DSRecordPosition position;
        DSGroupSummaryValues totals;
        std::string line;
    };
    std::vector<Stop> stops;
    const KTRef<DSDataContext> context = TestRun::start(run.check());
    for (; !context->isEndOfData(); require(context->advanceRecord())) {
        Stop& stop = stops.emplace_back();
        context->savePosition(stop.position);
        stop.totals = context->getRecordObserver()->getValues();
        stop.line = run.line(*context);
    }
    ASSERT_EQ(stops.size(), 41u);
    EXPECT_EQ(stops.back().line, "13 6 0 12 12 9 w0 w8 w8");
    std::minstd_rand random;
    for (int i = 0; i < 100; ++i) {
        const std::size_t start = random() % 40;
        require(context->moveTo(stops[start].position));
        context->getRecordObserver()->copyValues(stops[start].totals);
        EXPECT_EQ(run.line(*context), stops[start].line);
        require(context->advanceRecord());
        EXPECT_EQ(run.line(*context), stops[start + 1].line);
    }
}
