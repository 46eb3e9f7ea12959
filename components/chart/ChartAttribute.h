#pragma once

#include "ktlib/base/KTString.h"
#include "platform/drawing/Geometry.h"

// The kinds of things that a chart consists of. Graph files hold these numbers.
enum class ChartObject : std::int16_t {
    any = -3,
    chart = 1,
    footnote = 3,
    subtitle = 4,
    title = 5,
    plot = 6, // the area that holds the data
    legend = 7,
    series = 8, // (series, i, i) is entry i of the palette, and its swatch in the legend
    legendText = 9,
    area = 256,
    wall = 257,
    line = 258,
    marker = 259,
    dataLabel = 260,
    groupAxis = 271,
    groupLabel = 272,
    groupTitle = 276,
    seriesLabel = 278,
    seriesTitle = 281,
    riser = 286, // a bar; also carries the own colour of any single value
    xLabel = 290,
    xTitle = 293,
    yLabel = 296,
    yTitle = 299,
    y2Label = 302,
    y2Title = 305,
    sliceLabel = 338,
    pieLabel = 339,
    ringTotal = 340,
    slice = 341,
    groupLabels3D = 512, // holds the font of the single labels, which have the next number
    groupLabel3D = 513,
    groupTitle3D = 515,
    dataLabel3D = 518,
    marker3D = 520,
    yLabels3D = 531,
    yLabel3D = 532,
    yTitle3D = 534,
    seriesLabels3D = 552,
    seriesLabel3D = 553,
    seriesTitle3D = 555,
    seriesText3D = 556,
    y2Labels3D = 558,
    y2Title3D = 561,
};

// One element of a chart, or with `all` as an index every element of that series or group.
struct ChartElement {
    static constexpr std::int16_t all = -3;

    ChartObject object = ChartObject::chart;
    std::int16_t series = all;
    std::int16_t group = all;

    ChartElement() = default;
    constexpr ChartElement(ChartObject kind, int seriesIndex = all, int groupIndex = all)
        : object(kind)
        , series(static_cast<std::int16_t>(seriesIndex))
        , group(static_cast<std::int16_t>(groupIndex))
    {
    }
    static constexpr ChartElement paletteEntry(int index) { return {ChartObject::series, index, index}; }

    bool includes(ChartElement other) const
    {
        return object == other.object && (series == all || series == other.series)
            && (group == all || group == other.group);
    }
    auto operator<=>(const ChartElement&) const = default;
};

// The table in ChartAttribute.cpp says what each of these means.
enum class ChartAttribute : std::uint16_t {
    needsLayout = 1,
    barGap = 11,
    legendBySeries = 12,
    effectOrder = 13,
    effectPathMode = 14,
    effectStrength = 15,
    extraValues = 16,
    hasExtraValues = 17,
    depthEffect = 21,
    xFromZero = 25,
    yAutoScale = 26,
    y2AutoScale = 27,
    labelStagger = 39,
    yGrid = 40,
    y2Grid = 41,
    hasOwnColour = 44,
    markerShape = 60,
    markerSize = 61,
    isVertical = 62,
    yRange = 93,
    y2Range = 94,
    effectPath = 95,
    markers = 96,
    effect2 = 98,
    effect3 = 99,
    effectEnd = 101,
    effect8 = 102,
    effectStart = 103,
    effect5 = 104,
    effect6 = 105,
    effect7 = 106,
    effect15 = 107,
    effectCount = 108,
    effect0 = 109,
    effect4 = 110,
    effect1 = 111,
    dataLabelParts = 113,
    showLegend = 116,
    groupLabels = 117,
    showGroupTitle = 124,
    showYTitle = 125,
    showY2Title = 126,
    xLabels = 127,
    yLabels = 128,
    y2Labels = 129,
    pieTilt = 192,
    pieMargins = 200,
    piesPerRow = 201,
    sliceLabelParts = 205,
    showPieLabels = 206,
    sliceOffset = 209,
    pieThickness = 211,
    showDataLabels = 247,
    needsLayout3D = 259,
    divisions3D = 263,
    floorGrid3D = 277,
    leftWallGrid3D = 278,
    rightWallGrid3D = 280,
    markerShape3D = 290,
    markerSize3D = 292,
    yRange3D = 303,
    showGroupLabels3D = 318,
    showGroupTitle3D = 319,
    showYLabels3D = 321,
    showYTitle3D = 322,
    showY2Labels3D = 323,
    showY2Title3D = 324,
    showSeriesLabels3D = 325,
    showSeriesTitle3D = 326,
    showLegend3D = 328,
    viewingAngle = 336,
    colourBy = 549,
    legendFitted = 554,
    legendValues = 555,
    reverseGroups = 558,
    reverseSeries = 559,
    seriesInColumns = 560,
    graphOption = 563,
    fillColour = 564,
    textColour = 574,
    fontFace = 576,
    fontSize = 583,
    fontStyle = 584,
    graphType = 585,
    isFilled = 587,
    lineColour = 588,
    placement = 593,
    showFootnote = 596,
    showSubtitle = 597,
    showTitle = 598,
    dataOrigin = 602,
    dataLabelFormat = 614,
    xFormat = 618,
    yFormat = 619,
    y2Format = 620,
    sliceLabelFormat = 623,
    effectDirection = 643,
    legendSide = 644,
    allMarkerSizes = 671,
    allMarkerShapes = 683,
    xAxisKind = 684,
    engineValue = 873,
    titleWords = 2000,
    isRemoved = 2001,
    fillHatch = 2002,
    lineDash = 2003,
    isOutlined = 2004,
};

// The value of an attribute: as many numbers as the attribute is wide, and for some attributes a text.
struct ChartValue {
    static constexpr std::size_t maxWidth = 4;

    std::array<double, maxWidth> numbers {};
    KTString text;

    std::int32_t integer(std::size_t index = 0) const; // the nearest that fits
    plat::Colour toColour() const;
    bool operator==(const ChartValue&) const = default;
};

struct ChartAttributeInfo {
    ChartAttribute number;
    std::string_view name; // in graph files
    std::uint8_t width; // how many numbers it has
    std::string_view meaning;
    std::array<double, ChartValue::maxWidth> initial {};
};

std::span<const ChartAttributeInfo> getChartAttributes(); // by rising number
const ChartAttributeInfo& describe(ChartAttribute);
const ChartAttributeInfo* findChartAttribute(std::string_view name); // null when unknown

// --- The values that attributes take

enum class ChartFamily : std::int16_t { threeD = 0, area = 1, bar = 2, line = 3, pie = 4, special = 5 };

// The value of `graphType`. The meaning of the minor number depends on the family.
struct ChartType {
    enum Flat : std::int16_t { absolute = 0, stacked = 4, sideBySide = 8, percent = 12 }; // odd: two value axes
    enum DualFlat : std::int16_t { // the engine draws the split types as it does the dual ones
        dualAbsolute = 1,
        splitAbsolute = 3,
        dualStacked = 5,
        splitStacked = 7,
        dualSideBySide = 9,
        splitSideBySide = 11,
    };
    enum Pie : std::int16_t { pie, ring, pies, proportionalPies, rings, proportionalRings, scaledRings };
    enum ThreeD : std::int16_t {
        boxes = 0,
        cutCorners = 2,
        octagons = 4,
        pyramids = 5,
        honeycomb = 13,
        surfaceWithSides = 14,
        surface = 15,
    };
    enum Special : std::int16_t {
        histogram = 0,
        scatter = 3,
        dualScatter = 4,
        stock = 5,
        dualStock = 6,
        radar = 12,
        stackedRadar = 13,
        dualRadar = 14,
        dualStackedRadar = 15,
        bubble = 17,
        dualBubble = 18,
        dateBars = 19,
        dial = 31,
        funnel = 32,
    };

    ChartFamily family = ChartFamily::bar;
    std::int16_t minor = sideBySide;

    bool is(Special which) const { return family == ChartFamily::special && minor == which; }
    bool isThreeD() const { return family == ChartFamily::threeD; }
    bool isPie() const { return family == ChartFamily::pie; }
    bool isPieOrFunnel() const { return isPie() || is(funnel); }
    bool isAxisChart() const { return isFlat() || family == ChartFamily::special; }
    bool isFlat() const { return family >= ChartFamily::area && family <= ChartFamily::line; }
    bool isScatter() const { return is(scatter) || is(dualScatter); }
    bool isBubble() const { return is(bubble) || is(dualBubble); }
    bool hasPoints() const { return isScatter() || isBubble(); }
    bool isRiser() const { return family == ChartFamily::bar || (isThreeD() && minor <= surface); }
    bool isSimple() const { return !isThreeD() && !isPieOrFunnel() && !is(dial) && !is(dateBars); }
    bool hasSecondAxis() const;

    bool operator==(const ChartType&) const = default;
};

enum class ChartColourBy : std::int16_t { series = 1, group = 2 };
enum class ChartLegendSide : std::int16_t { custom = 0, right = 1, left = 2, bottom = 3 };
enum class ChartLegendValues : std::int16_t { legacy = 1, none = 2, both = 3, amount = 4, percent = 5 };
enum class ChartMarkers : std::int16_t { lineOnly = 2, lineAndMarkers = 3 };
enum class ChartMarkerShape : std::int16_t { none = 0, rectangle = 1, circle = 4, diamond = 5, triangle = 8 };
enum class ChartHatch : std::int16_t { none, rising, falling, horizontal, vertical, cross, diagonalCross };

namespace chartFontStyle {
inline constexpr int bold = 1, italic = 2, underline = 4, strikeOut = 8;
}
// The bits of `dataLabelParts` and `sliceLabelParts`.
namespace chartLabelPart {
inline constexpr int value = 1, name = 2, bubbleSize = 16, asShare = 32, outside = 0x100;
}
// The bit of `groupLabels`, `xLabels`, `yLabels` and `y2Labels`.
inline constexpr int chartAxisLabelsShown = 2;
// The positions of the numbers in some attributes.
namespace chartGrid {
inline constexpr std::size_t isManual = 0, divisions = 1, major = 2, minor = 3;
}
namespace chartRange {
inline constexpr std::size_t isFixed = 0, maximum = 1, minimum = 2;
}
namespace chartXAxis {
inline constexpr std::size_t isDate = 0, isNumeric = 1;
}
namespace chartAxis3D {
inline constexpr std::size_t group = 0, value = 1, series = 2;
}
