/*
 * Builds reports with maps on a small database and a made-up country, and checks what they draw,
 * store and answer to clicks. The fixture writes the outline files and settings, then opens the
 * data; its helpers place maps in a section, export the report or render its first page, and find
 * points in regions. Many tests reopen the report, some after deleting the database, to show that
 * saved data suffices. The last tests leave the report's output aside and hand the map job server
 * an instance whose grid is filled by hand.
 */
#include "automation/base/VCOMValues.h"
#include "automation/output/Viewer.h"
#include "charts/valuegrid/DSValueGrids.h"
#include "components/map/TestCountry.h"
#include "ktlib/module/KTModule.h"
#include "maps/DSMapJobServer.h"
#include "messages/output.h"
#include "platform/files/Settings.h"
#include "platform/pictures/Picture.h"
#include "reportdef/TestCrossTab.h"
#include "reportdef/map/RDMapObject.h"

#include <thread>

// A report of sales by region. The last region has none, and one row names no region. MAP_PICTURES names a folder for
// the PDF files of the tests, for a person to look at.
class Maps : public HostTest {
protected:
    // In twips, of which 1440 make an inch: 3.75 by 2.5 inches.
    static constexpr TwipSize size {5400, 3600};

    Maps()
    {
        std::filesystem::create_directory(folder / "outlines");
        std::ofstream(folder / "outlines/Arbor.geojson") << testCountry::makeRegions();
        std::ofstream(folder / "outlines/Towns.geojson") << testCountry::makeTowns();
        std::ofstream(folder / "user.ini") << "[Maps]\nFolder = " << folder / "outlines"
                                           << "\n";
        setenv("MOBELUX_SETTINGS", folder.getPath().c_str(), 1);
        // Has to follow the variable and precede the first map, so that the outlines are looked
        // for in the test's folder.
        plat::setSettingsLocation({}, {});

        report(u"Database")(u"Tables")(u"Add", text(sales->getPath()), u"sales");
        addField(u"{sales.amount}");
        // Created only here, because the builder needs the document of the report that the base
        // class has opened.
        builder.emplace(RDReportDocument::of(*objectFromVariant<RDSection>(details())->getDocument()));
    }
    ~Maps() override { unsetenv("MOBELUX_SETTINGS"); }

    static std::string makeSales()
    {
        std::string sql = "create table sales (region varchar(9), town varchar(12), item varchar(9), amount double);";
        constexpr int amounts[] = {1200, 5400, 800, 9100, 3000, 15000, 2200, 7000, 400, 4100, 11000};
        for (int i = 0; i < 11; ++i) {
            // The three shares of a region add up to its amount: tea takes half, and jam and rye
            // split the other half in a ratio that changes with the region. For i = 0 the 1200
            // become 600, 120 and 480.
            for (auto [item, share] : {std::pair("Tea", 0.5), {"Jam", 0.1 * (i % 4 + 1)}, {"Rye", 0.1 * (4 - i % 4)}}) {
                std::string region = testCountry::regions[i];
                sql += "insert into sales values ('" + region + "', '" + region + "ton', '" + item + "', "
                    + std::to_string(amounts[i] * share) + ");";
            }
        }
        return sql + "insert into sales values ('Oak', 'Oakton', 'Tea', 5)";
    }

    RDFieldDefinition& field(const KTString& name) { return builder->databaseField(u"sales." + name); }

    RDMapObject& addMap(std::unique_ptr<RDValueGridDefinitionBase> values, const char16_t* where = u"RH")
    {
        RDSection& section = *objectFromVariant<RDSection>(report(u"Sections")[where]);
        // Places maps two to a row by the number of objects already in the section. With three
        // there, count % 2 is 1 and count / 2 is 1, so the fourth goes to 5500, 3600.
        auto count = static_cast<Twips>(section.getObjects().size());
        auto definition = std::make_shared<RDMapDefinition>(builder->definition, std::move(values));
        RDMapObject& map = builder->definition.insertObject(std::make_unique<RDMapObject>(section, definition), section,
            TwipRect {0, 0, size.width, size.height}.offsetBy(count % 2 * (size.width + 100), count / 2 * size.height));
        // The section must be tall enough for the new row of maps.
        section.growToObjects();
        return map;
    }
    // Adds a group to the report and a map whose regions are that group's instances. The grid
    // shares the group's options and takes the sum of the amounts per group, which is what makes
    // the map open to drilling.
    RDMapObject& addMapOfGroups(const RDGroupOptions& grouping)
    {
        RDGroupAreaPair& group = *builder->definition.addGroup(grouping).take();
        RDMapObject& map = addMap(std::make_unique<RDGroupValueGridDefinition>(builder->definition));
        auto& values = static_cast<RDGroupValueGridDefinition&>(*map.getValueGridDefinition());
        values.addCondition(group.getOptions());
        values.addValueField(builder->summary(field(u"amount"), &group));
        return map;
    }
    // Adds a map that collects its values from the records themselves, without any group in the
    // report. The style is returned by reference, so that a test can go on changing the map.
    RDMapStyle& addMapOfRecords(const KTString& title, RDMapType type, const std::vector<KTString>& conditions)
    {
        RDMapObject& map = addMap(std::make_unique<RDDetailValueGridDefinition>(builder->definition));
        auto& values = static_cast<RDDetailValueGridDefinition&>(*map.getValueGridDefinition());
        for (const KTString& condition : conditions)
            values.addCondition(RDGroupOptions(&field(condition)));
        values.addSummary({.field = &field(u"amount")});
        RDMapStyle& style = map.getMapDefinition()->getStyle();
        style.title = title;
        style.mapType = type;
        return style;
    }

    std::string exportAs(VXExportFormatType format, const std::string& name)
    {
        const Late options = report(u"ExportOptions");
        options.put(u"FormatType", std::int32_t {format});
        options.put(u"DestinationType", std::int32_t {vxEDTDiskFile});
        // Both names are set, so that the same helper serves HTML and the other formats.
        options.put(u"DiskFileName", text(folder / name));
        options.put(u"HTMLFileName", text(folder / name));
        report(u"Export", false);
        if (const char* pictures = std::getenv("MAP_PICTURES"); pictures && format == vxEFTPortableDocFormat)
            std::filesystem::copy(folder / name, pictures, std::filesystem::copy_options::overwrite_existing);
        return folder / name;
    }
    std::string getPdfText(const std::string& name)
    {
        // Only the first page is read, and the final dash sends the text to standard output.
        return outputOf("pdftotext -l 1 " + exportAs(vxEFTPortableDocFormat, name) + " -");
    }

    Late view() const { return report(u"PageEngine")(u"CreatePageGenerator", groupPath()); }
    std::vector<pages::Object> getPictures() const
    {
        std::vector<pages::Object> pictures;
        // Pages count from 1. Objects without a picture are passed over, so an empty result means
        // that no map was drawn.
        toPage(view()(u"Pages")[1](u"RenderEPF", std::int32_t {vxUISafeArrayType}))
            .forEachObject([&](const pages::Object& object, const pages::Section&) {
                if (object.picture)
                    pictures.push_back(object);
            });
        return pictures;
    }
    // Returns a point in a region of the first map, which has a legend and no title.
    TwipPoint findRegion(int index) const
    {
        // The regions form a grid of four columns, 940 twips apart, and rows 900 apart. Index 6 is
        // column 2 of row 1, so it lies 2480 to the right of the map's left edge and 1800 below
        // its top.
        const TwipRect rect = getPictures().at(0).rect;
        return {rect.left + 600 + index % 4 * 940, rect.top + 900 + index / 4 * 900};
    }
    std::string drill(TwipPoint point) const
    {
        // The point is in page coordinates, not relative to the map. A failed call means that
        // nothing there can be drilled into; otherwise the name is that of the group in the view
        // returned.
        const Late::Outcome outcome = view().invoke(u"DrillOnMap", CallKind::method, {1, point.x, point.y});
        return failed(outcome.result) ? "nothing" : Late(outcome.value)(u"GroupName").string();
    }

    // Optional so that a test can delete the database and prove that a report no longer needs it.
    std::optional<DataFile> sales {makeSales().c_str()};
    std::optional<TestBuilder> builder;
};

TEST_F(Maps, drawsAllThemes)
{
    addMapOfRecords(u"Ranged", RDMapType::ranged, {u"region"});
    RDMapStyle& blue = addMapOfRecords(u"Natural breaks", RDMapType::ranged, {u"region"});
    blue.rangeDistribution = RDMapDistribution::naturalBreaks;
    blue.firstRangeColour = 0xFAEBDE;
    blue.lastRangeColour = 0x803C10;
    blue.usesLegendTitles = true;
    blue.legendTitle = u"Turnover";
    blue.legendSubtitle = u"in crowns";
    addMapOfRecords(u"Dots", RDMapType::dotDensity, {u"region"});
    addMapOfRecords(u"Symbols", RDMapType::graduatedSymbol, {u"region"});
    addMapOfRecords(u"Pies", RDMapType::pie, {u"region", u"item"});
    addMapOfRecords(u"Bars", RDMapType::bar, {u"region", u"item"});
    addMapOfRecords(u"Towns", RDMapType::ranged, {u"town"}).symbolStyle.character = 36;
    addMapOfRecords({}, RDMapType::ranged, {u"region"}).isLegendShown = false;

    const std::string shown = getPdfText("themes.pdf");
    for (const char* expected :
        {"Ranged", "Turnover", "in crowns", "15,000", "= 100", "Pies", "Rye", "Firton", "Juniper"})
        EXPECT_THAT(shown, testing::HasSubstr(expected));
    EXPECT_THAT(shown, testing::Not(testing::HasSubstr("Larch")));
    // The first two lines of the list are its headings; any image in the file would leave a third.
    EXPECT_EQ(outputOf("pdfimages -list " + folder / "themes.pdf" + " | tail -n +3"), ""); // all vectors
}

TEST_F(Maps, coloursRegionsByTheirTotals)
{
    RDMapStyle& style = addMapOfGroups(RDGroupOptions(&field(u"region"))).getMapDefinition()->getStyle();
    style.mapType = RDMapType::pie; // which needs several values
    style.rangeCount = 2;
    style.rangeDistribution = RDMapDistribution::equalSize;
    // Colours hold red in the lowest byte, while the bitmap's pixels hold it in the highest. This
    // red is therefore looked for as 0xFF0000 below, and the background 0x00E0F0 as 0xF0E000.
    style.firstRangeColour = 0x0000FF;
    style.lastRangeColour = 0x00FF00;
    report(u"Sections")[u"RH"](u"ReportObjects")[1].put(u"BackColor", 0x00E0F0);

    // Drawing comes before the check of the type, because it is what turns the pie map with its
    // single value into a ranged one, in the style itself.
    const pages::Object map = getPictures().at(0);
    EXPECT_EQ(style.mapType, RDMapType::ranged);
    plat::Bitmap bitmap;
    // One pixel stands for ten twips, which gives 540 by 360 pixels; points are scaled down in the
    // same way below.
    bitmap.width = size.width / 10;
    bitmap.height = size.height / 10;
    bitmap.pixels.resize(static_cast<std::size_t>(bitmap.width * bitmap.height));
    map.picture->draw(*plat::createBitmapSurface(bitmap), {0, 0, bitmap.width, bitmap.height});
    std::string colours;
    for (int index = 0; index < 12; ++index) {
        const TwipPoint point = findRegion(index);
        int x = (point.x - map.rect.left) / 10, y = (point.y - map.rect.top) / 10 + 15; // below the label
        std::uint32_t pixel = bitmap.pixels.at(static_cast<std::size_t>(y * bitmap.width + x)) & 0xFFFFFF;
        colours += pixel == 0xFF0000 ? 'l' : pixel == 0x00FF00 ? 'H' : '-';
    }
    // The totals run from 400 to 15,000, so two ranges of equal size meet at 7,700. Only 9,100,
    // 15,000 and 11,000 lie above, at the indices 3, 5 and 10. The last region has no value and
    // keeps neither colour.
    EXPECT_EQ(colours, "lllHlHllllH-");
    EXPECT_GT(std::ranges::count_if(bitmap.pixels, [](auto pixel) { return (pixel & 0xFFFFFF) == 0xF0E000; }), 1000);
}

TEST_F(Maps, appearsInAllFormatsFromSavedData)
{
    addMapOfGroups(RDGroupOptions(&field(u"region")));
    builder->document.setSaveDataWithReport(true);
    const std::string before = getPdfText("before.pdf");
    ASSERT_THAT(before, testing::HasSubstr("Ginkgo"));
    reopen();
    // With the database gone, the same text can only come from the data saved in the report.
    sales.reset();
    EXPECT_EQ(getPdfText("after.pdf"), before);
    EXPECT_TRUE(getPictures().at(0).showsGroups);
    EXPECT_THAT(contentOf(exportAs(vxEFTExactRichText, "map.rtf")), testing::HasSubstr("\\pict"));
    exportAs(vxEFTHTML40, "map.html");
    // The export may spread over several files and folders, so all pages found are searched.
    EXPECT_THAT(outputOf("find " + folder.getPath() + " -name '*.htm*' -exec cat {} +"), testing::HasSubstr("<img"));
    EXPECT_EQ(drill(findRegion(6)), "Ginkgo");

    // The stored view names its layer, which another installation may have under another name or not at all.
    std::filesystem::rename(folder / "outlines/Arbor.geojson", folder / "outlines/Other.geojson");
    // The outlines are unchanged under their new file name, and the map must still find them. Once
    // the file is removed as well, the report opens but draws no map.
    report = application(u"OpenReport", text(path));
    EXPECT_EQ(getPdfText("renamed.pdf"), before);
    std::filesystem::remove(folder / "outlines/Other.geojson");
    report = application(u"OpenReport", text(path));
    EXPECT_TRUE(getPictures().empty());
}

TEST_F(Maps, drillsIntoTheRegionThatIsClicked)
{
    addMapOfGroups(RDGroupOptions(&field(u"region")));
    // Only the first eleven regions have sales and therefore a group to drill into.
    for (int index = 0; index < 11; ++index)
        EXPECT_EQ(drill(findRegion(index)), testCountry::regions[index]);
    EXPECT_EQ(drill(findRegion(11)), "nothing"); // it has no group
    EXPECT_EQ(drill({size.width - 100, findRegion(7).y}), "nothing"); // the legend
}

TEST_F(Maps, combinesTheRegionsOfNamedGroups)
{
    RDGroupOptions named(&field(u"region"), 0, vxSpecifiedOrder);
    // The conditions vary the spelling on purpose: a doubled quote, a comma within a name, single
    // quotes, a missing space, and a single value without brackets. Each must be split into the
    // right region names, or a region would drop out of its group.
    named.setValueRanges({{{u"West", u"{sales.region} in [\"Alder\", \"O\"\"Hara, \", 'Elm',\"Ironwood\"]"},
                              {u"Centre", u"{sales.region} in [\"Birch\", \"Fir\", \"Ginkgo\"]"},
                              {u"Coast", u"{sales.region} in \"Dogwood\""}},
        RDValueRangeList::Others::oneGroup});
    addMapOfGroups(named).getMapDefinition()->getStyle().firstRangeColour = 0x3080E0;
    builder->document.setSaveDataWithReport(true);
    for (const char* name : {"combined.pdf", "combined-again.pdf"}) {
        EXPECT_THAT(getPdfText(name), testing::HasSubstr("Centre"));
        std::string groups;
        // Three regions of West, two of Centre and one of Coast. The last index belongs to none of
        // them; its sales fall into the group of the others, which has no region on the map.
        for (int index : {0, 4, 8, 1, 6, 3, 2})
            groups += drill(findRegion(index)) + " ";
        EXPECT_EQ(groups, "West West West Centre Centre Coast nothing ");
        reopen();
    }
}

TEST_F(Maps, showsAndDrillsTheGroupThatItStandsIn)
{
    builder->addGroup(field(u"item"));
    // This group lies inside the one by item, so the map in the outer header shows the regions of
    // one item at a time.
    RDGroupAreaPair& regions = *builder->definition.addGroup(RDGroupOptions(&field(u"region"))).take();
    RDMapObject& map = addMap(std::make_unique<RDGroupValueGridDefinition>(builder->definition), u"GH1");
    auto& values = static_cast<RDGroupValueGridDefinition&>(*map.getValueGridDefinition());
    values.addCondition(regions.getOptions());
    values.addValueField(builder->summary(field(u"amount"), &regions));
    builder->document.setSaveDataWithReport(true);
    details().put(u"Suppress", true);
    for (const char* name : {"groups.pdf", "groups-again.pdf"}) {
        // Reads all pages, unlike getPdfText, as there is a map for each item.
        const std::string shown = outputOf("pdftotext " + exportAs(vxEFTPortableDocFormat, name) + " -");
        // The sale of 9,100 gives jam 0.4 of it, 3,640. The one of 15,000 gives rye 0.3, 4,500,
        // and tea half, 7,500.
        EXPECT_THAT(shown, testing::ContainsRegex(" 3,640 .* 4,500 .* 7,500 ")); // the tops of jam, rye and tea
        EXPECT_EQ(drill(findRegion(6)), "Ginkgo");
        reopen();
    }
}

TEST_F(Maps, showsACrossTab)
{
    RDCrossTabObject& crossTab = addCrossTab(*builder, *objectFromVariant<RDSection>(report(u"Sections")[u"RF"]),
        {u"sales.region"}, {u"sales.item"}, {u"sales.amount"});
    constexpr std::int32_t rowsByColumns = 2;
    // The rows of the cross-tab become the regions and its columns the slices, so a pie has its
    // several values here.
    addMap(std::make_unique<RDCrossTabValueGridDefinition>(builder->definition, &crossTab, 0, rowsByColumns, true))
        .getMapDefinition()
        ->getStyle()
        .mapType = RDMapType::pie;
    builder->document.setSaveDataWithReport(true);
    const std::string before = getPdfText("crosstab.pdf");
    EXPECT_THAT(before, testing::AllOf(testing::HasSubstr("Ginkgo"), testing::HasSubstr("Rye")));
    // The map is filled from a cross-tab and not from groups, so a click finds nothing to open.
    EXPECT_EQ(drill(findRegion(6)), "nothing");
    reopen();
    sales.reset();
    EXPECT_EQ(getPdfText("crosstab-again.pdf"), before);
}

TEST_F(Maps, isDrawnForEachInstanceOfASubreport)
{
    builder->addGroup(field(u"item"));
    details().put(u"Suppress", true);
    const Late object = report(u"Sections")[u"GH1"](u"AddSubreportObject", u"Regions", 0, 0);
    object.put(u"Width", size.width);
    // The helpers work on report, so the subreport takes its place while it is built. The main
    // report is put back before the export, which would otherwise cover the subreport alone.
    const Late whole = std::exchange(report, object(u"OpenSubreport"));
    report(u"Database")(u"Tables")(u"Add", text(sales->getPath()), u"sales");
    // Links the subreport to the item of the group it stands in, so each instance maps the sales
    // of one item.
    object(u"Links")(u"Add", u"{sales.item}", u"{sales.item}");
    // Remembered because the builder is about to be replaced by one for the subreport's document,
    // while the data must be saved with the main report.
    RDReportDocument& document = builder->document;
    builder.emplace(RDReportDocument::of(*objectFromVariant<RDSection>(details())->getDocument()));
    details().put(u"Suppress", true);
    addMapOfRecords(u"Inside", RDMapType::ranged, {u"region"});
    report = whole;
    document.setSaveDataWithReport(true);
    const std::string before = getPdfText("subreport.pdf");
    EXPECT_THAT(before, testing::ContainsRegex(" 3,640 .* 4,500 .* 7,500 "));
    reopen();
    sales.reset();
    EXPECT_EQ(getPdfText("subreport-again.pdf"), before);
}

TEST_F(Maps, coloursAndHitsLinesOnTheRegionsAroundThem)
{
    std::string roads = R"({"type":"FeatureCollection","features":[)";
    // Writes three level lines from 11 to 17 degrees east, at 49.3, 48.1 and 46.9 degrees north,
    // named after the items. Grouping by item then matches this layer instead of the regions.
    for (int row = 0; const std::string name : {"Jam", "Rye", "Tea"}) {
        roads += std::string(row > 0 ? "," : "") + R"({"type":"Feature","properties":{"name":")" + name
            + R"("},"geometry":{"type":"LineString","coordinates":[[11,)" + std::to_string(49.3 - 1.2 * row) + "],[17,"
            + std::to_string(49.3 - 1.2 * row) + "]]}}";
        ++row;
    }
    std::ofstream(folder / "outlines/Roads.geojson") << roads << "]}";
    addMapOfGroups(RDGroupOptions(&field(u"item")));
    EXPECT_THAT(getPdfText("lines.pdf"), testing::HasSubstr("Rye"));
    const TwipRect rect = getPictures().at(0).rect;
    // Rye is the middle line and crosses the map at half its height. A point 400 twips lower lies
    // between two lines and must hit neither.
    EXPECT_EQ(drill({rect.left + 1000, rect.top + size.height / 2}), "Rye");
    EXPECT_EQ(drill({rect.left + 1000, rect.top + size.height / 2 + 400}), "nothing");
}

TEST_F(Maps, isStoredAndServedToHosts)
{
    // The last type has no name in the enumeration used here, and the font size below does not fit
    // in 32 bits. Both must come back from the file unchanged.
    for (auto type : {RDMapType::ranged, RDMapType::dotDensity, RDMapType::graduatedSymbol, RDMapType::pie,
             RDMapType::bar, RDMapType {9}}) {
        RDMapStyle& style = addMapOfRecords(u"Title", type, {u"region"});
        style.rangeCount = 7;
        style.dotSize = RDMapDotSize::large;
        style.symbolStyle.font.size = 1LL << 33;
        style.pieSize = style.barSize = RDMapChartSize::doubled;
    }
    // A map without a definition is stored too but draws nothing, which is why seven maps give six
    // pictures.
    addMap(nullptr).setDefinition(nullptr);
    auto dumpMaps = [&] {
        KTString text;
        // The section is looked up on each call, since reopening replaces the report and its
        // objects.
        for (const auto& map : objectFromVariant<RDSection>(report(u"Sections")[u"RH"])->getObjects())
            text += map->dump();
        return text.toUtf8();
    };
    const std::string before = dumpMaps();
    reopen();
    EXPECT_EQ(dumpMaps(), before);
    EXPECT_EQ(getPictures().size(), 6U);

    const Late section = report(u"Sections")[u"RH"];
    const Late map = section(u"ReportObjects")[1];
    EXPECT_EQ(map(u"Kind").number(), vxMapObject);
    EXPECT_EQ(map(u"Name").string(), "Map1");
    map.put(u"Width", 3000);
    EXPECT_EQ(getPictures().at(0).rect.width(), 3000);
    EXPECT_EQ(map.tryCall(u"ConditionFormula", std::int32_t {vxDeltaWidthConditionFormulaType}), plat::S_OK);
    EXPECT_EQ(map.tryCall(u"ConditionFormula", std::int32_t {vxRotationConditionFormulaType}), plat::E_INVALIDARG);
    section(u"DeleteObject", map);
    // The host's object outlives the map it stood for, and has to report an error instead of
    // reaching for it.
    EXPECT_EQ(map.tryCall(u"Kind"), plat::E_POINTER);
}

// --- The job server

class MapServer : public Maps {
protected:
    // A map for the server without a report behind it. The grid has one row, and each region's
    // value is its index plus 0.25, so a tooltip tells which region was hit. The definition is
    // only referred to and must outlive the instance.
    struct Instance final : DSMapState {
        explicit Instance(RDMapDefinition& mapDefinition)
            : definition(mapDefinition)
        {
            for (int index = 0; index < 12; ++index) {
                grid->setColumnLabel(index, KTString::fromUtf8(testCountry::regions[index]));
                grid->addNumber(0, index, index + 0.25);
            }
        }
        DSMapValueGrid* getMapGrid() const override { return grid.get(); }
        RDMapDefinition* getMapDefinition() const override { return &definition; }

        RDMapDefinition& definition;
        std::unique_ptr<DSMapValueGrid> grid = std::make_unique<DSMapValueGrid>();
    };
    // Relative to the map's own corner, with the same spacing as findRegion: Fir is index 5, so
    // 600 + 940 and 900 + 900.
    static constexpr TwipPoint inAlder {600, 900};
    static constexpr TwipPoint inFir {1540, 1800};
    static constexpr TwipPoint middle {size.width * 3 / 8, size.height / 2};

    RDMapDefinition& definition = *addMapOfGroups(RDGroupOptions(&field(u"region"))).getMapDefinition();
};

TEST_F(MapServer, pansZoomsAndRestoresTheView)
{
    const auto server = DSMapJobServer::getMapJobServer();
    Instance map(definition);
    ASSERT_TRUE(server->setMapInstance(&map).succeeded());
    EXPECT_EQ(server->hitTest(inFir, size), KTString(u"Fir : 5.25"));
    server->createImage(size);
    // The address of the bytes shows whether the picture was made anew. Half the width and half
    // the height keep the proportions, so the existing picture must be reused.
    const void* picture = map.picture->getBytes().data();
    server->createImage({size.width / 2, size.height / 2});
    EXPECT_EQ(map.picture->getBytes().data(), picture);

    const double zoom = map.viewState.zoom;
    server->zoom(inAlder, size, 2);
    // The stored zoom is the extent that is shown and not a magnification, so enlarging twofold
    // halves it.
    EXPECT_EQ(map.viewState.zoom, zoom / 2);
    EXPECT_EQ(server->getRegionNameAt(middle, size), KTString(u"Alder"));
    // At twice the size, Fir lies 2 × 940 to the right of Alder and 2 × 900 below. Moving the map
    // by that much to the left and up brings Fir to the middle.
    server->pan({-1880, -1800}, size);
    EXPECT_EQ(server->getRegionNameAt(middle, size), KTString(u"Fir"));

    KTMemFile file;
    KTRecordArchive archive(file);
    ASSERT_TRUE(map.viewState.store(archive).succeeded() && archive.rewind().succeeded());
    {
        // Takes over the stored view and becomes the server's current map. When the block ends the
        // instance is destroyed, and the server must not keep pointing to it.
        Instance reopened(definition);
        ASSERT_TRUE(reopened.viewState.load(archive).succeeded());
        EXPECT_EQ(dumpRecord(reopened.viewState), dumpRecord(map.viewState));
        ASSERT_TRUE(server->setMapInstance(&reopened).succeeded());
        EXPECT_EQ(server->getRegionNameAt(middle, size), KTString(u"Fir"));
    }
    EXPECT_EQ(server->getMapInstance(), nullptr);
}

TEST_F(MapServer, matchesRowsUnderSubstituteNames)
{
    const auto server = DSMapJobServer::getMapJobServer();
    Instance map(definition);
    map.grid->setColumnLabel(0, u"Alnus");
    // The two lists are read in pairs. Alnus is matched to the region Alder, while Fir, paired
    // with itself, counts as unmatched and loses its value. A name in neither list, such as Elm,
    // is matched as it stands.
    map.valueNames = {u"Alnus", u"Fir"};
    map.substituteNames = {u"Alder", u"Fir"};
    ASSERT_TRUE(server->setMapInstance(&map).succeeded());
    EXPECT_EQ(server->hitTest(inAlder, size), KTString(u"Alder : 0.25"));
    EXPECT_EQ(server->hitTest(inFir, size), KTString(u"Fir"));
    EXPECT_EQ(map.unmatchedRows, std::vector<KTString> {u"Fir"});
    EXPECT_EQ(map.findGroupNameOfRegion(u"Alder"), KTString(u"Alnus"));
    EXPECT_EQ(map.findGroupNameOfRegion(u"Fir"), std::nullopt);
    EXPECT_EQ(map.findGroupNameOfRegion(u"Elm"), KTString(u"Elm"));
}

TEST_F(MapServer, servesSeveralThreadsFromItsWorker)
{
    GetModule()->setThreadSafeMode(true);
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 3; ++thread) {
        threads.emplace_back([&, thread] {
            Instance map(definition);
            // Added to the 0.25 already in that cell, so each thread expects a different value and
            // would notice an answer from another thread's map.
            map.grid->addNumber(0, 0, thread);
            for (int round = 0; round < 10; ++round) {
                // The server has one current map for all threads. The lock must cover both setting
                // the map and asking about it, or another thread could put its own map in between.
                std::lock_guard guard(getMapLock());
                const auto server = DSMapJobServer::getMapJobServer();
                EXPECT_TRUE(server->setMapInstance(&map).succeeded());
                EXPECT_EQ(server->hitTest(inAlder, size), makeValueToolTip(u"Alder", thread + 0.25));
            }
        });
    }
    // Destroying the threads waits for them to finish, so the mode is not switched back while they
    // still run.
    threads.clear();
    GetModule()->setThreadSafeMode(false);
}
