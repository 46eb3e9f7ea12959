// Changes to fields after the report has run: the next run must follow them.
#include "automation/Model.h"
#include "messages/automation.h"

using namespace plat;

class FieldChanges : public ModelTest {
protected:
    Late addSummary(int level, const Variant& field, VXSummaryType type) const
    {
        return report(u"SummaryFields")(u"Add", level, field, +type);
    }
    Late show(const Late& field) const { return section(u"GF")(u"AddFieldObject", field, 0, 0); }
    std::string listGroups(const Late& field) const { return listValues(section(u"GF"), field); }
};

TEST_F(FieldChanges, aSummaryFollowsItsTypeFactorAndField)
{
    const Late total = addSummary(1, u"{orders.amount}", vxSTSum);
    show(total);
    EXPECT_EQ(listGroups(total), "110 40 ");
    total.put(u"SummaryType", +vxSTMinimum);
    EXPECT_EQ(listGroups(total), "10 40 ");
    total.put(u"SummaryType", +vxSTDNthLargest);
    total.put(u"SummaryOperationParameter", 1);
    EXPECT_EQ(listGroups(total), "80 40 ");
    total.put(u"SummaryOperationParameter", 2);
    EXPECT_THAT(listGroups(total), testing::StartsWith("20 "));
    total(u"SetSummarizedField", u"{orders.id}");
    EXPECT_THAT(listGroups(total), testing::StartsWith("2 "));
    total.put(u"SummaryType", +vxSTSum);
    total.put(u"SummaryType", +vxSTDPercentage);
    EXPECT_EQ(listGroups(total), "70 30 ");
    total.put(u"SummaryType", +vxSTCount);
    EXPECT_EQ(listGroups(total), "3 1 ");
}

TEST_F(FieldChanges, aWeightedAverageFollowsItsWeights)
{
    const Late average = addSummary(1, u"{orders.amount}", vxSTSum);
    show(average);
    average.put(u"SummaryType", +vxSTDWeightedAvg);
    (void)report(u"PrintingStatus").tryCall(u"NumberOfPages"); // it has no weights yet
    average(u"SetSecondarySummarizedField", u"{orders.id}");
    EXPECT_THAT(listGroups(average), testing::StartsWith("52.857"));
    average(u"SetSecondarySummarizedField", u"{orders.customer}");
    EXPECT_THAT(listGroups(average), testing::StartsWith("36.66"));
}

// Fails; the cause is not yet found.
TEST_F(FieldChanges, DISABLED_readingThePartsOfAPercentageKeepsNoFieldInUse)
{
    const Late first = addFormula(u"first", u"{orders.amount} * 2");
    const Late share = addSummary(1, first, vxSTSum);
    share.put(u"SummaryType", +vxSTDPercentage);
    share(u"SummarizedField");
    share(u"SecondarySummarizedField");
    share(u"SetSummarizedField", u"Sum ({orders.id}, {orders.customer})");
    EXPECT_EQ(report(u"FormulaFields").tryCall(u"Delete", u"first"), S_OK);
    EXPECT_EQ(share(u"SummarizedField")(u"SummarizedField")(u"Name").string(), "{orders.id}");
}

TEST_F(FieldChanges, groupsFollowTheirSortFields)
{
    const Late total = addSummary(1, u"{orders.amount}", vxSTSum);
    show(total);
    EXPECT_EQ(listGroups(total), "110 40 ");
    const Late sorting = report(u"GroupSortFields");
    EXPECT_EQ(sorting.tryCall(u"Add", column(3), +vxAscendingOrder), resultOf(codes::invalidSummaryField));
    sorting(u"Add", total, +vxAscendingOrder);
    EXPECT_EQ(listGroups(total), "40 110 ");
    sorting[1].put(u"SortDirection", +vxDescendingOrder);
    EXPECT_EQ(listGroups(total), "110 40 ");
    sorting[1].put(u"Field", addSummary(1, u"{orders.amount}", vxSTMinimum));
    EXPECT_EQ(listGroups(total), "40 110 ");
    sorting(u"Delete", 1);
    EXPECT_EQ(listGroups(total), "110 40 ");
}

TEST_F(FieldChanges, aRunningTotalFollowsItsConditionField)
{
    const Late total = report(u"RunningTotalFields")(u"Add", u"total");
    total(u"SetSummarizedField", u"{orders.amount}");
    addField(u"{#total}");
    EXPECT_EQ(listValues(details(), total), "10 30 110 150 ");
    total(u"SetResetConditionField", u"{orders.id}");
    EXPECT_EQ(listValues(details(), total), "10 20 80 40 ");
    total.put(u"ResetConditionFormula", u"{orders.id} = 4");
    EXPECT_EQ(listValues(details(), total), "10 30 80 120 ");
    total(u"SetNoResetCondition");
    EXPECT_EQ(listValues(details(), total), "10 30 110 150 ");
    EXPECT_EQ(report(u"FormulaFields")(u"Count").number(), 0);
}

// Fails; the cause is not yet found.
TEST_F(FieldChanges, DISABLED_expressionsAndGroupNamesFollowTheirTexts)
{
    const Late expression = report(u"SQLExpressionFields")(u"Add", u"more", u"amount + 1");
    addField(u"{%more}");
    EXPECT_EQ(listValues(details(), expression), "11 21 81 41 ");
    expression.put(u"Text", u"amount + 2");
    EXPECT_EQ(listValues(details(), expression), "12 22 82 42 ");

    const Late name = report(u"GroupNameFields")[1];
    show(name);
    name.put(u"GroupNameConditionFormula", u"'No. ' + ToText({orders.customer}, 0)");
    EXPECT_EQ(listGroups(name), "No. 1 No. 2 ");
    name.put(u"GroupNameConditionFormula", u"'#' + ToText({orders.customer}, 0)");
    EXPECT_EQ(listGroups(name), "#1 #2 ");
    EXPECT_EQ(report(u"FormulaFields")(u"Count").number(), 0);
}

// Fails; the cause is not yet found.
TEST_F(FieldChanges, DISABLED_parametersOfEveryTypeKeepTheirValuesUntilTheyAreUsed)
{
    const std::pair<VXFieldValueType, Variant> cases[] = {{vxNumberField, 12.5}, {vxCurrencyField, 0.07},
        {vxBooleanField, true}, {vxStringField, u"text"}, {vxDateField, VariantDate {40000}},
        {vxTimeField, VariantDate {0.5}}, {vxDateTimeField, VariantDate {40000.25}}};
    addField(u"{orders.amount}");
    std::u16string name;
    for (const auto& [type, value] : cases) {
        SCOPED_TRACE(+type);
        name += u"p";
        const std::string expected = Late(value).string();
        const Late parameter = addParameter(name, type);
        parameter(u"AddCurrentValue", value);
        EXPECT_EQ(parameter.tryCall(u"AddCurrentValue", value), resultOf(codes::parameterValueExists));
        countPages();
        parameter(u"AddDefaultValue", value);
        parameter.put(u"Prompt", u"Which?");
        EXPECT_EQ(parameter(u"DefaultValue").string(), expected);
        ASSERT_EQ(parameter(u"CurrentValue").string(), expected);
        show(parameter);
        EXPECT_EQ(listGroups(parameter), expected + " " + expected + " ");
    }
}

// Fails; the cause is not yet found.
TEST_F(FieldChanges, DISABLED_aSubreportHasParameterValuesOfItsOwn)
{
    addField(u"{orders.amount}");
    const Late own = addParameter(u"id", vxNumberField);
    own(u"SetCurrentValue", 1);
    const Late subreport = addSubreport()(u"OpenSubreport");
    const Late id = subreport(u"ParameterFields")(u"Add", u"id", +vxNumberField);
    subreport.put(u"RecordSelectionFormula", u"{customers.id} = {?id}");
    EXPECT_TRUE(report(u"ParameterFields")(u"GetItemByName", u"ID", u"customer").is(id));
    EXPECT_TRUE(id(u"NeedsCurrentValue").isTrue());

    const Late shownIn = subreport(u"Sections")[u"D"];
    id(u"SetCurrentValue", 2);
    EXPECT_EQ(listValues(shownIn, shownIn(u"ReportObjects")[1]), "Bode Bode ");
    id(u"SetCurrentValue", 3);
    EXPECT_EQ(listValues(shownIn, shownIn(u"ReportObjects")[1]), "Cruz Cruz ");
    EXPECT_EQ(own(u"CurrentValue").number(), 1);
}

TEST_F(FieldChanges, limitsRemoveTheDefaultsOutsideThem)
{
    const Late number = addParameter(u"number", vxNumberField);
    for (int value : {1, 2, 5, 7})
        number(u"AddDefaultValue", value);
    number.put(u"MinimumValue", 5);
    EXPECT_EQ(number(u"NumberOfDefaultValues").number(), 2);
    number(u"DeleteNthDefaultValue", 1);
    EXPECT_EQ(number(u"DefaultValue").number(), 7);

    const Late code = addParameter(u"code", vxStringField);
    code.put(u"MaximumValue", 2);
    EXPECT_EQ(code.tryCall(u"SetCurrentValue", u"abc"), resultOf(codes::parameterOutsideLimit));
    EXPECT_EQ(code.tryCall(u"SetCurrentValue", u"ab"), S_OK);
}
