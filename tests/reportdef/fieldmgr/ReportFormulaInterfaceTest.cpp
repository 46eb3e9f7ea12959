/*
 * Checks how formulas reach the fields, totals and alerts of a report. The fixture prepares a
 * table with one group by city and one by date. The tests then write formula texts against it and
 * look at the fields they refer to, the result of checking the two formulas of an alert together,
 * and the texts after an alert is renamed.
 */
#include "messages/formulas.h"
#include "reportdef/TestReport.h"
#include "reportdef/containers/definition/RDReportAlert.h"
#include "reportdef/fieldmgr/totals/RDGroupOptions.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

class ReportFormulaInterface : public testing::Test {
protected:
    ReportFormulaInterface()
    {
        report.database.add(u"Orders", u"Amount", RDValueType::number, 8);
        report.database.add(u"Orders", u"City", RDValueType::string, 60);
        report.database.add(u"Orders", u"Date", RDValueType::date, 4);
        report.addGroup(report.databaseField(u"Orders.City"));
        // The tests below expect this group to answer to 'monthly' in a total and not to 'daily'.
        report.addGroup(report.databaseField(u"Orders.Date"), 4);
    }
    // The report's collection holds the alert, so the reference outlives the local KTRef. The name
    // is the same each time, so a test that adds several has to remove the former one first.
    RDReportAlert& addAlert()
    {
        KTRef<RDReportAlert> alert = RDReportAlert::create(report.definition);
        alert->setName(u"Late");
        alert->setEnabled(true);
        EXPECT_TRUE(report.definition.alerts.add(*alert));
        return *alert;
    }

    TestReport report;
};

// What a formula asks for by name or by a call becomes a field of the report, named as it was asked for.
TEST_F(ReportFormulaInterface, findsWhatFormulasAskFor)
{
    // Each formula text stands beside the form in which its field must come back: names spelled as
    // in the database, a space before the parenthesis, and double quotes.
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"PageNumber + 1", u"PageNumber"},
        {u"Sum({Orders.Amount})", u"Sum ({Orders.Amount})"},
        {u"sum({orders.amount}, {orders.city})", u"Sum ({Orders.Amount}, {Orders.City})"},
        {u"Maximum({Orders.Amount}, {Orders.Date}, 'monthly')",
            u"Maximum ({Orders.Amount}, {Orders.Date}, \"monthly\")"},
        {u"GroupName({Orders.City})", u"GroupName ({Orders.City})"},
    };
    for (const auto& [text, field] : cases) {
        RDFormulaFieldDefinition& formula = report.formula(text, text);
        RDFieldUse<> use(&formula);
        ASSERT_TRUE(formula.hasCode()) << KTString(text).toUtf8();
        EXPECT_TRUE(formula.isPrintTime());
        // A total counts as one field. The amount and the group field inside its parentheses
        // aren't listed beside it.
        ASSERT_EQ(formula.getReferencedFields().size(), 1U);
        EXPECT_EQ(formula.getReferencedFields()[0]->getFormulaForm(), field);
    }
    RDFormulaFieldDefinition& formula = report.formula(u"F", u"Sum({Orders.Amount}, {Orders.Date}, 'daily')");
    RDFieldUse<> use(&formula);
    EXPECT_FALSE(formula.hasCode()); // there is no such group
}

// Both formulas of an alert are about records, or both about groups and what is constant over them.
TEST_F(ReportFormulaInterface, alertsStayOnOneLevel)
{
    // If the condition contains a total, the message is measured against its level: {Orders.City}
    // fits a total by city but not one over the whole report. With the condition True the message
    // must agree with itself, and the result depends on the order: the city before a grand total
    // is reported as the previous field, {@Inner} after one as the field itself.
    struct Case {
        const char16_t* condition;
        const char16_t* message;
        KTCode result; // of the message
    } const cases[] = {
        {u"{Orders.Amount} > 5", u"{Orders.City}", success},
        {u"Sum({Orders.Amount}) > 5", u"ToText(Average({Orders.Amount}, {Orders.City}))", success},
        {u"Sum({Orders.Amount}, {Orders.City}) > 5", u"{Orders.City}", success},
        {u"{@Inner} = \"\"", u"{Orders.City} & Sum({Orders.Amount}, {Orders.City})", success},
        {u"Sum({Orders.Amount}) > 5", u"{Orders.City}", codes::otherFormulaLevelNotConstant},
        {u"Sum({Orders.Amount}, {Orders.City}) > 5", u"ToText({Orders.Date})", codes::otherFormulaLevelNotConstant},
        {u"True", u"ToText({#Running})", codes::previousFieldNotConstant},
        {u"True", u"{Orders.City} & Sum({Orders.Amount})", codes::previousFieldNotConstant},
        {u"True", u"Sum({Orders.Amount}) & {@Inner}", codes::fieldNotConstantForAlert},
    };
    // Hides the city behind another formula, so the check has to look through {@Inner} to find the
    // level.
    report.formula(u"Inner", u"{Orders.City}");
    RDRunningTotalSettings running;
    running.summary.field = &report.databaseField(u"Orders.Amount");
    report.fields().getOrCreateRunningTotalField(u"Running", running);
    for (const Case& one : cases) {
        // The formulas have no name and are told apart by their kind, which also decides the type:
        // Boolean for a condition, text for a message.
        auto make = [&](FLFormulaKind kind, const char16_t* text) {
            RDFormulaFieldDefinition& formula = report.fields().createFormulaField(u"", {.kind = kind});
            formula.setValueType(kind == FLFormulaKind::alertCondition ? RDValueType::boolean : RDValueType::string, 2);
            formula.setFormulaText(text, FLSyntax::vortane);
            return &formula;
        };
        RDFormulaFieldDefinition* condition = make(FLFormulaKind::alertCondition, one.condition);
        RDFormulaFieldDefinition* message = make(FLFormulaKind::alertMessage, one.message);
        RDReportAlert& alert = addAlert();
        alert.setConditionFormula(condition);
        alert.setMessageFormula(message);
        EXPECT_TRUE(condition->hasCode());
        // The message is judged together with the condition, so both must be attached to the alert
        // before this check.
        EXPECT_EQ(message->check(), one.result) << KTString(one.message).toUtf8();
        EXPECT_EQ(report.formulaInterface.findAlert(u"late"), &alert);
        // The next round adds another alert called Late, and the search by name has to find that
        // one.
        report.definition.alerts.remove(alert);
    }
}

// Also in formulas that nobody uses just now.
TEST_F(ReportFormulaInterface, alertsTakeOtherNames)
{
    RDFormulaFieldDefinition& condition = report.formula(u"Condition", u"True");
    RDReportAlert& alert = addAlert();
    alert.setConditionFormula(&condition);
    // The name stands in the call in lower case and again in a comment. The call must change in
    // spite of the case, and the comment must not.
    RDFormulaFieldDefinition& used = report.formula(u"Used", u"IsAlertEnabled(\"late\") // \"Late\"");
    // Here the second "Late" is a plain text outside the call, which stays as it is.
    RDFormulaFieldDefinition& unused = report.formula(u"Unused", u"AlertMessage(\"Late\") & \"Late\"");
    RDFieldUse<> use(&used);
    EXPECT_TRUE(used.usesReportAlerts());
    // The new name contains quotes, which have to be doubled inside the formula's string: Too
    // "late" is written as "Too ""late""".
    report.fields().renameAlertInFormulas(u"Too \"late\"", alert);
    EXPECT_EQ(used.getText(), u"IsAlertEnabled(\"Too \"\"late\"\"\") // \"Late\"");
    EXPECT_EQ(unused.getText(), u"AlertMessage(\"Too \"\"late\"\"\") & \"Late\"");
    // Renaming reaches the formula without leaving it marked as used.
    EXPECT_FALSE(unused.isUsed());
}
