/*
 * GeoJSON text is parsed into a MapLayer, whose features are then looked up by name, tested with
 * points, combined with each other or bound to the rows of a dataset. The control is used in a
 * fixed order: find the layers that match, bind one, then ask for a feature's data or search at a
 * point. Feature indexes follow the order of the regions in the made-up country, so Cedar is 2 and
 * Elm is 4.
 */
#include "map/MapControl.h"

#include "Commands.h"
#include "components/map/TestCountry.h"

static std::shared_ptr<const MapLayer> loadCountry()
{
    return MapLayer::fromGeoJson(u"Arbor.geojson", testCountry::makeRegions());
}

// The one name is passed as a whole list of groups, so chooseNames picks the property that suits
// just this name.
static std::optional<std::size_t> findFeature(const MapLayer& layer, const KTString& name)
{
    return layer.chooseNames({&name, 1}).find(name);
}

TEST(MapLayer, findsFeaturesByAnyUnambiguousName)
{
    const auto layer = loadCountry();
    ASSERT_TRUE(layer);
    EXPECT_EQ(layer->getName(), u"Arbor");
    EXPECT_EQ(findFeature(*layer, u"Cedar"), 2U);
    // Case and outer spaces don't count. CE is in the code property and not in NAME, so two
    // properties lead to the same feature.
    EXPECT_EQ(findFeature(*layer, u" cEDAR "), 2U);
    EXPECT_EQ(findFeature(*layer, u"CE"), 2U);
    EXPECT_FALSE(findFeature(*layer, u"Arbor")); // all have it
    EXPECT_FALSE(findFeature(*layer, u""));
    for (const MapFeature& feature : layer->getFeatures())
        EXPECT_TRUE(feature.contains(feature.anchor));
}

// The older codes call Senegal SG and Austria AU.
TEST(MapLayer, allGroupsAreMatchedByTheSameProperty)
{
    // The district is written without quotes and is therefore a JSON number, while the codes are
    // strings.
    std::string features;
    for (const auto& [name, older, iso, district] :
        {std::array {"Senegal", "SG", "SN", "1067"}, std::array {"Singapore", "SN", "SG", "10115"},
            std::array {"Austria", "AU", "AT", "10117"}, std::array {"Australia", "AS", "AU", "20095"}})
        features += std::string(features.empty() ? "" : ",") + R"({"properties":{"name":")" + name + R"(","code":")"
            + older + R"(","iso_a2":")" + iso + R"(","district":)" + district
            + R"(},"geometry":{"type":"Point","coordinates":[1,2]}})";
    const auto layer = MapLayer::fromGeoJson(u"a.json", R"({"features":[)" + features + "]}");
    ASSERT_TRUE(layer);
    struct {
        std::vector<KTString> groups;
        std::vector<std::optional<std::size_t>> found;
    } const cases[] = {
        {{u"SG", u"AT"}, {1, 2}},
        {{u"AU"}, {3}}, // both would do
        {{u"SG", u"AS", u"AU"}, {0, 3, 2}},
        {{u"Austria", u"SG"}, {2, std::nullopt}},
        {{u"10,115.00", u"20.095,00", u"01067", u"10\u202F117"}, {1, 3, 0, 2}},
        {{u"10,115.50"}, {std::nullopt}},
    };
    // One property serves all groups of a case. SG and AT are both in iso_a2 (1 and 2), while code
    // has only SG, so SG isn't Senegal. SG, AS and AU are all in code, but iso_a2 lacks AS.
    // Austria and SG have no property in common, so SG stays unfound. Numbers match by value:
    // 10,115.00 is 10115 and 01067 is 1067, but 10,115.50 is none of them.
    for (const auto& [groups, found] : cases) {
        const MapNames& names = layer->chooseNames(groups);
        for (std::size_t i = 0; i < groups.size(); ++i)
            EXPECT_EQ(names.find(groups[i]), found[i]) << groups[i].toUtf8();
    }
}

TEST(MapLayer, hasHolesAndIslands)
{
    // The first polygon is a square with a square hole from 3 to 6, the second a triangle. The
    // rings don't repeat their first position at the end, and there is no FeatureCollection around
    // the feature. Its numeric id serves as a name.
    const auto layer = MapLayer::fromGeoJson(u"a.json", R"({"type":"Feature","id":7,"geometry":{"type":"MultiPolygon",
        "coordinates":[[[[0,0],[9,0],[9,9],[0,9]],[[3,3],[6,3],[6,6],[3,6]]],[[[20,0],[21,0],[21,1]]]]}})");
    const MapFeature& atoll = layer->getFeatures()[findFeature(*layer, u"7").value()];
    EXPECT_TRUE(atoll.contains(projectToMap(1, 1)));
    EXPECT_TRUE(atoll.contains(projectToMap(20.9, 0.2)));
    EXPECT_FALSE(atoll.contains(projectToMap(4, 4)));
    EXPECT_TRUE(atoll.contains(atoll.anchor));
}

TEST(MapLayer, leavesOutWhatItCannotRead)
{
    for (const char* text :
        {"", "[1,2]", "{", R"({"features":3})", R"({"features":[1,{"geometry":null}]})",
            R"({"features":[{"properties":4,"geometry":{"type":"Polygon","coordinates":[[1],[["a",2]],[[1e300,0]]]}}]})"})
        EXPECT_FALSE(MapLayer::fromGeoJson(u"a.json", text)) << text;

    ScratchFolder folder;
    // Each temporary stream closes at the end of its statement, so the files are complete before
    // the folder is read. Only the last one counts: the first isn't valid JSON, and the second has
    // good content but the wrong extension.
    std::ofstream(folder / "broken.geojson") << "{";
    std::ofstream(folder / "notes.txt") << testCountry::makeTowns();
    std::ofstream(folder / "one.GeoJSON") << testCountry::makeTowns();
    const auto layers = loadMapLayers(KTString::fromUtf8(folder.getPath()));
    ASSERT_EQ(layers.size(), 1U);
    EXPECT_EQ(layers[0]->getFeatureType(), MapFeatureType::point);
    // The pointers are equal, so an unchanged file gives the same layer object again. Once the
    // file is rewritten below, it has to be read anew.
    EXPECT_EQ(loadMapLayers(KTString::fromUtf8(folder.getPath())), layers);
    std::ofstream(folder / "one.GeoJSON") << testCountry::makeRegions();
    EXPECT_EQ(loadMapLayers(KTString::fromUtf8(folder.getPath())).at(0)->getFeatureType(), MapFeatureType::region);
    EXPECT_TRUE(loadMapLayers(KTString::fromUtf8(folder / "missing")).empty());
}

TEST(MapFeature, losesInnerBordersWhenCombined)
{
    const auto layer = loadCountry();
    // This is a copy that must not grow or shrink, as the parts point into it and are recognised
    // below by their addresses.
    auto features = layer->getFeatures();
    const MapFeature* parts[] = {&features[0], &features[1], &features[5], &features[11]};
    const MapFeature combined = combineFeatures(u"Some", parts);
    // Alder, Birch and Fir touch (columns 0 and 1 of the first row, column 1 of the second) and
    // become one figure. Larch lies apart in the last corner.
    EXPECT_EQ(combined.figures.size(), 2U);
    for (const MapFeature& feature : features)
        EXPECT_EQ(combined.contains(feature.anchor), std::ranges::count(parts, &feature) == 1) << feature.key.toUtf8();
}

TEST(MapTheme, makesRanges)
{
    using enum MapDistribution;
    struct {
        MapDistribution distribution;
        bool allowsEmpty;
        std::vector<double> values;
        const char* ranges;
    } const cases[] = {
        {equalCount, true, {12, 1, 3, 47, 260, 990}, "1:2 10:2 200:2"},
        {equalCount, true, {5, 5, 5, 5}, "5:4"},
        {equalSize, true, {0, 10, 90}, "0:2 30:0 60:1"},
        {equalSize, false, {0, 10, 90}, "0:2 60:1"},
        {equalSize, true, {-30, 60}, "-30:1 0:0 30:1"},
        {naturalBreaks, true, {1, 2, 3, 4, 55, 56, 120}, "1:4 50:2 100:1"},
        {standardDeviation, true, {0, 0, 4, 4}, "0:2 1:0 3:2"},
        {naturalBreaks, true, {}, ""},
    };
    // Each range is written as its lower limit and its count. For 0, 10 and 90, three equal sizes
    // are 30 wide, and 90 still belongs to the last. Limits may be rounded down: the pairs 12, 47
    // and 260, 990 start at 10 and 200. For 0, 0, 4, 4 the mean and the deviation are both 2, so
    // the limits 1 and 3 lie half a deviation to either side.
    for (const auto& [distribution, allowsEmpty, values, expected] : cases) {
        MapTheme theme;
        theme.rangeCount = 3;
        theme.distribution = distribution;
        theme.allowsEmptyRanges = allowsEmpty;
        std::ostringstream text;
        for (const MapRange& range : makeRanges(theme, values))
            text << (text.tellp() > 0 ? " " : "") << range.low << ":" << range.count;
        EXPECT_EQ(text.str(), expected);
    }
}

TEST(MapControl, bindsRowsToTheLayersThatHaveThem)
{
    const std::shared_ptr<const MapLayer> installed[] = {
        MapLayer::fromGeoJson(u"Towns.json", testCountry::makeTowns()), loadCountry()};
    MapDataset dataset {{u"Sales"}, {{u"Elm", {10}}, {u"Oak", {1}}, {u"ELM ", {20}}, {u"Firton", {2}}}};
    MapControl control;
    // Both spellings of Elm count as matches of the country. The towns have only Firton, one row
    // of four, and aren't offered.
    const std::vector<MapMatch> matches = control.findMatches(dataset, installed, 30);
    ASSERT_EQ(matches.size(), 1U);
    EXPECT_EQ(matches[0].sourceMatches, 2U);

    // The result holds the rows without a feature, Oak and Firton. Rows of the same feature are
    // added up, 10 + 20, and Fir has no data because Firton is another name.
    EXPECT_EQ(control.bind(dataset, matches[0].layer), (std::vector<std::size_t> {1, 3}));
    EXPECT_EQ(control.getFeatureData(4)->values, std::vector {30.0});
    EXPECT_FALSE(control.getFeatureData(5));
    dataset.aggregation = MapDataset::Aggregation::average;
    // The values of a feature are worked out while binding, so a new aggregation needs another
    // bind.
    control.bind(dataset, matches[0].layer);
    EXPECT_EQ(control.getFeatureData(4)->values, std::vector {15.0});

    control.setBounds(matches[0].layer->getBounds());
    // A quarter turn swaps the axes, so the way from the window back to the map has to undo it for
    // the anchors to hit their own regions.
    control.displayTransform = {.a = 0, .b = 1, .d = -1, .e = 0};
    for (std::size_t index = 0; const MapFeature& feature : matches[0].layer->getFeatures())
        EXPECT_EQ(control.searchAtPoint(control.windowToMap(control.mapToWindow(feature.anchor))), index++);
    EXPECT_FALSE(control.searchAtPoint(control.windowToMap({1, 1})));
}
