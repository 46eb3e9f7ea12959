#pragma once

#include "interfaces/Enumerations.h"
#include "ktlib/base/KTString.h"
#include "platform/drawing/Font.h"

// Stored files rely on the numbers of these enumerations, and may hold numbers that have no name here.
enum class RDChartKind : std::int32_t {
    bar = 0,
    line = 1,
    area = 2,
    pie = 3,
    doughnut = 4,
    riser3D = 5,
    surface3D = 6,
    scatter = 7,
    radar = 8,
    bubble = 9,
    stock = 10,
    numericAxis = 11,
    dial = 12,
    dateBars = 13, // bars between two dates
    funnel = 14,
    histogram = 15,
    fromGraph = 50, // the graph keeps the type that it has
    none = 100,
};

// The tens of a subtype are its kind.
enum class RDChartSubtype : std::int32_t {
    sideBySideBar = 0,
    stackedBar = 1,
    percentBar = 2,
    deepSideBySideBar = 3,
    deepStackedBar = 4,
    deepPercentBar = 5,
    line = 10,
    stackedLine = 11,
    percentLine = 12,
    markedLine = 13,
    markedStackedLine = 14,
    markedPercentLine = 15,
    stackedArea = 20,
    percentArea = 21,
    deepStackedArea = 22,
    deepPercentArea = 23,
    pie = 30,
    deepPie = 31,
    multiplePie = 32,
    proportionalPie = 33,
    doughnut = 40,
    multipleDoughnut = 41,
    proportionalDoughnut = 42,
    riser = 50,
    pyramid = 51,
    octagon = 52,
    cutCorners = 53,
    surface = 60,
    surfaceWithSides = 61,
    honeycomb = 62,
    scatter = 70,
    radar = 80,
    stackedRadar = 81,
    bubble = 90,
    highLow = 100,
    highLowOpenClose = 101,
    numericBar = 110,
    numericLine = 111,
    numericArea = 112,
    dateBar = 113,
    dateLine = 114,
    dateArea = 115,
    dial = 120,
    dateBars = 130,
    funnel = 140,
    histogram = 150,
    none = 1000,
};

enum class RDChartTitle : std::uint8_t { title, subtitle, footnote, groupAxis, dataAxis, seriesAxis };
enum class RDChartFont : std::uint8_t {
    title,
    subtitle,
    footnote,
    groupTitle,
    dataTitle,
    seriesTitle,
    legend,
    groupLabel,
    dataLabel,
    seriesLabel,
};
enum class RDLegendPosition : std::int32_t { right = 0, left = 1, bottom = 2, custom = 3 };
// A graph can show labels and values together. Files store that as `unchanged`, which leaves the graph as it is.
enum class RDDataLabels : std::int32_t { none = 0, label = 1, value = 2, unchanged = 3, labelAndValue = 4 };

// As many decimals as the numbers need, until a host chooses a format. Hosts and files know it as vxNoDecimal.
inline constexpr auto neededDecimals = static_cast<VXNumberFormat>(-1);

struct RDChartAxis {
    VXGridlineType gridlines = vxNoGridlines;
    double minimum = 0; // the range counts only without autoRange
    double maximum = 0;
    VXNumberFormat numberFormat = neededDecimals;
    bool autoRange = true;
    bool autoScale = false;
    VXDivisionMethod divisionMethod = vxAutomaticDivision;
    std::uint32_t divisionCount = 1;

    bool operator==(const RDChartAxis&) const = default;
};

// The plain values of a chart's style. The chart interface writes them into a graph, and reads them back from it.
struct RDChartOptions {
    static constexpr std::size_t titleCount = 6;
    static constexpr std::size_t fontCount = 10;
    struct Title {
        KTString text;
        bool isDefault = true; // generated from the chart's fields

        bool operator==(const Title&) const = default;
    };

    RDChartKind kind = RDChartKind::none;
    RDChartSubtype subtype = RDChartSubtype::none;
    std::array<Title, titleCount> titles;
    std::array<plat::FontDescription, fontCount> fonts; // heights are in pixels of the screen

    bool showLegend = true;
    RDLegendPosition legendPosition = RDLegendPosition::right;
    VXPieLegendLayout legendLayout = vxPercentLayout;
    VXGraphDirection direction = vxVerticalGraph;
    VXGraphColor graphColor = vxColorGraph;
    VXSliceDetachment sliceDetachment = vxNoDetachment;
    VXMarkerShape markerShape = vxRectangleShape;
    VXViewingAngle viewingAngle = vxStandardView;
    RDDataLabels dataLabels = RDDataLabels::none;
    VXNumberFormat dataLabelFormat = neededDecimals;
    bool hasDepthEffect = false;

    VXGridlineType groupGridlines = vxNoGridlines;
    RDChartAxis dataAxis;
    RDChartAxis data2Axis;
    RDChartAxis seriesAxis;

    // Each size is kept as the host's step and as the engine's measure. The setters below keep the two in step.
    VXBarSize barSize = vxLargeBarSize;
    VXPieSize pieSize = vxLargePieSize;
    VXMarkerSize markerSize = vxMediumMarkers;
    std::int16_t barWidthValue = 81;
    std::int16_t pieSizeValue = 16;
    std::int16_t markerSizeValue = 750;

    std::int16_t graphOption = 0; // is passed to the graph
    std::int16_t engineValue = 0; // comes from a loaded graph
    std::int16_t layoutOption = 0; // is only loaded and stored
    std::vector<std::uint32_t> seriesColours; // the graph's palette, once the chart has highlighting
    std::map<std::u16string, KTString, std::less<>> namedValues; // texts that replace labels

    Title& title(RDChartTitle which) { return titles[static_cast<std::size_t>(which)]; }
    const Title& title(RDChartTitle which) const { return titles[static_cast<std::size_t>(which)]; }
    plat::FontDescription& font(RDChartFont which) { return fonts[static_cast<std::size_t>(which)]; }
    const plat::FontDescription& font(RDChartFont which) const { return fonts[static_cast<std::size_t>(which)]; }
    const KTString* findNamedValue(const KTString& key) const; // null when there is none

    void setType(RDChartSubtype); // and the kind that belongs to it
    void setBarSize(VXBarSize);
    void setBarWidthValue(std::int16_t);
    void setPieSize(VXPieSize);
    void setPieSizeValue(std::int16_t);
    void setMarkerSize(VXMarkerSize);
    void setMarkerSizeValue(std::int16_t);

    bool hasDataAxis() const;
    bool isThreeD() const { return kind == RDChartKind::riser3D || kind == RDChartKind::surface3D; }
    bool isPieLike() const { return kind == RDChartKind::pie || kind == RDChartKind::doughnut; }
    bool isMultiplePie() const;
    bool isSinglePie() const { return isPieLike() && !isMultiplePie(); }
    bool isBarOrLine() const { return kind == RDChartKind::bar || kind == RDChartKind::line; }

    // What a chart shows: values by levels of groups.
    enum class DataMode : std::uint8_t { grouped, forEachRecord, summarised };
    struct DataShape {
        std::size_t groupLevels = 0;
        std::size_t valueCount = 0;
        DataMode mode = DataMode::grouped;
    };
    bool fitsDataShape(DataShape) const; // a chart of this type can show it
    bool hasRoomFor(DataShape) const; // it can, or could with further fields
    std::size_t getFewestValues() const; // without which there is nothing to draw

    bool operator==(const RDChartOptions&) const = default;
};
