#include "automation/base/VCOMValues.h"
#include "automation/output/Viewer.h"
#include "lumo/DatabaseOption.h"
#include "main/CMMethodTrace.h"
#include "messages/output.h"
#include "reportdef/reportobj/subreports/RDSubreportObject.h"

#include <thread>
#include <unistd.h>

using plat::VariantBool;

constexpr std::int32_t asArray = vxUISafeArrayType;
constexpr std::int32_t forward = vxForward;

using PageEngine = ViewerTest;

TEST_F(PageEngine, pagesThroughAReportInAnyOrder)
{
    const Late whole = view();
    EXPECT_EQ(listTexts(render(whole, 3)), "s7");
    EXPECT_EQ(listTexts(render(whole, 1)), "East Ash s1 s2 Bay s3 North Cove");
    EXPECT_EQ(listTexts(render(whole, 2)), "s4 s5 West Dale s6 Elm");

    const Late pages = whole(u"Pages");
    EXPECT_EQ(pages(u"Count").number(), 3);
    EXPECT_FALSE(pages[2](u"IsLastPage").isTrue());
    EXPECT_TRUE(pages[3](u"IsLastPage").isTrue() && render(whole, 3).isLastPage);
    for (std::int32_t index : {-1, 0, 4, 65537})
        EXPECT_EQ(pages.tryCall(u"Item", index), plat::DISP_E_BADINDEX) << index;
}

TEST_F(PageEngine, formatsNothingForWhatItKnows)
{
    const Late pages = view()(u"Pages");
    ASSERT_EQ(pages(u"Count").number(), 3);
    std::vector<std::int32_t> formatted;
    const ReportEvent event(report, IReportEvent::BeforeFormatPage,
        [&](std::vector<Variant>& arguments) { formatted.push_back(Late(arguments[0]).number()); });
    pages(u"Count"); // a handler is called for all pages again, since it may change them
    EXPECT_THAT(formatted, testing::IsSupersetOf({1, 2, 3}));
    formatted.clear();
    pages(u"Count");
    pages[2](u"IsLastPage");
    render(view(), 2);
    render(view(), 2);
    EXPECT_EQ(formatted, std::vector {2});
}

TEST_F(PageEngine, laterDaysHaveTheirOwnDate)
{
    auto countViews = [this] {
        const Late whole = view();
        std::set<std::string> shown;
        for (const char* zone : {"East-14", "West+12"}) { // where it is never the same day
            setenv("TZ", zone, 1);
            tzset();
            shown.insert(listTexts(render(whole, 1)));
        }
        unsetenv("TZ");
        tzset();
        return shown.size();
    };
    report.put(
        u"RecordSelectionFormula", u"{shops.name} = 's' + ToText(1 + Remainder(CurrentDate - Date(2000, 1, 1), 3), 0)");
    EXPECT_EQ(countViews(), 2U) << "by the selection";
    report.put(u"RecordSelectionFormula", u"");
    details()(u"AddSpecialVarFieldObject", vxSVTPrintDate, 3000, 0);
    EXPECT_EQ(countViews(), 2U);
}

TEST_F(PageEngine, formulasHaveTheDateOfTheRunAndNotOfTheirEdit)
{
    const plat::VariantDate in2009 {40000}, in2023 {45000};
    const Late formula = report(u"FormulaFields")(u"Add", u"Year", u"ToText (Year (CurrentDate), 0, '')");
    details()(u"AddFieldObject", u"{@Year}", 3000, 0);
    report.put(u"PrintDate", in2009);
    EXPECT_THAT(listTexts(render(view(), 1)), testing::HasSubstr("2009"));
    report.put(u"PrintDate", in2023);
    formula.put(u"Text", u"'in ' + ToText (Year (CurrentDate), 0, '')");
    report.put(u"PrintDate", in2009);
    EXPECT_THAT(listTexts(render(view(), 1)), testing::HasSubstr("in 2009"));

    formula.put(u"Text", u"if CurrentDateTime = DateTime(PrintDate, PrintTime) then ToText(PrintTime, 'HH:mm:ss')");
    const std::string stopped = listTexts(render(view(), 1));
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    report(u"DiscardSavedData");
    EXPECT_EQ(listTexts(render(view(), 1)), stopped);
    report.put(u"PrintDate", plat::VariantDate {0});
    EXPECT_NE(listTexts(render(view(), 1)), stopped);
    EXPECT_GT(report(u"PrintDate").number(), 45000);
}

TEST_F(PageEngine, refusesARequestDuringAnother)
{
    const Late pages = view()(u"Pages");
    HResult inner = plat::S_OK;
    const ReportEvent event(report, IReportEvent::BeforeFormatPage, [&](auto&) { inner = pages.tryCall(u"Count"); });
    EXPECT_EQ(pages(u"Count").number(), 3);
    EXPECT_EQ(inner, plat::E_ACCESSDENIED);
}

TEST_F(PageEngine, delaysTheTotalPageCountOnRequest)
{
    section(u"GH1")(u"AddSpecialVarFieldObject", vxSVTTotalPageCount, 3000, 0);
    report(u"PageEngine").put(u"PlaceHolderOptions", vxDelayTotalPageCountCalc);
    EXPECT_TRUE(view()(u"Pages")[1](u"IsMissingTotalPageCount").isTrue());
    EXPECT_TRUE(render(view(), 1).isTotalPageCountMissing);

    report(u"PageEngine").put(u"PlaceHolderOptions", 0);
    EXPECT_THAT(listTexts(render(view(), 1)), testing::StartsWith("East 3 Ash"));
    EXPECT_FALSE(view()(u"Pages")[1](u"IsMissingTotalPageCount").isTrue());
}

TEST_F(PageEngine, writesItsCallsToTheMethodLog)
{
    const ScratchFolder logs;
    auto switchLog = [&](const char* value) {
        std::ofstream(logs / "user.ini") << "[Logging]\nMethods = " << value << "\nFolder = " << logs.getPath() << "\n";
        plat::setSettingsLocation(u"mobelux", u"settings");
        CMMethodTrace::loadLoggingOptions();
    };
    setenv("MOBELUX_SETTINGS", logs.getPath().c_str(), 1);
    switchLog("Yes");
    render(view(), 1);
    std::string log;
    std::getline(std::ifstream(logs / ("mobelux-methods-" + std::to_string(getpid()) + ".log")), log, '\0');
    unsetenv("MOBELUX_SETTINGS");
    switchLog("No");
    EXPECT_THAT(log, testing::ContainsRegex("\tIPages::get_Item\t.*\tIPage::RenderEPF\t"));
}

TEST_F(PageEngine, checksItsOptions)
{
    const Late engine = report(u"PageEngine");
    EXPECT_EQ(engine.tryPut(u"ImageOptions", 0), plat::E_INVALIDARG);
    EXPECT_EQ(engine.tryPut(u"PlaceHolderOptions", 4), plat::E_INVALIDARG);
    EXPECT_EQ(engine.tryPut(u"ValueFormatOptions", 5), plat::E_INVALIDARG);
    EXPECT_EQ(engine.tryCall(u"CreatePageGenerator", 1), plat::DISP_E_TYPEMISMATCH);
    EXPECT_EQ(engine(u"ValueFormatOptions").number(), 0);
    render(view(), 1);
    EXPECT_EQ(engine(u"ValueFormatOptions").number(), vxAllowComplexFieldFormatting);

    // The page format has no JPEG pictures.
    engine.put(u"ImageOptions", vxJPEGImageType);
    EXPECT_EQ(report(u"PageEngine")(u"ImageOptions").number(), vxJPEGImageType);
    EXPECT_THAT(view()(u"Pages")[1].invoke(u"RenderEPF", CallKind::method, {vxUISafeArrayType}).error,
        testing::HasSubstr("Not supported"));
    engine.put(u"ImageOptions", vxDIBImageType);
    EXPECT_EQ(render(view(), 1).number, 1U);
}

TEST_F(PageEngine, aPageThatFailsSaysWhy)
{
    const Late whole = view(), page = whole(u"Pages")[1];
    report(u"FormulaFields")(u"Add", u"Ratio", u"WhilePrintingRecords; 1 / (RecordNumber - 1)");
    details()(u"AddFieldObject", u"{@Ratio}", 3000, 0);
    const auto reason = testing::HasSubstr("Division by zero");
    EXPECT_THAT(page.invoke(u"RenderEPF", CallKind::method, {asArray}).error, reason);
    EXPECT_THAT(whole.invoke(u"DrillOnGraph", CallKind::method, {1, 100, 100}).error, reason);
}

TEST_F(PageEngine, findsTexts)
{
    struct {
        const char16_t* text;
        std::int32_t from;
        std::int32_t found;
    } const cases[] = {{u"s1", -4, 1}, {u"DALE", 1, 2}, {u"s", 3, 3}, {u"s1", 2, 0}, {u"s7", 9, 0}};
    for (const auto& [text, from, found] : cases) {
        Variant page = from;
        EXPECT_EQ(view()(u"FindText", text, forward, Variant::reference(page)).isTrue(), found > 0);
        EXPECT_EQ(Late(page).number(), found > 0 ? found : from);
    }
    std::int32_t page = 1;
    EXPECT_EQ(
        view().tryCall(u"SearchForText", u"none", forward, Variant::reference(page)), resultOf(codes::textNotFound));
    EXPECT_EQ(page, 0);
}

TEST_F(PageEngine, findsThePagesOfGroups)
{
    const std::pair<std::vector<std::int32_t>, int> cases[] = {
        {{2, 1}, 2}, {{0}, 1}, {{0, 1}, 1}, {{1}, 1}, {{2}, 2}, {{3}, 0}, {{0, 2}, 0}};
    for (const auto& [path, page] : cases)
        EXPECT_EQ(view()(u"GetPageNumberForGroup", groupPath(path)).number(), page) << testing::PrintToString(path);

    section(u"GH2").put(u"NewPageBefore", VariantBool(true));
    section(u"GH1").put(u"Suppress", VariantBool(true));
    EXPECT_EQ(view()(u"GetPageNumberForGroup", groupPath({1})).number(), 3);
    EXPECT_EQ(view({2})(u"GetPageNumberForGroup", groupPath({2, 1})).number(), 2);
}

TEST_F(PageEngine, knowsNoGroupThatTheSelectionHasRemoved)
{
    report.put(u"GroupSelectionFormula", u"Count({shops.name}, {shops.region}) < 3");
    const Late tree = report(u"PageEngine")(u"RenderTotallerETF", groupPath(), 1, 0, Variant(), asArray);
    EXPECT_EQ(listGroups(pages::readGroupTree(toBytes(tree)).take().groups), "North(Cove) West(Dale Elm)");
    EXPECT_EQ(view()(u"GetPageNumberForGroup", groupPath({0})).number(), 0);
    EXPECT_EQ(view()(u"GetPageNumberForGroup", groupPath({1})).number(), 1);
    EXPECT_THAT(view({0})(u"Pages").invoke(u"Count", CallKind::get, {}).error, testing::HasSubstr("no such group"));
    EXPECT_EQ(listTexts(render(view({1}), 1)), "North Cove s4 s5");
}

TEST_F(PageEngine, rendersTheGroupTree)
{
    auto list = [&](std::vector<std::int32_t> root, std::int32_t first, std::int16_t depth, const Variant& limits) {
        const Late bytes = report(u"PageEngine")(u"RenderTotallerETF", groupPath(root), first, depth, limits, asArray);
        return listGroups(pages::readGroupTree(toBytes(bytes)).take().groups);
    };
    EXPECT_EQ(list({}, 1, 0, {}), "East(Ash Bay) North(Cove) West(Dale Elm)");
    EXPECT_EQ(list({}, 2, 1, {}), "North West");
    EXPECT_EQ(list({2}, 2, 1, {}), "West(Elm)");
    EXPECT_EQ(list({}, 0, 0, groupPath(std::vector(30, 1))), "East(Ash)");
}

TEST_F(PageEngine, drillsIntoAGroupWhoseDetailsAreHidden)
{
    report(u"Areas")[u"D"].put(u"HideForDrillDown", VariantBool(true));
    const pages::Page summary = render(view(), 1);
    ASSERT_EQ(listTexts(summary), "East Ash Bay North Cove West Dale Elm");
    EXPECT_EQ(summary.sections.at(4).groupPath, (pages::GroupPath {1, 0}));
    EXPECT_EQ(summary.sections.at(4).groupName, u"Cove");

    const TwipPoint point = findPoint(summary, u"Cove");
    const Late town = view()(u"DrillOnGraph", 1, point.x, point.y);
    EXPECT_EQ(town(u"GroupName").string(), "Cove");
    EXPECT_EQ(town(u"DrillDownLevel").number(), 3);
    EXPECT_THAT(listTexts(render(town, 1)), testing::EndsWith("Cove s4 s5"));
    EXPECT_EQ(render(town, 1).view.value().groupPath, (pages::GroupPath {1, 0}));
    EXPECT_EQ(listTexts(render(view(), 1)), listTexts(summary));

    for (const auto& [page, x] : {std::pair {1, 9000}, {1, -1}, {2, point.x}})
        EXPECT_EQ(view().tryCall(u"DrillOnGraph", page, x, point.y), resultOf(codes::noDetailData));
}

TEST_F(PageEngine, drillsIntoTheWeeksAtBothEndsOfTheCalendar)
{
    data.run("create table days (day date); insert into days values ('0001-01-01'), ('2024-03-05'), ('9999-12-31')");
    report = application(u"NewReport");
    report(u"AddGroup", 0, addTable(u"days")(u"Fields")[1], +vxGCWeekly, +vxAscendingOrder);
    addField(u"{days.day}");
    report(u"Areas")[u"D"].put(u"HideForDrillDown", true);
    report.put(u"PerformGroupingOnServer", true);
    EXPECT_EQ(listTexts(render(view({0}), 1)), "1/1/1");
    EXPECT_EQ(listTexts(render(view({2}), 1)), "12/31/9999");
}

TEST_F(PageEngine, aSettingPreventsDrillingIntoSuppressedDetails)
{
    const DatabaseOption option("PreventDrillDownToSuppressedDetailArea");
    report(u"Areas")[u"D"].put(u"Suppress", VariantBool(true));
    const pages::Page summary = render(view(), 1);
    const TwipPoint region = findPoint(summary, u"North"), town = findPoint(summary, u"Cove");
    EXPECT_EQ(view()(u"DrillOnGraph", 1, region.x, region.y)(u"GroupName").string(), "North");
    EXPECT_EQ(view().tryCall(u"DrillOnGraph", 1, town.x, town.y), resultOf(codes::noDetailData));
}

TEST_F(PageEngine, drillsIntoASubreportAndItsGroups)
{
    const Late object = details()(u"AddSubreportObject", u"Staff", 4000, 0);
    const Late staff = object(u"OpenSubreport");
    addShops(staff, u"staff");
    const Late fields = staff(u"Database")(u"Tables")[1](u"Fields");
    staff(u"AddGroup", std::int16_t {0}, fields[2], vxGCAnyValue, vxAscendingOrder);
    staff(u"Sections")[u"GH1"](u"AddFieldObject", fields[2], 0, 0);
    staff(u"Sections")[u"D"](u"AddFieldObject", fields[3], 0, 0);
    object(u"Links")(u"Add", u"{shops.name}", u"{staff.shop}");

    for (bool isOnDemand : {false, true}) {
        objectFromVariant<RDSubreportObject>(object)->isOnDemand = isOnDemand; // hosts can only read it
        object.put(u"Width", 2000 + isOnDemand);
        const pages::Page page = render(view(), 1);
        EXPECT_THAT(listTexts(page), testing::HasSubstr(isOnDemand ? "s1 Staff s2 Staff" : "s1 boss Ida s2 boss Jo"));
        const Late ofShop = view()(u"DrillOnSubreport", 1, 4100, findPoint(page, u"s2").y);
        EXPECT_EQ(ofShop(u"ContainingPageNumber").number(), 1);
        const pages::Page opened = render(ofShop, 1);
        EXPECT_EQ(listTexts(opened), "boss Jo clerk Kim Lu");

        const TwipPoint point = findPoint(opened, u"clerk");
        EXPECT_EQ(listTexts(render(ofShop(u"DrillOnGraph", 1, point.x, point.y), 1)), "clerk Kim Lu");
        EXPECT_EQ(listTexts(render(ofShop(u"CreateSubreportPageGenerator", groupPath({0})), 1)), "boss Jo");
    }
}

TEST_F(PageEngine, exportsAViewWithoutChangingTheHostsOptions)
{
    const Late options = report(u"ExportOptions");
    options.put(u"FormatType", vxEFTPortableDocFormat);
    options.put(u"DiskFileName", u"mine.pdf");
    const std::vector<std::byte> group = toBytes(view({1})(u"Export", asArray));
    EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(group.data()), 4), "%PDF");
    EXPECT_LT(group.size(), toBytes(view()(u"Export", asArray)).size());
    EXPECT_EQ(options(u"DiskFileName").string(), "mine.pdf");
    EXPECT_EQ(options(u"DestinationType").number(), vxEDTNoDestination);
}

TEST_F(PageEngine, showsAReportWithoutRecords)
{
    report.put(u"RecordSelectionFormula", u"{shops.name} = 'none'");
    EXPECT_EQ(view()(u"Pages")(u"Count").number(), 1);
    EXPECT_EQ(listTexts(render(view(), 1)), "");
    EXPECT_EQ(view()(u"GetPageNumberForGroup", groupPath({0})).number(), 0);
}
