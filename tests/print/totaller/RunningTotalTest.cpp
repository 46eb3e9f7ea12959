#include "print/TestRun.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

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
        {RDSummaryOperation::sum, onField, {}, false, "null|null|10|10|10|10"},
        {RDSummaryOperation::sum, {}, outerGroup, false, "10|40|50|50|50|150"},
        {RDSummaryOperation::count, innerGroup, outerGroup, false, "1|1|2|1|1|2"},
        {RDSummaryOperation::sum, {Kind::formula, u"{t.amount} > 10"}, {}, false, "null|30|30|80|80|180"},
        {RDSummaryOperation::sum, {Kind::formula, u"WhilePrintingRecords; 1 / ({t.amount} - 30) > 0"}, {}, false,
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
