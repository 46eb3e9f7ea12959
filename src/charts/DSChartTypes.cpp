// Chart types, templates, the palette and number formats.

#include "charts/DSChartInterface.h"

#include "ktlib/drawing/FontManager.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "values/RDDefaultFieldFormats.h"

namespace {

// Tells apart the subtypes that have the same type in the engine.
enum class TypeVariant : std::uint8_t { plain, deep, openClose, marked, numeric, dates, unknown };

// Links a subtype of the style to the engine's type. The same table serves setChartType, which
// searches by subtype, and getChartType, which searches by type and variant.
struct TypeRow {
    RDChartSubtype subtype;
    ChartType type;
    TypeVariant variant = TypeVariant::plain;

    // Subtypes are numbered in tens by their kind, so the division drops the last digit: a subtype
    // with the number 42 belongs to kind 4. A new subtype has to be numbered within the ten of its
    // kind.
    RDChartKind getKind() const { return static_cast<RDChartKind>(static_cast<std::int32_t>(subtype) / 10); }
};

std::span<const TypeRow> getTypeRows()
{
    using enum RDChartSubtype;
    using F = ChartFamily;
    using T = ChartType;
    using V = TypeVariant;
    // Rows with the same type must differ in their variant, or getChartType can't reach the later
    // one, since it returns the first match.
    static constexpr TypeRow rows[] = {
        {sideBySideBar, {F::bar, T::sideBySide}},
        {stackedBar, {F::bar, T::stacked}},
        {percentBar, {F::bar, T::percent}},
        {deepSideBySideBar, {F::bar, T::sideBySide}, V::deep},
        {deepStackedBar, {F::bar, T::stacked}, V::deep},
        {deepPercentBar, {F::bar, T::percent}, V::deep},
        {line, {F::line, T::absolute}},
        {stackedLine, {F::line, T::stacked}},
        {percentLine, {F::line, T::percent}},
        {markedLine, {F::line, T::absolute}, V::marked},
        {markedStackedLine, {F::line, T::stacked}, V::marked},
        {markedPercentLine, {F::line, T::percent}, V::marked},
        {stackedArea, {F::area, T::stacked}},
        {percentArea, {F::area, T::percent}},
        {deepStackedArea, {F::area, T::stacked}, V::deep},
        {deepPercentArea, {F::area, T::percent}, V::deep},
        {pie, {F::pie, T::pie}},
        {deepPie, {F::pie, T::pie}, V::deep},
        {multiplePie, {F::pie, T::pies}},
        {proportionalPie, {F::pie, T::proportionalPies}},
        {doughnut, {F::pie, T::ring}},
        {multipleDoughnut, {F::pie, T::rings}},
        {proportionalDoughnut, {F::pie, T::proportionalRings}},
        {riser, {F::threeD, T::boxes}},
        {pyramid, {F::threeD, T::pyramids}},
        {octagon, {F::threeD, T::octagons}},
        {cutCorners, {F::threeD, T::cutCorners}},
        {surface, {F::threeD, T::surface}},
        {surfaceWithSides, {F::threeD, T::surfaceWithSides}},
        {honeycomb, {F::threeD, T::honeycomb}},
        {scatter, {F::special, T::scatter}},
        {radar, {F::special, T::radar}},
        {stackedRadar, {F::special, T::stackedRadar}},
        {bubble, {F::special, T::bubble}},
        {highLow, {F::special, T::stock}},
        {highLowOpenClose, {F::special, T::stock}, V::openClose},
        {numericBar, {F::bar, T::absolute}, V::numeric},
        {numericLine, {F::line, T::absolute}, V::numeric},
        {numericArea, {F::area, T::absolute}, V::numeric},
        {dateBar, {F::bar, T::absolute}, V::dates},
        {dateLine, {F::line, T::absolute}, V::dates},
        {dateArea, {F::area, T::absolute}, V::dates},
        {dial, {F::special, T::dial}},
        {dateBars, {F::special, T::dateBars}},
        {funnel, {F::special, T::funnel}},
        {histogram, {F::special, T::histogram}},
    };
    return rows;
}

TypeVariant readVariant(const ChartGraph& graph)
{
    using enum ChartAttribute;
    const ChartType type = graph.getType();
    // Dates are tested before numbers, because setChartType sets both flags for a date subtype of
    // the numericAxis kind. Both come before depth, so a numeric chart with a depth effect remains
    // numeric.
    if (graph.get(xAxisKind).integer(chartXAxis::isDate))
        return TypeVariant::dates;
    if (graph.get(xAxisKind).integer(chartXAxis::isNumeric))
        return TypeVariant::numeric;
    if (type.isAxisChart() && graph.isOn(depthEffect))
        return TypeVariant::deep;
    // Reverses the count that setChartType stores: 3 for openClose, 1 for a plain high-low chart.
    // A 4 is accepted as openClose too. Other counts give unknown, which no row has, so
    // getChartType ends up with guessKind.
    if (graph.isOn(hasExtraValues)) {
        const int count = graph.getAs(extraValues);
        return count == 3 || count == 4 ? TypeVariant::openClose
            : count == 1                ? TypeVariant::plain
                                        : TypeVariant::unknown;
    }
    // Any marker setting except lineOnly counts as marked, but only in the line family.
    const bool isMarked =
        type.family == ChartFamily::line && graph.getAs<ChartMarkers>(markers) != ChartMarkers::lineOnly;
    return isMarked ? TypeVariant::marked : TypeVariant::plain;
}

// Returns the kind of an engine type that has no subtype.
RDChartKind guessKind(ChartType type)
{
    using enum RDChartKind;
    if (type.isThreeD())
        return riser3D;
    if (type.isFlat())
        return type.family == ChartFamily::area ? area : type.family == ChartFamily::bar ? bar : line;
    if (type.hasPoints())
        return type.isBubble() ? bubble : scatter;
    if (type.is(ChartType::stock) || type.is(ChartType::dualStock))
        return stock;
    // With fromGraph as the answer, setChartType and applyDefaultOrientation later leave the
    // graph's type and layout alone.
    return type.is(ChartType::dualRadar) || type.is(ChartType::dualStackedRadar) ? radar : fromGraph;
}

std::string chooseTemplate(RDChartKind kind, VXGraphColor colour)
{
    using enum RDChartKind;
    constexpr std::pair<RDChartKind, std::string_view> subjects[] = {{bar, "Bar"}, {area, "Bar"}, {numericAxis, "Bar"},
        {dateBars, "Bar"}, {line, "Line"}, {pie, "Pie"}, {doughnut, "Pie"}, {dial, "Pie"}, {riser3D, "ThreeD"},
        {surface3D, "ThreeD"}, {scatter, "Scatter"}, {bubble, "Scatter"}, {radar, "Radar"}, {stock, "Stock"},
        {funnel, "Funnel"}};
    const bool isColoured = colour != vxBlackAndWhiteGraph;
    // A coloured line chart shares the template of the bars: line gives "DefaultBarChart" in
    // colour but "BlackAndWhiteLineChart" without. A kind that isn't listed gets "DefaultChart" in
    // either case.
    const auto found =
        std::ranges::find(subjects, kind == line && isColoured ? bar : kind, [](auto row) { return row.first; });
    if (found == std::end(subjects))
        return "DefaultChart";
    return (isColoured ? "Default" : "BlackAndWhite") + std::string(found->second) + "Chart";
}

void applySubtypeDefaults(ChartGraph& graph, RDChartSubtype subtype)
{
    using enum ChartAttribute;
    using enum RDChartSubtype;
    constexpr int depth = 30;
    // Relies on the order of the pie types: those numbered after ring hold several pies or rings.
    const bool hasSeveral = graph.getType().isPie() && graph.getType().minor > ChartType::ring;
    if (hasSeveral) {
        graph.set(showPieLabels, true);
        graph.set(piesPerRow, 3);
    }
    if (graph.getType().isPie()) {
        // Only the plain pie is flat. Doughnuts and multiple pies get the depth as well as
        // deepPie.
        graph.set(pieTilt, subtype == pie ? 0 : depth);
        graph.set(pieThickness, subtype == pie ? 0 : depth);
    }
    // These ranges rely on the order of the subtypes: the numeric ones come first, then the date
    // ones, with dateArea last.
    if (subtype >= numericBar && subtype <= dateArea)
        graph.set(xFromZero, false);
    if (subtype >= dateBar && subtype <= dateArea)
        graph.setValue(xFormat, {}, makeDefaultDateAxisFormat().toValue());
    if (subtype == dateBars)
        graph.setValue(yFormat, {}, makeDefaultDateAxisFormat().toValue());
}

void applyDefaultFace(ChartGraph& graph)
{
    using enum ChartObject;
    FontManager fonts;
    const KTFontDesc& font = findNewObjectFont(fonts, RDNewObjectFont::chart)->getFontDesc();
    // A character set below the default is raised to it, so a 0 isn't stored, as in applyFont.
    // Title, subtitle, footnote and legend aren't in the list below and keep the face of the
    // template.
    const ChartValue face {
        {1.0 * font.pitchAndFamily, 1.0 * std::max(font.characterSet, plat::defaultCharacterSet)}, font.face};
    for (const ChartObject object : {pieLabel, sliceLabel, ringTotal, marker, xLabel, groupTitle, seriesTitle, yLabel,
             yTitle, y2Label, y2Title, dataLabel3D, dataLabel, seriesText3D, groupLabels3D})
        graph.setValue(ChartAttribute::fontFace, object, face);
}

// Links a format code of the style to the parts of the engine's format. The scale and the suffix
// belong together, as 1e3 with K.
struct FormatRow {
    VXNumberFormat code;
    ChartNumberFormat::Kind kind;
    std::int32_t decimals;
    double scale = 1;
    std::u16string_view suffix = {};
};

std::span<const FormatRow> getFormatRows()
{
    using enum ChartNumberFormat::Kind;
    // Searched both ways, so no two rows may share a code, nor the same kind, decimals and scale.
    // chartNumberFormatCode doesn't compare the suffix, so rows that differ in nothing else would
    // be mixed up.
    static constexpr FormatRow rows[] = {
        {vxNoDecimal, fixed, 0},
        {vxOneDecimal, fixed, 1},
        {vxTwoDecimal, fixed, 2},
        {vxCurrencyNoDecimal, currency, 0},
        {vxCurrencyTwoDecimal, currency, 2},
        {vxPercentNoDecimal, percent, 0},
        {vxPercentOneDecimal, percent, 1},
        {vxPercentTwoDecimal, percent, 2},
        {vxThousandsNoDecimal, fixed, 0, 1e3, u"K"},
        {vxMillionsNoDecimal, fixed, 0, 1e6, u"M"},
        {vxCurrencyThousands, currency, 0, 1e3, u"K"},
        {vxCurrencyMillions, currency, 0, 1e6, u"M"},
    };
    return rows;
}

} // namespace

bool DSChartInterface::setChartType(RDChartKind kind, RDChartSubtype subtype)
{
    using enum ChartAttribute;
    if (kind == RDChartKind::fromGraph)
        return true;
    ChartGraph& graph = getGraph();
    // The table is one static array, so iterators from separate calls of getTypeRows can be
    // compared and stay valid.
    const auto row = std::ranges::find(getTypeRows(), subtype, &TypeRow::subtype);
    // The subtype must also belong to the given kind; a pie subtype with the bar kind is refused
    // and the type stays as it was.
    const bool exists = row != getTypeRows().end() && row->getKind() == kind;
    // Done before the check below, so a line chart whose subtype isn't found loses its markers
    // even though the call returns false.
    if (kind == RDChartKind::line)
        graph.set(markers,
            exists && row->variant == TypeVariant::marked ? ChartMarkers::lineAndMarkers : ChartMarkers::lineOnly);
    if (!exists)
        return false;

    const ChartType type = row->type;
    const bool hasPairs = type.isScatter() || type.is(ChartType::dateBars) || type.is(ChartType::stock);
    // The number of values that a point needs beyond the first: 3 for openClose, 2 for a bubble, 1
    // for scatter, date bars and plain high-low, else 0. The bubble is tested before hasPairs, and
    // readVariant relies on the 3 and the 1.
    const int extra = row->variant == TypeVariant::openClose ? 3 : type.isBubble() ? 2 : hasPairs ? 1 : 0;
    const bool hasDates = row->variant == TypeVariant::dates || kind == RDChartKind::dateBars;
    graph.setType(type);
    // The date flag comes first and the numeric flag second, the places that readVariant reads as
    // isDate and isNumeric.
    graph.setNumbers(xAxisKind, {1.0 * hasDates, 1.0 * (kind == RDChartKind::numericAxis)});
    graph.set(extraValues, extra);
    graph.set(hasExtraValues, extra > 0);
    return true;
}

DSChartType DSChartInterface::getChartType() const
{
    const ChartGraph& graph = getGraph();
    ChartType type = graph.getType();
    // Stays empty for types that have just one subtype. The search below then accepts any variant,
    // so the first row with the type wins.
    std::optional<TypeVariant> variant;
    if (type.isFlat() || type.is(ChartType::stock))
        variant = readVariant(graph);
    else if (type == ChartType {ChartFamily::pie, ChartType::pie})
        variant = graph.getAs(ChartAttribute::pieTilt) > 0 ? TypeVariant::deep : TypeVariant::plain;
    else if (type == ChartType {ChartFamily::pie, ChartType::scaledRings})
        type.minor = ChartType::proportionalRings;
    // A second value axis doesn't change the subtype of a chart with a numeric group axis.
    if (type.isFlat() && (variant == TypeVariant::numeric || variant == TypeVariant::dates)
        && (type.minor == ChartType::dualAbsolute || type.minor == ChartType::splitAbsolute))
        type.minor = ChartType::absolute;

    // A line type with absolute values and markers gives markedLine, and without them line. A bar
    // type with absolute values and no numeric or date axis matches no row and gives the bar kind
    // with no subtype.
    for (const TypeRow& row : getTypeRows()) {
        if (row.type == type && row.variant == variant.value_or(row.variant))
            return {row.getKind(), row.subtype};
    }
    return {guessKind(type), RDChartSubtype::none};
}

bool DSChartInterface::applyTemplate(RDChartKind kind, RDChartSubtype subtype, VXGraphColor colour)
{
    using enum ChartAttribute;
    ChartGraph& graph = getGraph();
    // The template is loaded before anything is set, so that the settings below lie on top of it.
    // If neither template loads, they are applied all the same, and the caller learns of it from
    // the result.
    const bool isLoaded = graph.loadTemplate(chooseTemplate(kind, colour)) || graph.loadTemplate("DefaultChart");
    setChartType(kind, subtype);
    graph.setNumbers(dataOrigin, {0, 1});
    // Both formats are reset before applySubtypeDefaults, which gives yFormat a date format for
    // dateBars. The other way round, that format would be lost.
    graph.setValue(yFormat, {}, ChartNumberFormat().toValue());
    graph.setValue(y2Format, {}, ChartNumberFormat().toValue());
    applySubtypeDefaults(graph, subtype);

    constexpr plat::Colour grey = plat::colourOf(128, 128, 128);
    setElementColour(ChartObject::title, 0);
    setElementColour(ChartObject::subtitle, grey);
    setElementColour(ChartObject::footnote, grey);
    // A black and white chart keeps the colours of its template.
    if (colour != vxBlackAndWhiteGraph)
        setDefaultPalette();
    // Keeps the first number of the template and sets the second to 0.
    graph.setNumbers(labelStagger, {graph.get(labelStagger).numbers[0], 0});
    applyDefaultFace(graph);
    return isLoaded;
}

void DSChartInterface::setDefaultPalette()
{
    constexpr std::uint8_t palette[ChartGraph::paletteSize][3] = {{58, 101, 152}, {239, 162, 82}, {0, 148, 112},
        {221, 88, 31}, {162, 45, 98}, {254, 206, 96}, {39, 117, 139}, {218, 112, 98}, {68, 119, 17}, {200, 39, 89},
        {93, 7, 156}, {227, 214, 60}, {218, 164, 200}, {51, 129, 204}, {241, 194, 131}, {164, 119, 52}, {146, 186, 227},
        {182, 61, 50}, {52, 206, 145}, {255, 122, 89}, {192, 89, 160}, {131, 241, 160}, {56, 179, 184}, {236, 178, 137},
        {165, 67, 56}, {146, 209, 227}, {134, 27, 54}, {161, 187, 98}, {236, 137, 168}, {143, 60, 204}, {193, 236, 116},
        {183, 164, 212}};
    // The order of the colours is the order in which series, or groups, receive them, since
    // getElementColour looks them up by index.
    for (int index = 0; const auto& [red, green, blue] : palette) {
        const ChartElement entry = ChartElement::paletteEntry(index++);
        setElementColour(entry, plat::colourOf(red, green, blue));
        getGraph().set(ChartAttribute::isFilled, true, entry);
    }
}

void DSChartInterface::readPaletteIntoStyle(RDChartOptions& options) const
{
    // Cleared first, so the style ends up with exactly paletteSize colours however often it is
    // read.
    options.seriesColours.clear();
    for (int index = 0; index < ChartGraph::paletteSize; ++index)
        options.seriesColours.push_back(
            getGraph().getLook(ChartAttribute::fillColour, ChartElement::paletteEntry(index)).toColour());
}

void DSChartInterface::applyDefaultOrientation(bool isSingleSeries)
{
    using enum ChartAttribute;
    using enum RDChartKind;
    ChartGraph& graph = getGraph();
    const ChartType type = graph.getType();
    const RDChartKind kind = getChartType().kind;
    if (kind == fromGraph)
        return;
    // Date bars are treated as a single series whatever the caller says.
    isSingleSeries = isSingleSeries || kind == dateBars;
    // With one series, only pies and funnels take series from columns; with several, only charts
    // that have points do.
    graph.set(seriesInColumns, isSingleSeries ? type.isPieOrFunnel() : type.hasPoints());
    graph.setNumbers(dataOrigin, {0, 0});
    // A line or an area has one colour, also over a numeric axis.
    const bool isContinuous = type.family == ChartFamily::line || type.family == ChartFamily::area || kind == radar;
    // Bars of a single series get a colour for each group, and the legend then lists the groups.
    // With several series, or in a pie, funnel, line, area or radar chart, colours and legend go
    // by series.
    const bool coloursGroups = isSingleSeries && !type.isPieOrFunnel() && !isContinuous;
    graph.set(colourBy, coloursGroups ? ChartColourBy::group : ChartColourBy::series);
    graph.set(legendBySeries, !coloursGroups);
}

void DSChartInterface::colourByGroup() { getGraph().set(ChartAttribute::colourBy, ChartColourBy::group); }

std::optional<ChartNumberFormat> makeChartNumberFormat(VXNumberFormat code)
{
    if (code == neededDecimals)
        return ChartNumberFormat();
    const auto row = std::ranges::find(getFormatRows(), code, &FormatRow::code);
    // An empty result means that the code says nothing about the format. applyDataLabels and
    // applyAxes then keep what the graph has.
    if (row == getFormatRows().end())
        return {};
    return ChartNumberFormat {row->kind, row->decimals, row->scale, row->suffix};
}

VXNumberFormat chartNumberFormatCode(const ChartNumberFormat& format)
{
    if (format.kind == ChartNumberFormat::Kind::general || format.kind == ChartNumberFormat::Kind::plain)
        return vxNoDecimal;
    for (const FormatRow& row : getFormatRows()) {
        // A scale of 0 counts as 1, so a format without a scale still matches. Currency with 0
        // decimals and a scale of 1000 gives vxCurrencyThousands, while a fixed format with 3
        // decimals has no row and counts as custom.
        if (row.kind == format.kind && row.decimals == format.decimals
            && row.scale == (format.scale == 0 ? 1 : format.scale))
            return row.code;
    }
    return vxCustomNumberFormat;
}

ChartNumberFormat makeDefaultDateAxisFormat()
{
    const RDDateFieldFormatInstance& date = RDDefaultFieldFormats::getInstance().getLocaleFormats().date;
    // The separators are put in quotes so that they stand as literal text: with points and the
    // order day, month, year, the result is dd'.'MM'.'yyyy.
    const auto join = [&](KTString first, std::u16string_view second, std::u16string_view third) {
        return first + u"'" + date.firstSeparator + u"'" + second + u"'" + date.secondSeparator + u"'" + third;
    };
    // This text remains if the order is none of the three below.
    ChartNumberFormat format {ChartNumberFormat::Kind::date, 0, 1, u"M'/'d'/'yyyy"};
    if (date.dateOrder == vxYearMonthDay)
        format.text = join(u"yyyy", u"MM", u"dd");
    else if (date.dateOrder == vxDayMonthYear)
        format.text = join(u"dd", u"MM", u"yyyy");
    else if (date.dateOrder == vxMonthDayYear)
        format.text = join(u"MM", u"dd", u"yyyy");
    return format;
}
