#include "automation/Model.h"
#include "messages/automation.h"

using namespace plat;

using Fields = ModelTest;

TEST_F(Fields, aFormulaTellsItsFaultAndIsKeptWhileInUse)
{
    const Late formula = addFormula(u"twice", u"{orders.amount} * ");
    VariantBool isSound = true;
    Bstr fault;
    formula(u"Check", Variant::reference(isSound), Variant::reference(fault));
    EXPECT_FALSE(isSound);
    EXPECT_FALSE(fault.view().empty());

    formula.put(u"Text", u"{orders.amount} * 2");
    const Late object = addField(u"{@twice}");
    EXPECT_TRUE(object(u"Field").is(formula));
    EXPECT_EQ(listValues(details(), formula), "20 40 160 80 ");
    EXPECT_EQ(report(u"FormulaFields").tryCall(u"Delete", u"twice"), resultOf(codes::fieldIsInUse));
    details()(u"DeleteObject", object);
    report(u"DiscardSavedData");
    report(u"FormulaFields")(u"Delete", u"twice");
    EXPECT_EQ(formula.tryCall(u"Text"), E_POINTER);
}

TEST_F(Fields, haveNoNextValueOnTheLastRecord)
{
    const Late name = section(u"GH1")(u"AddFieldObject", u"GroupName ({orders.customer})", 0, 0)(u"Field");
    const Late number = details()(u"AddSpecialVarFieldObject", +vxSVTRecordNumber, 0, 0)(u"Field");
    std::string values;
    const FormatEvent event(details(), [&](const Late&) {
        for (const Late& field : {name, number})
            values += field(u"NextValue").getType() == vt::empty ? "- " : field(u"NextValue").string() + " ";
    });
    countPages();
    EXPECT_THAT(values, testing::EndsWith("2.00 4 - - "));
}

TEST_F(Fields, fieldsOfAnotherReportAreRefused)
{
    const Late foreign = application(u"NewReport");
    EXPECT_EQ(
        details().tryCall(u"AddFieldObject", foreign(u"FormulaFields")(u"Add", u"one", u"1"), 0, 0), E_INVALIDARG);
}

TEST_F(Fields, aPercentageIsReadBackAsPartAndWhole)
{
    const Late summaries = report(u"SummaryFields");
    const Late share = summaries(u"Add", 1, summaries(u"Add", 1, u"{orders.amount}", +vxSTSum), +vxSTDPercentage, 0);
    EXPECT_EQ(share(u"SummaryType").number(), vxSTDPercentage);
    EXPECT_TRUE(share(u"SummarizedField")(u"FooterArea").is(area(u"GF")));
    EXPECT_TRUE(share(u"SecondarySummarizedField")(u"FooterArea").is(area(u"RF")));
    share(u"SetSecondarySummarizedField", share(u"SecondarySummarizedField"));

    const Late object = section(u"GF")(u"AddFieldObject", share, 0, 0);
    EXPECT_THAT(listValues(section(u"GF"), object), testing::MatchesRegex("73.33[0-9]* 26.66[0-9]* "));
}

TEST_F(Fields, askingForASummaryNeverEndsIt)
{
    const Late summaries = report(u"SummaryFields");
    const Late sum = summaries(u"Add", 0, u"{orders.amount}", +vxSTSum);
    EXPECT_TRUE(failed(details().tryCall(u"AddBlobFieldObject", sum(u"Name"), 0, 0)));
    EXPECT_EQ(summaries(u"Count").number(), 1);
    summaries(u"Delete", sum(u"Name"));
    EXPECT_EQ(summaries(u"Count").number(), 0);
    EXPECT_EQ(sum.tryCall(u"Name"), E_POINTER);

    // One that was shown before is as good as new.
    const Late shown = section(u"RF")(u"AddSummaryFieldObject", u"{orders.amount}", +vxSTSum, 0, 0);
    countPages();
    section(u"RF")(u"DeleteObject", shown);
    EXPECT_EQ(summaries(u"Count").number(), 0);
    summaries(u"Add", 0, u"{orders.amount}", +vxSTSum);
    EXPECT_EQ(summaries(u"Count").number(), 1);
    report(u"DiscardSavedData");
    EXPECT_EQ(countPages(), 1);
    EXPECT_EQ(summaries(u"Count").number(), 1);
}

TEST_F(Fields, haveNamesThatFormulasCanWrite)
{
    for (const char16_t* name : {u"a}b", u"a\nb"}) {
        EXPECT_EQ(report(u"FormulaFields").tryCall(u"Add", name, u"1"), resultOf(codes::invalidName));
        EXPECT_EQ(report(u"ParameterFields").tryCall(u"Add", name, +vxNumberField), resultOf(codes::invalidName));
        EXPECT_EQ(report(u"RunningTotalFields").tryCall(u"Add", name), resultOf(codes::invalidName));
        EXPECT_EQ(report(u"SQLExpressionFields").tryCall(u"Add", name, u"1"), resultOf(codes::invalidName));
    }
}

TEST_F(Fields, aRunningTotalFollowsItsConditions)
{
    const Late total = report(u"RunningTotalFields")(u"Add", u"total");
    total.put(u"SummaryType", +vxSTCount);
    total(u"SetSummarizedField", u"{orders.amount}");
    addField(u"{#total}");
    EXPECT_EQ(listValues(details(), total), "1 2 3 4 ");

    total.put(u"SummaryType", +vxSTSum);
    total.put(u"ResetGroupNumber", 1);
    total.put(u"EvaluateConditionFormula", u"{orders.id} <> 2");
    EXPECT_EQ(listValues(details(), total), "10 10 90 40 ");
    EXPECT_EQ(total.tryCall(u"ResetConditionField"), resultOf(codes::runningTotalConditionMismatch));
}

TEST_F(Fields, recordsFollowTheSortFields)
{
    const Late amount = addField(u"{orders.amount}");
    report(u"RecordSortFields")(u"Add", column(3), +vxDescendingOrder);
    EXPECT_EQ(listValues(details(), amount), "80 20 10 40 ");
    report(u"RecordSortFields")[1].put(u"SortDirection", +vxAscendingOrder);
    EXPECT_EQ(listValues(details(), amount), "10 20 80 40 ");
    report(u"RecordSortFields")(u"Add", column(3), +vxDescendingOrder); // behind the entry that counts
    EXPECT_EQ(listValues(details(), amount), "10 20 80 40 ");
}

TEST_F(Fields, whatIsComputedWhilePrintingIsRefusedWhereItIsNeededBefore)
{
    const Late formula = addFormula(u"late", u"Sum({orders.amount})");
    addField(u"{@late}");
    const Late sorts = report(u"RecordSortFields");
    const Late totals = report(u"SummaryFields");
    const Late sum = totals(u"Add", 0, u"{orders.amount}", +vxSTSum);
    const Late running = report(u"RunningTotalFields")(u"Add", u"running");
    const struct {
        Late object;
        const char16_t* member;
        std::vector<Variant> arguments;
    } calls[] = {
        {sorts, u"Add", {formula, +vxAscendingOrder}},
        {sorts, u"Add", {running, +vxAscendingOrder}},
        {totals, u"Add", {0, formula, +vxSTSum}},
        {section(u"RF"), u"AddSummaryFieldObject", {formula, +vxSTSum, 0, 0}},
        {section(u"RF"), u"AddSummaryFieldObject", {u"{orders.id}", +vxSTDWeightedAvg, 0, 0, formula}},
        {sum, u"SetSummarizedField", {formula}},
    };
    for (const auto& [object, member, arguments] : calls) {
        const Late::Outcome outcome = object.invoke(member, CallKind::method, arguments);
        EXPECT_EQ(outcome.result, E_INVALIDARG);
        EXPECT_THAT(outcome.error, testing::ContainsRegex("\\{(@late|#running)\\} is computed while"));
    }

    // A text that comes later fails the run. A stored report may sort by such a formula, and then keeps its order.
    formula.put(u"Text", u"{orders.amount}");
    sorts(u"Add", formula, +vxAscendingOrder);
    section(u"RF")(u"AddSummaryFieldObject", formula, +vxSTSum, 0, 0);
    formula.put(u"Text", u"PageNumber");
    EXPECT_THAT(report.invoke(u"ReadRecords", CallKind::method, {}).error, testing::HasSubstr("{@late}"));
    formula.put(u"Text", u"{orders.amount}");
    EXPECT_EQ(countRecords(), 4);
}

TEST_F(Fields, currentValuesChooseTheRecordsAndLeaveTheDefaultsAlone)
{
    addField(u"{orders.amount}");
    const Late amounts = addParameter(u"amounts", vxNumberField);
    amounts.put(u"EnableMultipleValues", true);
    amounts.put(u"DiscreteOrRangeKind", +vxDiscreteAndRangeValue);
    amounts(u"AddDefaultValue", 1.0);
    amounts(u"SetCurrentValue", 10.0);
    report.put(u"RecordSelectionFormula", u"{orders.amount} = {?amounts}");
    EXPECT_EQ(countRecords(), 1);
    EXPECT_EQ(amounts(u"GetNthDefaultValue", 1).number(), 1);

    amounts(u"AddCurrentRange", 40.0, 80.0, vxRangeIncludeLowerBound | vxRangeIncludeUpperBound);
    EXPECT_EQ(countRecords(), 3);
    Variant low, high;
    std::int32_t bounds = 0;
    amounts(u"GetNthCurrentRange", 2, Variant::reference(low), Variant::reference(high), Variant::reference(bounds));
    EXPECT_EQ(Late(low).number(), 40);
    EXPECT_EQ(bounds, vxRangeIncludeLowerBound | vxRangeIncludeUpperBound);
    EXPECT_EQ(amounts.tryCall(u"AddCurrentValue", 10.0), resultOf(codes::parameterValueExists));
    amounts(u"SetCurrentValue", 20.0);
    EXPECT_EQ(countRecords(), 1);
}

TEST_F(Fields, aRefusedValueLeavesTheParameterAsItWas)
{
    const Late day = addParameter(u"day", vxDateField);
    day.put(u"MinimumValue", VariantDate {40000});
    EXPECT_TRUE(day(u"EnableRangeLimit").isTrue());
    EXPECT_EQ(day.tryPut(u"MaximumValue", VariantDate {30000}), resultOf(codes::minimumAboveMaximum));

    day(u"SetCurrentValue", VariantDate {41000});
    EXPECT_EQ(day.tryCall(u"SetCurrentValue", VariantDate {39000}), resultOf(codes::parameterOutsideLimit));
    EXPECT_TRUE(failed(day.tryCall(u"SetCurrentValue", u"no number", +vxNumberField)));
    EXPECT_EQ(day(u"ValueType").number(), vxDateField);
    EXPECT_EQ(day(u"CurrentValue").number(), 41000);
}

TEST_F(Fields, haveTheirValuesInTheEventsOfASubreportToo)
{
    const Late object = addSubreport();
    object(u"Links")(u"Add", u"{orders.customer}", u"{customers.id}");
    const Late amount = addField(u"{orders.amount}")(u"Field");
    const Late total = report(u"RunningTotalFields")(u"Add", u"passed");
    total(u"SetSummarizedField", u"{orders.amount}");
    addField(u"{#passed}").put(u"Left", 3000);
    const Late inner = object(u"OpenSubreport")(u"Sections")[u"D"];
    const Late name = inner(u"ReportObjects")[1](u"Field");
    std::set<std::string> seen;
    const FormatEvent event(inner, [&](const Late&) {
        seen.insert(name(u"Value").string() + " " + amount(u"Value").string() + " " + total(u"Value").string()
            + " after " + total(u"PreviousValue").string());
    });
    print();
    EXPECT_THAT(seen, testing::ElementsAre("Ames 80 110 after 30", "Bode 40 150 after 110"));
}
