#include "messages/definition.h"
#include "messages/formulas.h"
#include "reportdef/TestFieldSet.h"
#include "reportdef/TestReport.h"
#include "reportdef/fieldmgr/formulas/RDCustomFunctionFieldDefinition.h"

#include <functional>
#include <pthread.h>

class FormulaField : public testing::Test {
protected:
    FormulaField() { report.database.add(u"Orders", u"Amount", RDValueType::number, 8); }

    double valueOf(RDFormulaFieldDefinition& formula)
    {
        double value = NAN;
        EXPECT_TRUE(formula.evaluateNumber(report.evaluation(), value).succeeded()) << formula.getText().toUtf8();
        return value / 100;
    }

    TestReport report;
};

// It has code, and uses what it refers to, only then.
TEST_F(FormulaField, isCompiledWhileItIsUsed)
{
    RDFieldDefinition& amount = report.databaseField(u"Orders.Amount");
    RDFormulaFieldDefinition& formula = report.formula(u"Double", u"{Orders.Amount} * 2");
    EXPECT_FALSE(formula.hasCode());
    EXPECT_FALSE(amount.isUsed());
    {
        RDFieldUse<> use(&formula);
        EXPECT_TRUE(formula.hasCode());
        EXPECT_TRUE(formula.isRecurring());
        EXPECT_EQ(formula.getValueType(), RDValueType::number);
        EXPECT_EQ(amount.getUseCount(), 1);
        report.record.set(amount, 21 * 100.0);
        EXPECT_EQ(valueOf(formula), 42);
        ASSERT_TRUE(formula.check().succeeded());
        EXPECT_EQ(amount.getUseCount(), 1);
    }
    EXPECT_FALSE(formula.hasCode());
    EXPECT_FALSE(amount.isUsed());
    EXPECT_TRUE(formula.isRecurring());
    EXPECT_EQ(formula.evaluate(report.evaluation()), codes::badFormulaCode);
}

// Whoever changes a text checks it, also of a formula that nobody uses.
TEST_F(FormulaField, aCheckUsesNothing)
{
    report.formula(u"Inner", u"{Orders.Amount}");
    RDFormulaFieldDefinition& outer = report.formula(u"Outer", u"{@Inner} * 2");
    RDFormulaFieldDefinition& wrong = report.formula(u"Wrong", u"{@Inner} + True");
    ASSERT_TRUE(outer.check().succeeded());
    EXPECT_EQ(outer.getValueType(), RDValueType::number);
    RDFieldUse<> use(&wrong);
    EXPECT_FALSE(wrong.hasCode());
    for (RDFieldKind kind : {RDFieldKind::database, RDFieldKind::formula}) {
        for (RDFieldDefinition* field : report.fields().getFields(kind))
            EXPECT_EQ(field->isUsed(), field == &wrong) << field->getFormulaName().toUtf8();
    }
}

TEST_F(FormulaField, nothingIsCompiledWhileTheReportIsBuilt)
{
    RDFormulaFieldDefinition& formula = report.formula(u"A", u"1 + 1");
    report.definition.beginChangingReportStructure();
    RDFieldUse<> use(&formula);
    EXPECT_FALSE(formula.hasCode());
    endChange(report);
    ASSERT_TRUE(formula.check().succeeded());
    EXPECT_EQ(valueOf(formula), 2);
}

// A formula that nothing else uses serves the one that refers to it, with all that it depends on.
TEST_F(FormulaField, followsThoseThatItRefersTo)
{
    RDFormulaFieldDefinition& inner = report.formula(u"Inner", u"{Orders.Amount}");
    RDFormulaFieldDefinition& middle = report.formula(u"Middle", u"{@Inner} + 1");
    RDFormulaFieldDefinition& outer = report.formula(u"Outer", u"{@Middle} * 2");
    RDFieldUse<> use(&outer);
    EXPECT_TRUE(outer.isRecurring());
    report.record.set(report.databaseField(u"Orders.Amount"), 4 * 100.0);
    EXPECT_EQ(valueOf(outer), 10);

    // Another text, another time, another type.
    inner.setFormulaText(u"9", FLSyntax::vortane);
    EXPECT_FALSE(middle.hasCode());
    ASSERT_TRUE(inner.check().succeeded());
    EXPECT_TRUE(outer.isConstant());
    EXPECT_EQ(valueOf(outer), 20);
    EXPECT_FALSE(report.databaseField(u"Orders.Amount").isUsed());

    inner.setFormulaText(u"{@Outer}", FLSyntax::vortane);
    EXPECT_EQ(inner.check(), codes::formulaRefersToItself);
    inner.setFormulaText(u"\"text\"", FLSyntax::vortane);
    ASSERT_TRUE(inner.check().succeeded());
    EXPECT_FALSE(middle.hasCode()); // a number can't be added
    inner.setFormulaText(u"3", FLSyntax::vortane);
    ASSERT_TRUE(inner.check().succeeded());
    EXPECT_EQ(valueOf(outer), 8);

    report.fields().removeField(inner);
    EXPECT_FALSE(middle.isCompiled());
    EXPECT_TRUE(middle.getReferencedFields().empty());
}

// What is known of the formulas in a row makes the next one's check short. It must not outlive a change.
TEST_F(FormulaField, unusedOnesFollowThoseThatTheyReferTo)
{
    RDFormulaFieldDefinition& first = report.formula(u"First", u"{Orders.Amount}");
    RDFormulaFieldDefinition& second = report.formula(u"Second", u"{@First}");
    RDFormulaFieldDefinition& third = report.formula(u"Third", u"{@Second}");
    auto typeOfThird = [&] {
        EXPECT_TRUE(second.check().succeeded());
        EXPECT_TRUE(third.check().succeeded());
        return third.getValueType();
    };
    EXPECT_EQ(typeOfThird(), RDValueType::number);
    EXPECT_TRUE(third.isRecurring());

    first.setFormulaText(u"PrintDate", FLSyntax::vortane);
    EXPECT_TRUE(third.check().succeeded());
    EXPECT_EQ(third.getValueType(), RDValueType::date);
    EXPECT_TRUE(third.isConstant());

    first.setFormulaText(u"{Orders.Amount}", FLSyntax::vortane);
    EXPECT_EQ(typeOfThird(), RDValueType::number);
    report.databaseField(u"Orders.Amount").setValueType(RDValueType::currency, 8);
    EXPECT_TRUE(third.check().succeeded());
    EXPECT_EQ(third.getValueType(), RDValueType::currency);

    first.setFormulaText(u"{@Third}", FLSyntax::vortane);
    EXPECT_EQ(third.check(), codes::formulaRefersToItself);

    // It has code as soon as it is used, and so have the others.
    first.setFormulaText(u"5", FLSyntax::vortane);
    EXPECT_EQ(typeOfThird(), RDValueType::number);
    const RDFieldUse<> use(&third);
    EXPECT_EQ(valueOf(third), 5);
}

TEST_F(FormulaField, comesRightWithThoseThatItRefersTo)
{
    RDFormulaFieldDefinition& inner = report.formula(u"Inner", u"\"text\"");
    RDFormulaFieldDefinition& outer = report.formula(u"Outer", u"{@Inner} * 2");
    RDFieldUse<> use(&outer);
    EXPECT_FALSE(outer.hasCode());
    inner.setFormulaText(u"4", FLSyntax::vortane);
    ASSERT_TRUE(inner.check().succeeded());
    EXPECT_EQ(valueOf(outer), 8);
}

// A text that doesn't compile uses nothing. So formulas that refer to each other, one after the other, release
// each other. Nor do they notify each other for ever while nothing is compiled.
TEST_F(FormulaField, brokenOnesKeepNobodyInUse)
{
    RDFormulaFieldDefinition& a = report.formula(u"A", u"{Orders.Amount}");
    RDFormulaFieldDefinition& b = report.formula(u"B", u"{@A} + 1");
    RDFieldUse<> use(&b);
    b.setFormulaText(u"{@A} + ", FLSyntax::vortane);
    EXPECT_TRUE(b.check().failed());
    EXPECT_FALSE(a.isUsed());
    a.setFormulaText(u"{@B}", FLSyntax::vortane);
    {
        RDFieldUse<> other(&a);
        report.definition.beginChangingReportStructure();
        a.setFormulaText(u"{@B} + 1", FLSyntax::vortane);
        b.setFormulaText(u"{@A} + 1", FLSyntax::vortane);
        endChange(report);
        report.fields().checkUsedFormulas();
    }
    use.set(nullptr);
    for (RDFieldKind kind : {RDFieldKind::database, RDFieldKind::formula}) {
        for (RDFieldDefinition* field : report.fields().getFields(kind))
            EXPECT_FALSE(field->isNeeded()) << field->getFormulaName().toUtf8();
    }
}

static void onSmallStack(std::function<void()> action)
{
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, 256 * 1024);
    constexpr auto run = [](void* given) -> void* {
        (*static_cast<std::function<void()>*>(given))();
        return nullptr;
    };
    pthread_t thread {};
    ASSERT_EQ(pthread_create(&thread, &attributes, run, &action), 0);
    pthread_join(thread, nullptr);
}

TEST_F(FormulaField, chainsMayBeLong)
{
    report.formula(u"F0", u"1");
    constexpr int length = 3000;
    for (int i = 1; i <= length; ++i) {
        KTString name;
        name.formatInt32s(i);
        KTString before;
        before.formatInt32s(i - 1);
        report.formula(u"F" + name, u"{@F" + before + u"} + 1");
    }
    RDFormulaFieldDefinition& last = *report.fields().findFormulaFieldByName(u"f3000");
    RDFieldUse<> use(&last);
    EXPECT_TRUE(last.isConstant());
    RDFieldVisit visit;
    last.visitFields(visit);
    EXPECT_EQ(visit.fields.size(), length + 1U);
    RDFormulaFieldDefinition& first = *report.fields().findFormulaFieldByName(u"F0");
    first.setFormulaText(u"{Orders.Amount}", FLSyntax::vortane);
    ASSERT_TRUE(first.check().succeeded());
    EXPECT_TRUE(last.isRecurring());

    // Others have ten times as many, so a small stack must do.
    onSmallStack([&] { use.set(nullptr); });
    EXPECT_FALSE(first.isUsed());
}

// Unused formulas are known without code until something changes that they name, however far behind others.
TEST_F(FormulaField, unusedOnesFollowWhatTheyName)
{
    RDFormulaFieldDefinition& first = report.formula(u"F0", u"{Orders.Amount}");
    constexpr int length = 10'000;
    RDFormulaFieldDefinition* last = &first;
    for (int i = 1; i <= length; ++i) {
        const KTString name = u"F" + KTString::fromInteger(i);
        last = &report.formula(name, u"{@" + last->getName() + u"}");
        ASSERT_TRUE(last->check().succeeded());
    }
    RDFormulaFieldDefinition& middle = *report.fields().findFormulaFieldByName(u"F5000");
    auto typeAfter = [&](RDFormulaFieldDefinition& changed, const char16_t* text) {
        onSmallStack([&] { changed.setFormulaText(text, FLSyntax::vortane); });
        return last->check().succeeded() ? last->getValueType() : RDValueType::none;
    };
    EXPECT_EQ(last->getValueType(), RDValueType::number);
    EXPECT_EQ(typeAfter(first, u"'text'"), RDValueType::string);
    EXPECT_EQ(typeAfter(middle, u"Date(2020, 1, 1)"), RDValueType::date);
    EXPECT_EQ(typeAfter(first, u"True"), RDValueType::date);
    EXPECT_EQ(typeAfter(middle, u"{@F10000}"), RDValueType::none);
    EXPECT_EQ(typeAfter(middle, u"{@F0}"), RDValueType::boolean);
    RDFieldDefinition& column = report.databaseField(u"Orders.Amount");
    EXPECT_EQ(typeAfter(first, u"{Orders.Amount}"), RDValueType::number);
    column.setValueType(RDValueType::currency, 8);
    ASSERT_TRUE(last->check().succeeded());
    EXPECT_EQ(last->getValueType(), RDValueType::currency);
    EXPECT_FALSE(column.isUsed());
}

TEST_F(FormulaField, resultsOfOneType)
{
    struct Case {
        const char16_t* text;
        std::int64_t expected; // -1: refused
    };
    for (const Case& one : std::initializer_list<Case> {{u"0", 0}, {u"4", 4}, {u"5", -1}, {u"1.5", -1}, {u"-1", -1},
             {u"DefaultAttribute", 3}, {u"", 3}, {u"DefaultAttribute + 1", 4}}) {
        RDFormulaFieldDefinition& formula =
            report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle, one.text);
        RDFieldUse<> use(&formula);
        std::int64_t value = 3;
        KTCode code = formula.evaluateWhole(report.evaluation(), 0, 4, value);
        EXPECT_EQ(code, one.expected < 0 ? codes::badFormulaResult : success) << KTString(one.text).toUtf8();
        EXPECT_TRUE(one.expected < 0 || value == one.expected) << KTString(one.text).toUtf8();
    }
}

TEST_F(FormulaField, orderValues)
{
    struct Case {
        FLFormulaKind kind;
        const char16_t* text;
        bool isPercentage;
        bool hasSingleOrder;
        double expected; // -1: refused
    } const cases[] = {
        {FLFormulaKind::topNValue, u"5", false, false, 5},
        {FLFormulaKind::topNValue, u"DefaultAttribute + 1", false, false, 2}, // the plain value is 1
        {FLFormulaKind::topNValue, u"0", false, false, -1},
        {FLFormulaKind::topNValue, u"32766", false, false, 32766},
        {FLFormulaKind::topNValue, u"32767", false, false, -1},
        {FLFormulaKind::topNValue, u"100", true, false, 100},
        {FLFormulaKind::topNValue, u"101", true, false, -1},
        {FLFormulaKind::topNValue, u"1.5", false, false, -1},
        {FLFormulaKind::groupSortOrder, u"2", false, false, 2},
        {FLFormulaKind::groupSortOrder, u"2", false, true, -1},
        {FLFormulaKind::groupSortOrder, u"-1", false, false, -1},
    };
    for (const Case& one : cases) {
        RDFormulaFieldDefinition& formula = report.fields().createFormulaField({}, {.kind = one.kind});
        formula.setFormulaText(one.text, FLSyntax::vortane);
        RDFieldUse<> use(&formula);
        double value = 100;
        KTCode code = formula.evaluateOrderValue(report.evaluation(), {one.isPercentage, one.hasSingleOrder}, value);
        EXPECT_EQ(code, one.expected < 0 ? codes::orderFormulaResultInvalid : success) << KTString(one.text).toUtf8();
        EXPECT_TRUE(one.expected < 0 || value == one.expected * 100) << KTString(one.text).toUtf8();
    }
}

// Subreports and pages that may be skipped must know, also of a report that was just opened.
TEST_F(FormulaField, tellsOfSharedVariables)
{
    struct Case {
        const char16_t* text;
        bool isSpecial;
        bool isShared;
    } const cases[] = {
        {u"shared numberVar x := 1", true, true},
        {u"whilePrintingRecords; numberVar y := 1", true, false},
        {u"local numberVar z := 1", false, false},
    };
    for (const Case& one : cases) {
        RDFormulaFieldDefinition& formula = report.formula(one.text, one.text);
        RDFieldUse<> use(&formula);
        RDFormulaFieldDefinition loaded(&report.fields(), {}, {});
        reload(report, formula, loaded);
        for (const RDFieldDefinition* field : {&formula, &loaded}) {
            EXPECT_EQ(field->hasPrintTimeSpecialDependency(), one.isSpecial) << KTString(one.text).toUtf8();
            EXPECT_EQ(field->hasSecondarySpecialDependency(), one.isShared) << KTString(one.text).toUtf8();
        }
    }
}

// Formulas of formats live by those who use them.
TEST_F(FormulaField, conditionsGoWithTheirLastUser)
{
    RDFormulaFieldDefinition& formula =
        report.condition(RDFormattingKind::leftLineStyle, RDResultKind::lineStyle, u"1");
    EXPECT_EQ(formula.getName(), u"Left_Line_Style");
    RDFormulaFieldDefinition* copy = RDFormulaFieldDefinition::clone(&formula);
    EXPECT_EQ(copy->getText(), formula.getText());
    EXPECT_EQ(report.fields().getFields(RDFieldKind::formula).size(), 2U);
    {
        RDFieldUse<> use(&formula);
        RDFieldHold<> hold(copy);
    }
    EXPECT_EQ(report.fields().getFields(RDFieldKind::formula).size(), 0U);
    EXPECT_TRUE(report.hints.empty());
}

TEST_F(FormulaField, comesBackFromItsRecord)
{
    RDFormulaFieldDefinition& formula = report.formula(u"Double", u"{Orders.Amount} * 2");
    formula.setFormulaOption(1);
    RDFieldUse<> use(&formula);
    TestArchive archive(report);
    ASSERT_TRUE(formula.store(archive.toWrite()).succeeded());
    RDFormulaFieldDefinition loaded(&report.fields(), {}, {});
    ASSERT_TRUE(loaded.load(archive.toRead()).succeeded());
    EXPECT_TRUE(loaded.isRecurring());
    EXPECT_FALSE(RDFormulaFieldDefinition::formulasDiffer(&loaded, &formula));
    EXPECT_FALSE(loaded.isCompiled());
    loadDamaged(report, archive.getContent(), [this](KTRecordArchive& damaged) {
        RDFormulaFieldDefinition any(&report.fields(), {}, {});
        (void)any.load(damaged);
    });
}

// --- Custom functions

// What is told about an argument stays with it as long as it keeps its name, or its place and type.
TEST_F(FormulaField, functionsKeepWhatIsToldAboutTheirArguments)
{
    RDCustomFunctionFieldDefinition& function = report.fields().getOrCreateCustomFunctionField(u"F");
    function.setFormulaText(u"Function (numberVar a, stringVar b) b", FLSyntax::vortane);
    function.setInfo({.arguments = {{u"first", {u"1"}}, {u"second", {}}}});
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        {u"Function (stringVar b, numberVar A) b", u"b second, A first, "},
        {u"Function (stringVar c, numberVar a) c", u"c second, a first, "},
        {u"Function (stringVar c, numberVar a, numberVar x) c", u"c second, a first, x , "},
        {u"Function (dateVar d, numberVar a) a", u"d , a first, "},
        {u"Function (numberVar e, numberVar a, numberVar x) a", u"e , a first, x , "},
    };
    for (const auto& [text, expected] : cases) {
        function.setFormulaText(text, FLSyntax::vortane);
        ASSERT_NE(function.getPrototype(), nullptr) << KTString(text).toUtf8();
        KTString told;
        for (const RDCustomFunctionArgumentInfo& argument : function.getArguments())
            told += argument.name + u" " + argument.description + u", ";
        EXPECT_EQ(told, expected);
        EXPECT_EQ(function.getInfo().arguments.size(), function.getArguments().size());
    }
    KTString before = function.dump();
    function.copyFrom(function);
    EXPECT_EQ(function.dump(), before);
}

TEST_F(FormulaField, followsTheFunctionsThatItCalls)
{
    RDCustomFunctionFieldDefinition& inner = report.fields().getOrCreateCustomFunctionField(u"Inner");
    inner.setFormulaText(u"Function () \"a\"", FLSyntax::vortane);
    RDCustomFunctionFieldDefinition& outer = report.fields().getOrCreateCustomFunctionField(u"Outer");
    outer.setFormulaText(u"Function () Inner() & \"b\"", FLSyntax::vortane);
    RDFormulaFieldDefinition& formula = report.formula(u"F", u"Length(Outer())");
    RDFieldUse<> use(&formula);
    EXPECT_EQ(valueOf(formula), 2);
    inner.setFormulaText(u"Function () \"aaa\"", FLSyntax::vortane);
    EXPECT_FALSE(formula.hasCode());
    ASSERT_TRUE(inner.check().succeeded());
    EXPECT_EQ(valueOf(formula), 4);
    outer.setFormulaText(u"Function (numberVar x) \"c\"", FLSyntax::vortane);
    ASSERT_TRUE(outer.check().succeeded());
    EXPECT_FALSE(formula.hasCode()); // it gives no argument
}
