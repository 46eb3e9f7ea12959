// The chart as a host sees it, and what its file keeps.
#include "automation/charts/ChartTest.h"
#include "messages/automation.h"
#include "messages/chartdefinition.h"
#include "messages/host.h"

using plat::E_INVALIDARG;
using plat::S_OK;

TEST_F(ChartTest, isAddedOnlyWhereItHasValues)
{
    for (const char16_t* where : {u"PH", u"D", u"PF"})
        EXPECT_EQ(section(where).tryCall(u"AddGraphObject", +vxGroupGraph, 0, 0), E_INVALIDARG);
    for (std::int32_t type : {+vxCrossTabGraph, +vxOlapGraph, 9})
        EXPECT_EQ(section(u"RH").tryCall(u"AddGraphObject", type, 0, 0), E_INVALIDARG);

    const Late chart = section(u"GF1")(u"AddGraphObject", +vxDetailGraph, 100, 200);
    EXPECT_EQ(chart(u"Name").string(), "Graph1");
    EXPECT_EQ(chart(u"Kind").number(), vxGraphObject);
    EXPECT_EQ(chart(u"DataType").number(), vxDetailGraph);
    EXPECT_EQ(chart(u"GraphType").number(), vxSideBySideBarGraph);
    EXPECT_EQ(section(u"GF1")(u"Height").number(), 200 + 2880);
    EXPECT_EQ(chart.tryCall(u"CrossTabObject"), E_INVALIDARG);
    EXPECT_EQ(chart.invoke(u"ConditionFormula", CallKind::put, {u"CanGrow", u"true"}).result, E_INVALIDARG);
    EXPECT_GT(countPages(), 0); // it has no fields yet
}

TEST_F(ChartTest, everyPropertyChangesThePictureAndSurvivesTheFile)
{
    using Setting = std::pair<const char16_t*, Variant>;
    const Setting fixedRange {u"AutoRangeDataAxis", false}, maximum {u"MaxDataAxisValue", 120.0};
    const Setting pie {u"GraphType", +vxRegularPieGraph}, marked {u"GraphType", +vxLineGraphWithMarkers};
    const Setting inDepth {u"GraphType", +vxThreeDRegularGraph};
    const std::vector<Setting> cases[] = {
        // The last setting is tested.
        {{u"GraphType", +vxStackedAreaGraph}},
        {{u"Title", u"Heading"}},
        {{u"SubTitle", u"Second"}},
        {{u"FootNote", u"Small print"}},
        {{u"GroupsTitle", u"Across"}},
        {{u"DataTitle", u"Up"}},
        {inDepth, {u"SeriesTitle", u"Back"}},
        {{u"IsTitleByDefault", false}, {u"Title", u"Typed"}, {u"IsTitleByDefault", true}},
        {{u"EnableShowLegend", false}},
        {{u"LegendPosition", +vxPlaceBottom}},
        {{u"GraphDirection", +vxHorizontalGraph}},
        {{u"GraphColor", +vxBlackAndWhiteGraph}},
        {{u"BarSize", +vxMinimumBarSize}},
        {{u"DataPoint", +vxShowValue}},
        {{u"DataPoint", +vxShowValue}, {u"DataValueNumberFormat", +vxTwoDecimal}},
        {{u"DataAxisGridline", +vxMajorGridlines}},
        {inDepth, {u"GroupAxisGridline", +vxMajorAndMinorGridlines}},
        {inDepth, {u"SeriesAxisGridline", +vxMajorAndMinorGridlines}},
        {inDepth, {u"ViewingAngle", +vxBirdsEyeView}},
        {maximum, fixedRange},
        {fixedRange, maximum},
        {fixedRange, maximum, {u"MinDataAxisValue", -40.0}},
        {fixedRange, maximum, {u"DataAxisNumberFormat", +vxOneDecimal}},
        {{u"DataAxisDivisionNumber", 2}, {u"DataAxisDivisionMethod", +vxManualDivision}},
        {{u"DataAxisDivisionMethod", +vxManualDivision}, {u"DataAxisDivisionNumber", 7}},
        {{u"GraphType", +vxRegularLineGraph}, {u"EnableAutoScaleDataAxis", true}},
        {marked, {u"MarkerSize", +vxLargeMarkers}},
        {marked, {u"MarkerShape", +vxTriangleShape}},
        {pie, {u"PieSize", +vxMinimumPieSize}},
        {pie, {u"SliceDetachment", +vxLargestSlice}},
        {pie, {u"LegendLayout", +vxBothLayout}},
    };
    for (const std::vector<Setting>& settings : cases) {
        const auto& [name, value] = settings.back();
        SCOPED_TRACE(KTString(name).toUtf8());
        const Late chart = settings.front().second.getType() == plat::vt::i4
                && Late(settings.front().second).number() == vxThreeDRegularGraph
            ? addTwoLevelChart()
            : addRegionChart();
        for (const Setting& before : std::span(settings).first(settings.size() - 1))
            chart.put(before.first, before.second);
        const std::vector<std::uint32_t> without = getPixels();
        chart.put(name, value);
        const std::vector<std::uint32_t> with = getPixels();
        EXPECT_TRUE(with != without);

        const RDChartOptions options = objectOf(chart).getOptions();
        reopen();
        EXPECT_EQ(chartIn(u"RH")(name).string(), Late(value).string());
        EXPECT_TRUE(objectOf(chartIn(u"RH")).getOptions() == options);
        EXPECT_TRUE(getPixels() == with);
        section(u"RH")(u"DeleteObject", 1);
    }
}

TEST_F(ChartTest, fontsAreKeptForEveryType)
{
    const char16_t* const fonts[] = {u"TitleFont", u"SubTitleFont", u"FootnoteFont", u"GroupTitleFont",
        u"DataTitleFont", u"SeriesTitleFont", u"LegendFont", u"GroupLabelFont", u"DataLabelFont", u"SeriesLabelFont"};
    for (VXGraphType type : {vxSideBySideBarGraph, vxMultiplePieGraph, vxThreeDRegularGraph}) {
        const Late chart = addTwoLevelChart();
        chart.put(u"GraphType", +type);
        const std::vector<std::uint32_t> before = getPixels();
        for (int points = 6; const char16_t* name : fonts) {
            const Late font = chart(name);
            font.put(u"Size", points += 3);
            font.put(u"Underline", true);
            EXPECT_TRUE(chart(name).is(font));
        }
        EXPECT_TRUE(chart(u"Data2TitleFont").is(chart(u"SeriesTitleFont")));
        EXPECT_TRUE(getPixels() != before);
        reopen();
        for (int points = 6; const char16_t* name : fonts) {
            EXPECT_EQ(chartIn(u"RH")(name)(u"Size").number(), points += 3) << KTString(name).toUtf8() << " of " << type;
            EXPECT_TRUE(chartIn(u"RH")(name)(u"Underline").isTrue()) << KTString(name).toUtf8() << " of " << type;
        }
        section(u"RH")(u"DeleteObject", 1);
    }
}

TEST_F(ChartTest, aFontOutlivesItsChart)
{
    Late chart = addRegionChart();
    const Late font = chart(u"TitleFont");
    font.put(u"Size", 11); // no whole number of pixels
    EXPECT_TRUE(chart(u"TitleFont").is(font));
    section(u"RH")(u"DeleteObject", 1);
    (void)font.tryPut(u"Size", 16);
    chart = Late();
    font.put(u"Size", 20);
    EXPECT_EQ(font(u"Size").number(), 20);
}

TEST_F(ChartTest, checksAndRenumbersValues)
{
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
    const FormatEvent event(
        section(u"RH"), [&](const Late&) { refusals += chart.tryPut(u"Title", u"x") == plat::E_ACCESSDENIED; });
    countPages();
    EXPECT_GT(refusals, 0);
}

static std::string listTitles(const Late& chart)
{
    std::string titles;
    for (const char16_t* name : {u"Title", u"SubTitle", u"FootNote", u"GroupsTitle", u"DataTitle", u"SeriesTitle"})
        titles += chart(name).string() + "|";
    return titles;
}

TEST_F(ChartTest, titlesFollowTheFields)
{
    const Late twoLevels = addTwoLevelChart();
    EXPECT_EQ(listTitles(twoLevels), "Sum of amount / region & town|||region & town|Sum of amount||");
    twoLevels.put(u"GraphType", +vxThreeDRegularGraph);
    twoLevels.put(u"Title", u"Typed");
    EXPECT_EQ(listTitles(twoLevels), "Typed|||region|Sum of amount|town|");
    EXPECT_EQ(listTitles(addTownChart(u"GF1")), "Sum of amount / town|For @region||town|Sum of amount||");

    const Late details = addChart(u"RF", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}"});
    details(u"SummaryFields")[1].put(u"SummaryType", +vxSTAverage);
    EXPECT_EQ(details(u"DataTitle").string(), "Avg of amount");
    details.put(u"EnableSummarizeValues", false);
    EXPECT_EQ(listTitles(details), "amount / town|||town|amount||");
    details.put(u"EnableForEachRecord", true);
    EXPECT_EQ(listTitles(details), "amount / records|||records|amount||");

    const Late bubbles =
        addChart(u"RF", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}", u"{sales.units}", u"{sales.region}"});
    bubbles.put(u"GraphType", +vxRegularBubbleGraph);
    EXPECT_EQ(listTitles(bubbles), "Bubble Chart||Bubble size based on Count of region|Sum of amount|Sum of units||");
}

TEST_F(ChartTest, detailConditionsHaveAnOrder)
{
    EXPECT_EQ(addRegionChart(u"RF").tryCall(u"EnableForEachRecord"), E_INVALIDARG);
    const Late chart = addChart(u"RH", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}"});
    EXPECT_EQ(chart.tryCall(u"ConditionFieldSortOrder", 0), resultOf(codes::invalidGroupNumber));
    EXPECT_EQ(chart.tryCall(u"ConditionFieldSortOrder", 2), resultOf(codes::invalidGroupNumber));
    EXPECT_EQ(chart.tryCall(u"SpecifiedGroups", 1), resultOf(codes::notSpecifiedOrder));

    auto groups = plat::SafeArray::of<plat::Bstr>(2, 2);
    std::ranges::copy(
        std::array {u"Trees", u"{sales.town} in ['Ash', 'Elm']", u"", u"true"}, groups.getIf<plat::Bstr>()->begin());
    EXPECT_EQ(chart.invoke(u"ConditionFieldSortOrder", CallKind::put, {1, +vxSpecifiedOrder}).result, S_OK);
    EXPECT_EQ(chart.invoke(u"SpecifiedGroups", CallKind::put, {1, groups}).result, S_OK);
    EXPECT_EQ(dumpCharts(), "Trees=100 Others=80 | East=30 North=60 West=90");
    reopen();
    EXPECT_EQ(chartIn(u"RH")(u"SpecifiedGroups", 1).getArray()->getDimensions()[1].count, 1U);
    EXPECT_EQ(dumpCharts(), "Trees=100 Others=80 | East=30 North=60 West=90");
}
