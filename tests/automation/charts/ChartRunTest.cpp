// Charts on pages: their values, saved data, drill-down and export.
#include "automation/charts/ChartTest.h"
#include "messages/output.h"
#include "print/analysis/DSAnalysisData.h"
#include "print/analysis/DSChartInstance.h"
#include "print/datasource/context/DSDataContext.h"

#include <filesystem>

// Charts take their values from the place where they stand: the report's header and footer see all
// records, a region's header only those of its region. In a dump the slashes part the series, here
// Ash, Bay, Cove and Elm, so East=10/20// has no amount for Cove and Elm.
TEST_F(ChartTest, showsTheTotalsOfItsPlace)
{
    addTwoLevelChart();
    addTownChart(u"GH1");
    addChart(u"RF", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}", u"{sales.units}"});
    EXPECT_EQ(dumpCharts(),
        "East=10/20// North=//60/ West=40///50 | Ash=10 Bay=20 | Cove=60 | Ash=40 Elm=50 | "
        "Ash=50/11 Bay=20/4 Cove=60/5 Elm=50/1");
    // Group paths count from 0, so {2} is West. A view of that group has the chart of its own
    // header but neither of the two in the report's header and footer.
    EXPECT_EQ(getPictures(view({2})).size(), 1U);

    // No amount is below 0, so no record is left. The region's header still prints once, which is
    // why three charts say that they are empty.
    report.put(u"RecordSelectionFormula", u"{sales.amount} < 0");
    EXPECT_EQ(dumpCharts(), "empty | empty | empty");
}

TEST_F(ChartTest, showsTheNextGroupsOrRefusesThem)
{
    const Late chart = addChart(u"RF", vxGroupGraph, {}, {u"Sum ({sales.amount}, {sales.town})"});
    // The dumps that follow each refusal also show that a refused call has left the conditions as
    // they were.
    auto refuses = [&](const char16_t* member, const Variant& argument) {
        EXPECT_THAT(chart(u"ConditionFields").invoke(member, CallKind::method, {argument}).error,
            testing::HasSubstr("{sales.town} isn't the next"));
    };
    refuses(u"Add", u"{sales.town}");
    // Without a condition the whole report is one group without a name: 30 + 60 + 90 = 180.
    EXPECT_EQ(dumpCharts(), "=180");
    chart(u"ConditionFields")(u"Add", u"{sales.region}");
    EXPECT_EQ(dumpCharts(), "East=30 North=60 West=90");
    chart(u"ConditionFields")(u"Add", u"{sales.town}");
    EXPECT_EQ(dumpCharts(), "East=10/20// North=//60/ West=40///50");
    // Taking the region away would leave the town without the group around it, so conditions can
    // go only from the innermost outwards.
    refuses(u"Delete", 1);
    chart(u"ConditionFields")(u"Delete", 2);
    // With a single condition left, the two summaries become the series: East shows its sum 30 and
    // its largest amount 20.
    chart(u"SummaryFields")(u"Add", u"Maximum ({sales.amount})");
    EXPECT_EQ(dumpCharts(), "East=30/20 North=60/60 West=90/50");
}

TEST_F(ChartTest, ordersItsSeries)
{
    const Late chart = addChart(u"RF", vxDetailGraph, {u"{sales.region}", u"{sales.town}"}, {u"{sales.amount}"});
    EXPECT_EQ(dumpCharts(), "East=10/20// North=//60/ West=40///50");
    // The second condition is the town, which forms the series. They now run Elm, Cove, Bay, Ash,
    // so East turns from 10/20// into //20/10, while the regions keep their order.
    EXPECT_EQ(chart.invoke(u"ConditionFieldSortOrder", CallKind::put, {2, +vxDescendingOrder}).result, plat::S_OK);
    EXPECT_EQ(dumpCharts(), "East=//20/10 North=/60// West=50///40");
}

TEST_F(ChartTest, aPercentageOutlivesTheConditionThatItIsOf)
{
    // Both Ash rows of East become 10, so East has 20 for Ash and 20 for Bay, North has 20, and
    // West has 10 for Ash and 30 for Elm. West's shares of its 40 are therefore 25 and 75.
    sales.run("update sales set amount = 30 where town = 'Elm'; update sales set amount = 10 where town = 'Ash';"
              "update sales set amount = 20 where region = 'North'");
    const Late chart = addChart(u"RF", vxDetailGraph, {u"{sales.region}", u"{sales.town}"}, {u"{sales.amount}"});
    chart(u"SummaryFields")[1].put(u"SummaryType", +vxSTDPercentage);
    chart(u"SummaryFields")[1](u"SetSecondarySummarizedField", u"{sales.town}");
    EXPECT_EQ(dumpCharts(), "East=50/50// North=//100/ West=25///75");
    // Without the region Ash is 20 + 10 = 30. All amounts add up to 100, so a sum and its share of
    // the grand total are the same number here.
    chart(u"ConditionFields")(u"Delete", 1);
    EXPECT_EQ(dumpCharts(), "Ash=30 Bay=20 Cove=20 Elm=30");
}

TEST_F(ChartTest, leavesNoValueOutThatItCanPlace)
{
    // The two Ash rows of East give 4 + 6 + 2 * 1234000 = 2468010, and the other towns have one
    // row each. Such long labels have little room in a chart as narrow as the one below.
    sales.run("update sales set amount = amount + 1234000");
    // The details print the same amounts and would satisfy the search in the printed text even if
    // the chart left a value out.
    details().put(u"Suppress", true);
    const Late chart = addChart(u"RH", vxDetailGraph, {u"{sales.region}", u"{sales.town}"}, {u"{sales.amount}"});
    chart.put(u"Width", 3200);
    chart.put(u"EnableShowLegend", false);
    chart.put(u"Height", 3600);
    chart.put(u"DataPoint", +vxShowValue);
    for (const std::int32_t type : {vxSideBySideBarGraph, vxStackedBarGraph, vxPercentBarGraph, vxRegularLineGraph}) {
        chart.put(u"GraphType", type);
        for (const std::int32_t direction : {vxVerticalGraph, vxHorizontalGraph}) {
            chart.put(u"GraphDirection", direction);
            const std::string shown = print();
            for (const char* value : {"2,468,010", "1,234,020", "1,234,060", "1,234,040", "1,234,050"})
                EXPECT_THAT(shown, testing::HasSubstr(value)) << type << " " << direction;
        }
    }
}

TEST_F(ChartTest, followsChangesOfTheReport)
{
    // Only the first chart reads its amount through the formula. An edit of the formula must
    // change the first half of the dump and leave the second as it is.
    const Late formula = report(u"FormulaFields")(u"Add", u"value", u"{sales.amount}");
    const Late chart = addChart(u"RH", vxDetailGraph, {u"{sales.region}"}, {u"{@value}"});
    addRegionChart(u"RF");
    EXPECT_EQ(dumpCharts(), "East=30 North=60 West=90 | East=30 North=60 West=90");
    formula.put(u"Text", u"{sales.amount} * 2");
    EXPECT_EQ(dumpCharts(), "East=60 North=120 West=180 | East=30 North=60 West=90");
    EXPECT_EQ(chart.invoke(u"ConditionFieldSortOrder", CallKind::put, {1, +vxDescendingOrder}).result, plat::S_OK);
    EXPECT_EQ(dumpCharts(), "West=180 North=120 East=60 | East=30 North=60 West=90");
    // The maximum is taken of single rows after doubling: West has 2 * 50 and East 2 * 6, as Bay
    // is no longer selected. The other chart still sums, so its East is 4 + 6 = 10.
    chart(u"SummaryFields")[1].put(u"SummaryType", +vxSTMaximum);
    report.put(u"RecordSelectionFormula", u"{sales.town} <> 'Bay'");
    EXPECT_EQ(dumpCharts(), "West=100 North=120 East=12 | East=10 North=60 West=90");
    // A group chart is ordered by the group of the report, not by a setting of its own. The chart
    // in the header goes, so the dump is the footer's alone.
    report(u"Areas")[u"GH1"].put(u"SortDirection", +vxDescendingOrder);
    section(u"RH")(u"DeleteObject", 1);
    EXPECT_EQ(dumpCharts(), "West=90 North=60 East=10");
    // The towns are now the outermost group and take the place of the regions in the chart, in
    // their own ascending order. Ash joins both regions: 10 + 40 = 50.
    report(u"DeleteGroup", 1);
    EXPECT_EQ(dumpCharts(), "Ash=50 Cove=60 Elm=50");
    EXPECT_EQ(chartIn(u"RF")(u"Title").string(), "Sum of amount / town");
    // Place 0 is in front of the towns, so the chart returns to the regions. The new group is
    // ascending, whatever the deleted one was.
    report(u"AddGroup", std::int16_t {0}, report(u"Database")(u"Tables")[1](u"Fields")[1], +vxGCAnyValue,
        +vxAscendingOrder);
    EXPECT_EQ(dumpCharts(), "East=10 North=60 West=90");
}

TEST_F(ChartTest, followsTheGroupsWhereverTheyGo)
{
    // Groups are told by their columns. The footers of the regions, the towns and the report have a chart of the groups
    // inside them, as far as there are any.
    enum Column { region = 1, town = 2, units = 4 };
    // The place is the number of groups in front of the new one, while columns count from 1.
    auto addGroup = [&](std::size_t place, int column) {
        report(u"AddGroup", static_cast<int>(place), report(u"Database")(u"Tables")[1](u"Fields")[column],
            +vxGCAnyValue, +vxAscendingOrder);
    };
    // The level is the number of groups around the footer, so the first group inside it has the
    // header GH(level + 1). Conditions are added from there inwards until innermost is reached or
    // the report has no more groups.
    auto addChartIn = [&](const std::string& footer, std::size_t level, std::size_t innermost) {
        const Late chart = addChart(KTString::fromUtf8(footer).string(), vxGroupGraph, {}, {u"Sum ({sales.amount})"});
        for (; level < innermost && std::cmp_less(level, report(u"NumberOfGroup").number()); ++level)
            chart(u"ConditionFields")(
                u"Add", report(u"Areas")[text("GH" + std::to_string(level + 1))](u"GroupConditionField"));
    };
    // Builds both the report that a history starts from and the one that it must end in. All
    // groups come before the first chart, because the charts read their conditions from the group
    // areas. With region, town and units, RF gets region and town, GF1 town and units, and GF2
    // units.
    auto make = [&](const std::vector<int>& groups, const std::set<int>& withChart) {
        report = application(u"NewReport");
        report(u"Database")(u"Tables")(u"Add", text(sales.getPath()), u"sales");
        for (std::size_t place = 0; place < groups.size(); ++place)
            addGroup(place, groups[place]);
        addChartIn("RF", 0, 2);
        for (std::size_t level = 1; level <= groups.size(); ++level) {
            if (withChart.contains(groups[level - 1]))
                addChartIn("GF" + std::to_string(level), level, level + (groups[level - 1] == region ? 2 : 1));
        }
    };
    // These reports contain nothing but charts, so the first object of a section has a title. The
    // titles tell the conditions of charts apart even where their values agree.
    auto show = [&] {
        std::string shown = dumpCharts();
        const Late sections = report(u"Sections");
        for (int index = 1; index <= sections(u"Count").number(); ++index) {
            if (sections[index](u"ReportObjects")(u"Count").number() > 0)
                shown += "\n" + sections[index](u"ReportObjects")[1](u"Title").string();
        }
        return shown;
    };

    // s12 swaps two groups, d3 deletes one, a24 adds one behind the second by column 4, p prints, r saves and opens.
    for (const char* const history : {"s12 s12", "s13 p s13", "s23 s13 r s12", "s12 r s23 p s13 s12", "s12", "s13 r",
             "d3 a24", "d3 p a04 s12 s23", "d3 r d2 p a12 r a24", "a04 d4 p d1 a24", "d2 d2", "d1 d1 p a01"}) {
        std::vector<int> groups {region, town, units};
        std::set<int> withChart {region, town};
        make(groups, withChart);
        std::istringstream steps(history);
        for (std::string step; steps >> step;) {
            const int first = step.size() > 1 ? step[1] - '0' : 0;
            const int second = step.size() > 2 ? step[2] - '0' : 0;
            // Steps without digits leave first at 0, so this stays a valid iterator, which they
            // don't use.
            const auto place = groups.begin() + first;
            if (step[0] == 's') {
                report(u"SwapGroups", first, second);
                std::iter_swap(place - 1, groups.begin() + second - 1);
            } else if (step[0] == 'd') {
                report(u"DeleteGroup", first);
                // A footer goes with its group and takes its chart along, so a later group by the
                // same column has none. The column has to be read before the erasure moves the
                // next group to this place.
                withChart.erase(place[-1]);
                groups.erase(place - 1);
            } else if (step[0] == 'a') {
                addGroup(static_cast<std::size_t>(first), second);
                groups.insert(place, second);
            } else if (step[0] == 'r') {
                reopen();
            } else {
                countPages();
            }
        }
        // Kept before make replaces the report. For example, "d1 d1 p a01" ends with region and
        // units, and only the report footer has a chart.
        const std::string shown = show();
        make(groups, withChart);
        EXPECT_EQ(shown, show()) << history;
    }
}

TEST_F(ChartTest, isDrawnFromSavedDataWithoutTheDatabase)
{
    addRegionChart();
    addChart(u"GF1", vxDetailGraph, {u"{sales.town}"}, {u"{sales.amount}"});
    getDocument().setSaveDataWithReport(true);
    const std::string values = dumpCharts();
    const std::vector<std::uint32_t> pixels = getPixels();
    reopen();
    // From here on nothing can be read from the database, so equal values and pixels must come
    // from the saved data.
    std::filesystem::remove(sales.getPath());
    EXPECT_EQ(dumpCharts(), values);
    EXPECT_TRUE(getPixels() == pixels);

    chartIn(u"RH").put(u"GraphType", +vxRegularPieGraph);
    // No grid was saved for this condition. The values have to be computed from the saved records,
    // and each footer then shows its own region as a single group.
    chartIn(u"GF1")(u"ConditionFields")(u"Delete", 1);
    chartIn(u"GF1")(u"ConditionFields")(u"Add", u"{sales.region}");
    reopen();
    EXPECT_EQ(dumpCharts(), "East=30 North=60 West=90 | East=30 | North=60 | West=90");
}

TEST_F(ChartTest, savedDataKeepsGridsAndTheStyleOfAnInstance)
{
    // The context stands at its start, so this is the chart of the first region, East. The
    // returned place shares the ownership of its grid and instance.
    auto findFirstPlace = [&] {
        RDChartObject& chart = objectOf(chartIn(u"GH1"));
        const KTRef<DSDataContext> context = DSDataContext::create(getDataSource());
        EXPECT_EQ(context->moveTo({}), success);
        return DSAnalysisData::findPlace(*context, chart).take();
    };
    addTownChart(u"GH1");
    getDocument().setSaveDataWithReport(true);
    countPages();
    {
        const DSAnalysisPlace place = findFirstPlace();
        place.grid->addNumber(0, 0, 1000); // so that a grid that was computed again can be told
        auto& instance = static_cast<DSChartInstance&>(*place.instance);
        // The instance gets a style of its own while the chart object keeps its type. A line chart
        // after reopening can thus come only from what was saved with the instance.
        auto style = std::make_shared<RDChartStyle>(*objectOf(chartIn(u"GH1")).getReport());
        style->options.setType(RDChartSubtype::line);
        style->applyChartType();
        style->assignFrom(instance.getStyle());
        instance.setChartStyle(style);
        instance.hasRange = true;
        // The window isn't expected back as it is set here: for a grid of two towns in one series
        // it is read as {0, 1, 0, 1} after reopening.
        instance.setDataWindow({0, 5, 3, 5});
    }
    // The second round saves what the first one has loaded, so nothing may get lost on the way in
    // or out.
    for (int round = 0; round < 2; ++round) {
        reopen();
        EXPECT_EQ(dumpCharts(), "Ash=1010 Bay=20 | Cove=60 | Ash=40 Elm=50");
        const DSAnalysisPlace place = findFirstPlace();
        auto& instance = static_cast<DSChartInstance&>(*place.instance);
        EXPECT_EQ(instance.getOptions().kind, RDChartKind::line);
        EXPECT_EQ(instance.getDataWindow(), (DSChartWindow {0, 1, 0, 1}));
    }
    // The grid is now computed from the database again, and the 1000 that was added to it is gone.
    report(u"DiscardSavedData");
    EXPECT_EQ(dumpCharts(), "Ash=10 Bay=20 | Cove=60 | Ash=40 Elm=50");
}

TEST_F(ChartTest, manyGroupsDoNotKeepTheirCharts)
{
    // Adds the regions Z1 to Z1200 with one town each, which makes 1203 regions and as many
    // charts.
    sales.run("with recursive n (i) as (select 1 union all select i + 1 from n where i < 1200) "
              "insert into sales select 'Z' || i, 'Fir', i, 1 from n");
    RDChartObject& chart = objectOf(addTownChart(u"GH1"));
    countPages();
    const KTRef<DSDataContext> context = DSDataContext::create(getDataSource());
    ASSERT_EQ(context->moveTo({}), success);
    // Held to the end of the test, unlike the places in the loop, so this grid stays alive and
    // must be found again.
    const DSAnalysisPlace shown = DSAnalysisData::findPlace(*context, chart).take();
    // Weak pointers watch the grids and instances without keeping them alive.
    std::vector<std::weak_ptr<KTObject>> made;
    while (!context->isEndOfData()) {
        const DSAnalysisPlace place = DSAnalysisData::findPlace(*context, chart).take();
        made.insert(made.end(), {place.grid, place.instance});
        ASSERT_EQ(context->moveAhead(), success);
    }
    // 1203 regions have 2406 grids and instances between them, and most must be released during
    // the walk.
    EXPECT_GT(std::ranges::count_if(made, &std::weak_ptr<KTObject>::expired), 1500);
    ASSERT_EQ(context->moveTo({}), success);
    EXPECT_EQ(DSAnalysisData::findPlace(*context, chart).take().grid, shown.grid);
    // Grids that were released are computed again with the same values. Regions sort as text, so
    // Z1 is followed by Z10.
    EXPECT_THAT(dumpCharts(), testing::StartsWith("Ash=10 Bay=20 | Cove=60 | Ash=40 Elm=50 | Fir=1 | Fir=10 |"));
}

// Returns the groups that clicks along a line near the foot of the bars lead to, from left to right.
static std::string clickAcross(const Late& view, const TwipRect& rect)
{
    std::string groups, last;
    for (Twips x = rect.left; x < rect.right; x += 60) {
        const Late::Outcome drilled = view.invoke(u"DrillOnGraph", CallKind::method, {1, x, rect.bottom - 400});
        // A click beside the bars may fail with this one error. The last group is kept across such
        // a gap, so it isn't listed twice when the next hit leads to it again.
        if (failed(drilled.result)) {
            EXPECT_EQ(drilled.result, resultOf(codes::noDetailData));
            continue;
        }
        const Late target = drilled.value;
        const std::string group = target(u"GroupName").string() + ":" + target(u"DrillDownLevel").string() + " ";
        if (std::exchange(last, group) != group)
            groups += group;
    }
    return groups;
}

TEST_F(ChartTest, aClickOnABarDrillsDown)
{
    // The view already exists when these properties are set, so it has to format its pages later
    // than that. Without legend and title nothing but the axis lies below the bars. The chart is
    // deleted afterwards, as the next call takes the first picture of the view.
    auto click = [&](const Late& chart, const Late& in) {
        chart.put(u"EnableShowLegend", false);
        chart.put(u"GroupsTitle", u"");
        const std::string groups = clickAcross(in, getPictures(in).at(0).rect);
        chart(u"Parent")(u"DeleteObject", chart);
        return groups;
    };
    EXPECT_EQ(click(addRegionChart(), view()), "East:2 North:2 West:2 ");
    EXPECT_EQ(click(addTwoLevelChart(), view()), "Ash:3 Bay:3 Cove:3 Ash:3 Elm:3 ");
    // The same name can lead to different groups. In this view of West the towns are Ash and Elm,
    // at level 3 because the regions have level 2.
    EXPECT_EQ(click(addTownChart(u"GH1"), view({2})), "Ash:3 Elm:3 ");
    // The bars of a detail chart stand for no group of the report, so there is nothing to drill
    // into. Below, a hyperlink takes the place of the drill-down.
    EXPECT_EQ(click(addChart(u"RH", vxDetailGraph, {u"{sales.region}"}, {u"{sales.amount}"}), view()), "");
    const Late linked = addRegionChart();
    linked.put(u"HyperlinkText", u"https://example.com/");
    EXPECT_EQ(click(linked, view()), "");
}

TEST_F(ChartTest, appearsInEveryDocument)
{
    auto exportAs = [&](VXExportFormatType format) {
        const std::string file = folder / ("document" + std::to_string(format));
        const Late options = report(u"ExportOptions");
        options.put(u"FormatType", +format);
        options.put(u"DestinationType", +vxEDTDiskFile);
        options.put(u"DiskFileName", text(file));
        // The HTML formats take their file from this property and the others from DiskFileName, so
        // both are set.
        options.put(u"HTMLFileName", text(file));
        report(u"Export", false);
        return file;
    };
    addTownChart(u"GF1");

    const std::string pdfText = outputOf("pdftotext " + exportAs(vxEFTPortableDocFormat) + " -");
    for (const char* shown : {"Sum of amount / town", "For East", "For West", "Bay", "Elm"})
        EXPECT_THAT(pdfText, testing::HasSubstr(shown));
    EXPECT_THAT(contentOf(exportAs(vxEFTRichText)), testing::HasSubstr("\\pngblip"));
    EXPECT_THAT(contentOf(exportAs(vxEFTHTML40)), testing::HasSubstr("<img"));

    // A page for the browser carries its pictures inside itself, and its script needs the position
    // within the picture to tell which bar was clicked.
    const std::vector<std::byte> page = toBytes(view()(u"Pages")[1](
        u"RenderHTML", true, +vxPlainPageStyle, +vxToolbarRefreshButton, u"view", +vxUISafeArrayType));
    EXPECT_THAT(std::string(reinterpret_cast<const char*>(page.data()), page.size()),
        testing::AllOf(testing::HasSubstr("data:image/png"), testing::HasSubstr("event.offsetX")));
}

TEST_F(ChartTest, aChartOfASubreportIsDrawnForEachInstance)
{
    const Late object = section(u"GF1")(u"AddSubreportObject", u"Towns", 0, 0);
    const Late subreport = object(u"OpenSubreport");
    subreport(u"Database")(u"Tables")(u"Add", text(sales.getPath()), u"sales");
    // The link limits each instance to the region of its footer, so Ash has 2 + 3 = 5 units under
    // East and 6 under West.
    object(u"Links")(u"Add", u"{sales.region}", u"{sales.region}");
    const Late chart = subreport(u"Sections")[u"RH"](u"AddGraphObject", +vxDetailGraph, 0, 0);
    chart(u"ConditionFields")(u"Add", u"{sales.town}");
    chart(u"SummaryFields")(u"Add", u"{sales.units}");
    getDocument().setSaveDataWithReport(true);
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(dumpCharts(), "Ash=5 Bay=4 | Cove=5 | Ash=6 Elm=1");
        // Counts the pictures that have a place on the page but no image. The second round asks
        // the same of the saved data.
        EXPECT_EQ(std::ranges::count(getPictures(view()), nullptr, &pages::Object::picture), 0);
        reopen();
    }
}

TEST_F(ChartTest, showsACrossTab)
{
    const Late crossTab = section(u"RF")(u"AddCrossTabObject", 0, 0);
    crossTab(u"RowGroups")(u"Add", u"{sales.town}");
    crossTab(u"ColumnGroups")(u"Add", u"{sales.region}");
    crossTab(u"SummaryFields")(u"Add", u"{sales.amount}");
    const Late chart = section(u"RH")(u"AddGraphObject", +vxCrossTabGraph, 0, 0, crossTab);
    EXPECT_TRUE(chart(u"CrossTabObject").is(crossTab));
    // The chart takes the row totals of the cross-tab, so Ash is 10 + 40 = 50 over all regions.
    EXPECT_EQ(dumpCharts(), "Ash=50 Bay=20 Cove=60 Elm=50");
    chart(u"ConditionFields")(u"Add", u"{sales.region}");
    EXPECT_EQ(chart(u"Title").string(), "Sum of amount / town & region");
    getDocument().setSaveDataWithReport(true);
    // The columns East, North and West become the series. An empty cell of a cross-tab counts as
    // 0, where a chart of groups leaves a gap.
    EXPECT_EQ(dumpCharts(), "Ash=10/0/40 Bay=20/0/0 Cove=0/60/0 Elm=0/0/50");
    reopen();
    EXPECT_EQ(dumpCharts(), "Ash=10/0/40 Bay=20/0/0 Cove=0/60/0 Elm=0/0/50");
    // A chart can't outlive the cross-tab that it shows, so the one in the report header goes as
    // well.
    section(u"RF")(u"DeleteObject", 1);
    EXPECT_EQ(dumpCharts(), "");
}
