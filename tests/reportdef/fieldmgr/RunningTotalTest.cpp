#include "platform/files/Access.h"
#include "reportdef/fieldmgr/DSFieldManagerInterface.h"
#include "reportdef/fieldmgr/GroupedReport.h"
#include "reportdef/fieldmgr/totals/RDRunningTotalFieldDefinition.h"

#include <random>

using Kind = RDRunningTotalCondition::Kind;

class RunningTotal : public GroupedReport {
protected:
    RDRunningTotalFieldDefinition& total(const KTString& name, RDRunningTotalConditionPtr reset = nullptr)
    {
        RDRunningTotalSettings settings {.summary = {.field = &amount}, .resetCondition = std::move(reset)};
        return fields.getOrCreateRunningTotalField(name, settings);
    }
};

// One that nobody shows must not put the other's condition to sleep.
TEST_F(RunningTotal, conditionsAreUsedWhileSomeOwnerIs)
{
    auto condition = std::make_shared<RDRunningTotalCondition>();
    EXPECT_TRUE(condition->setKind(Kind::changeOfField));
    EXPECT_FALSE(condition->setKind(Kind(4)));
    condition->setField(&pieces);
    RDFieldUse<> first(&total(u"A", condition));
    EXPECT_EQ(pieces.getUseCount(), 1U);
    {
        RDFieldUse<> second(&total(u"B", condition));
        EXPECT_EQ(pieces.getUseCount(), 1U);
    }
    EXPECT_TRUE(pieces.isUsed());
    first.set(nullptr);
    EXPECT_FALSE(pieces.isUsed());
    EXPECT_TRUE(pieces.isNeeded());

    RDFieldUse<> again(&total(u"A"));
    fields.removeField(total(u"B"));
    EXPECT_TRUE(pieces.isUsed());
    condition->setKind(Kind::formula);
    EXPECT_FALSE(pieces.isNeeded());
    RDFormulaFieldDefinition& formula = report.formula(u"F", u"{Orders.Pieces} > 3");
    condition->setFormula(&formula);
    EXPECT_TRUE(formula.hasCode());
    fields.removeField(formula);
    EXPECT_EQ(condition->getKind(), Kind::none);
}

// Taken out of a section and put back, as by undoing.
TEST_F(RunningTotal, conditionsAreReadWhenItIsUsedAgain)
{
    auto condition = std::make_shared<RDRunningTotalCondition>();
    condition->setKind(Kind::formula);
    condition->setFormula(&report.formula(u"F", u"{Orders.Pieces} > 3"));
    RDRunningTotalFieldDefinition& field = total(u"A", condition);
    {
        RDFieldUse<> first(&field);
    }
    RDFieldUse<> again(&field);
    EXPECT_TRUE(condition->getFormula()->hasCode());
    DSFieldManagerInterface run(fields);
    run.addUsedField(&field, DSFieldManagerInterface::With::whatItIsBuiltOn);
    EXPECT_TRUE(run.isTaken(*condition->getFormula()));
    EXPECT_TRUE(run.isTaken(pieces));
}

TEST_F(RunningTotal, mayGoByItself)
{
    RDRunningTotalFieldDefinition& field = total(u"A");
    field.getResetCondition()->setKind(Kind::changeOfField);
    field.getResetCondition()->setField(&field);
    field.setSummarizedField(&field);
    EXPECT_EQ(field.getSummarizedField(), nullptr);
    EXPECT_FALSE(field.comparesStringValues());
    EXPECT_FALSE(field.isTemplateField());
    RDFieldVisit visit;
    field.visitFields(visit);
    EXPECT_EQ(visit.fields.size(), 1U);
}

TEST_F(RunningTotal, unusedOnesGoWithTheirField)
{
    total(u"A");
    RDFieldUse<> kept(&total(u"B"));
    fields.removeField(amount);
    EXPECT_EQ(fields.findRunningTotalFieldByName(u"A"), nullptr);
    EXPECT_EQ(fields.findRunningTotalFieldByName(u"B"), kept.get());
}

TEST_F(RunningTotal, hasNamesAndKnowsWhatItDependsOn)
{
    RDRunningTotalFieldDefinition& field = total(u"RTotal0");
    EXPECT_EQ(field.getFormulaForm(), u"{#RTotal0}");
    EXPECT_EQ(field.getHeadingText(), u"RTotal0");
    RDValueType type {};
    EXPECT_EQ(field.getTypedDescription(type), u"#RTotal0: Sum of Orders.Amount");
    EXPECT_EQ(type, RDValueType::currency);

    RDFormulaFieldDefinition& inner = report.formula(u"Inner", u"{Orders.Amount} > 3");
    RDFormulaFieldDefinition& outer = report.formula(u"Outer", u"{@Inner}");
    field.getEvaluateCondition()->setKind(Kind::formula);
    field.getEvaluateCondition()->setFormula(&outer);
    RDFieldUse<> use(&field);
    EXPECT_TRUE(field.dependsOn(inner));
    EXPECT_FALSE(field.dependsOn(static_cast<RDFieldDefinition&>(pieces)));
}

TEST_F(RunningTotal, cannotStandInWhatItSums)
{
    RDFormulaFieldDefinition& part = report.formula(u"Part", u"{Orders.Amount}");
    RDFormulaFieldDefinition& between = report.formula(u"Between", u"{#A}");
    RDRunningTotalFieldDefinition& field = total(u"A");
    RDFieldUse<> use(&part), otherUse(&between), totalUse(&field);
    field.setSummarizedField(&part);
    auto check = [&](const char16_t* text) {
        part.setFormulaText(text, FLSyntax::vortane);
        return part.check();
    };
    EXPECT_EQ(check(u"{Orders.Amount} + {#A}"), KTCode(29277));
    EXPECT_EQ(check(u"{Orders.Amount} + {@Between}"), KTCode(29226));
    EXPECT_TRUE(check(u"{Orders.Amount} * 2").succeeded());
}

TEST_F(RunningTotal, comesBackWithItsConditions)
{
    RDFieldUse<> use(&pieces);
    RDRunningTotalFieldDefinition& field = total(u"RTotal0");
    for (Kind kind : {Kind::none, Kind::changeOfField, Kind::changeOfGroup, Kind::formula}) {
        RDRunningTotalCondition& condition = *field.getEvaluateCondition();
        condition.setKind(kind);
        if (kind == Kind::changeOfField)
            condition.setField(&pieces);
        if (kind == Kind::changeOfGroup)
            condition.setGroup(&cities);
        if (kind == Kind::formula)
            condition.setFormula(&report.formula(u"F", u"true"));
        RDRunningTotalFieldDefinition loaded(&fields, {}, {});
        reload(report, field, loaded);
        ASSERT_TRUE(loaded.resolveConditions().succeeded());
        EXPECT_EQ(loaded.dump(), field.dump());
        EXPECT_EQ(loaded.getEvaluateCondition()->getGroup(), condition.getGroup());
    }
}

TEST_F(RunningTotal, ringsThroughFormulasDependOnThePresentTextsAlone)
{
    RDFormulaFieldDefinition& f = report.formula(u"f", u"{Orders.Amount}");
    RDFormulaFieldDefinition& g = report.formula(u"g", u"{@f}");
    RDRunningTotalFieldDefinition& r = total(u"r");
    r.setSummarizedField(&g);
    RDFieldUse<> usesTotal(&r);
    RDFieldUse<> usesFormula(&f);

    // The old text of g would close a ring.
    g.setFormulaText(u"{Orders.Amount}", FLSyntax::vortane);
    f.setFormulaText(u"{#r} + 1", FLSyntax::vortane);
    EXPECT_TRUE(f.check().succeeded());
    EXPECT_TRUE(g.check().succeeded());
    EXPECT_TRUE(f.hasCode());

    // A ring is closed and opened at its other end, by the total or by a formula.
    r.setSummarizedField(&f);
    EXPECT_FALSE(f.hasCode());
    r.setSummarizedField(&g);
    EXPECT_TRUE(f.hasCode());
    g.setFormulaText(u"{@f}", FLSyntax::vortane);
    (void)g.check();
    EXPECT_FALSE(f.hasCode());
    g.setFormulaText(u"{Orders.Amount}", FLSyntax::vortane);
    EXPECT_TRUE(g.check().succeeded());
    EXPECT_TRUE(f.hasCode());
}

// Lists which of the formulas have code.
static std::string listCompiled(RDReportDefinition& definition, std::span<const KTString> names)
{
    std::string list;
    for (const KTString& name : names)
        list += definition.getFieldManager().findFormulaFieldByName(name)->hasCode() ? name.toUtf8() : "-";
    return list;
}

// The parameter is the number of formulas that the report shows; the others are used only through those.
class RandomEdits : public RunningTotal, public testing::WithParamInterface<std::size_t> { };
INSTANTIATE_TEST_SUITE_P(RunningTotal, RandomEdits, testing::Values(1, 2, 3));

TEST_P(RandomEdits, leaveFormulasCompiledAsAfterReopening)
{
    const KTString names[] = {u"f", u"g", u"h"};
    const KTString texts[] = {u"{Orders.Amount}", u"1", u"{@f}", u"{@g}", u"{@h}", u"{#r} + 1", u"{#s} + 1"};
    RDRunningTotalFieldDefinition* totals[] = {&total(u"r"), &total(u"s")};
    std::vector<RDFormulaFieldDefinition*> formulas;
    for (const KTString& name : names)
        formulas.push_back(&report.formula(name, texts[0]));
    auto shown = std::span(names).first(GetParam());
    for (std::size_t i = 0; i < shown.size(); ++i)
        report.addField(report.details(), *formulas[i]);

    std::mt19937 random(5);
    int differences = 0;
    for (int step = 0; step < 600 && differences < 4; ++step) {
        RDFormulaFieldDefinition& formula = *formulas[random() % formulas.size()];
        std::string state = "after an edit of ";
        if (random() % 4 == 0) {
            RDRunningTotalFieldDefinition& edited = *totals[random() % std::size(totals)];
            edited.setSummarizedField(&formula);
            state += edited.getName().toUtf8();
        } else {
            formula.setFormulaText(texts[random() % std::size(texts)], FLSyntax::vortane);
            (void)formula.check();
            state += formula.getName().toUtf8();
        }
        for (RDFormulaFieldDefinition* each : formulas)
            state += ", " + each->getName().toUtf8() + " = " + each->getText().toUtf8();
        for (RDRunningTotalFieldDefinition* each : totals)
            state += ", " + each->getName().toUtf8() + " sums " + each->getSummarizedField()->getName().toUtf8();

        using namespace plat::access;
        plat::Ref<plat::IStorage> storage;
        ASSERT_EQ(
            plat::createStorage({}, deleteOnRelease | transacted | create | exclusive | readWrite, storage), S_OK);
        report.document.remember = false;
        ASSERT_EQ(report.document.SaveToStorage(storage), success) << state;
        RDReportDocument reopened;
        ASSERT_EQ(reopened.openFromStorage(storage), success) << state;
        std::string live = listCompiled(report.definition, shown);
        std::string expected = listCompiled(reopened.getDefinition(), shown);
        EXPECT_EQ(live, expected) << state;
        differences += live != expected;
    }
}
