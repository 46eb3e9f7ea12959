/*
 * Checks the chart engine by itself, without a report or a value grid. The graph tests cover how
 * an attribute is looked up, saved, loaded and set by a template. The scale and number format
 * tests are tables of input and expected output, and the last test joins the two subjects: it asks
 * a format for enough decimals to label the marks of an axis.
 */
#include "chart/ChartGraph.h"
#include "chart/ChartNumberFormat.h"
#include "chart/ChartScale.h"

#include <gmock/gmock.h>

TEST(ChartGraph, fallsBackFromElementToSeriesToAll)
{
    constexpr ChartAttribute shape = ChartAttribute::markerShape;
    ChartGraph graph;
    EXPECT_EQ(graph.getAs(shape, {ChartObject::marker, 1, 2}), 1);
    // Three settings of growing precision: all objects, series 1, and element 2 of series 1. The
    // last one sits in the data layer. A lookup takes the most precise setting that applies, so
    // series 0 falls through to 4.
    graph.set(shape, 4, ChartObject::any);
    graph.set(shape, 5, {ChartObject::marker, 1});
    graph.set(shape, 8, {ChartObject::marker, 1, 2}, ChartGraph::Layer::data);
    EXPECT_EQ(graph.getAs(shape, {ChartObject::marker, 0, 2}), 4);
    EXPECT_EQ(graph.getAs(shape, {ChartObject::marker, 1, 0}), 5);
    EXPECT_EQ(graph.getAs(shape, {ChartObject::marker, 1, 2}), 8);
    // New data clears the data layer, so the element falls back to its series' 5.
    graph.setData({});
    EXPECT_EQ(graph.getAs(shape, {ChartObject::marker, 1, 2}), 5);
}

TEST(ChartGraph, fileHoldsEveryAttributeAndRefusesDamage)
{
    ChartGraph graph;
    // The text holds quotes, a non-ASCII letter, a backslash before an n, a real line break and a
    // space at the end, all of which the file must keep apart.
    for (const ChartAttributeInfo& info : getChartAttributes())
        graph.setValue(info.number, {ChartObject::riser, 2}, {{0.1, -1e300, 3, 4}, u"\"\u00E4\"\\n\n "});
    const std::string file = graph.save();

    ChartGraph loaded;
    ASSERT_TRUE(loaded.load(file));
    for (const ChartAttributeInfo& info : getChartAttributes())
        EXPECT_EQ(loaded.get(info.number, {ChartObject::riser, 2}), graph.get(info.number, {ChartObject::riser, 2}));
    for (const char* damaged :
        {"", "chart 1\n", "chart 1247\nbarGap = 1", "chart 1247\nbarGap =\n", "chart 1247\nx = 1\n",
            "chart 1247\nbarGap = 1 2\n", "chart 1247\nbarGap 99999 = 1\n", "chart 1247\nuse DefaultChart\n"})
        EXPECT_FALSE(loaded.load(damaged)) << damaged;
    // A refused file changes nothing: the graph still holds what the good file gave it.
    EXPECT_EQ(loaded.save(), file);
}

TEST(ChartGraph, hasItsTemplates)
{
    ChartGraph graph;
    for (const std::string subject : {"Bar", "Pie", "ThreeD", "Scatter", "Radar", "Stock", "Funnel"}) {
        EXPECT_TRUE(graph.loadTemplate("Default" + subject + "Chart")) << subject;
        EXPECT_TRUE(graph.loadTemplate("BlackAndWhite" + subject + "Chart")) << subject;
    }
    EXPECT_TRUE(graph.loadTemplate("DefaultChart"));
    EXPECT_FALSE(graph.loadTemplate("DefaultLineChart"));
    // Must succeed, because the palette read below comes from this template.
    ASSERT_TRUE(graph.loadTemplate("BlackAndWhiteLineChart"));

    // The set drops duplicates, so its size counts the different pairs of colour and hatch.
    // Entries may share a colour as long as the hatch differs.
    std::set<std::pair<plat::Colour, int>> fills;
    for (int i = 0; i < ChartGraph::paletteSize; ++i) {
        const ChartElement entry = ChartElement::paletteEntry(i);
        fills.emplace(
            graph.getColour(ChartAttribute::fillColour, entry), graph.getAs(ChartAttribute::fillHatch, entry));
    }
    EXPECT_EQ(fills.size(), 32u);
}

TEST(ChartScale, hasRoundSteps)
{
    using enum ChartScaleRules::Zero;
    const struct {
        ChartExtent data;
        ChartScaleRules rules;
        std::vector<double> ticks;
    } cases[] = {
        {{12, 87}, {}, {0, 20, 40, 60, 80, 100}}, {{-18, 42}, {}, {-20, 0, 20, 40, 60}},
        {{1010, 1045}, {.zero = leftOutIfFar}, {1010, 1020, 1030, 1040, 1050}},
        {{40, 100}, {.zero = leftOutIfFar}, {0, 20, 40, 60, 80, 100}},
        {{-100, -40}, {.zero = leftOutIfFar}, {-100, -80, -60, -40, -20, 0}},
        {{40, 100}, {.zero = ignored}, {40, 60, 80, 100}}, {{0, 2}, {.isWhole = true}, {0, 1, 2}},
        {{12, 87}, {.divisions = 2}, {0, 50, 100}}, {{12, 87}, {.fixedRange = ChartExtent {5, 35}}, {10, 20, 30}},
        {{12, 87}, {.fixedRange = ChartExtent {5, 35}, .divisions = 3}, {5, 15, 25, 35}},
        {{45300, 45380}, {.isDate = true}, {45292, 45323, 45352, 45383}}, // January to April 2024
    };
    for (const auto& [data, rules, ticks] : cases)
        EXPECT_THAT(ChartScale::fit(data, rules, 5).ticks, testing::Pointwise(testing::DoubleEq(), ticks));
}

TEST(ChartNumberFormat, writes)
{
    using enum ChartNumberFormat::Kind;
    // A step of 0.25 gives 0.5 two decimals, and a step below one day turns a date into a time:
    // 0.75 * 24 is 18:00. Halves round away from zero as written in decimal, though 9.915 has no
    // exact binary form. A value that rounds to zero loses its minus.
    const struct {
        ChartNumberFormat format;
        double value;
        double step;
        const char* text;
    } cases[] = {
        {{}, 1234567, 0, "1,234,567"},
        {{}, 0.5, 0.25, "0.50"},
        {{}, 0.00012345, 0, "0.000123"},
        {{}, 2e20, 0, "2E+20"},
        {{fixed, 0, 1, {}}, -0.2, 0, "0"},
        {{fixed, 0, 1, {}}, 2.5, 0, "3"},
        {{fixed, 2, 1, {}}, 9.915, 0, "9.92"},
        {{percent, 1, 1, {}}, 0.1005, 0, "10.1%"},
        {{percent, 1, 1, {}}, 0.1234, 0, "12.3%"},
        {{currency, 0, 1000, u"K"}, -1250000, 0, "-$1,250K"},
        {{date, 0, 1, u"dd'.'MM'.'yyyy"}, 45323, 1, "01.02.2024"},
        {{date, 0, 1, u"M'/'d"}, 0.75, 0.125, "18:00"},
    };
    for (const auto& [format, value, step, text] : cases)
        EXPECT_EQ(format.format(value, step).toUtf8(), text);
}

TEST(ChartNumberFormat, hasALabelForEachMark)
{
    const ChartNumberFormat whole {ChartNumberFormat::Kind::fixed, 0, 1, {}};
    // Rounded to 0, 3, 5 and 8 the labels already differ, so the format stays as it is.
    EXPECT_EQ(whole.tellingApart(std::array {0.0, 2.5, 5.0, 7.5}, 2.5), whole);
    // Without decimals, 1.5 and 2.0 would both read 2.
    EXPECT_EQ(whole.tellingApart(std::array {1.0, 1.5, 2.0}, 0.5).decimals, 1);
    const ChartNumberFormat thousands {ChartNumberFormat::Kind::fixed, 0, 1000, u"K"};
    // Divided by 1000 the marks are 0, 0.25 and 0.5, and two decimals write them exactly.
    EXPECT_EQ(thousands.tellingApart(std::array {0.0, 250.0, 500.0}, 250).decimals, 2);
}
