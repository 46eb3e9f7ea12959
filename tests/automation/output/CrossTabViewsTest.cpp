// Cross-tabs as a viewer gets them: in groups, drill-downs and subreports.

#include "automation/output/Viewer.h"

namespace {

class CrossTabViews : public ViewerTest {
protected:
    CrossTabViews() { details().put(u"Height", 240); }

    // Adds a cross-tab that counts a field.
    static Late addCounts(const Late& section, const char16_t* rows, const char16_t* counted)
    {
        section.put(u"Suppress", false);
        const Late crossTab = section(u"AddCrossTabObject", 0, 300);
        crossTab(u"RowGroups")(u"Add", rows);
        crossTab(u"SummaryFields")(u"Add", counted);
        return crossTab;
    }

    // Returns the texts of the cross-tabs on all pages: of each first its values, then its headings.
    static std::string listGrids(const Late& view)
    {
        std::string texts;
        for (std::int32_t number = 1; number <= view(u"Pages")(u"Count").number(); ++number) {
            render(view, number).forEachObject([&](const pages::Object& object, const pages::Section&) {
                if (!object.grid)
                    return;
                texts += texts.empty() ? "" : " |";
                for (const pages::Grid::Cell& cell : object.grid->cells) {
                    for (const pages::Object& inner : cell.objects) {
                        KTString shown = inner.text.getText();
                        shown.replace(u"\u00A0", u"");
                        shown.trim();
                        texts += (texts.empty() ? "" : " ") + shown.toUtf8();
                    }
                }
            });
        }
        return texts;
    }
};

TEST_F(CrossTabViews, aDrillDownShowsThoseOfItsGroup)
{
    addCounts(section(u"GF1"), u"{shops.town}", u"{shops.name}");
    addCounts(section(u"GH2"), u"{shops.name}", u"{shops.name}");
    const std::string ofWest = "1 1 s6 Total Total | 1 1 s7 Total Total | 1 1 2 Dale Elm Total Total";
    for (int pass = 0; pass < 2; ++pass) {
        EXPECT_THAT(listGrids(view()), testing::EndsWith("| 2 2 Cove Total Total | " + ofWest));
        EXPECT_EQ(listGrids(view({2})), ofWest);
        EXPECT_EQ(listGrids(view({0, 1})), "1 1 s3 Total Total");
        report(u"ReadRecords");
        reopen();
    }
}

TEST_F(CrossTabViews, needTheDetailsThatTheServerWouldGroup)
{
    report(u"Areas")[u"D"].put(u"HideForDrillDown", true);
    report.put(u"PerformGroupingOnServer", true);
    ASSERT_TRUE(report(u"PerformGroupingOnServer").isTrue());
    EXPECT_EQ(listGrids(view()), "");
    addCounts(section(u"RF"), u"{shops.region}", u"{shops.name}");
    EXPECT_EQ(listGrids(view()), "3 2 2 7 East North West Total Total");
}

TEST_F(CrossTabViews, eachInstanceOfASubreportHasItsOwn)
{
    const Late object = details()(u"AddSubreportObject", u"Staff", 4000, 0);
    const Late staff = object(u"OpenSubreport");
    addShops(staff, u"staff");
    addCounts(staff(u"Sections")[u"RH"], u"{staff.role}", u"{staff.person}");
    object(u"Links")(u"Add", u"{shops.name}", u"{staff.shop}");
    report.put(u"RecordSelectionFormula", u"{shops.region} = 'East'");

    const std::string expected = "1 1 boss Total Total | 1 2 3 boss clerk Total Total | 0 Total Total";
    EXPECT_EQ(listGrids(view()), expected);
    reopen();
    EXPECT_EQ(listGrids(view()), expected);
}

TEST_F(CrossTabViews, followEditsAfterTheyWereShown)
{
    const Late crossTab = addCounts(section(u"RF"), u"{shops.region}", u"{shops.name}");
    const Late group = crossTab(u"RowGroups")[1];
    const Late summary = crossTab(u"SummaryFields")[1];
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[] {}, "3 2 2 7 East North West Total Total"},
        {[&] { summary.put(u"SummaryType", +vxSTDistinctCount); }, "3 2 2 7 East North West Total Total"},
        {[&] { summary(u"SetSummarizedField", u"{shops.town}"); }, "2 1 2 5 East North West Total Total"},
        {[&] { group.put(u"SortDirection", +vxDescendingOrder); }, "2 1 2 5 West North East Total Total"},
        {[&] { group.put(u"Field", u"{shops.town}"); }, "1 1 1 1 1 5 Elm Dale Cove Bay Ash Total Total"},
        {[&] { crossTab(u"RowGroups")(u"Delete", 1); }, "5 Total Total"},
        {[&] { crossTab(u"SummaryFields")(u"Add", u"{shops.town}"); }, "5 7 Total Total"},
        {[&] { crossTab(u"SummaryFields")(u"Delete", 1); }, "7 Total Total"},
        {[&] { section(u"RF")(u"DeleteObject", crossTab); }, ""},
    };
    for (const auto& [edit, expected] : cases) {
        edit();
        EXPECT_EQ(listGrids(view()), expected);
    }
}

TEST_F(CrossTabViews, aSumThatWasShownBecomesAPercentage)
{
    report(u"FormulaFields")(u"Add", u"length", u"Length({shops.town})");
    const Late crossTab = addCounts(section(u"RF"), u"{shops.region}", u"{@length}");
    EXPECT_THAT(listGrids(view()), testing::StartsWith("9.00 8.00 7.00 24.00"));
    crossTab(u"SummaryFields")[1].put(u"SummaryType", +vxSTDPercentage);
    EXPECT_THAT(listGrids(view()), testing::StartsWith("37.50% 33.33% 29.17% 100.00%"));
}

TEST_F(CrossTabViews, aPercentageKeepsItsGroup)
{
    report(u"FormulaFields")(u"Add", u"length", u"Length({shops.town})");
    const Late crossTab = addCounts(section(u"RF"), u"{shops.region}", u"{@length}");
    for (const char16_t* field : {u"{shops.town}", u"{shops.name}"})
        crossTab(u"RowGroups")(u"Add", field);
    const Late share = crossTab(u"SummaryFields")[1];
    share.put(u"SummaryType", +vxSTDPercentage);
    share(u"SetSecondarySummarizedField", u"{shops.town}");
    EXPECT_THAT(listGrids(view()), testing::StartsWith("50.00% 50.00% 100.00%"));
    crossTab(u"RowGroups")(u"Delete", 1);
    EXPECT_EQ(share(u"SecondarySummarizedField")(u"Name").string(), "{shops.town}");
    EXPECT_THAT(listGrids(view()), testing::StartsWith("50.00% 50.00% 100.00%"));
    crossTab(u"RowGroups")(u"Delete", 1); // now it is of all shops
    EXPECT_THAT(listGrids(view()), testing::StartsWith("12.50% 12.50% 12.50% 16.67%"));
}

TEST_F(CrossTabViews, areLeftOutOnRequestAndCanBeSearched)
{
    addCounts(section(u"RH"), u"{shops.region}", u"{shops.name}");
    report(u"PageEngine").put(u"PlaceHolderOptions", +vxAllowPlaceHolders);
    const pages::Page quick = render(view(), 1);
    EXPECT_TRUE(quick.hasPlaceholders);
    EXPECT_EQ(quick.sections.at(0).objects.at(0).kind, pages::Object::Kind::placeholder);

    report(u"PageEngine").put(u"PlaceHolderOptions", 0);
    EXPECT_EQ(listGrids(view()), "3 2 2 7 East North West Total Total");
    std::int32_t page = 1;
    EXPECT_TRUE(view()(u"FindText", u"Total", +vxForward, Variant::reference(page)).isTrue());
}

TEST_F(CrossTabViews, headingsAndValuesNeverShareAPlace)
{
    const Late crossTab = addCounts(section(u"RH"), u"{shops.region}", u"{shops.name}");
    crossTab(u"RowGroups")(u"Add", u"{shops.town}").put(u"EnableSuppressLabel", true);
    const pages::Page page = render(view(), 1);
    std::set<std::pair<std::int32_t, std::int32_t>> places;
    for (const pages::Grid::Cell& cell : page.sections.at(0).objects.at(0).grid->cells)
        EXPECT_TRUE(places.emplace(cell.firstRow, cell.firstColumn).second);
}

} // namespace
