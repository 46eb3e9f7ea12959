// The chart as a host sees it, and what its file keeps.
#include "automation/charts/ChartTest.h"
#include "messages/automation.h"
#include "messages/chartdefinition.h"
#include "messages/host.h"

using plat::E_INVALIDARG;
using plat::S_OK;

// The report and group sections take a chart, but page sections and details do not. A refused
// place or data type gives an error and adds no object, so the chart below is still named Graph1.
TEST_F(ChartTest, isAddedOnlyWhereItHasValues)
{
    for (const char16_t* where : {u"PH", u"D", u"PF"})
        EXPECT_EQ(section(where).tryCall(u"AddGraphObject", +vxGroupGraph, 0, 0), E_INVALIDARG);
    // A chart of a cross-tab needs the cross-tab as a further argument, which is left out here.
    for (std::int32_t type : {+vxCrossTabGraph, +vxOlapGraph, 9})
        EXPECT_EQ(section(u"RH").tryCall(u"AddGraphObject", type, 0, 0), E_INVALIDARG);

    const Late chart = section(u"GF1")(u"AddGraphObject", +vxDetailGraph, 100, 200);
    EXPECT_EQ(chart(u"Name").string(), "Graph1");
    EXPECT_EQ(chart(u"Kind").number(), vxGraphObject);
    EXPECT_EQ(chart(u"DataType").number(), vxDetailGraph);
    EXPECT_EQ(chart(u"GraphType").number(), vxSideBySideBarGraph);
    // The section grows to hold the new chart: its top at 200 and its height of 2880.
    EXPECT_EQ(section(u"GF1")(u"Height").number(), 200 + 2880);
    // Members that belong to other kinds of charts or objects are refused with an error.
    EXPECT_EQ(chart.tryCall(u"CrossTabObject"), E_INVALIDARG);
    EXPECT_EQ(chart.invoke(u"ConditionFormula", CallKind::put, {u"CanGrow", u"true"}).result, E_INVALIDARG);
    EXPECT_GT(countPages(), 0); // it has no fields yet
}

// Each font must be one lasting object, change the picture and come back from the file, also on
// types that do not draw all of these texts.
TEST_F(ChartTest, fontsAreKeptForEveryType)
{
    const char16_t* const fonts[] = {u"TitleFont", u"SubTitleFont", u"FootnoteFont", u"GroupTitleFont",
        u"DataTitleFont", u"SeriesTitleFont", u"LegendFont", u"GroupLabelFont", u"DataLabelFont", u"SeriesLabelFont"};
    for (VXGraphType type : {vxSideBySideBarGraph, vxMultiplePieGraph, vxThreeDRegularGraph}) {
        const Late chart = addTwoLevelChart();
        chart.put(u"GraphType", +type);
        const std::vector<std::uint32_t> before = getPixels();
        // The sizes run from 9 to 36 in steps of 3, so each font has its own and a mix-up of two
        // of them shows after reopening.
        for (int points = 6; const char16_t* name : fonts) {
            const Late font = chart(name);
            font.put(u"Size", points += 3);
            font.put(u"Underline", true);
            EXPECT_TRUE(chart(name).is(font));
        }
        // The second value axis and the series axis share one title font.
        EXPECT_TRUE(chart(u"Data2TitleFont").is(chart(u"SeriesTitleFont")));
        EXPECT_TRUE(getPixels() != before);
        reopen();
        for (int points = 6; const char16_t* name : fonts) {
            // The chart is looked up again, because reopening replaces the report that the old
            // handle belongs to. The sizes are counted up in the same way as above.
            EXPECT_EQ(chartIn(u"RH")(name)(u"Size").number(), points += 3) << KTString(name).toUtf8() << " of " << type;
            EXPECT_TRUE(chartIn(u"RH")(name)(u"Underline").isTrue()) << KTString(name).toUtf8() << " of " << type;
        }
        // Removes the chart so that chartIn() finds the one of the next type.
        section(u"RH")(u"DeleteObject", 1);
    }
}

// A host may hold a font longer than the chart. Using it must then still work, first with the
// deleted chart still referenced and then without it.
TEST_F(ChartTest, aFontOutlivesItsChart)
{
    Late chart = addRegionChart();
    const Late font = chart(u"TitleFont");
    font.put(u"Size", 11); // no whole number of pixels
    EXPECT_TRUE(chart(u"TitleFont").is(font));
    section(u"RH")(u"DeleteObject", 1);
    (void)font.tryPut(u"Size", 16);
    // Gives up the last handle of this test to the chart. From here on the font has to keep its
    // size by itself.
    chart = Late();
    font.put(u"Size", 20);
    EXPECT_EQ(font(u"Size").number(), 20);
}

// A put may be accepted, accepted as another value, accepted without effect or refused, and
// reading the property afterwards tells these cases apart.
TEST_F(ChartTest, checksAndRenumbersValues)
{
    // The rows run in order on the same chart, so a refused value must leave what an earlier row
    // has set. GraphType still reads 7 after four refusals. LegendPosition takes the custom place
    // without an error but stays at the bottom, and the properties of the series axis still read 0
    // because this chart keeps no value for them.
    struct {
        const char16_t* name;
        std::int32_t given;
        HResult result;
        std::int32_t read;
    } const cases[] = {
        {u"GraphType", 20, S_OK, vxStackedAreaGraph},
        {u"GraphType", 23, S_OK, vxFaked3DStackedAreaGraph},
        {u"GraphType", 82, S_OK, vxRegularRadarGraph},
        {u"GraphType", 7, S_OK, 7},
        {u"GraphType", -1, E_INVALIDARG, 7},
        {u"GraphType", vxUnknownGraph, plat::E_NOTIMPL, 7},
        {u"GraphType", vxXyScatterGraph, resultOf(codes::chartTypeDoesNotFit), 7},
        {u"GraphType", vxMultiplePieGraph, resultOf(codes::chartTypeDoesNotFit), 7},
        {u"LegendPosition", 1, S_OK, vxPlaceBottom},
        {u"LegendPosition", vxPlaceCustom, S_OK, vxPlaceBottom},
        {u"LegendPosition", 3, E_INVALIDARG, vxPlaceBottom},
        {u"PieSize", 8, E_INVALIDARG, vxLargePieSize},
        {u"MarkerShape", 2, E_INVALIDARG, vxRectangleShape},
        {u"DataAxisDivisionNumber", 101, E_INVALIDARG, 1},
        {u"Data2AxisDivisionNumber", 100, S_OK, 100},
        {u"ViewingAngle", 17, E_INVALIDARG, vxStandardView},
        {u"SeriesAxisDivisionNumber", 50, S_OK, 0},
        {u"MaxSeriesAxisValue", 5, S_OK, 0},
    };
    const Late chart = addRegionChart();
    for (const auto& [name, given, result, read] : cases) {
        SCOPED_TRACE(KTString(name).toUtf8() + " " + std::to_string(given));
        EXPECT_EQ(chart.tryPut(name, given), result);
        EXPECT_EQ(chart(name).number(), read);
    }

    int refusals = 0;
    // While a section is being formatted, the chart cannot be changed. The count is above zero
    // only if the event was raised and the put was refused, so an event that never comes fails the
    // test as well.
    const FormatEvent event(
        section(u"RH"), [&](const Late&) { refusals += chart.tryPut(u"Title", u"x") == plat::E_ACCESSDENIED; });
    countPages();
    EXPECT_GT(refusals, 0);
}

// Puts a bar behind each title, so empty ones still count. In "Typed|||region|Sum of amount|town|"
// the subtitle and the footnote are empty.
static std::string listTitles(const Late& chart)
{
    std::string titles;
    for (const char16_t* name : {u"Title", u"SubTitle", u"FootNote", u"GroupsTitle", u"DataTitle", u"SeriesTitle"})
        titles += chart(name).string() + "|";
    return titles;
}

// Titles that nobody typed are made from the fields and the type, and are made anew when these
// change.
TEST_F(ChartTest, titlesFollowTheFields)
{
    const Late twoLevels = addTwoLevelChart();
    EXPECT_EQ(listTitles(twoLevels), "Sum of amount / region & town|||region & town|Sum of amount||");
    // The second level gets an axis of its own with this type, so its name moves from the title of
    // the groups to that of the series.
    twoLevels.put(u"GraphType", +vxThreeDRegularGraph);
    twoLevels.put(u"Title", u"Typed");
    // The typed title stays, while the others still follow the fields.
    EXPECT_EQ(listTitles(twoLevels), "Typed|||region|Sum of amount|town|");
    EXPECT_EQ(listTitles(addTownChart(u"GF1")), "Sum of amount / town|For @region||town|Sum of amount||");

    report(u"FormulaFields")(u"Add", u"Budget", u"{sales.amount} * 2");
    report(u"FormulaFields")(u"Add", u"Place", u"{sales.region} & {sales.town}");
    // Formulas appear with their bare names, without braces or the @.
    EXPECT_EQ(listTitles(addChart(u"RF", vxDetailGraph, {u"{@Place}"}, {u"{@Budget}"})),
        "Sum of Budget / Place|||Place|Sum of Budget||");
    const Late details = addChart(u"RF", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}"});
    details(u"SummaryFields")[1].put(u"SummaryType", +vxSTAverage);
    EXPECT_EQ(details(u"DataTitle").string(), "Avg of amount");
    // Without summaries the titles name the field alone, and with a point for each record they
    // speak of records in place of the condition.
    details.put(u"EnableSummarizeValues", false);
    EXPECT_EQ(listTitles(details), "amount / town|||town|amount||");
    details.put(u"EnableForEachRecord", true);
    EXPECT_EQ(listTitles(details), "amount / records|||records|amount||");

    const Late bubbles =
        addChart(u"RF", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}", u"{sales.units}", u"{sales.region}"});
    bubbles.put(u"GraphType", +vxRegularBubbleGraph);
    // A bubble chart has the first value across, the second one up and the third as the size,
    // which the footnote explains. The third is a text field and is therefore counted.
    EXPECT_EQ(listTitles(bubbles), "Bubble Chart||Bubble size based on Count of region|Sum of amount|Sum of units||");
}

// The table is put before a column only where two fields of the chart would otherwise have the
// same title, so units stays as it is.
TEST_F(ChartTest, columnsOfOneNameAreNamedWithTheirTables)
{
    const DataFile plans {"create table plans (amount double); insert into plans values (5);"};
    report(u"Database")(u"Tables")(u"Add", text(plans.getPath()), u"plans");
    const Late chart =
        addChart(u"RF", vxDetailGraph, {u"{sales.region}"}, {u"{sales.amount}", u"{plans.amount}", u"{sales.units}"});
    EXPECT_THAT(
        print(), AllOf(HasSubstr("Sum of sales.amount"), HasSubstr("Sum of plans.amount"), HasSubstr("Sum of units")));
    // Leaves the two values that the scatter chart then names on its two axes, the first one
    // across.
    chart(u"SummaryFields")(u"Delete", 3);
    chart.put(u"GraphType", +vxXyScatterGraph);
    EXPECT_EQ(chart(u"GroupsTitle").string(), "Sum of sales.amount");
    EXPECT_EQ(chart(u"DataTitle").string(), "Sum of plans.amount");
}

TEST_F(ChartTest, detailsAreSummarisedOrShownOneByOne)
{
    // The rows build on each other: each puts one property of the same chart and reopens the
    // report. The first shows each amount under its region, the second adds them up again, and the
    // third numbers the records in place of the regions.
    const struct {
        const char16_t* name;
        bool value;
        const char* shown;
    } cases[] = {
        {u"EnableSummarizeValues", false, "East=4 East=6 East=20 North=60 West=40 West=50"},
        {u"EnableSummarizeValues", true, "East=30 North=60 West=90"},
        {u"EnableForEachRecord", true, "1=4 2=6 3=20 4=60 5=40 6=50"},
    };
    addChart(u"RH", vxDetailGraph, {u"{sales.region}"}, {u"{sales.amount}"});
    for (const auto& [name, value, shown] : cases) {
        // The chart is fetched anew in each row, since the handle from before reopen() belongs to
        // the report that was closed.
        chartIn(u"RH").put(name, value);
        EXPECT_EQ(dumpCharts(), shown);
        reopen();
        EXPECT_EQ(chartIn(u"RH")(name).isTrue(), value);
        EXPECT_EQ(dumpCharts(), shown);
    }
}

TEST_F(ChartTest, detailConditionsHaveAnOrder)
{
    // Charts of groups do not have this property. This chart stays in the footer, so its regions
    // also appear in the dumps below, behind the bar.
    EXPECT_EQ(addRegionChart(u"RF").tryCall(u"EnableForEachRecord"), E_INVALIDARG);
    const Late chart = addChart(u"RH", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}"});
    // Conditions are numbered from 1, and this chart has one, so both 0 and 2 are out of range.
    EXPECT_EQ(chart.tryCall(u"ConditionFieldSortOrder", 0), resultOf(codes::invalidGroupNumber));
    EXPECT_EQ(chart.tryCall(u"ConditionFieldSortOrder", 2), resultOf(codes::invalidGroupNumber));
    EXPECT_EQ(chart.tryCall(u"SpecifiedGroups", 1), resultOf(codes::notSpecifiedOrder));

    // Each group takes two strings, its name and the condition that selects its records.
    auto groups = plat::SafeArray::of<plat::Bstr>(2, 2);
    std::ranges::copy(
        std::array {u"Trees", u"{sales.town} in ['Ash', 'Elm']", u"", u"true"}, groups.getIf<plat::Bstr>()->begin());
    // The order comes first, because the groups are refused as long as the order is another one,
    // as seen above.
    EXPECT_EQ(chart.invoke(u"ConditionFieldSortOrder", CallKind::put, {1, +vxSpecifiedOrder}).result, S_OK);
    EXPECT_EQ(chart.invoke(u"SpecifiedGroups", CallKind::put, {1, groups}).result, S_OK);
    // Trees has the 50 of Ash and the 50 of Elm. Bay with 20 and Cove with 60 fall under Others.
    EXPECT_EQ(dumpCharts(), "Trees=100 Others=80 | East=30 North=60 West=90");
    reopen();
    // Two groups were given, but only one comes back.
    EXPECT_EQ(chartIn(u"RH")(u"SpecifiedGroups", 1).getArray()->getDimensions()[1].count, 1U);
    EXPECT_EQ(dumpCharts(), "Trees=100 Others=80 | East=30 North=60 West=90");
}
