// Writes a chart's options into its graph, and reads them back.

#include "charts/DSChartInterface.h"

#include "ktlib/drawing/KTFontDesc.h"

namespace {

constexpr std::int32_t tenthsPerInch = 720; // of a point
// Longer faces are cut to this many characters, both in applyFont and in readFont.
constexpr std::size_t longestFace = 31;
constexpr int pieDepth = 30;
// Stands for a marker shape that the style can't name. readMarkers returns it and setMarkerShape
// ignores it, so a style that is read and applied again leaves such a shape in the graph as it
// was.
constexpr auto mixedShapes = static_cast<VXMarkerShape>(9);
constexpr int lastViewingAngle = 16;

// The objects that take a font of the style. The first one is read back.
struct FontRow {
    using Objects = std::array<ChartObject, 2>; // unused places are 0

    RDChartFont font;
    // A row that leaves out ofThreeD or ofPie uses these objects for those types too. An explicit
    // {} is different: it says that the type shows no such text, and getObjects then falls back.
    Objects ofAxisChart;
    Objects ofThreeD = ofAxisChart;
    Objects ofPie = ofAxisChart;

    // Only the graph stores the size of a font. So one that the type doesn't show is kept by the objects of another.
    const Objects& getObjects(ChartType type) const
    {
        // The first place decides whether the type shows the text. For a dataTitle on a pie, ofPie
        // is empty, so the font goes to yTitle3D and y2Title3D and is read back from yTitle3D.
        // This needs ofThreeD to be filled in every row.
        const Objects& shown = type.isPieOrFunnel() ? ofPie : type.isThreeD() ? ofThreeD : ofAxisChart;
        return shown.front() != ChartObject() ? shown : ofThreeD;
    }
};

std::span<const FontRow> getFontRows()
{
    using enum ChartObject;
    using F = RDChartFont;
    static constexpr FontRow rows[] = {
        {F::title, {title}},
        {F::subtitle, {subtitle}},
        {F::footnote, {footnote}},
        {F::legend, {legendText}},
        {F::groupTitle, {xTitle, groupTitle}, {groupTitle3D}, {pieLabel}},
        {F::dataTitle, {yTitle, y2Title}, {yTitle3D, y2Title3D}, {}},
        {F::seriesTitle, {}, {seriesTitle3D}, {}},
        {F::groupLabel, {groupLabel, xLabel}, {groupLabels3D}, {sliceLabel}},
        {F::dataLabel, {yLabel, y2Label}, {yLabels3D, y2Labels3D}, {}},
        {F::seriesLabel, {}, {seriesLabels3D}, {}},
    };
    return rows;
}

// The attributes of one value axis. A three-dimensional chart has only the first.
struct AxisRow {
    // Points to the member of the options that the row is for, so that applyAxes and readAxes can
    // run the same loop over either value axis.
    RDChartAxis RDChartOptions::*axis;
    ChartAttribute autoScale;
    ChartAttribute range;
    ChartAttribute grid;
    ChartAttribute format;
};
// Each of these holds three flags, one for the lines of each axis, at the chartAxis3D indexes.
// applyAxes gives all three walls the same flags.
constexpr ChartAttribute wallGrids[] = {
    ChartAttribute::floorGrid3D, ChartAttribute::leftWallGrid3D, ChartAttribute::rightWallGrid3D};

std::span<const AxisRow> getAxisRows(ChartType type)
{
    using enum ChartAttribute;
    static constexpr AxisRow flatAxes[] = {
        {&RDChartOptions::dataAxis, yAutoScale, yRange, yGrid, yFormat},
        {&RDChartOptions::data2Axis, y2AutoScale, y2Range, y2Grid, y2Format},
    };
    // Scaling and label format share their attributes with the flat chart; the range and the
    // divisions have their own. The second value axis has no row here, so applyAxes and readAxes
    // fill in its part by hand.
    static constexpr AxisRow threeDAxes[] = {{&RDChartOptions::dataAxis, yAutoScale, yRange3D, divisions3D, yFormat}};
    return type.isThreeD() ? std::span<const AxisRow>(threeDAxes) : flatAxes;
}

// By RDLegendPosition and by VXPieLegendLayout.
constexpr ChartLegendSide legendSides[] = {ChartLegendSide::right, ChartLegendSide::left, ChartLegendSide::bottom};
// The place in the table is the style's value, in both directions: applySizes indexes with it and
// readSizes takes it from the place found. Reordering the entries changes the meaning of stored
// styles.
constexpr ChartLegendValues legendLayouts[] = {
    ChartLegendValues::percent, ChartLegendValues::amount, ChartLegendValues::both, ChartLegendValues::none};

void setTitle(
    ChartGraph& graph, ChartObject title, const KTString& words, ChartGraph::Layer layer = ChartGraph::Layer::look)
{
    graph.setValue(ChartAttribute::titleWords, title, {{}, words}, layer);
}

// General has to be caught here, because chartNumberFormatCode turns it into vxNoDecimal, and the
// style could then no longer tell "as many decimals as needed" from "none".
VXNumberFormat readNumberFormat(const ChartValue& value)
{
    const ChartNumberFormat format = ChartNumberFormat::from(value);
    return format.kind == ChartNumberFormat::Kind::general ? neededDecimals : chartNumberFormatCode(format);
}

void applyDepth(ChartGraph& graph, const RDChartOptions& options)
{
    using enum ChartAttribute;
    using enum RDChartSubtype;
    constexpr RDChartSubtype deepOnes[] = {
        deepSideBySideBar, deepStackedBar, deepPercentBar, deepStackedArea, deepPercentArea, deepPie};
    // Depth can come from the flag or from the subtype; either is enough.
    const bool isDeep = options.hasDepthEffect || std::ranges::count(deepOnes, options.subtype) > 0;
    const ChartType type = graph.getType();
    // Written only when depth has to go on or off. A graph with a thickness of 50 keeps it if the
    // style wants depth too, instead of falling back to pieDepth. A funnel gets the thickness but
    // no tilt.
    if (type.isPieOrFunnel() && graph.isOn(pieThickness) != isDeep) {
        graph.set(pieThickness, isDeep ? pieDepth : 0);
        if (type.isPie())
            graph.set(pieTilt, isDeep ? pieDepth : 0);
    } else if (!type.isPieOrFunnel() && type.isAxisChart()) {
        graph.set(depthEffect, isDeep);
    }
}

void applySizes(ChartGraph& graph, const RDChartOptions& options)
{
    using enum ChartAttribute;
    const ChartType type = graph.getType();
    if (type.isAxisChart())
        graph.set(isVertical, options.direction);
    // The style holds the width of a bar, the graph the gap, and the two add up to 100: a width of
    // 70 is stored as a gap of 30, which readSizes turns back into 70.
    if (type.isAxisChart() && type.isRiser())
        graph.set(barGap, 100 - options.barWidthValue);
    // The size is shared between opposite sides and rounded down to whole numbers. A size of 40
    // gives four margins of 20, and readSizes doubles one of them to get 40; a size of 25 gives 12
    // and reads back as 24.
    if (const double margin = std::floor(options.pieSizeValue / 2.0); type.isPie())
        graph.setNumbers(pieMargins, {margin, margin, margin, margin});
    // The cast makes a negative layout a huge number, so one comparison rejects values on both
    // sides of the table. The graph then keeps its own layout.
    if (const auto layout = static_cast<std::size_t>(options.legendLayout);
        type.isPieOrFunnel() && layout < std::size(legendLayouts))
        graph.set(legendValues, legendLayouts[layout]);
    // An angle of 0 means that the style has chosen none, so the graph's angle stays.
    if (type.isThreeD() && options.viewingAngle != 0)
        graph.set(viewingAngle, options.viewingAngle);
}

void readSizes(const ChartGraph& graph, RDChartOptions& options)
{
    using enum ChartAttribute;
    const ChartType type = graph.getType();
    if (type.isAxisChart())
        options.direction = graph.getAs<VXGraphDirection>(isVertical);
    if (type.isAxisChart() && type.isRiser())
        options.setBarWidthValue(static_cast<std::int16_t>(100 - graph.getAs<std::int16_t>(barGap)));
    if (type.isPie()) {
        options.setPieSizeValue(static_cast<std::int16_t>(2 * graph.getAs<std::int16_t>(pieMargins)));
    }
    if (type.isPieOrFunnel()) {
        // A layout of the graph that isn't in the table, such as the legacy one, reads as none.
        const auto found = std::ranges::find(legendLayouts, graph.getAs<ChartLegendValues>(legendValues));
        options.legendLayout =
            found == std::end(legendLayouts) ? vxNoneLayout : static_cast<VXPieLegendLayout>(found - legendLayouts);
    }
    if (type.isThreeD())
        options.viewingAngle = static_cast<VXViewingAngle>(std::min(graph.getAs(viewingAngle), lastViewingAngle));
}

void readMarkers(const ChartGraph& graph, RDChartOptions& options)
{
    using enum ChartAttribute;
    using enum ChartMarkerShape;
    const bool isThreeD = graph.getType().isThreeD();
    // One marker, the one with both indexes 0, speaks for the whole chart. Series that differ from
    // it don't show in the style.
    const auto shape = isThreeD ? graph.getAs<ChartMarkerShape>(markerShape3D, {ChartObject::marker3D, 0, 0})
                                : graph.getAs<ChartMarkerShape>(markerShape, {ChartObject::marker, 0, 0});
    const bool isKnown =
        shape == none || shape == rectangle || shape == circle || shape == diamond || shape == triangle;
    // The known shapes have the same numbers in both enumerations, so a cast is enough here, and
    // setMarkerShape writes the number back as it is.
    options.markerShape = isKnown ? static_cast<VXMarkerShape>(shape) : mixedShapes;
    options.setMarkerSizeValue(graph.getAs<std::int16_t>(isThreeD ? markerSize3D : markerSize));
}

void applyDataLabels(ChartGraph& graph, const RDChartOptions& options)
{
    using enum ChartAttribute;
    using enum RDDataLabels;
    // Returns before the format is written too, so the graph keeps its labels entirely.
    if (options.dataLabels == unchanged)
        return;
    const ChartType type = graph.getType();
    const bool hasValue = options.dataLabels == value || options.dataLabels == labelAndValue;
    int parts = options.dataLabels == label || options.dataLabels == labelAndValue ? chartLabelPart::name : 0;
    // The format is written also while no value is shown, so that the graph always says what the style says.
    const ChartNumberFormat format =
        makeChartNumberFormat(options.dataLabelFormat).value_or(ChartNumberFormat::from(graph.get(dataLabelFormat)));
    // A code without a row in the format table has left the graph's own format in place here, so a
    // custom format survives.
    graph.setValue(dataLabelFormat, {}, format.toValue());
    // A bubble shows its size along with its value, and this replaces the name: labelAndValue
    // becomes value and bubbleSize, which readDataLabels reports as value. For other types the
    // value joins the name.
    if (hasValue)
        parts = type.isBubble() ? chartLabelPart::value | chartLabelPart::bubbleSize : parts | chartLabelPart::value;

    if (type.isPieOrFunnel()) {
        // A percent format on a slice asks for its share of the pie, so the asShare bit goes with
        // it. Without a shown value neither the bit nor the slice's format is set.
        const bool isShare = hasValue && format.kind == ChartNumberFormat::Kind::percent;
        if (hasValue)
            graph.setValue(sliceLabelFormat, {}, format.toValue());
        graph.set(sliceLabelParts, parts | (isShare ? chartLabelPart::asShare : 0), ChartObject::sliceLabel);
    } else {
        // The outside bit is set whatever the style says, even for no labels; showDataLabels is
        // what hides them. readDataLabels therefore tests that switch first and masks the bit out.
        // Slices have no such switch, so for them 0 parts means none.
        graph.set(dataLabelParts, parts | chartLabelPart::outside, ChartObject::any);
        graph.set(showDataLabels, options.dataLabels != none, ChartObject::any);
    }
}

void applyAxes(ChartGraph& graph, const RDChartOptions& options)
{
    const ChartType type = graph.getType();
    for (const AxisRow& row : getAxisRows(type)) {
        const RDChartAxis& axis = options.*row.axis;
        const bool hasMajor = axis.gridlines == vxMajorGridlines || axis.gridlines == vxMajorAndMinorGridlines;
        const bool hasMinor = axis.gridlines == vxMinorGridlines || axis.gridlines == vxMajorAndMinorGridlines;
        // The four numbers stand in the order of the chartGrid indexes by which readAxes takes
        // them out again.
        graph.setNumbers(row.grid,
            {1.0 * static_cast<int>(axis.divisionMethod), 1.0 * axis.divisionCount, 1.0 * hasMajor, 1.0 * hasMinor});
        graph.set(row.autoScale, axis.autoScale);
        // Has to be read before the next statement overwrites the range, since the choice of
        // format below depends on what the graph had until now.
        const bool wasFixed = graph.get(row.range).integer(chartRange::isFixed) != 0;
        graph.setNumbers(row.range, {1.0 * !axis.autoRange, axis.maximum, axis.minimum});
        std::optional<ChartNumberFormat> format = makeChartNumberFormat(axis.numberFormat);
        // Without a concrete format the graph's own one stays, whatever the range.
        if (!format || axis.numberFormat == neededDecimals)
            continue;
        if (axis.autoRange) { // the chosen format goes with the fixed range
            // Takes back a format that came with a fixed range. Say the graph has a fixed range
            // and the style's one-decimal format; when the same style turns to an automatic range,
            // both tests pass and the format becomes general. Had the range been automatic before,
            // or the format another one, it would be the graph's own and would stay.
            if (!wasFixed || graph.get(row.format) != format->toValue())
                continue;
            format = ChartNumberFormat();
        }
        graph.setValue(row.format, {}, format->toValue());
        // The row of a three-dimensional chart covers one axis, so the second one's format is kept
        // in step here.
        if (type.isThreeD())
            graph.setValue(ChartAttribute::y2Format, {}, format->toValue());
    }
    for (const ChartAttribute wall : type.isThreeD() ? wallGrids : std::span<const ChartAttribute>()) {
        graph.setNumbers(wall,
            {1.0 * (options.groupGridlines != vxNoGridlines), 1.0 * (options.dataAxis.gridlines != vxNoGridlines),
                1.0 * (options.seriesAxis.gridlines != vxNoGridlines)});
    }
}

void readAxes(const ChartGraph& graph, RDChartOptions& options)
{
    const bool isThreeD = graph.getType().isThreeD();
    for (const AxisRow& row : getAxisRows(graph.getType())) {
        RDChartAxis& axis = options.*row.axis;
        // Flags and counts are taken as integers, but the limits of the range straight from the
        // numbers, so that they keep their fractions.
        const ChartValue& range = graph.get(row.range);
        const ChartValue& grid = graph.get(row.grid);
        axis.autoRange = !range.integer(chartRange::isFixed);
        axis.maximum = range.numbers[chartRange::maximum];
        axis.minimum = range.numbers[chartRange::minimum];
        axis.numberFormat = readNumberFormat(graph.get(row.format));
        axis.divisionMethod = static_cast<VXDivisionMethod>(grid.integer(chartGrid::isManual));
        // A graph without divisions gives 0, which is raised to 1 so that the style has a usable
        // count.
        axis.divisionCount = static_cast<std::uint32_t>(std::max(1, grid.integer(chartGrid::divisions)));
        // The two codes are joined as bits, so major and minor together must equal
        // vxMajorAndMinorGridlines, the value that applyAxes tests for.
        axis.gridlines = static_cast<VXGridlineType>((grid.integer(chartGrid::major) ? vxMajorGridlines : vxNoGridlines)
            | (grid.integer(chartGrid::minor) ? vxMinorGridlines : vxNoGridlines));
    }
    const auto readWalls = [&](std::size_t axis) {
        // One wall with lines along the axis is enough. The walls don't tell major from minor
        // lines, so a style with vxMajorGridlines comes back from a three-dimensional chart as
        // vxMajorAndMinorGridlines. On other charts the result is no gridlines.
        const bool hasLines =
            std::ranges::any_of(wallGrids, [&](ChartAttribute wall) { return graph.get(wall).integer(axis) != 0; });
        return isThreeD && hasLines ? vxMajorAndMinorGridlines : vxNoGridlines;
    };
    options.groupGridlines = readWalls(chartAxis3D::group);
    options.seriesAxis.gridlines = readWalls(chartAxis3D::series);
    // Must follow the loop: the walls replace the gridlines that it took from divisions3D, and the
    // second axis copies the divisions that it has just read into the first.
    if (isThreeD) {
        options.dataAxis.gridlines = readWalls(chartAxis3D::value);
        options.data2Axis.divisionMethod = options.dataAxis.divisionMethod;
        options.data2Axis.divisionCount = options.dataAxis.divisionCount;
    }
}

// A title that differs from what the style last gave to the graph was typed there.
void readTitles(const ChartGraph& graph, RDChartOptions& options, DSChartSource* source)
{
    const auto take = [&](RDChartTitle which, const KTString& words) {
        // When the words agree, the whole entry stays, including its second member. Only other
        // words replace it, with that member false.
        if (RDChartOptions::Title& title = options.title(which); title.text != words)
            title = {words, false};
    };
    // Looks at the look layer alone, so a subtitle that setRunTimeTitles put into the data layer
    // isn't taken for one of the style.
    const auto wordsOf = [&](ChartObject title) { return graph.getLook(ChartAttribute::titleWords, title).text; };
    take(RDChartTitle::title, wordsOf(ChartObject::title));
    // A subtitle equal to the one the source supplies comes from the data, so the style keeps its
    // own. Without a source there is nothing to compare with, and the graph's words are taken.
    if (!source || graph.getText(ChartObject::subtitle) != source->getSubtitle())
        take(RDChartTitle::subtitle, wordsOf(ChartObject::subtitle));
    take(RDChartTitle::footnote, wordsOf(ChartObject::footnote));
    take(RDChartTitle::groupAxis, wordsOf(ChartObject::groupTitle));
    // Asks the options, whose kind and subtype readStyle has already taken from the graph; this
    // call must not move ahead of that.
    if (options.hasDataAxis() || options.isThreeD())
        take(RDChartTitle::dataAxis, wordsOf(ChartObject::yTitle));
    const bool hasSecondAxis = graph.getType().isAxisChart() && graph.getType().hasSecondAxis();
    // One title of the style serves two uses, as in setStyleTitles: the series axis of a
    // three-dimensional chart, or the second value axis of a flat one. Where neither exists, it is
    // emptied.
    take(RDChartTitle::seriesAxis,
        options.isThreeD()  ? wordsOf(ChartObject::seriesTitle)
            : hasSecondAxis ? wordsOf(ChartObject::y2Title)
                            : KTString());
}

ChartAttribute getColourAttribute(ChartElement element)
{
    using enum ChartAttribute;
    if (DSChartInterface::isTextElement(element))
        return textColour;
    return element.object == ChartObject::line ? lineColour : fillColour;
}

} // namespace

// The type comes first, since it decides which of the later steps apply.
void DSChartInterface::applyStyle(const RDChartOptions& options)
{
    ChartGraph& graph = getGraph();
    setChartType(options.kind, options.subtype);
    // Read after setChartType, so the steps below go by the new type. If the kind and subtype
    // didn't fit together, the graph kept its old type, and they go by that one.
    const ChartType type = graph.getType();
    // With fromGraph the graph's own type rules, so its depth is left alone as well.
    if (options.kind != RDChartKind::fromGraph)
        applyDepth(graph, options);
    graph.set(ChartAttribute::graphOption, options.graphOption);
    applyStyleFonts(options);
    setStyleTitles(options);
    setLegendShown(options.showLegend && !type.isThreeD() && !type.is(ChartType::histogram));
    // The custom position lies past the end of the table and leaves the graph's side as it is.
    if (const auto position = static_cast<std::size_t>(options.legendPosition); position < std::size(legendSides))
        graph.set(ChartAttribute::legendSide, legendSides[position]);
    applySizes(graph, options);
    setMarkerSize(options.markerSizeValue);
    setMarkerShape(options.markerShape);
    applyDataLabels(graph, options);
    if (!type.isPieOrFunnel())
        applyAxes(graph, options);
}

void DSChartInterface::readStyle(RDChartOptions& options) const
{
    using enum ChartAttribute;
    const ChartGraph& graph = getGraph();
    const ChartType type = graph.getType();
    auto [kind, subtype] = getChartType();
    // Must run before options.subtype is overwritten, since isSinglePie asks about the style as it
    // was. A single pie that the graph holds as a multiple one stays single, and the tilt tells
    // whether it is the deep one.
    if (options.isSinglePie() && subtype == RDChartSubtype::multiplePie)
        subtype = graph.getAs(pieTilt) > 0 ? RDChartSubtype::deepPie : RDChartSubtype::pie;
    if (options.isSinglePie() && subtype == RDChartSubtype::multipleDoughnut)
        subtype = RDChartSubtype::doughnut;
    options.kind = kind;
    options.subtype = subtype;

    options.graphOption = graph.getAs<std::int16_t>(graphOption);
    readStyleFonts(options);
    options.showLegend = graph.isOn(showLegend);
    // A side that isn't in the table gives the position after it, which is the custom one.
    options.legendPosition = static_cast<RDLegendPosition>(
        std::ranges::find(legendSides, graph.getAs<ChartLegendSide>(legendSide)) - legendSides);
    readMarkers(graph, options);
    readTitles(graph, options, m_source);
    readSizes(graph, options);
    const DataLabels labels = readDataLabels();
    options.dataLabels = labels.shown;
    options.dataLabelFormat = labels.format;
    if (!type.isPieOrFunnel())
        readAxes(graph, options);
    // A three-dimensional chart leaves the style's flag as it was, since applyDepth writes none
    // for it.
    if (!type.isThreeD())
        options.hasDepthEffect = graph.isOn(type.isPieOrFunnel() ? pieThickness : depthEffect);
}

DSChartInterface::DataLabels DSChartInterface::readDataLabels() const
{
    using enum ChartAttribute;
    using namespace chartLabelPart;
    const ChartGraph& graph = getGraph();
    int parts = 0;
    if (graph.getType().isPieOrFunnel())
        parts = graph.getAs(sliceLabelParts, ChartObject::sliceLabel);
    else if (graph.isOn(showDataLabels))
        parts = graph.getAs(dataLabelParts, {ChartObject::series, 0});
    // Drops the bits that applyDataLabels adds for its own use, outside and asShare, so that plain
    // comparisons work below.
    parts &= value | name | bubbleSize;

    // Starts with none, which stays for 0 and for mixtures that the style can't name, such as a
    // name with a bubble size. Value and bubbleSize together count as value.
    DataLabels labels {RDDataLabels::none, readNumberFormat(graph.get(dataLabelFormat))};
    if (parts == value || parts == (value | bubbleSize))
        labels.shown = RDDataLabels::value;
    else if (parts == name)
        labels.shown = RDDataLabels::label;
    else if (parts == (value | name))
        labels.shown = RDDataLabels::labelAndValue;
    return labels;
}

void DSChartInterface::readUnchosenFormats(RDChartOptions& options) const
{
    using enum ChartAttribute;
    const auto read = [&](VXNumberFormat& format, ChartAttribute attribute) {
        // Changes vxNoDecimal to neededDecimals only if the graph's format is general. A graph
        // with a fixed format of 0 decimals reads as vxNoDecimal, so that choice stays, as does
        // any other format of the style.
        if (format == vxNoDecimal && readNumberFormat(getGraph().get(attribute)) == neededDecimals)
            format = neededDecimals;
    };
    read(options.dataLabelFormat, dataLabelFormat);
    read(options.dataAxis.numberFormat, yFormat);
    read(options.data2Axis.numberFormat, y2Format);
    if (options.seriesAxis.numberFormat == vxNoDecimal) // it has no labels of its own
        options.seriesAxis.numberFormat = neededDecimals;
}

// --- Fonts

void DSChartInterface::applyFont(ChartObject object, const plat::FontDescription& font)
{
    using enum ChartAttribute;
    using namespace chartFontStyle;
    // Sizes in the graph are tenths of a point, which are two twips each: a height of 240 is
    // stored as 120, or 12 points. A height of -16 pixels gives the same at 96 pixels an inch: 720
    // * 16 / 96 = 120.
    ChartGraph& graph = getGraph();
    // A character set of 0 counts as not chosen.
    const std::uint8_t characterSet = font.characterSet ? font.characterSet : plat::defaultCharacterSet;
    graph.setValue(
        fontFace, object, {{1.0 * font.pitchAndFamily, 1.0 * characterSet}, font.face.substr(0, longestFace)});
    // The style is a set of bits. Bold is set for exactly boldWeight, so any other weight comes
    // back from readFont as normal.
    graph.set(fontStyle,
        (font.weight == KTFontDesc::boldWeight ? bold : 0) | (font.italic ? italic : 0)
            | (font.underline ? underline : 0) | (font.strikeOut ? strikeOut : 0),
        object);
    // A negative height is in pixels of the screen, any other in twips.
    graph.set(fontSize,
        font.height < 0 ? plat::mulDiv(-tenthsPerInch, font.height, KTFontDesc::screenDpi) : font.height / 2, object);
}

plat::FontDescription DSChartInterface::readFont(ChartObject object) const
{
    using enum ChartAttribute;
    using namespace chartFontStyle;
    const ChartGraph& graph = getGraph();
    const ChartValue& face = graph.get(fontFace, object);
    const int style = graph.getAs(fontStyle, object);
    // The height is always returned in pixels, hence negative, even if applyFont was given twips:
    // 120 at 96 pixels an inch gives -16. A size of 0 becomes -1, so the height is never 0.
    return {.height = -std::max(1, plat::mulDiv(graph.getAs(fontSize, object), KTFontDesc::screenDpi, tenthsPerInch)),
        .weight = style & bold ? KTFontDesc::boldWeight : KTFontDesc::normalWeight,
        .italic = (style & italic) != 0,
        .underline = (style & underline) != 0,
        .strikeOut = (style & strikeOut) != 0,
        .characterSet = static_cast<std::uint8_t>(face.integer(1)),
        .pitchAndFamily = static_cast<std::uint8_t>(face.integer(0)),
        .face = face.text.string().substr(0, longestFace)};
}

void DSChartInterface::applyStyleFonts(const RDChartOptions& options)
{
    using enum ChartObject;
    ChartGraph& graph = getGraph();
    auto getFace = [&](ChartObject object) -> const ChartValue& { return graph.get(ChartAttribute::fontFace, object); };
    // No option sets the letters of these, so they follow their neighbours unless the graph sets them apart.
    constexpr std::pair<ChartObject, ChartObject> followers[] = {
        {ringTotal, sliceLabel}, {dataLabel, yLabel}, {dataLabel3D, yLabels3D}};
    std::array<bool, std::size(followers)> follows {};
    // Has to run before the loop below changes the faces. If ringTotal and sliceLabel both have
    // face A and the style brings B, ringTotal gets B afterwards; if ringTotal had C, it keeps C.
    // Only the face follows, not the size or the bold and italic bits.
    std::ranges::transform(followers, follows.begin(),
        [&](const auto& pair) { return getFace(pair.first).text == getFace(pair.second).text; });

    for (const FontRow& row : getFontRows()) {
        for (const ChartObject object : row.getObjects(graph.getType())) {
            if (object != ChartObject())
                applyFont(object, options.font(row.font));
        }
    }
    for (std::size_t i = 0; i < follows.size(); ++i) {
        if (follows[i])
            graph.setValue(ChartAttribute::fontFace, followers[i].first, getFace(followers[i].second));
    }
}

void DSChartInterface::readStyleFonts(RDChartOptions& options) const
{
    for (const FontRow& row : getFontRows()) {
        // applyFont gave the same font to both objects of a row, so the first is enough. A change
        // made to the second alone isn't seen.
        if (const ChartObject object = row.getObjects(getGraph().getType()).front(); object != ChartObject())
            options.font(row.font) = readFont(object);
    }
}

// --- Titles

void DSChartInterface::setStyleTitles(const RDChartOptions& options)
{
    ChartGraph& graph = getGraph();
    const ChartType type = graph.getType();
    const KTString& ofValues = options.title(RDChartTitle::dataAxis).text;
    const KTString& ofSeries = options.title(RDChartTitle::seriesAxis).text;
    setTitle(graph, ChartObject::title, options.title(RDChartTitle::title).text);
    setTitle(graph, ChartObject::subtitle, options.title(RDChartTitle::subtitle).text);
    setTitle(graph, ChartObject::footnote, options.title(RDChartTitle::footnote).text);
    setTitle(graph, ChartObject::groupTitle, options.title(RDChartTitle::groupAxis).text);
    if (type.isPieOrFunnel())
        return;
    setTitle(graph, ChartObject::yTitle, ofValues);
    // Written also when there is no second axis, as an empty title, so that words from an earlier
    // type don't linger. In a three-dimensional chart both value axes carry the same title.
    setTitle(graph, ChartObject::y2Title, type.isThreeD() ? ofValues : type.hasSecondAxis() ? ofSeries : KTString());
    if (type.isThreeD())
        setTitle(graph, ChartObject::seriesTitle, ofSeries);
}

// The subtitle names the group that the chart is printed in, so it belongs to the data.
void DSChartInterface::setRunTimeTitles(const RDChartOptions& options)
{
    using enum ChartAttribute;
    setStyleTitles(options);
    // Goes into the data layer after the style's subtitle went into the look layer, so the style's
    // words aren't lost. Needs a source: m_source is used here without a test, unlike in
    // readTitles.
    setTitle(getGraph(), ChartObject::subtitle, m_source->getSubtitle(), ChartGraph::Layer::data);
    for (const ChartAttribute isShown : {showTitle, showSubtitle, showFootnote, showGroupTitle, showGroupTitle3D,
             showYTitle, showYTitle3D, showY2Title, showSeriesTitle3D})
        getGraph().set(isShown, true);
}

// --- Single attributes

void DSChartInterface::setMarkerSize(std::int16_t size)
{
    using enum ChartAttribute;
    ChartGraph& graph = getGraph();
    // A flat chart also gets the size for all markers, a three-dimensional one just its own
    // attribute.
    graph.set(graph.getType().isThreeD() ? markerSize3D : markerSize, size);
    if (!graph.getType().isThreeD())
        graph.set(allMarkerSizes, size);
}

void DSChartInterface::setMarkerShape(VXMarkerShape shape)
{
    using enum ChartAttribute;
    if (shape == mixedShapes)
        return;
    ChartGraph& graph = getGraph();
    const bool isThreeD = graph.getType().isThreeD();
    const ChartAttribute attribute = isThreeD ? markerShape3D : markerShape;
    const ChartObject object = isThreeD ? ChartObject::marker3D : ChartObject::marker;
    // The shape is set for all series at once, so that it also holds for those of later data.
    graph.erase(attribute, object);
    graph.set(attribute, shape, object);
    if (!isThreeD)
        graph.set(allMarkerShapes, shape);
}

void DSChartInterface::setLegendShown(bool isShown) { getGraph().set(ChartAttribute::showLegend, isShown); }

void DSChartInterface::adjustLegendLayout()
{
    using enum ChartAttribute;
    const auto values = getGraph().getAs<ChartLegendValues>(legendValues);
    // Turns fitting on for the legacy and the none layout. The percent, amount and both layouts
    // keep the flag they have.
    if (values == ChartLegendValues::legacy || (values == ChartLegendValues::none && !getGraph().isOn(legendFitted)))
        getGraph().set(legendFitted, true);
}

std::int16_t DSChartInterface::getEngineValue() const
{
    return getGraph().getAs<std::int16_t>(ChartAttribute::engineValue);
}

// --- Colours

bool DSChartInterface::isTextElement(ChartElement element)
{
    using enum ChartObject;
    constexpr ChartObject texts[] = {footnote, subtitle, title, legendText, dataLabel, groupLabel, groupTitle,
        seriesLabel, seriesTitle, xLabel, xTitle, yLabel, yTitle, y2Label, y2Title, sliceLabel, pieLabel, ringTotal};
    // Relies on the order of ChartObject: everything from groupLabels3D on counts as text except
    // marker3D. An object added after it that isn't text needs an exception here too, or its
    // colour goes to the wrong attribute.
    return std::ranges::count(texts, element.object) > 0
        || (element.object >= groupLabels3D && element.object != marker3D);
}

void DSChartInterface::setElementColour(ChartElement element, plat::Colour colour, ChartGraph::Layer layer)
{
    getGraph().setColour(getColourAttribute(element), element, colour, layer);
}

plat::Colour DSChartInterface::getElementColour(ChartElement element) const
{
    using enum ChartAttribute;
    const ChartGraph& graph = getGraph();
    const ChartAttribute attribute = getColourAttribute(element);
    const bool coloursGroups = graph.getAs<ChartColourBy>(colourBy) == ChartColourBy::group;
    const int index = coloursGroups ? element.group : element.series;
    // Text, an element without an index, and one with a colour of its own are answered directly.
    // For the rest the palette is used in a circle, so the index equal to paletteSize gets entry 0
    // again.
    if (attribute == textColour || index < 0 || graph.find(attribute, element))
        return graph.getColour(attribute, element);
    // Data without a colour of its own has that of the palette.
    return graph.getColour(fillColour, ChartElement::paletteEntry(index % ChartGraph::paletteSize));
}
