/*
 * Checks charts by looking up what they draw, rather than by comparing stored images. A test gives
 * TestChart some rows, each a series with one value per group, changes options, grid or window,
 * and calls update() to bring the changes into the graph. The picture is then a list of items,
 * found by a ChartElement made of object, series and group, whose boxes, texts, outlines and
 * colours are compared with numbers worked out from the data. Later tests go through bind() for
 * style, colours, hit tests and storage, and the last ones use an editor on top of such a chart.
 */
#include "charts/DSChartFeed.h"
#include "charts/TestChart.h"
#include "charts/designers/DSChartEditor.h"
#include "ktlib/archive/Imploded.h"
#include "ktlib/archive/TLVDescriptor.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "reportdef/containers/document/RDReportDocument.h"

#include <gmock/gmock.h>

#include <numbers>

namespace {

using Object = ChartObject;
using Type = RDChartSubtype;

constexpr plat::Colour red = plat::colourOf(255, 0, 0), green = plat::colourOf(0, 255, 0);
// The negative value and the missing one are there on purpose. Tests that share these rows count
// on group 1 of the first series reaching below zero and on its group 3 having no bar at all.
const TestChart::Rows twoSeries {{40, -10, 25, NAN}, {20, 30, 5, 15}};

// The axis runs from -20 to 80, which is 100 units, so a bar's length in percent of the plot is
// its value without the sign: 40 takes 40% and -10 takes 10%. The range also has room for the
// stacked bars, whose highest pile is 40 + 20 = 60. Another range would need another factor in the
// comparison.
TEST(ChartDrawing, barsAreAsLongAsTheirValues)
{
    for (const Type type : {Type::sideBySideBar, Type::stackedBar, Type::numericBar}) {
        for (const VXGraphDirection direction : {vxVerticalGraph, vxHorizontalGraph}) {
            TestChart chart(type, twoSeries);
            chart.options.direction = direction;
            chart.options.dataAxis = {.minimum = -20, .maximum = 80, .autoRange = false};
            chart.update();
            // Bars grow along the height or the width depending on the direction. The plot is
            // measured the same way, so the quotient needs no unit.
            const auto lengthOf = [&](ChartElement element) {
                const ChartBox box = chart.boundsOf(element);
                return direction == vxVerticalGraph ? box.height() : box.width();
            };
            // Group 3 is left out here because its first value is missing. The check after the
            // loops makes sure that no bar stands there, not even one of zero length.
            for (int series = 0; series < 2; ++series) {
                for (int group = 0; group < 3; ++group)
                    EXPECT_NEAR(lengthOf({Object::riser, series, group}) / lengthOf(Object::plot) * 100,
                        std::abs(twoSeries[series][group]), 1e-6);
            }
            EXPECT_FALSE(chart.picture().findBounds({Object::riser, 0, 3}));
        }
    }
    // Group 0 adds up to 10 + 30 = 40, so the second series has 30 / 40 = 0.75 of the plot. It
    // stands on the first one: the top of the lower bar is the bottom of the upper bar.
    TestChart stacked(Type::percentBar, {{10, 1}, {30, 1}});
    EXPECT_NEAR(stacked.boundsOf({Object::riser, 0, 0}).top, stacked.boundsOf({Object::riser, 1, 0}).bottom, 1e-6);
    EXPECT_NEAR(stacked.boundsOf({Object::riser, 1, 0}).height() / stacked.boundsOf(Object::plot).height(), 0.75, 1e-6);
}

// Negative values have no slice and don't count in the total, which is 10 + 25 + 5 = 40. So 10 has
// a quarter or 90 degrees, 25 has 62.5% or 225 degrees, and 5 has 12.5% or 45 degrees. The legend
// still names the negative value, but with its amount instead of a share.
TEST(ChartDrawing, slicesAreAsWideAsTheirShares)
{
    TestChart chart(Type::pie, {{10, 25, -7, 5}});
    for (const auto& [series, degrees] : {std::pair {0, 90}, {1, 225}, {3, 45}}) {
        // The outline of a slice ends with the tip at the middle of the pie. The points before it
        // lie on the arc, so the first and the last but one are the two ends of the arc.
        const ChartOutline& outline = chart.itemOf({Object::slice, series, 0}).outline;
        const auto angleOf = [&](ChartPoint point) {
            return std::atan2(point.y - outline.back().y, point.x - outline.back().x);
        };
        const double swept = (angleOf(outline[outline.size() - 2]) - angleOf(outline.front())) * 180 / std::numbers::pi;
        // atan2 jumps from 180 to -180 degrees, so the difference is negative when a slice lies
        // across that place. Adding 360 and taking the remainder turns -135 into 225 and leaves 90
        // as it is.
        EXPECT_NEAR(std::fmod(swept + 360, 360), degrees, 1e-6);
    }
    EXPECT_EQ(chart.textsOf(Object::legendText), "North | 25.0% | East | 62.5% | South | -7 | West | 12.5%");
}

TEST(ChartDrawing, reachesThePortAndStaysInItsRectangle)
{
    // This one goes through real drawing into a bitmap, not only through the list of items.
    TestChart chart(Type::sideBySideBar, twoSeries);
    const plat::Bitmap bitmap = chart.draw();
    const TwipPoint bar = chart.centreOf({Object::riser, 1, 1});
    // The box is in twips and the bitmap in pixels, 15 twips each. The mask drops the highest
    // byte, which is not part of the colour.
    EXPECT_EQ(bitmap.row(bar.y / 15)[bar.x / 15] & 0xFFFFFF, 0xEFA252u);
    // The row just above the chart's rectangle has to be white over the whole width of the bitmap,
    // or something was painted outside.
    EXPECT_TRUE(std::ranges::all_of(
        bitmap.row(TestChart::rect.top / 15 - 1), [](auto pixel) { return (pixel & 0xFFFFFF) == 0xFFFFFF; }));
}

TEST(ChartDrawing, labelsSayWhatTheyStandFor)
{
    using Options = RDChartOptions;
    constexpr Object labels = Object::dataLabel, axis = Object::yLabel;
    // Without a format, the labels of a chart share one number of decimals that suits them
    // together: 0.214 is shown as 0.21 beside 1.15, but as 0.214 beside 0.15, which then gets a
    // third decimal too. A format that is set for the data labels rules, even if 4.4 and 4.6
    // become 4 and 5. The functions that change the options capture nothing, so they fit into a
    // plain function pointer.
    const struct {
        Type type;
        TestChart::Rows rows;
        void (*change)(Options&);
        Object object;
        const char* texts;
    } cases[] = {
        {Type::sideBySideBar, {{4.4, 4.6}}, [](Options&) {}, labels, "4.4 | 4.6"},
        {Type::sideBySideBar, {{1204, 996.5}}, [](Options&) {}, labels, "1,204.0 | 996.5"},
        {Type::sideBySideBar, {{0.214, 1.15}}, [](Options&) {}, labels, "0.21 | 1.15"},
        {Type::sideBySideBar, {{0.214, 0.15}}, [](Options&) {}, labels, "0.214 | 0.150"},
        {Type::sideBySideBar, {{4.4, 4.6}}, [](Options& o) { o.dataLabelFormat = vxNoDecimal; }, labels, "4 | 5"},
        {Type::percentBar, {{1}, {4}}, [](Options& o) { o.dataLabelFormat = vxPercentNoDecimal; }, labels, "20% | 80%"},
        {Type::percentLine, {{1}, {4}}, [](Options& o) { o.dataLabelFormat = vxPercentNoDecimal; }, labels,
            "20% | 80%"},
        {Type::sideBySideBar, {{3, 5}},
            [](Options& o) {
                // Two divisions of 0 to 5 are 2.5 wide, so all labels get the one decimal that the
                // middle one needs.
                o.dataAxis = {.minimum = 0,
                    .maximum = 5,
                    .autoRange = false,
                    .divisionMethod = vxManualDivision,
                    .divisionCount = 2};
            },
            axis, "0.0 | 2.5 | 5.0"},
        {Type::sideBySideBar, {{0.5, 1}},
            [](Options& o) {
                // Four divisions of 0 to 1 are 0.25 wide. The format asks for no decimals, but
                // that would make labels such as 0.25 and 0.00 look the same, so the axis shows
                // two.
                o.dataAxis = {.minimum = 0,
                    .maximum = 1,
                    .numberFormat = vxNoDecimal,
                    .autoRange = false,
                    .divisionMethod = vxManualDivision,
                    .divisionCount = 4};
            },
            axis, "0.00 | 0.25 | 0.50 | 0.75 | 1.00"},
        {Type::sideBySideBar, {{2, 4}},
            [](Options& o) {
                // The step is a whole number here, (4.5 - 1.5) / 3 = 1, but the start isn't. The
                // decimals have to suit the labels themselves and not just the step.
                o.dataAxis = {.minimum = 1.5,
                    .maximum = 4.5,
                    .autoRange = false,
                    .divisionMethod = vxManualDivision,
                    .divisionCount = 3};
            },
            axis, "1.5 | 2.5 | 3.5 | 4.5"},
    };
    for (int index = 0; const auto& [type, rows, change, object, texts] : cases) {
        TestChart chart(type, rows);
        chart.options.dataLabels = RDDataLabels::value;
        change(chart.options);
        chart.update();
        EXPECT_EQ(chart.textsOf(object), texts) << index++;
    }
}

TEST(ChartDrawing, theFormatOfAFixedRangeGoesWithIt)
{
    TestChart chart(Type::sideBySideBar, {{3, 5}});
    const std::string before = chart.textsOf(Object::yLabel);
    // With a percent format the end of the axis at 8 reads 800%.
    chart.options.dataAxis = {.maximum = 8, .numberFormat = vxPercentNoDecimal, .autoRange = false};
    chart.update();
    EXPECT_THAT(chart.textsOf(Object::yLabel), testing::EndsWith("800%"));
    // Only the flag changes; the maximum and the percent format stay in the options. The labels
    // must nevertheless be those from before, so the format counts only as long as the range is
    // fixed.
    chart.options.dataAxis.autoRange = true;
    chart.update();
    EXPECT_EQ(chart.textsOf(Object::yLabel), before);
}

// Quarters belong to one year each. A series that is missing now and then leaves its place empty.
TEST(ChartDrawing, barsOfSeriesInOneGroupStandRoundItsName)
{
    // Joins the boxes of the bars that a group really has. Missing bars are skipped, and value()
    // throws if the group has none, so a test can't pass on an empty group.
    const auto findBars = [](const TestChart& chart, int group) {
        std::optional<ChartBox> bars;
        for (int series = 0; series < chart.grid.getNRows(); ++series) {
            if (const std::optional<ChartBox> bar = chart.picture().findBounds({Object::riser, series, group}))
                bars = bars ? bars->unionWith(*bar) : *bar;
        }
        return bars.value();
    };
    // Five series in two groups: the first three have a bar only in group 0, the other two only in
    // group 1.
    const TestChart years(Type::sideBySideBar, {{1, NAN}, {2, NAN}, {3, NAN}, {NAN, 4}, {NAN, 5}});
    for (const int group : {0, 1}) {
        const ChartBox name = years.boundsOf({Object::groupLabel, ChartElement::all, group});
        EXPECT_NEAR(findBars(years, group).centre().x, name.centre().x, 1) << group;
    }
    // Each group has half of the plot. With places kept for all five series, three bars could take
    // at most 3/5 of that half, or 30% of the plot. More than a third is possible only if the
    // absent series take no room.
    EXPECT_GT(findBars(years, 0).width(), years.boundsOf(Object::plot).width() / 3);

    // Here the first series has bars in groups 0 and 2 and lacks one only in group 1. Its place
    // there stays empty, so the bar of the second series begins at the middle of the group's name
    // instead of being centred on it.
    const TestChart some(Type::sideBySideBar, {{1, NAN, 3}, {2, 4, 5}});
    const ChartBox name = some.boundsOf({Object::groupLabel, ChartElement::all, 1});
    EXPECT_NEAR(findBars(some, 1).left, name.centre().x, 1);
}

TEST(ChartDrawing, everySliceHasItsNameInSmallCharts)
{
    for (const VXPieLegendLayout layout : {vxPercentLayout, vxAmountLayout, vxBothLayout, vxNoneLayout}) {
        for (const RDLegendPosition position : {RDLegendPosition::right, RDLegendPosition::bottom}) {
            TestChart chart(Type::pie, {{12345678, 25000000, 9000000, 7000000, 8000000, 11000000}});
            chart.options.legendLayout = layout;
            chart.options.legendPosition = position;
            chart.update();
            // The widths go from very narrow to comfortable, because the legend has to give way
            // differently in each. The graph is asked for its picture directly, so the chart needs
            // no update for another size.
            for (const Twips width : {2300, 2800, 3400, 4400}) {
                std::set<std::string> names;
                for (const ChartItem& item : chart.graph.getPicture({width, 2400}).items) {
                    if (item.text)
                        names.insert(item.text->text.toUtf8());
                }
                // Whole names are compared, so one that is shortened or broken into lines counts
                // as missing. Shares and amounts may be in the set as well.
                EXPECT_THAT(names, testing::IsSupersetOf({"North", "East", "South", "West", "Central", "Islands"}))
                    << width << " " << layout;
            }
        }
    }
}

// Not beside the next name, although there is room between the columns.
TEST(ChartDrawing, aShareStandsBesideItsNameInALegendBelowThePie)
{
    TestChart chart(Type::pie, {{12, 25, 9}});
    chart.grid.setColumnLabel(1, u"I");
    chart.options.legendLayout = vxPercentLayout;
    chart.options.legendPosition = RDLegendPosition::bottom;
    chart.update();
    // With a name of one letter, the second entry has to be clearly narrower than the first. If
    // the shares were lined up in a column, both entries would be about equally wide.
    auto getWidth = [&](int slice) { return chart.boundsOf({Object::legendText, slice}).width(); };
    EXPECT_LT(getWidth(1), 0.8 * getWidth(0));
}

// A slice has another share in each pie.
TEST(ChartDrawing, theLegendOfSeveralPiesHasOnlyNames)
{
    // The series are the slices and the groups are the pies. The first series has 1 of 4 in one
    // pie and 3 of 4 in the other, so no single percentage could stand beside its name.
    TestChart chart(Type::multiplePie, {{1, 3}, {3, 1}});
    EXPECT_EQ(chart.textsOf(Object::legendText), "Bicycles | Helmets");
}

// Nothing else names a slice, not even the only one.
TEST(ChartDrawing, aSingleSliceKeepsItsName)
{
    TestChart chart(Type::pie, {{1}});
    chart.grid.setColumnLabel(0, u"Versicherungsdienstleistungen und Vermittlung Nord");
    chart.update();
    // Only the beginning is compared, since so long a name may be broken or shortened.
    EXPECT_THAT(chart.textsOf(Object::legendText), testing::StartsWith("Versicherung"));
}

TEST(ChartDrawing, theFirstDayOfAnAreaIsNamed)
{
    TestChart chart(Type::stackedArea, {{1, 2, 3, 4, 5, 6, 7, 8}});
    for (int day = 0; day < 8; ++day)
        chart.grid.setColumnLabel(day, KTString::fromUtf8("12/1" + std::to_string(day) + "/2026"));
    chart.update();
    // The label belongs to a group and not to a series, hence ChartElement::all in place of the
    // series.
    EXPECT_TRUE(chart.picture().findBounds({Object::groupLabel, ChartElement::all, 0}));
}

// Among so many, not every label is measured.
TEST(ChartDrawing, theLabelsThatAreShownOfManyDaysAreWhole)
{
    TestChart chart(Type::line, {std::vector<double>(400, 1)});
    // Long and short dates take turns, so a width taken from the short ones alone would be too
    // small for their neighbours.
    for (int day = 0; day < 400; ++day)
        chart.grid.setColumnLabel(day, day % 2 == 0 ? u"12/31/2026" : u"1/1/2026");
    chart.update();
    // The separator after a year shows that at least one whole date is followed by another label,
    // and the absence of an ellipsis that none was shortened.
    EXPECT_THAT(chart.textsOf(Object::groupLabel), AllOf(testing::HasSubstr("/2026 | "), Not(testing::HasSubstr("…"))));
}

TEST(ChartDrawing, theNamesOfMonthsHaveAllOneLineOrAllTwo)
{
    const char16_t* const months[] = {u"gen", u"feb", u"mar", u"apr", u"mag", u"giu", u"lug", u"ago"};
    // From 6 to 13 groups the room for each name shrinks, so that the change from one line to two
    // can happen within the loop.
    for (std::size_t count = 6; count < 14; ++count) {
        TestChart chart(Type::sideBySideBar, {std::vector<double>(count, 1)});
        for (std::size_t group = 0; group < count; ++group)
            chart.grid.setColumnLabel(
                static_cast<int>(group), KTString::fromUtf8(std::to_string(10 + group) + " ") + months[group % 8]);
        chart.update();
        const std::string texts = chart.textsOf(Object::groupLabel);
        // textsOf() puts a separator between lines as well as between labels. Eight names thus
        // give 8 lines, or 16 if each is broken after its number. A mixture gives a count in
        // between, and names left out give fewer, unless both happen to cancel out.
        const std::size_t lines = 1 + std::ranges::count(texts, '|');
        EXPECT_TRUE(lines == count || lines == 2 * count) << texts;
    }
}

TEST(ChartDrawing, aNameThatFitsIsWholeBesideABrokenOne)
{
    TestChart chart(Type::sideBySideBar, {{1, 2}});
    chart.grid.setColumnLabel(0, u"WWWWWWWWWWWWWW");
    chart.grid.setColumnLabel(1, u"Mobilesites");
    chart.update();
    // Small steps are needed, because a name that lacks room for just one letter does so only in a
    // narrow span of widths.
    for (Twips width = 3000; width < 4600; width += 20) {
        bool isWhole = false, isBroken = false;
        for (const ChartItem& item : chart.graph.getPicture({width, 2600}).items) {
            isWhole |= item.text && item.text->text == u"Mobilesites";
            // This is what the first line reads when only the last letter is pushed into the next
            // one. A width where neither text appears passes, as the name may be broken elsewhere
            // or shortened there.
            isBroken |= item.text && item.text->text == u"Mobilesite";
        }
        EXPECT_TRUE(isWhole || !isBroken) << width;
    }
}

// Such a chart has 9 cm, of which the names would take more than they leave.
TEST(ChartDrawing, aLegendDoesntRepeatTheNamesOfBarsInShort)
{
    TestChart chart(Type::sideBySideBar, {{1, 2, 3}});
    for (int group = 0; group < 3; ++group)
        chart.grid.setColumnLabel(group, KTString::fromUtf8(std::to_string(group) + " Versicherungsdienstleistungen"));
    chart.update();
    // The names stand below the bars in full, if over several lines, so the legend has no text at
    // all instead of shortened copies.
    EXPECT_EQ(chart.textsOf(Object::legendText), "");
    EXPECT_THAT(chart.textsOf(Object::groupLabel), testing::StartsWith("0 | Versicherungsdienstleistung | en"));
}

// Branches, departments and variants of a product often have most of their words in common.
TEST(ChartDrawing, namesThatBeginOrEndAlikeDifferWhenTheyAreShortened)
{
    using enum RDChartSubtype;
    const struct {
        RDChartSubtype subtype;
        bool namesSeries;
        Object object;
    } cases[] = {{sideBySideBar, false, Object::groupLabel}, {line, true, Object::legendText},
        {stackedArea, false, Object::groupLabel}, {pie, false, Object::legendText},
        {riser, true, Object::seriesLabel3D}, {riser, false, Object::groupLabel3D}};
    // In the first set only the last word differs. In the second, two cities are combined with two
    // departments, so neither the city nor the department alone tells the four names apart, and
    // cutting off the beginning or the end isn't enough.
    const std::vector<std::vector<const char16_t*>> sets = {
        {u"Anderson Consulting Services Boston", u"Anderson Consulting Services Berlin",
            u"Anderson Consulting Services Denver", u"Anderson Consulting Services Dallas"},
        {u"University Hospital Hamburg Surgery", u"University Hospital Hamburg Oncology",
            u"University Hospital Munich Surgery", u"University Hospital Munich Oncology"},
    };
    for (const auto& [subtype, namesSeries, object] : cases) {
        for (const auto& names : sets) {
            // Names of series need four rows, names of groups one row with four values.
            TestChart chart(subtype, namesSeries ? TestChart::Rows(4, {1, 2}) : TestChart::Rows(1, {1, 2, 3, 4}));
            for (int i = 0; i < 4; ++i)
                namesSeries ? chart.grid.setRowLabel(i, names[i]) : chart.grid.setColumnLabel(i, names[i]);
            chart.update();
            std::set<std::u16string> shown;
            for (const ChartItem& item : chart.picture().items) {
                // Percentages in the legend of the pie are left out. Its values 1 to 4 would give
                // four different shares, and the count would be reached even if all the names
                // looked alike.
                if (item.text && item.element->object == object && !item.text->text.view().ends_with(u'%'))
                    shown.insert(item.text->text.string());
            }
            // More than four is fine, since a name in several lines adds a text for each of them.
            EXPECT_GE(shown.size(), 4u) << static_cast<int>(subtype) << ": " << chart.textsOf(object);
        }
    }
}

TEST(ChartDrawing, aMissingValueIsNoZero)
{
    // Five points make four stretches from one to the next. The missing third point takes away the
    // two stretches that touch it, so half of the width remains. A zero in its place would fill
    // the whole width.
    TestChart area(Type::stackedArea, {{10, 20, NAN, 40, 50}});
    double width = 0;
    // The area may consist of several items with the same element, one on each side of the gap, so
    // their widths are added up.
    for (const ChartItem& item : area.picture().items)
        width += item.element == ChartElement {Object::area, 0} ? ChartBox::around(item.outline).width() : 0;
    EXPECT_NEAR(width / area.boundsOf(Object::plot).width(), 0.5, 0.01);

    // A piece of the surface lies between four neighbouring points. The first piece has all its
    // corners, the one beside it lacks the value in the middle row.
    TestChart surface(Type::surface, {{1, 2, 3}, {1, 2, NAN}, {1, 2, 3}});
    EXPECT_TRUE(surface.picture().findBounds({Object::area, 0, 0}));
    EXPECT_FALSE(surface.picture().findBounds({Object::area, 0, 1}));
}

TEST(ChartDrawing, barsBeyondAFixedRangeAreCut)
{
    TestChart chart(Type::sideBySideBar, {{5, 10, 30}});
    chart.options.dataAxis = {.minimum = 0, .maximum = 10, .autoRange = false};
    chart.update();
    std::vector<int> cut;
    for (const ChartItem& item : chart.picture().items) {
        // A bar that is cut off carries an open line exactly as wide as itself. Closed outlines,
        // such as the bars themselves, are passed over.
        for (int group = 0; group < 3 && !item.isClosed; ++group) {
            const ChartBox line = ChartBox::around(item.outline), bar = chart.boundsOf({Object::riser, 0, group});
            if (line.left == bar.left && line.right == bar.right)
                cut.push_back(group);
        }
    }
    // The value 10 just reaches the end of the axis and isn't marked; only 30 goes beyond it.
    EXPECT_EQ(cut, std::vector {2});

    // Their labels lie inside, since there is no room beyond them.
    chart.options.dataLabels = RDDataLabels::value;
    for (const VXGraphDirection direction : {vxVerticalGraph, vxHorizontalGraph}) {
        chart.options.direction = direction;
        chart.update();
        // The last label gives the true value 30, not the 10 at which its bar is cut.
        EXPECT_EQ(chart.textsOf(Object::dataLabel), "5 | 10 | 30");
        // Only these two bars reach the end of the axis. The first one ends at half of it and has
        // room for a label beyond.
        for (const int group : {1, 2}) {
            const ChartBox bar = chart.boundsOf({Object::riser, 0, group});
            EXPECT_TRUE(bar.contains(chart.boundsOf({Object::dataLabel, 0, group}))) << direction;
        }
    }
}

TEST(ChartDrawing, labelsOfPointsHideNeitherEachOtherNorTheLine)
{
    // Counts the data labels of a chart whose values jump up and down between 1,000,000 and
    // 1,876,540. For series 1 and group 2 the remainder of 7 + 26 by 11 is 0, which gives the
    // lowest value. The long numbers and the steep lines leave little room. No text means 0
    // labels, as a count of separators plus one would be wrong there.
    const auto countLabels = [](Type type, int seriesCount, int groupCount) {
        TestChart::Rows rows(seriesCount);
        for (int series = 0; series < seriesCount; ++series) {
            for (int group = 0; group < groupCount; ++group)
                rows[series].push_back(1e6 + (series * 7 + group * 13) % 11 * 87654);
        }
        TestChart chart(type, rows);
        chart.options.dataLabels = RDDataLabels::value;
        chart.update();
        const std::string texts = chart.textsOf(Object::dataLabel);
        return texts.empty() ? 0 : 1 + std::ranges::count(texts, '|');
    };
    // Few of many points have a label, but the highest and the lowest do.
    TestChart::Rows weeks(1);
    // The line falls by 83 a week from 15835 to 12598, apart from a dip to 8739 in week 13 and a
    // peak of 18960 in week 26.
    for (int week = 0; week < 40; ++week)
        weeks[0].push_back(week == 26 ? 18960 : week == 13 ? 8739 : 15835 - week * 83);
    TestChart chart(Type::line, weeks);
    chart.options.dataLabels = RDDataLabels::value;
    chart.update();
    const ChartBox low = chart.boundsOf({Object::dataLabel, 0, 13}), high = chart.boundsOf({Object::dataLabel, 0, 26});
    // y grows downwards, so the label of the dip lies below its marker and that of the peak above,
    // both on the side away from the line.
    EXPECT_GT(low.centre().y, chart.boundsOf({Object::marker, 0, 13}).centre().y);
    EXPECT_LT(high.centre().y, chart.boundsOf({Object::marker, 0, 26}).centre().y);

    EXPECT_EQ(countLabels(Type::line, 1, 6), 6);
    EXPECT_THAT(countLabels(Type::line, 1, 40), testing::AllOf(testing::Ge(6), testing::Le(14)));
    // The points of a radar chart are spread round a circle, and here both series keep a label at
    // each of their points.
    for (const int groups : {3, 5, 6, 8})
        EXPECT_EQ(countLabels(Type::radar, 2, groups), 2 * groups);
}

TEST(ChartDrawing, coloursDifferBeyondThePalette)
{
    TestChart chart(Type::stackedBar, TestChart::Rows(3 * ChartGraph::paletteSize, {1}));
    std::set<plat::Colour> colours;
    for (int series = 0; series < 3 * ChartGraph::paletteSize; ++series)
        colours.insert(chart.itemOf({Object::riser, series, 0}).fill->colour);
    // Repeating the palette would give only a third of these colours. The limit allows fewer
    // repeats than a tenth of the palette's size.
    EXPECT_GT(colours.size(), 2.9 * ChartGraph::paletteSize);
}

TEST(ChartDrawing, blackLinesDifferInTheirDashes)
{
    // In black and white the colour can't tell two lines apart, so the dashes have to.
    for (const Type type : {Type::line, Type::numericLine, Type::radar}) {
        const TestChart chart(type, twoSeries, vxBlackAndWhiteGraph);
        EXPECT_NE(chart.itemOf({Object::line, 0}).stroke->dash, chart.itemOf({Object::line, 1}).stroke->dash);
    }
}

TEST(ChartStyle, everyTypeIsReadBackAndHasAllItsLabels)
{
    for (const Type type : getAllSubtypes()) {
        TestChart chart(type, {{4, 5, 6}, {1, 2, 3}, {7, 8, 9}});
        EXPECT_EQ(chart.bind()->getChartType(), (DSChartType {chart.options.kind, type})) << static_cast<int>(type);
        // The comparison relies on the order of the kinds: those up to area have the group names
        // on an axis. For the others only the type is checked.
        const char* labels = chart.options.kind <= RDChartKind::area ? "North | East | South" : nullptr;
        EXPECT_TRUE(!labels || chart.textsOf(Object::groupLabel) == labels) << static_cast<int>(type);
    }
    TestChart chart(Type::pie, {});
    // A refused type leaves the graph as it was, and taking the type from the graph is accepted
    // but changes nothing. So the pie is still there after both calls.
    EXPECT_FALSE(chart.bind()->setChartType(RDChartKind::stock, static_cast<Type>(102)));
    EXPECT_TRUE(chart.bind()->setChartType(RDChartKind::fromGraph, Type::none));
    EXPECT_EQ(chart.bind()->getChartType().subtype, Type::pie);
}

TEST(ChartStyle, optionsChangeThePictureAndAreReadBackFromTheFile)
{
    using Options = RDChartOptions;
    const std::pair<Type, void (*)(Options&)> cases[] = {
        {Type::stackedBar,
            [](Options& o) {
                o.title(RDChartTitle::dataAxis) = {u"Amount", false};
            }},
        {Type::stackedBar, [](Options& o) { o.font(RDChartFont::groupLabel).height = -14; }},
        {Type::stackedBar, [](Options& o) { o.font(RDChartFont::legend).italic = 1; }},
        {Type::stackedBar, [](Options& o) { o.showLegend = false; }},
        {Type::stackedBar, [](Options& o) { o.legendPosition = RDLegendPosition::left; }},
        {Type::stackedBar, [](Options& o) { o.direction = vxHorizontalGraph; }},
        {Type::stackedBar, [](Options& o) { o.setBarSize(vxSmallBarSize); }},
        {Type::stackedBar, [](Options& o) { o.dataAxis.gridlines = vxMinorGridlines; }},
        {Type::stackedBar, [](Options& o) { o.dataAxis = {.divisionMethod = vxManualDivision, .divisionCount = 3}; }},
        {Type::line,
            [](Options& o) {
                // The range is narrower than the data, which go from -10 to 40, so the lines leave
                // it on both sides.
                o.dataAxis = {.minimum = 15, .maximum = 35, .numberFormat = vxCurrencyTwoDecimal, .autoRange = false};
            }},
        {Type::markedLine, [](Options& o) { o.markerShape = vxTriangleShape; }},
        {Type::markedLine, [](Options& o) { o.setMarkerSize(vxLargeMarkers); }},
        {Type::scatter, [](Options& o) { o.dataLabels = RDDataLabels::label; }},
        {Type::bubble, [](Options& o) { o.dataLabels = RDDataLabels::value, o.dataLabelFormat = vxOneDecimal; }},
        {Type::multiplePie,
            [](Options& o) { o.dataLabels = RDDataLabels::labelAndValue, o.dataLabelFormat = vxPercentNoDecimal; }},
        {Type::multiplePie, [](Options& o) { o.setPieSize(vxSmallPieSize); }},
        {Type::funnel, [](Options& o) { o.legendLayout = vxBothLayout; }},
        {Type::funnel, [](Options& o) { o.hasDepthEffect = true; }},
        {Type::riser, [](Options& o) { o.viewingAngle = vxTopView; }},
        {Type::riser, [](Options& o) { o.groupGridlines = vxMajorAndMinorGridlines; }},
    };
    for (int index = 0; const auto& [type, change] : cases) {
        SCOPED_TRACE(index++);
        TestChart chart(type, twoSeries);
        // The options are first filled from the graph. They then hold what the graph really has,
        // which the comparison at the end needs.
        chart.bind()->readStyle(chart.options);
        const plat::Bitmap before = chart.draw();
        // This copy is from before the change. If reading the style skipped the changed option,
        // the old value would remain here and the comparison would fail.
        Options readBack = chart.options;
        change(chart.options);
        chart.update();
        EXPECT_TRUE(chart.draw().pixels != before.pixels);

        // The saved bytes go into a fresh graph, so what is read back can come only from them and
        // not from the graph that was changed.
        ChartGraph loaded;
        const std::vector<std::byte> file = chart.bind()->saveGraphToBytes();
        const DSChartBinding bound = chart.charts.setGraph(loaded);
        ASSERT_EQ(bound->loadGraphFromBytes(file), success);
        bound->readStyle(readBack);
        EXPECT_TRUE(readBack == chart.options);
    }
}

TEST(ChartStyle, keepsItsOddities)
{
    TestChart chart(Type::sideBySideBar, {{1010, 1040}});
    chart.options.font(RDChartFont::title).weight = 800;
    chart.options.dataLabels = RDDataLabels::value;
    chart.options.dataAxis = {.numberFormat = vxTwoDecimal, .autoScale = true};
    chart.update();
    // "Unchanged" keeps the labels that the previous update switched on; it doesn't switch them
    // off.
    chart.options.dataLabels = RDDataLabels::unchanged;
    chart.update();
    // The weight doesn't come back as it was set: 800 went in and 400 is read.
    EXPECT_EQ(chart.bind()->readFont(Object::title).weight, 400);
    EXPECT_EQ(chart.textsOf(Object::dataLabel), "1,010 | 1,040");
    // Scaling to the data lets the axis begin near 1010 instead of at zero. The format with two
    // decimals has no effect, because the range isn't fixed.
    EXPECT_TRUE(chart.textsOf(Object::yLabel).starts_with("1,005 | ")) << chart.textsOf(Object::yLabel);
    for (int code = vxNoDecimal; code <= vxCurrencyMillions; ++code) {
        const ChartNumberFormat other {ChartNumberFormat::Kind::fixed, 5, 1, {}};
        // Each code has to survive the way to a format and back. Where a code makes no format,
        // "other" is used instead and has to give that very code, so at most one code in the range
        // can be without a format.
        EXPECT_EQ(
            chartNumberFormatCode(makeChartNumberFormat(static_cast<VXNumberFormat>(code)).value_or(other)), code);
    }
}

TEST(ChartStyle, lettersWithoutAnOptionAreThoseBesideThem)
{
    auto getFaceOf = [](const TestChart& chart, Object object) {
        return chart.graph.get(ChartAttribute::fontFace, object).text;
    };
    TestChart doughnut(RDChartSubtype::doughnut, {{30, 20, 10}});
    // The total in the ring has no font option of its own and follows the font of the group
    // labels.
    doughnut.options.font(RDChartFont::groupLabel).face = u"Liberation Serif";
    doughnut.update();
    EXPECT_EQ(getFaceOf(doughnut, Object::ringTotal), u"Liberation Serif");

    TestChart bars(Type::sideBySideBar, {{1010, 1040}});
    bars.options.font(RDChartFont::dataLabel).face = u"Liberation Serif";
    bars.update();
    EXPECT_EQ(getFaceOf(bars, Object::dataLabel), u"Liberation Serif");
    // The face is now set on the graph itself, while the option still names the earlier one. The
    // next update must not write the option over it.
    bars.graph.setValue(ChartAttribute::fontFace, Object::dataLabel, {{}, u"Courier"});
    bars.update();
    EXPECT_EQ(getFaceOf(bars, Object::dataLabel), u"Courier");
}

TEST(ChartStyle, secondAxisTakesTheLaterSeries)
{
    TestChart chart(Type::sideBySideBar, {{1, 2}, {1000, 2000}});
    // Without a subtype in the options, the type that is set on the graph in the next line
    // outlasts the update.
    chart.options.subtype = Type::none;
    chart.graph.setType({ChartFamily::bar, ChartType::sideBySide + 1});
    chart.options.dataAxis = {.maximum = 4, .autoRange = false};
    chart.options.data2Axis = {.maximum = 4000,
        .numberFormat = vxThousandsNoDecimal,
        .autoRange = false,
        .divisionMethod = vxManualDivision,
        .divisionCount = 2};
    chart.update();
    EXPECT_EQ(chart.textsOf(Object::y2Label), "0K | 2K | 4K");
    // On their own axes, 2 of 4 and 2000 of 4000 are both half of the plot. On a common axis the
    // first bar would be a thousandth of the second.
    EXPECT_NEAR(chart.boundsOf({Object::riser, 0, 1}).height(), chart.boundsOf({Object::riser, 1, 1}).height(), 1e-6);
}

TEST(ChartFeed, clampsTheWindow)
{
    // A window is given as first row, first column, last row, last column, with both ends
    // included. Rows 0 to 39999 are 40000 points, of which 32000 are kept, so the last row is
    // 31999 and 8000 are too many.
    const DSClampedWindow tall = clampDataWindow({0, 0, 39999, 2}, DSFeeding::cells);
    EXPECT_EQ(tall.window, (DSChartWindow {0, 0, 31999, 2}));
    EXPECT_EQ(tall.excessPoints, 8000);
    // Pairs have half the limit: columns 0 to 16000 are 16001, one more than 16000. In the next
    // line the window begins so far down that all of its ten rows are too many.
    EXPECT_EQ(clampDataWindow({0, 0, 0, 16000}, DSFeeding::pairs).excessPoints, 1);
    EXPECT_EQ(clampDataWindow({70000, 0, 70009, 0}, DSFeeding::cells).excessPoints, 10);
    EXPECT_EQ(clampDataWindow({}, DSFeeding::cells).window, DSChartWindow());
    EXPECT_NE(tooManyPointsText(32000, 40000).find(u"32000 data points but 40000 points"), KTString::notFound);
    EXPECT_NE(tooManyPointsText(32000, 70000).find(u"but 60000+ points"), KTString::notFound);

    TestChart chart(Type::sideBySideBar, twoSeries);
    // The place of the bar has to be found before the window grows, since afterwards there is no
    // bar to ask for.
    const TwipPoint bar = chart.centreOf({Object::riser, 0, 0});
    // Columns 0 to 32000 are one too many, and a notice is drawn instead of the chart.
    chart.window = {0, 0, 1, 32000};
    chart.update();
    const plat::Bitmap notice = chart.draw();
    // The lowest and the third byte of each pixel are equal in a notice of black, white and grey.
    // Coloured bars would break this.
    EXPECT_TRUE(std::ranges::all_of(notice.pixels, [](auto pixel) { return (pixel & 0xFF) == (pixel >> 16 & 0xFF); }));
    EXPECT_GT(std::ranges::count_if(notice.pixels, [](auto pixel) { return (pixel & 0xFF) < 128; }),
        1300); // more than its frame
    EXPECT_FALSE(chart.bind()->hitTestDataPoint(bar, TestChart::rect));
}

TEST(ChartFeed, coloursAndHitsFollowTheWindow)
{
    for (const Type type : {Type::sideBySideBar, Type::numericBar}) {
        TestChart chart(type, twoSeries);
        chart.bind()->readPaletteIntoStyle(chart.options);
        // The window skips the first column, so group 1 of the chart is column 2 of the grid.
        // Colours are set by grid cell but looked up by place in the chart.
        chart.window = {0, 1, 1, 3};
        chart.grid.setCellColour(1, 2, {red, 1});
        chart.grid.setCellColour(0, 2, {red, 5});
        // Cell (0, 2) now has two colours to choose from. The number beside the colour is its rank
        // and the lower one wins: green with 2 from the header beats red with 5 from the cell.
        chart.grid.setHeaderColour(0, DSGridValueBase::Axis::rows, {green, 2});
        chart.update();
        EXPECT_EQ(chart.itemOf({Object::riser, 1, 1}).fill->colour, red);
        EXPECT_EQ(chart.itemOf({Object::riser, 0, 1}).fill->colour, green);
        // Cell (1, 3) has no colour set, so its bar takes that of its series from the style.
        EXPECT_EQ(chart.itemOf({Object::riser, 1, 2}).fill->colour, chart.options.seriesColours[1]);

        const DSChartBinding bound = chart.bind();
        // The hit gives the cell in the grid, not the place in the chart, so the skipped column is
        // added again: group 1 becomes column 2.
        EXPECT_EQ(
            bound->hitTestDataPoint(chart.centreOf({Object::riser, 1, 1}), TestChart::rect), (DSChartCell {1, 2}));
        EXPECT_EQ(
            bound->getTooltipText(chart.centreOf({Object::riser, 1, 1}), TestChart::rect).text, u"South: Helmets : 5");
        EXPECT_EQ(bound->getTooltipText({1001, 2001}, TestChart::rect).text, u"Chart");
        EXPECT_EQ(bound->hitTestRegions(chart.centreOf(Object::plot), TestChart::rect), DSChartInterface::Region::area);
    }
}

// A group that lacks a series has the other ones in their usual colours.
TEST(ChartFeed, coloursFollowThePlacesInTheReport)
{
    const TestChart all(Type::stackedBar, TestChart::Rows(ChartGraph::paletteSize + 1, {1}));
    // The colours have to be the same whether or not the palette was read into the style first.
    for (const bool hasHighlighting : {false, true}) {
        TestChart some(Type::stackedBar, {{1}, {3}});
        if (hasHighlighting)
            some.bind()->readPaletteIntoStyle(some.options);
        // The two series have the first and the third place in the report, so the second one is
        // coloured like series 2 of the full chart.
        some.grid.placesInReport[0] = {0, 2};
        some.update();
        EXPECT_EQ(some.itemOf({Object::riser, 1, 0}).fill->colour, all.itemOf({Object::riser, 2, 0}).fill->colour);
        some.grid.placesInReport[0] = {0, ChartGraph::paletteSize}; // beyond the palette
        some.update();
        EXPECT_EQ(some.itemOf({Object::riser, 1, 0}).fill->colour,
            all.itemOf({Object::riser, ChartGraph::paletteSize, 0}).fill->colour);
    }
}

// A name keeps its place in the report, but there are fewer looks than places.
TEST(ChartFeed, placesThatLookAlikeGetOtherLooks)
{
    TestChart lines(Type::line, {{1, 2}, {3, 4}, {5, 6}}, vxBlackAndWhiteGraph);
    // Index 0 holds the places of the rows and index 1 those of the columns. The three places
    // differ, and the three lines have to get different dashes as well.
    lines.grid.placesInReport[0] = {0, 3, 6};
    lines.update();
    std::set<decltype(lines.itemOf({Object::line, 0}).stroke->dash)> dashes;
    for (int series = 0; series < 3; ++series)
        dashes.insert(lines.itemOf({Object::line, series}).stroke->dash);
    EXPECT_EQ(dashes.size(), 3u);

    TestChart pie(Type::pie, {{1, 2}});
    // The places go well past the palette. If colours simply repeated, the second slice would look
    // like the first when its place equals the size of the palette.
    for (int place = 1; place < 3 * ChartGraph::paletteSize; ++place) {
        pie.grid.placesInReport[1] = {0, place};
        pie.update();
        ASSERT_NE(pie.itemOf({Object::slice, 0, 0}).fill->colour, pie.itemOf({Object::slice, 1, 0}).fill->colour)
            << place;
    }
}

TEST(ChartFeed, leavesNothingOfOneChartForTheNext)
{
    TestChart chart(Type::pie, {{10, 25, -7, 5}});
    // The saved graph is kept before anything is set, to compare it at the end.
    const std::string look = chart.graph.save();
    chart.subtitle = u"For Peru";
    chart.options.sliceDetachment = vxSmallestSlice;
    chart.options.namedValues[u"East"] = u"Orient";
    chart.grid.setCellColour(0, 1, {red, 0});
    chart.update();
    EXPECT_EQ(chart.textsOf(Object::subtitle), "For Peru");
    // The other name replaces the label in the graph's data, while the grid keeps its own.
    EXPECT_EQ(chart.graph.getData().columnLabels[1], u"Orient");
    EXPECT_EQ(chart.itemOf({Object::slice, 1, 0}).fill->colour, red);
    // The smallest slice is the one of 5, since -7 has none. An outline ends with its tip, and the
    // tip of the detached slice has moved up from the middle, where the others meet.
    EXPECT_LT(
        chart.itemOf({Object::slice, 3, 0}).outline.back().y, chart.itemOf({Object::slice, 0, 0}).outline.back().y);
    EXPECT_EQ(
        chart.bind()->hitTestDataPoint(chart.centreOf({Object::slice, 0, 0}), TestChart::rect), (DSChartCell {0, 0}));

    // Subtitle, colours, names and the detached slice belong to this one chart. None of them may
    // be in the saved graph, and the source of the data is no longer attached once the binding is
    // gone.
    EXPECT_EQ(chart.graph.save(), look);
    EXPECT_EQ(chart.charts.getChartSource(), nullptr);
    chart.charts.setGraph(chart.graph)->readStyle(chart.options);
    EXPECT_EQ(chart.options.title(RDChartTitle::subtitle), RDChartOptions::Title());
}

TEST(ChartStorage, graphComesBackFromItsStream)
{
    using enum DSChartInterface::Compression;
    RDReportDocument document;
    TestChart chart(Type::doughnut, twoSeries);
    const KTCipherVector vector {std::byte {7}};
    ASSERT_EQ(chart.bind()->storeGraph(document, 12, vector), success);

    ChartGraph loaded;
    const DSChartBinding bound = DSChartInterface::of(document).setGraph(loaded);
    // Loading needs the number, the compression and the vector that the graph was stored with.
    // Each of these calls has one of them different and fails.
    EXPECT_FALSE(bound->loadGraph(document, 13, zlib, vector));
    EXPECT_FALSE(bound->loadGraph(document, 12, zlib, {}));
    EXPECT_FALSE(bound->loadGraph(document, 12, implode, vector));
    // The single byte of the vector is used here merely as bytes that hold no graph.
    EXPECT_EQ(bound->loadGraphFromBytes(vector), codes::notSupported);
    // After the failed attempts the graph still has the type it started with, so none of them left
    // it half loaded.
    EXPECT_EQ(bound->getChartType().subtype, Type::sideBySideBar);
    EXPECT_TRUE(bound->loadGraph(document, 12, zlib, vector));
    EXPECT_EQ(bound->getChartType().subtype, Type::doughnut);
}

TEST(ChartStorage, graphComesBackFromAnOldRecord)
{
    constexpr std::uint16_t graphRecord = 4156;
    TestChart chart(Type::doughnut, twoSeries);
    const std::vector<std::byte> graph = chart.bind()->saveGraphToBytes();
    const auto length = static_cast<std::uint32_t>(graph.size());
    MemoryHandle block = implode(graph);
    // The header has the record's number and the size of its content. The size is taken before the
    // header is put in front, so it doesn't count the header's own four bytes.
    const std::uint16_t header[] = {graphRecord, static_cast<std::uint16_t>(block.size())};
    block.insert(block.begin(), std::as_bytes(std::span(header)).begin(), std::as_bytes(std::span(header)).end());

    // The claimed length is an upper limit for the unpacked graph. One byte too few is an error
    // and leaves the graph as it was, while the exact length and a far larger one are both
    // accepted.
    for (const std::uint32_t claimed : {length - 1, length, UINT32_MAX}) {
        TLVDescriptor records;
        // The records get a copy of the block, as the next round needs it again.
        ASSERT_EQ(OpenTLVBlock(MemoryHandle(block), records), success);
        ChartGraph loaded;
        const DSChartBinding bound = chart.charts.setGraph(loaded);
        EXPECT_EQ(
            bound->loadGraphFromOldRecord(claimed, records), claimed < length ? codes::invalidTaggedRecord : success);
        EXPECT_EQ(bound->getChartType().subtype, claimed < length ? Type::sideBySideBar : Type::doughnut);
    }
}

// A bar chart of two series and five groups with an editor on it. Tests speak in view points, as
// the mouse does, while the chart measures in twips, so the helpers convert through the port.
class ChartEditing : public testing::Test {
protected:
    plat::Point centreOf(ChartElement element) const { return port.docPtToViewPt(chart.centreOf(element)); }
    plat::Rect boundsOf(ChartElement element) const
    {
        return port.docRectToViewRect(editor->findBounds(element, TestChart::rect));
    }

    TestChart chart {Type::sideBySideBar, {{4, 5, 6, 7, 8}, {1, 2, 3, 4, 5}}};
    // The order of these members matters. The port refers to the surface and the editor to the
    // chart and the port, so each has to be created after, and destroyed before, what it refers
    // to.
    std::unique_ptr<plat::Surface> surface = plat::createInformation({});
    KTPort port {*surface};
    DSChartEditor editor {chart.charts, chart, port, TestChart::rect};
};

TEST_F(ChartEditing, selectsAndRemoves)
{
    const ChartElement bar {Object::riser, 0, 2};
    EXPECT_EQ(editor.elementAtPoint(centreOf(bar)), bar);
    // A bar chart has no slices, so nothing is selected and an empty element comes back.
    EXPECT_EQ(editor.selectElement({Object::slice, 0, 0}), ChartElement());
    EXPECT_EQ(editor.selectElement(bar), bar);
    // After this call the bar still counts as selected, since the copy below lacks it. It can't be
    // dragged, though.
    editor.selectElement(Object::any);
    EXPECT_FALSE(editor.beginDrag(centreOf(bar)));
    EXPECT_FALSE(editor.copyWithoutSelection()->getPicture(chart.getObjectSize()).findBounds(bar));
    // A chart can't do without its plot, so with the plot in the selection there is no copy at
    // all.
    editor.addToSelection(Object::plot);
    EXPECT_EQ(editor.copyWithoutSelection(), nullptr);
    EXPECT_EQ(editor.getElementLabel({Object::legendText, 1}), u"Helmets");
    // There are only five groups, so the tenth has no label.
    EXPECT_EQ(editor.getElementLabel({Object::groupLabel, ChartElement::all, 9}), std::nullopt);
    EXPECT_EQ(editor->getElementColour(bar), plat::colourOf(58, 101, 152));
}

TEST_F(ChartEditing, dragsWithinTheChart)
{
    editor.selectElement(Object::legend);
    const plat::Rect before = boundsOf(Object::legend);
    const plat::Point from = centreOf(Object::legend);
    ASSERT_TRUE(editor.beginDrag(from));
    // Four pixels are too few to count as a drag, so the rectangle stays where it was. This keeps
    // a shaky click from moving things.
    editor.dragTo({from.x - 4, from.y + 4}, *surface);
    EXPECT_EQ(editor.getDragRectangles()[0], before);
    // The distance is measured from where the drag began. The legend already stands at the right
    // edge and can't go 500 further, so only the 30 upwards take effect.
    editor.dragTo({from.x + 500, from.y - 30}, *surface);
    EXPECT_TRUE(editor.endDragFeedback(*surface));
    editor.finishDrag();
    EXPECT_NEAR(boundsOf(Object::legend).left, before.left, 1);
    EXPECT_NEAR(boundsOf(Object::legend).top, before.top - 30, 1);
    // A legend that was moved by hand no longer has one of the standard positions.
    EXPECT_EQ(chart.options.legendPosition, RDLegendPosition::custom);

    editor.selectElement(Object::plot);
    const plat::Rect plot = boundsOf(Object::plot);
    // At a corner of the selected plot the drag changes its size instead of its place, and the
    // cursor shows the diagonal.
    EXPECT_EQ(editor.getCursorForPoint({plot.right, plot.top}), DSChartEditor::Cursor::rising);
    ASSERT_TRUE(editor.beginDrag({plot.right, plot.top}));
    editor.dragTo({plot.right - 100, plot.top + 20}, *surface);
    editor.finishDrag();
    EXPECT_NEAR(boundsOf(Object::plot).width(), plot.width() - 100, 1);
    // Takes back the dragging by hand: the legend stands exactly where it was at first.
    editor.placeAllDefaultElements();
    EXPECT_EQ(boundsOf(Object::legend), before);
}

TEST_F(ChartEditing, zoomsToGroups)
{
    const plat::Rect plot = boundsOf(Object::plot);
    // The rectangle goes round the bars of groups 1 and 2 with two pixels to spare. Both series
    // lie in it, so the window has rows 0 to 1 and columns 1 to 2.
    const plat::Rect some {
        boundsOf({Object::riser, 0, 1}).left - 2, plot.top, boundsOf({Object::riser, 1, 2}).right + 2, plot.bottom + 2};
    EXPECT_EQ(editor.zoomToRectangle(some), (DSChartWindow {0, 1, 1, 2}));
    EXPECT_TRUE(editor.getSelection().empty());
    // A rectangle round the whole chart leaves nothing to zoom to. It selects the elements in it
    // instead, while a successful zoom leaves the selection empty.
    EXPECT_EQ(editor.zoomToRectangle(port.docRectToViewRect(TestChart::rect)), std::nullopt);
    EXPECT_FALSE(editor.getSelection().empty());
}

TEST_F(ChartEditing, keepsEffects)
{
    const std::vector<ChartEffectRecord> effects {
        {.kind = 4, .pathMode = 2, .path = 3}, {.kind = 11, .strength = 40, .start = 5, .end = 9}};
    editor.setElementEffects(Object::title, std::array {ChartEffectRecord {.kind = 1}});
    // The second call replaces the single effect of the first one; the list must not have three.
    editor.setElementEffects(Object::title, effects);
    EXPECT_EQ(editor.getElementEffects(Object::title), effects);
    // The wall takes no effects: setting them is ignored and the list stays empty.
    editor.setElementEffects(Object::wall, effects);
    EXPECT_TRUE(editor.getElementEffects(Object::wall).empty());
}

} // namespace
