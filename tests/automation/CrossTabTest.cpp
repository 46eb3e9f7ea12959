/*
 * Checks a cross-tab through its automation objects: where it may stand, how its row, column and
 * summary fields are added and removed, and what a chart on it accepts. The fixture puts one
 * cross-tab in the report footer and adds formulas of several types for the tests to group or
 * summarise by. Objects for groups stand for positions, so they show another field or go out of
 * range when a group before them is deleted. Settings that depend on the field's type are adjusted
 * when the field changes.
 */
#include "automation/Model.h"
#include "messages/automation.h"
#include "messages/gridpages.h"
#include "platform/com/SafeArray.h"

namespace {

class CrossTabModel : public ModelTest {
protected:
    CrossTabModel()
    {
        addFormula(u"day", u"DateTime(2026, 1, {orders.id})");
        addFormula(u"date", u"Date(2026, 1, {orders.id})");
        addFormula(u"word", u"ToText({orders.id})");
        addFormula(u"late", u"WhilePrintingRecords; 1");
    }

    // Members are initialised before the constructor's body runs, so the cross-tab exists before
    // the formulas are added.
    Late crossTab = section(u"RF")(u"AddCrossTabObject", 100, 200);
    Late rows = crossTab(u"RowGroups");
    Late summaries = crossTab(u"SummaryFields");
};

TEST_F(CrossTabModel, standsOnlyInTheSectionsOfTheReportAndItsGroups)
{
    EXPECT_EQ(crossTab(u"Kind").number(), vxCrossTabObject);
    EXPECT_EQ(crossTab(u"Top").number(), 200);
    EXPECT_EQ(section(u"GH").tryCall(u"AddCrossTabObject", 0, 0), plat::S_OK);
    for (const char16_t* code : {u"D", u"PH", u"PF"})
        EXPECT_EQ(section(code).tryCall(u"AddCrossTabObject", 0, 0), resultOf(codes::invalidSection));
    // The fixture made one cross-tab and the group header took a second, so counting from 2 to 254
    // adds 253 and reaches the limit of 255.
    for (int count = 2; count < 255; ++count)
        section(u"RF")(u"AddCrossTabObject", 0, 0);
    const Late::Outcome refused = section(u"RF").invoke(u"AddCrossTabObject", CallKind::method, {0, 0});
    EXPECT_EQ(refused.result, plat::E_OUTOFMEMORY);
    EXPECT_EQ(refused.error, "A report holds no more than 255 cross-tabs.");
}

TEST_F(CrossTabModel, groupsArePositionsAndMakeTheSectionGrow)
{
    summaries(u"Add", u"{orders.amount}");
    const Late first = rows(u"Add", u"{orders.customer}");
    const Late second = rows(u"Add", column(1));
    rows(u"Add", u"{@word}");
    EXPECT_GE(section(u"RF")(u"Height").number(), 200 + crossTab(u"Height").number());
    EXPECT_EQ(rows.tryCall(u"Add", u"{@late}"), plat::E_INVALIDARG);
    EXPECT_EQ(rows.tryCall(u"Item", 4), plat::DISP_E_BADINDEX);

    // Position 1 now holds what was second, so first shows column 1. After the next deletion only
    // one group is left, and second, at position 2, is out of range.
    rows(u"Delete", 1);
    EXPECT_TRUE(first(u"Field").is(column(1)));
    rows(u"Delete", 1);
    EXPECT_EQ(second.tryCall(u"Field"), plat::DISP_E_BADINDEX);
    EXPECT_EQ(crossTab(u"ColumnGroups")(u"Count").number(), 0);

    section(u"RF")(u"DeleteObject", crossTab);
    // Objects of a deleted cross-tab refuse with E_POINTER, yet the summary fields still answer
    // with a count of 0.
    EXPECT_EQ(first.tryCall(u"Field"), plat::E_POINTER);
    EXPECT_EQ(rows.tryCall(u"Count"), plat::E_POINTER);
    EXPECT_EQ(summaries(u"Count").number(), 0);
}

TEST_F(CrossTabModel, aConditionMustSuitTheField)
{
    const Late group = rows(u"Add", u"{@day}");
    EXPECT_EQ(group.tryPut(u"Condition", +vxGCToYes), plat::E_INVALIDARG);
    group.put(u"Condition", +vxGCMonthly);
    group.put(u"Field", u"{@date}");
    EXPECT_EQ(group(u"Condition").number(), vxGCMonthly);
    group.put(u"Field", u"{@day}");
    group.put(u"Condition", +vxGCByHour);
    // A date has no hours, so grouping by hour becomes daily, while monthly suited both types and
    // was kept. For text the condition is 0, and putting another is accepted without effect.
    group.put(u"Field", u"{@date}");
    EXPECT_EQ(group(u"Condition").number(), vxGCDaily);
    group.put(u"Field", u"{@word}");
    group.put(u"Condition", +vxGCByHour);
    EXPECT_EQ(group(u"Condition").number(), 0);
}

TEST_F(CrossTabModel, specifiedGroupsNeedTheirOrder)
{
    const Late group = rows(u"Add", u"{orders.amount}");
    EXPECT_EQ(group.tryPut(u"SortDirection", +vxOriginalOrder), plat::E_INVALIDARG);
    EXPECT_EQ(group.tryCall(u"SpecifiedGroups"), resultOf(codes::notSpecifiedOrder));
    group.put(u"SortDirection", +vxSpecifiedOrder);
    // Names and conditions alternate in the array: "none" with an empty condition, then "small"
    // with its formula. Of these two pairs, one is left after reopening.
    auto array = plat::SafeArray::of<plat::Bstr>(2, 2);
    std::ranges::copy(std::array<std::u16string_view, 4> {u"none", u"", u"small", u"{orders.amount} < 30"},
        array.getIf<plat::Bstr>()->begin());
    group.put(u"SpecifiedGroups", array);
    reopen();
    const Late again = section(u"RF")(u"ReportObjects")[1](u"RowGroups")[1];
    EXPECT_EQ(again(u"SpecifiedGroups").getArray()->getDimensions()[1].count, 1u);

    // Element 3 is the second pair's condition. It is accepted here but divides by zero for the
    // order with id 1, so the fault appears only in the export.
    array.getIf<plat::Bstr>()->begin()[3] = u"1 / ({orders.id} - 1) > 0";
    again.put(u"SpecifiedGroups", array);
    EXPECT_THAT(exportPdf(report, folder / "out.pdf"), testing::HasSubstr("Formula 'SpecifiedGroups': 1 / ("));
}

TEST_F(CrossTabModel, numbersAreSummedAndOtherValuesCounted)
{
    summaries(u"Add", u"{orders.amount}");
    summaries(u"Add", u"{@word}");
    EXPECT_EQ(summaries.tryCall(u"Add", u"{@late}"), resultOf(codes::invalidFieldName));
    EXPECT_EQ(summaries[1](u"SummaryType").number(), vxSTSum);
    EXPECT_TRUE(summaries[1](u"ForCrossTab").isTrue());
    summaries(u"Delete", 1);
    EXPECT_EQ(summaries[1](u"SummaryType").number(), vxSTCount);
    EXPECT_EQ(summaries.tryCall(u"Delete", 2), plat::DISP_E_BADINDEX);
}

TEST_F(CrossTabModel, aChartOnItIsDividedByItsOutermostGroups)
{
    rows(u"Add", u"{orders.customer}");
    rows(u"Add", u"{@word}");
    crossTab(u"ColumnGroups")(u"Add", u"{@date}");
    summaries(u"Add", u"{orders.amount}");
    const Late chart = section(u"RH")(u"AddGraphObject", +vxCrossTabGraph, 0, 0, crossTab);
    const Late fields = chart(u"ConditionFields");
    // Passing the count as index deletes the last field each time, so that no inner group is left
    // without the one around it.
    while (fields(u"Count").number() > 0)
        fields(u"Delete", fields(u"Count"));
    EXPECT_EQ(chart(u"SummaryFields").tryCall(u"Add", u"{orders.id}"), resultOf(codes::invalidGraphType));
    // The word is the inner row group and can't come first. For the same reason the customer can't
    // be deleted below while the word still follows it.
    EXPECT_EQ(fields.tryCall(u"Add", u"{@word}"), resultOf(codes::invalidCrossTabField));

    fields(u"Add", u"{orders.customer}");
    fields(u"Add", u"{@word}");
    // After the customer may come either the next row group or the outermost column group, but not
    // both: the date fits once the word is gone.
    EXPECT_EQ(fields.tryCall(u"Add", u"{@date}"), plat::E_INVALIDARG);
    EXPECT_EQ(fields.tryCall(u"Delete", 1), resultOf(codes::invalidCrossTabField));
    // Names must match in case here, so the same field in capitals isn't found.
    EXPECT_EQ(fields.tryCall(u"Delete", u"{@WORD}"), plat::E_INVALIDARG);
    fields(u"Delete", u"{@word}");
    fields(u"Add", u"{@date}");
    EXPECT_EQ(fields[2](u"Name").string(), "{@date}");
}

TEST_F(CrossTabModel, refusesOtherFormulasAndChangesWhileItIsPrinted)
{
    putFormula(crossTab, u"ToolTipText", u"'tip'");
    // The number 65 reaches the same formula that was put by the name ToolTipText.
    EXPECT_EQ(crossTab(u"ConditionFormula", 65).string(), "'tip'");
    EXPECT_EQ(crossTab.tryCall(u"ConditionFormula", u"KeepTogether"), plat::E_INVALIDARG);

    const Late group = rows(u"Add", u"{orders.customer}");
    std::vector<HResult> results;
    const FormatEvent event(section(u"RF"), [&](const Late&) {
        // The results are only collected here and compared after the run. If the event never
        // fired, the list would be empty and the comparison would fail.
        results = {crossTab.tryPut(u"EnableShowGrid", false), crossTab.tryPut(u"EnableRepeatRowLabels", true),
            rows.tryCall(u"Delete", 1), group.tryPut(u"BackColor", 5), summaries.tryCall(u"Add", u"{orders.id}")};
    });
    countPages();
    EXPECT_EQ(results, std::vector<HResult>(5, plat::E_ACCESSDENIED));
}

} // namespace
