// A chart shows the fields that were asked for, or the call refuses them.
#include "automation/charts/ChartTest.h"
#include "interfaces/ChartTypes.h"
#include "messages/automation.h"
#include "messages/chartdefinition.h"
#include "print/analysis/DSAnalysisData.h"
#include "print/datasource/context/DSDataContext.h"

using plat::S_OK;
using testing::HasSubstr;
using testing::Not;

// Builds charts through the calls a host makes and checks which fields they accept, what the
// picture says when fields are missing or too many, and which values come out. The tests put a
// chart into a section, then look for messages in print() or compare the numbers of dumpCharts().
// Unless a test changes the table, the numbers come from six records: East Ash 4 and 6, East Bay
// 20, North Cove 60, West Ash 40 and West Elm 50, with the units 2, 3, 4, 5, 6 and 1.
class ChartFields : public ChartTest {
protected:
    // Empties the report header first, so that dumpCharts() and print() do not mix the new chart
    // with an earlier one there. Handles to charts that stood in this section are of no use
    // afterwards.
    Late newChart(VXGraphDataType type = vxDetailGraph) const
    {
        // The objects behind a deleted one move up, so the first is deleted until none is left.
        while (section(u"RH")(u"ReportObjects")(u"Count").number() > 0)
            section(u"RH")(u"DeleteObject", 1);
        return section(u"RH")(u"AddGraphObject", +type, 0, 0);
    }
    // Makes these calls: "t" puts the type, "c" adds a condition field and "v" a summary field. Returns whether all of
    // them were accepted.
    bool build(const std::string& calls, std::int32_t type) const
    {
        // The lambda takes these from the front. The loops of the test below ask for at most two
        // conditions and four values, which is all that the arrays hold.
        const char16_t* const conditions[] = {u"{sales.region}", u"{sales.town}"};
        const char16_t* const values[] = {u"{sales.amount}", u"{sales.units}", u"{sales.town}", u"{sales.region}"};
        const Late chart = newChart();
        int conditionCount = 0, valueCount = 0;
        // all_of stops at the first refused call, so the later ones are not made. "cvt" adds
        // {sales.region} and {sales.amount} and then puts the type.
        return std::ranges::all_of(calls, [&](char call) {
            const HResult result = call == 't' ? chart.tryPut(u"GraphType", type)
                : call == 'c'                  ? chart(u"ConditionFields").tryCall(u"Add", conditions[conditionCount++])
                                               : chart(u"SummaryFields").tryCall(u"Add", values[valueCount++]);
            // A refusal must come from the fit between type and fields. Another error would
            // otherwise pass for an expected refusal.
            EXPECT_TRUE(result == S_OK || result == resultOf(codes::chartTypeDoesNotFit));
            return result == S_OK;
        });
    }
};

// Compares the rules in chartTypes with what the calls accept, for one or two conditions and one
// to four values.
TEST_F(ChartFields, areCheckedInEveryOrder)
{
    for (const ChartTypeFields& row : chartTypes) {
        // Such a row has no number that could be put as GraphType.
        if (row.constant == noChartConstant)
            continue;
        for (int conditions = 1; conditions <= 2; ++conditions) {
            for (int values = 1; values <= 4; ++values) {
                // With one condition the type limits the number of values. Two conditions need a
                // type that takes both, and then there is room for a single value.
                const bool hasRoom =
                    conditions == 1 ? values <= row.mostValues : row.mostConditions == 2 && values == 1;
                // Too few values count only with one condition. If a type needs two values, "cvt"
                // has room but is not shown, while "cvvt" is.
                const bool isShown = hasRoom && (conditions == 2 || values >= row.fewestValues);
                const std::string fields = std::string(conditions, 'c') + std::string(values, 'v');
                SCOPED_TRACE(std::to_string(row.constant) + " " + fields);
                // The type is put last here, so it is judged with all the fields present and both
                // limits apply.
                EXPECT_EQ(build(fields + "t", row.constant), isShown);
                // These are the orders that sort after the first string. When the type comes
                // before some of the fields, it may be accepted with too few of them, because more
                // can follow. So a refusal is demanded only where there is no room, and then some
                // call in each of these orders has to fail.
                for (std::string calls = fields + "t"; std::ranges::next_permutation(calls).found;)
                    EXPECT_TRUE(hasRoom || !build(calls, row.constant)) << calls;
            }
        }
    }
    // A type may be put on a chart without any fields, and the fields that fit it can follow, even
    // a second condition after the value.
    EXPECT_TRUE(build("tcv", vxRegularPieGraph));
    EXPECT_TRUE(build("tcvc", vxThreeDRegularGraph));
}

// Missing fields are no error of the call that leaves them missing. The chart stays and its
// picture tells what it needs, until the field is added.
TEST_F(ChartFields, thatAreMissingAreNamedOnThePicture)
{
    const Late chart = newChart();
    EXPECT_THAT(print(), HasSubstr("needs a condition field"));
    chart(u"SummaryFields")(u"Add", u"{sales.amount}");
    // Only the condition is named while it is missing. The summary field is already there.
    EXPECT_THAT(print(), AllOf(HasSubstr("needs a condition field"), Not(HasSubstr("summary fields"))));
    chart(u"ConditionFields")(u"Add", u"{sales.town}");
    chart(u"SummaryFields")(u"Add", u"{sales.units}");
    // This type needs two values, which are there by now, so the message below appears only after
    // one of them is deleted.
    chart.put(u"GraphType", +vxXyScatterGraph);
    EXPECT_THAT(print(), Not(HasSubstr("needs")));
    chart(u"SummaryFields")(u"Delete", 1); // a host may be about to add another one
    EXPECT_THAT(print(), HasSubstr("summary fields that this chart needs: 2"));
    chart(u"SummaryFields")(u"Add", u"{sales.amount}");
    EXPECT_THAT(print(), Not(HasSubstr("needs")));
    EXPECT_EQ(chart.tryPut(u"EnableForEachRecord", true), S_OK);

    const Late pie = newChart();
    pie(u"SummaryFields")(u"Add", u"{sales.amount}");
    pie(u"SummaryFields")(u"Add", u"{sales.units}");
    pie.put(u"GraphType", +vxRegularPieGraph);
    // Both values were accepted with the pie as long as it had no condition. Showing each record
    // is what no longer fits, and the property itself refuses it.
    EXPECT_EQ(pie.tryPut(u"EnableForEachRecord", true), resultOf(codes::chartTypeDoesNotFit));
}

// With a point for each record, the condition merely names the points, so there can be only one.
TEST_F(ChartFields, ofEachRecordAreOneNameAndNumbers)
{
    const Late chart = newChart();
    chart.put(u"EnableForEachRecord", true);
    EXPECT_EQ(chart(u"ConditionFields").tryCall(u"Add", u"{sales.town}"), S_OK);
    EXPECT_EQ(chart(u"ConditionFields").tryCall(u"Add", u"{sales.region}"), resultOf(codes::chartTypeDoesNotFit));
    // A text field is accepted as a value, and the picture reports it. The field can then be
    // exchanged in place.
    chart(u"SummaryFields")(u"Add", u"{sales.region}");
    EXPECT_THAT(print(), HasSubstr("A non-numeric summary"));
    chart(u"SummaryFields")[1](u"SetSummarizedField", u"{sales.units}");
    // Ash stands here three times. Records of the same town are not added up.
    EXPECT_EQ(dumpCharts(), "Ash=2 Ash=3 Bay=4 Cove=5 Ash=6 Elm=1");
    EXPECT_THAT(print(), Not(HasSubstr("non-numeric")));
}

// The values are percentages already and the number format adds a percent sign as well, so a sign
// could appear twice or the value be multiplied again.
TEST_F(ChartFields, thatArePercentagesHaveOnePercentSign)
{
    const Late chart = newChart();
    chart(u"ConditionFields")(u"Add", u"{sales.region}");
    chart(u"SummaryFields")(u"Add", u"{sales.amount}");
    chart(u"SummaryFields")[1].put(u"SummaryType", +vxSTDPercentage);
    chart.put(u"DataPoint", +vxShowValue);
    chart.put(u"DataValueNumberFormat", +vxPercentNoDecimal);
    for (const VXGraphType type : {vxSideBySideBarGraph, vxRegularLineGraph, vxRegularPieGraph}) {
        chart.put(u"GraphType", +type);
        // The regions have 30, 60 and 90 of 180, which is 16.7, 33.3 and 50 percent, rounded to
        // whole numbers. The leading space keeps a longer number from matching.
        EXPECT_THAT(print(), AllOf(HasSubstr(" 17%"), HasSubstr(" 33%"), HasSubstr(" 50%"))) << type;
    }
}

// A chart of details summarises by itself, so it refuses a field that is already the total of a
// group. The count shows that the refused field left nothing behind.
TEST_F(ChartFields, ofDetailsAreNoTotals)
{
    const Late chart = newChart();
    EXPECT_EQ(chart(u"SummaryFields").tryCall(u"Add", u"Sum ({sales.amount}, {sales.region})"),
        resultOf(codes::invalidFieldName));
    EXPECT_EQ(chart(u"SummaryFields")(u"Count").number(), 0);
}

// A pie of one level would show the first region alone if the second level came back with its group.
TEST_F(ChartFields, thatWereMissingStayAwayFromATypeWithoutRoom)
{
    const Late chart = newChart(vxGroupGraph);
    chart(u"ConditionFields")(u"Add", u"{sales.region}");
    chart(u"ConditionFields")(u"Add", u"{sales.town}");
    chart(u"SummaryFields")(u"Add", u"Sum ({sales.amount}, {sales.town})");
    // Without the region group, the town is the only level left and the pie has room for it. The
    // group is added again only after the type was put.
    report(u"DeleteGroup", 1);
    chart.put(u"GraphType", +vxRegularPieGraph);
    report(u"AddGroup", std::int16_t {1}, report(u"Database")(u"Tables")[1](u"Fields")[1], +vxGCAnyValue,
        +vxAscendingOrder);
    // The towns are added up over the regions: Ash is 4 + 6 + 40.
    EXPECT_EQ(dumpCharts(), "Ash=50 Bay=20 Cove=60 Elm=50");
}

// The chart has no fields of its own here. It is created while the cross-tab is still empty, and
// each change to the cross-tab must reach its values, its title and its messages.
TEST_F(ChartFields, ofACrossTabFollowItsSummary)
{
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    const Late chart = section(u"RH")(u"AddGraphObject", +vxCrossTabGraph, 0, 0, crossTab);
    EXPECT_THAT(print(), HasSubstr("needs a condition field"));
    crossTab(u"RowGroups")(u"Add", u"{sales.region}");
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    EXPECT_EQ(dumpCharts(), "East=30 North=60 West=90");
    EXPECT_EQ(chart(u"Title").string(), "Sum of amount / region");
    crossTab(u"SummaryFields")(u"Delete", 1);
    EXPECT_THAT(print(), HasSubstr("summary fields that this chart needs: 1"));
    crossTab(u"SummaryFields")(u"Add", u"{sales.units}");
    EXPECT_EQ(dumpCharts(), "East=9 North=5 West=7");
    EXPECT_THAT(print(), HasSubstr("Sum of units / region"));
    crossTab(u"SummaryFields")(u"Delete", 1);
    crossTab(u"SummaryFields")(u"Add", u"{sales.town}");
    // A text field is counted unless another summary is chosen, which gives numbers: three records
    // in East, one in North and two in West. Its maximum is a text again and cannot be drawn.
    EXPECT_EQ(dumpCharts(), "East=3 North=1 West=2");
    crossTab(u"SummaryFields")[1].put(u"SummaryType", +vxSTMaximum);
    EXPECT_THAT(print(), HasSubstr("A non-numeric summary"));
}

// The group that the chart stands in may be another one than that of its values.
TEST_F(ChartFields, ofACrossTabElsewhereNameTheirOwnGroup)
{
    // Each row has the section of the cross-tab, that of the chart and the groups that the titles
    // must name. A cross-tab in the report footer covers all records and names none. One in GF1
    // gives a chart in the report header the first group, one in the report footer the last, and
    // one in GH2 the region around each of the five towns.
    for (const auto& [ofCrossTab, ofChart, names] : {std::tuple {u"RF", u"GH1", ""}, {u"GF1", u"RH", "For East"},
             {u"GF1", u"RF", "For West"}, {u"GF1", u"GH1", "For East For North For West"},
             {u"GF1", u"GH2", "For East For East For North For West For West"}}) {
        const Late crossTab = section(ofCrossTab)(u"AddCrossTabObject", 0, 0);
        crossTab(u"RowGroups")(u"Add", u"{sales.town}");
        crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
        const Late chart = section(ofChart)(u"AddGraphObject", +vxCrossTabGraph, 0, 0, crossTab);
        std::string found;
        std::istringstream words(print());
        // Collects the word after each "For" in the order of printing. This works because the
        // region names are single words.
        for (std::string word; words >> word;) {
            if (word == "For") {
                words >> word;
                found += (found.empty() ? "For " : " For ") + word;
            }
        }
        EXPECT_EQ(found, names) << KTString(ofChart).toUtf8();
        // No record has negative units, so there is no group left that a title could name.
        report.put(u"RecordSelectionFormula", u"{sales.units} < 0");
        EXPECT_THAT(print(), Not(HasSubstr("For"))) << KTString(ofChart).toUtf8();
        report.put(u"RecordSelectionFormula", u"");
        // The chart goes before the cross-tab that it was made from, and both go before the next
        // row is tried.
        section(ofChart)(u"DeleteObject", chart);
        section(ofCrossTab)(u"DeleteObject", crossTab);
    }
}

// The limits apply to the points of the picture and not to the records as such, and a chart above
// them prints a message in place of failing.
TEST_F(ChartFields, thatAreTooManyForThePictureAreNamedOnIt)
{
    // n % 80 gives 80 regions and n / 1000 gives the towns 0 to 66, the last from the single
    // record 66000. That makes 80 * 67 = 5360 points in the grid, while each record as a point
    // makes 66000.
    sales.run("delete from sales; with recursive i(n) as (select 1 union all select n + 1 from i where n < 66000)"
              "insert into sales select n % 80, n / 1000, n, n from i");
    // Keeps the records and the group sections out of the printed text, which would otherwise be
    // huge.
    details().put(u"Suppress", true);
    for (const char16_t* header : {u"GH1", u"GF1", u"GH2", u"GF2"})
        report(u"Areas")[header].put(u"Suppress", true);
    const Late chart = newChart();
    chart(u"ConditionFields")(u"Add", u"{sales.region}");
    chart(u"ConditionFields")(u"Add", u"{sales.town}");
    chart(u"SummaryFields")(u"Add", u"{sales.amount}");
    chart.put(u"GraphType", +vxThreeDRegularGraph);
    EXPECT_THAT(print(), HasSubstr("at most 5000 data points but 5360"));
    chart.put(u"GraphType", +vxRegularLineGraph);
    chart.put(u"EnableForEachRecord", true);
    EXPECT_THAT(print(), HasSubstr("at most 32000 data points but 60000+"));
}

// Each name lists one value for each series, separated by slashes, with nothing between them where
// a group has no such inner group.
TEST_F(ChartFields, haveASeriesForEachInnerGroup)
{
    sales.run("delete from sales; insert into sales values ('A', null, 10, 1), ('A', '', 20, 1), ('B', 'x', 5, 1),"
              "('B', 'y', 7, 1), ('B', 'x', 9, 1)");
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    crossTab(u"RowGroups")(u"Add", u"{sales.region}");
    crossTab(u"RowGroups")(u"Add", u"{sales.town}");
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    crossTab(u"SummaryFields")[1].put(u"SummaryType", +vxSTMaximum);
    const Late ofCrossTab = section(u"RH")(u"AddGraphObject", +vxCrossTabGraph, 0, 0, crossTab);
    ofCrossTab(u"ConditionFields")(u"Add", u"{sales.town}");
    // The series are null, the empty town, x and y, so null and the empty text stay apart. B has
    // the maximum of 5 and 9 for x, and 7 for y.
    EXPECT_EQ(dumpCharts(), "A=10/20// B=//9/7");

    // In the original order of the records, x comes twice.
    const Late chart = newChart();
    chart(u"ConditionFields")(u"Add", u"{sales.region}");
    chart(u"ConditionFields")(u"Add", u"{sales.town}");
    chart(u"SummaryFields")(u"Add", u"{sales.amount}");
    chart(u"SummaryFields")[1].put(u"SummaryType", +vxSTAverage);
    // The 2 is the number of the condition, so only the towns keep the order of the records.
    EXPECT_EQ(chart.invoke(u"ConditionFieldSortOrder", CallKind::put, {2, +vxOriginalOrder}).result, S_OK);
    // Either x gets two series, with 5 and 9 around the 7 of y, or both records of x share one
    // with the average 7. Both results are accepted.
    EXPECT_THAT(dumpCharts(), testing::AnyOf("A=10/20/// B=//5/7/9", "A=10/20// B=//7/7"));
}

TEST_F(ChartFields, showTheQuartersOfACrossTabInTheirOrder)
{
    // Cove falls into the first quarter, Bay into the second, Elm into the third and Ash into the
    // fourth. The records start with Ash, so an order of first appearance would give other numbers
    // than the calendar does.
    sales.run("alter table sales add day date; update sales set day = '2024-' || case town when 'Ash' then '10' "
              "when 'Bay' then '04' when 'Cove' then '01' else '07' end || '-05'");
    // The report has to read the columns of the table again before it can use the new one.
    EXPECT_EQ(report(u"Database").tryCall(u"Verify"), S_OK);
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    for (const VXGroupCondition period : {vxGCAnnually, vxGCQuarterly}) {
        crossTab(u"RowGroups")(u"Add", u"{sales.day}");
        const Late rows = crossTab(u"RowGroups");
        // Both row groups use the same field, so the new one is reached by its position at the end
        // and not by its name.
        rows[rows(u"Count").number()].put(u"Condition", +period);
    }
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    const Late chart = section(u"RH")(u"AddGraphObject", +vxCrossTabGraph, 0, 0, crossTab);
    chart(u"ConditionFields")(u"Add", u"{sales.day}");
    // These are the sums of Cove, Bay, Elm and Ash. The label of the year in front of them is left
    // open.
    EXPECT_THAT(dumpCharts(), testing::EndsWith("=60/20/50/50"));
}

// Values that build up while the report prints must not start again with each chart. East ends at
// 30, so the 60 of North gives 90, and West goes on with 130 and 180.
TEST_F(ChartFields, goOnFromGroupToGroup)
{
    const Late total = report(u"RunningTotalFields")(u"Add", u"soFar");
    total(u"SetSummarizedField", u"{sales.amount}");
    const Late formulas = report(u"FormulaFields");
    formulas(u"Add", u"added", u"WhilePrintingRecords; numberVar x; x := x + {sales.amount}");
    formulas(u"Add", u"reset", u"WhilePrintingRecords; numberVar x := 0; ''");
    for (const char16_t* value : {u"{#soFar}", u"{@added}"}) {
        const Late chart = section(u"GF1")(u"AddGraphObject", +vxDetailGraph, 0, 0);
        chart.put(u"EnableForEachRecord", true);
        chart(u"SummaryFields")(u"Add", value);
        EXPECT_EQ(dumpCharts(), "1=4 2=10 3=30 | 1=90 | 1=130 2=180");
        // The chart of the running total goes, while that of the formula stays for the checks
        // after the loop.
        if (value[1] == u'#')
            section(u"GF1")(u"DeleteObject", chart);
    }
    addField(u"{@added}");
    // The formula now stands in the report as a field, too. It must not add the same amounts
    // twice.
    EXPECT_EQ(dumpCharts(), "1=4 2=10 3=30 | 1=90 | 1=130 2=180");
    section(u"GH1")(u"AddFieldObject", u"{@reset}", 0, 0);
    // The reset in each group header comes before the chart in the footer, so North starts at 60
    // and West at 40.
    EXPECT_EQ(dumpCharts(), "1=4 2=10 3=30 | 1=60 | 1=40 2=90");
}

// A town must have the same place, and with it the same colour, in the chart of each region,
// whichever kind of chart it is and whichever page is asked for first.
TEST_F(ChartFields, haveTheSameColoursInEachGroup)
{
    const Late crossTab = section(u"GF1")(u"AddCrossTabObject", 0, 0);
    crossTab(u"RowGroups")(u"Add", u"{sales.town}");
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    for (const VXGraphDataType type : {vxGroupGraph, vxDetailGraph, vxCrossTabGraph}) {
        const Late chart = type == vxGroupGraph ? addTownChart(u"GH1")
            : type == vxDetailGraph             ? addChart(u"GH1", type, {u"{sales.town}"}, {u"{sales.amount}"})
                                                : section(u"GH1")(u"AddGraphObject", +type, 0, 0, crossTab);
        countPages();
        std::vector<std::uint32_t> firstRecords;
        const KTRef<DSDataContext> context = DSDataContext::create(getDataSource());
        ASSERT_EQ(context->moveTo({}), success);
        while (!context->isEndOfData()) {
            // Remembers the record with which each region starts. Starts of the inner town groups
            // have a higher level and are passed over.
            if (context->isGroupStart() && context->getGroupStartLevel() <= 1)
                firstRecords.push_back(context->getRecordNumber());
            ASSERT_EQ(context->moveAhead(), success);
        }
        // A viewer may ask for the last page first.
        std::vector<std::vector<std::int32_t>> places(3);
        // The last region comes first, so places that were handed out in the order of asking would
        // differ from those expected below.
        for (const std::size_t group : {2, 0, 1}) {
            DSRecordPosition position;
            position.current.recordNumber = firstRecords.at(group);
            ASSERT_EQ(context->moveTo(position), success);
            places[group] = DSAnalysisData::findPlace(*context, objectOf(chart)).take().grid->placesInReport[1];
        }
        // Ash and Bay are 0 and 1 in East, Cove is 2 in North, and West has Ash with its old 0 and
        // Elm with 3.
        EXPECT_THAT(places,
            testing::ElementsAre(testing::ElementsAre(0, 1), testing::ElementsAre(2), testing::ElementsAre(0, 3)))
            << type;
        section(u"GH1")(u"DeleteObject", chart);
    }
}

// When a chart in the report header shows the same towns, the charts of the groups take their
// places from it. The two show different values, so it is the condition field that ties them
// together.
TEST_F(ChartFields, haveTheColoursOfAnOverviewInTheReportHeader)
{
    sales.run("insert into sales values ('East', 'Zell', 5, 7)"); // the last one of all, but not in its group
    addChart(u"RH", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}"});
    const Late chart = addChart(u"GH1", vxDetailGraph, {u"{sales.town}"}, {u"{sales.units}"});
    countPages();
    const KTRef<DSDataContext> context = DSDataContext::create(getDataSource());
    ASSERT_EQ(context->moveTo({}), success);
    EXPECT_THAT(DSAnalysisData::findPlace(*context, objectOf(chart)).take().grid->placesInReport[1],
        testing::ElementsAre(0, 1, 4));
}

TEST_F(ChartFields, groupsThatAreNotSelectedTakeNoColours)
{
    const Late chart = addTownChart(u"GH1");
    // Only West is left with 90, since North has exactly 60 and East 30. Its towns are then 0 and
    // 1, where Elm would have 3 if the other regions counted.
    report.put(u"GroupSelectionFormula", u"Sum ({sales.amount}, {sales.region}) > 60");
    countPages();
    const KTRef<DSDataContext> context = DSDataContext::create(getDataSource());
    ASSERT_EQ(context->moveTo({}), success);
    EXPECT_THAT(DSAnalysisData::findPlace(*context, objectOf(chart)).take().grid->placesInReport[1],
        testing::ElementsAre(0, 1));
}

// Printing the section evaluates the formula, too.
TEST_F(ChartTest, theRowsOfACrossTabCountFromOne)
{
    details().put(u"Suppress", true);
    const Late formula = report(u"FormulaFields")(u"Add", u"n", u"ToText ({sales.units}, 0)");
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    crossTab(u"RowGroups")(u"Add", u"{@n}");
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    // The formula becomes one that counts while printing only after the cross-tab has taken it as
    // a row.
    formula.put(u"Text", u"WhilePrintingRecords; numberVar n; n := n + 1; ToText (n, 0)");
    // Each of the six records gets a row of its own, numbered from 1. A further evaluation before
    // or between them would shift the numbers.
    EXPECT_EQ(print(), "Total 1 4.00 2 6.00 3 20.00 4 60.00 5 40.00 6 50.00 Total 180.00");
}
