/*
 * Maps the chart properties that a host sees to the options of a chart. Simple properties are
 * constants: a ChartRow holds functions that read, write and check one number, a Title names a
 * text, and a ChartDefaultTitleRow names the flag that makes that text a generated one. The
 * overloads of getRow and setRow take such a constant, and its type picks the one that does the
 * work. Properties that need more have a getter and a setter of their own. The options belong to
 * the chart's definition, so getOptions has to find that first and passes on its failure.
 */
#pragma once

#include "automation/layout/HeldFont.h"
#include "automation/layout/RDReportObjectProxy.h"
#include "charts/object/RDChartObject.h"

// Describes a whole number or a flag of a chart's options.
struct ChartRow {
    using Accepts = bool (*)(std::int64_t);

    // Reads the option as a whole number, whatever its own type. setRow compares this with the
    // given value to find out whether anything changes.
    std::int64_t (*get)(const RDChartOptions&);
    // Stores without any check, so accepts has to be asked first, as setRow does.
    void (*set)(RDChartOptions&, std::int64_t);
    Accepts accepts = nullptr; // null: any value
    // When true, setRow also applies the chart type again after storing the value, before it
    // updates the graph.
    bool choosesTemplate = false;

    // Both ends belong to the range. With enumerators as ends, every number between them is
    // accepted, so the enumeration must have no gaps there.
    template <std::int64_t least, std::int64_t most>
    static constexpr Accepts range = [](std::int64_t value) { return value >= least && value <= most; };
    // For enumerations whose values aren't known to be consecutive: the value has to equal one of
    // those listed.
    template <std::int64_t... values>
    static constexpr Accepts oneOf = [](std::int64_t value) { return ((value == values) || ...); };

    // The option is given by the chain of members that leads to it.
    template <auto... path>
    static constexpr ChartRow of(Accepts accepts = nullptr)
    {
        // The fold applies the members from left to right: &O::dataAxis, &Axis::gridlines becomes
        // (options.*dataAxis).*gridlines, that is, options.dataAxis.gridlines.
        return {[](const RDChartOptions& options) { return static_cast<std::int64_t>((options.*....*path)); },
            [](RDChartOptions& options, std::int64_t value) {
                auto& option = (options.*....*path);
                // Converts back to the option's own type, an enumeration, a number or a flag. For
                // a flag, any value but 0 becomes true.
                option = static_cast<std::remove_reference_t<decltype(option)>>(value);
            },
            accepts};
    }
    // For an option that is read directly but has to be written through a member function of the
    // options. There is no default for accepts, so each use has to say which values it takes.
    template <auto member, auto setter>
    static constexpr ChartRow withSetter(Accepts accepts)
    {
        return {of<member>().get,
            [](RDChartOptions& options, std::int64_t value) {
                (options.*setter)(static_cast<KTMemberType<member>>(value));
            },
            accepts};
    }
    // The series axis has no such options, so they read 0 whatever was put.
    template <bool RDChartAxis::*keptFlag = nullptr>
    static constexpr ChartRow unused(Accepts accepts = nullptr)
    {
        // Since this reads 0, setRow treats a given 0 as no change and returns early. Any other
        // accepted value goes on to the setter below and still updates the graph and notifies the
        // host.
        return {[](const RDChartOptions&) { return std::int64_t {0}; },
            [](RDChartOptions& options, std::int64_t) {
                // Gets here with a value other than 0, as setRow has sorted out 0 before, so the
                // flag is switched on and not off. Without a flag, the setter does nothing.
                if constexpr (keptFlag != nullptr)
                    options.seriesAxis.*keptFlag = true;
            },
            accepts};
    }
};

// Describes the flag that makes a title a generated one.
struct ChartDefaultTitleRow {
    // Wrapped in a type of its own, so that the overloads of getRow and setRow can tell the flag
    // of a title from its text, for which the bare RDChartTitle stands.
    RDChartTitle title;
};

// The constants below hold no state of a chart; they only say where in the options a property
// lies. What an object of this class keeps for itself are the font slots.
class RDChartObjectProxy : public RDObjectProxyOf<RDChartObject> {
    using O = RDChartOptions;
    using Axis = RDChartAxis;
    using Row = ChartRow;
    using Title = RDChartTitle;
    using Font = KTResult<Ref<IFontDisp>>;

    static constexpr auto gridlines = Row::range<vxNoGridlines, vxMajorAndMinorGridlines>;
    static constexpr auto numberFormats = Row::range<vxNoDecimal, vxCurrencyMillions>;
    static constexpr auto divisionMethods = Row::range<vxAutomaticDivision, vxManualDivision>;
    // From 1 to 100 divisions, both included; 0 and 101 are invalid arguments.
    static constexpr auto divisionCounts = Row::range<1, 100>;

public:
    using VCOMProxyOf::VCOMProxyOf;

    // The filter limits the host to formulas that a chart has. Reading and writing must pass the
    // same one, or a formula could be set that can't be read.
    KTResult<KTString> getConditionFormula(const Variant& type) { return getFormula(type, &isOfChart); }
    KTCode setConditionFormula(const Variant& type, std::u16string_view text)
    {
        return setFormula(type, text, &isOfChart);
    }
    KTResult<VXGraphType> getGraphType() const;
    KTCode setGraphType(VXGraphType);

    // --- Titles
    static constexpr Title title = Title::title;
    static constexpr Title subTitle = Title::subtitle;
    static constexpr Title footNote = Title::footnote;
    // Two names for one title: what is put through one is read through the other.
    static constexpr Title groupsTitle = Title::groupAxis, xAxisTitle = groupsTitle;
    static constexpr Title dataTitle = Title::dataAxis, yAxisTitle = dataTitle;
    // The series axis and the second data axis share one title in the options, so all four names
    // lead to the same text. The flags for generated titles below are shared in the same way.
    static constexpr Title seriesTitle = Title::seriesAxis, y2AxisTitle = seriesTitle, zAxisTitle = seriesTitle,
                           data2Title = seriesTitle;
    static constexpr ChartDefaultTitleRow isTitleByDefault {title};
    static constexpr ChartDefaultTitleRow isSubTitleByDefault {subTitle};
    static constexpr ChartDefaultTitleRow isFootnoteByDefault {footNote};
    static constexpr ChartDefaultTitleRow isGroupsTitleByDefault {groupsTitle}, isXAxisTitleByDefault {groupsTitle};
    static constexpr ChartDefaultTitleRow isDataTitleByDefault {dataTitle}, isYAxisTitleByDefault {dataTitle};
    static constexpr ChartDefaultTitleRow isSeriesTitleByDefault {seriesTitle}, isZAxisTitleByDefault {seriesTitle},
        isData2TitleByDefault {seriesTitle};

    // --- The look
    static constexpr Row enableShowLegend = Row::of<&O::showLegend>();
    static constexpr Row legendLayout = Row::of<&O::legendLayout>(Row::range<vxPercentLayout, vxNoneLayout>);
    static constexpr Row graphDirection = Row::of<&O::direction>(Row::range<vxHorizontalGraph, vxVerticalGraph>);
    // Written out instead of made by Row::of, because that leaves choosesTemplate false, and a
    // change between colour and black and white has to apply the chart type again.
    static constexpr Row graphColor {Row::of<&O::graphColor>().get, Row::of<&O::graphColor>().set,
        Row::range<vxColorGraph, vxBlackAndWhiteGraph>, true};
    static constexpr Row viewingAngle = Row::of<&O::viewingAngle>(Row::range<vxStandardView, vxMaxView>);
    static constexpr Row dataPoint = Row::of<&O::dataLabels>(Row::range<vxNone, vxShowValue>);
    static constexpr Row dataValueNumberFormat = Row::of<&O::dataLabelFormat>(numberFormats);
    static constexpr Row sliceDetachment = Row::of<&O::sliceDetachment>(Row::range<vxNoDetachment, vxLargestSlice>);
    // The sizes are listed one by one, so a number between two of them is refused. Writing goes
    // through setPieSize, not straight to the member.
    static constexpr Row pieSize = Row::withSetter<&O::pieSize, &O::setPieSize>(
        Row::oneOf<vxMinimumPieSize, vxSmallPieSize, vxAveragePieSize, vxLargePieSize, vxMaximumPieSize>);
    static constexpr Row barSize =
        Row::withSetter<&O::barSize, &O::setBarSize>(Row::range<vxMinimumBarSize, vxMaximumBarSize>);
    static constexpr Row markerSize =
        Row::withSetter<&O::markerSize, &O::setMarkerSize>(Row::range<vxSmallMarkers, vxLargeMarkers>);
    // Other shapes are refused on writing, though reading returns whatever number the options
    // hold.
    static constexpr Row markerShape =
        Row::of<&O::markerShape>(Row::oneOf<vxRectangleShape, vxCircleShape, vxDiamondShape, vxTriangleShape>);
    KTResult<VXLegendPosition> getLegendPosition() const;
    KTCode setLegendPosition(VXLegendPosition);

    // --- Axes
    static constexpr Row groupAxisGridline = Row::of<&O::groupGridlines>(gridlines);
    static constexpr Row dataAxisGridline = Row::of<&O::dataAxis, &Axis::gridlines>(gridlines);
    static constexpr Row data2AxisGridline = Row::of<&O::data2Axis, &Axis::gridlines>(gridlines);
    static constexpr Row seriesAxisGridline = Row::of<&O::seriesAxis, &Axis::gridlines>(gridlines);
    static constexpr Row dataAxisNumberFormat = Row::of<&O::dataAxis, &Axis::numberFormat>(numberFormats);
    static constexpr Row data2AxisNumberFormat = Row::of<&O::data2Axis, &Axis::numberFormat>(numberFormats);
    // A number outside the formats is still refused, although an accepted one isn't kept.
    static constexpr Row seriesAxisNumberFormat = Row::unused(numberFormats);
    static constexpr Row autoRangeDataAxis = Row::of<&O::dataAxis, &Axis::autoRange>();
    static constexpr Row autoRangeData2Axis = Row::of<&O::data2Axis, &Axis::autoRange>();
    // Names a flag, so putting true here sets autoRange of the series axis, while the property
    // goes on reading 0.
    static constexpr Row autoRangeSeriesAxis = Row::unused<&Axis::autoRange>();
    static constexpr Row enableAutoScaleDataAxis = Row::of<&O::dataAxis, &Axis::autoScale>();
    static constexpr Row enableAutoScaleData2Axis = Row::of<&O::data2Axis, &Axis::autoScale>();
    static constexpr Row enableAutoScaleSeriesAxis = Row::unused<&Axis::autoScale>();
    static constexpr Row dataAxisDivisionMethod = Row::of<&O::dataAxis, &Axis::divisionMethod>(divisionMethods);
    static constexpr Row data2AxisDivisionMethod = Row::of<&O::data2Axis, &Axis::divisionMethod>(divisionMethods);
    static constexpr Row seriesAxisDivisionMethod = Row::unused(divisionMethods);
    static constexpr Row dataAxisDivisionNumber = Row::of<&O::dataAxis, &Axis::divisionCount>(divisionCounts);
    static constexpr Row data2AxisDivisionNumber = Row::of<&O::data2Axis, &Axis::divisionCount>(divisionCounts);
    static constexpr Row seriesAxisDivisionNumber = Row::unused(divisionCounts);

    // The limits are fractions, which the whole numbers of a ChartRow can't carry, so they have
    // members of their own that share setLimit.
    KTResult<double> getMaxDataAxisValue() const { return TRY(getOptions())->dataAxis.maximum; }
    KTCode setMaxDataAxisValue(double value) { return setLimit(&O::dataAxis, &Axis::maximum, value); }
    KTResult<double> getMinDataAxisValue() const { return TRY(getOptions())->dataAxis.minimum; }
    KTCode setMinDataAxisValue(double value) { return setLimit(&O::dataAxis, &Axis::minimum, value); }
    KTResult<double> getMaxData2AxisValue() const { return TRY(getOptions())->data2Axis.maximum; }
    KTCode setMaxData2AxisValue(double value) { return setLimit(&O::data2Axis, &Axis::maximum, value); }
    KTResult<double> getMinData2AxisValue() const { return TRY(getOptions())->data2Axis.minimum; }
    KTCode setMinData2AxisValue(double value) { return setLimit(&O::data2Axis, &Axis::minimum, value); }
    double getMaxSeriesAxisValue() const { return 0; }
    // No limit is stored for the series axis. As with the unused rows, 0 equals what is read and
    // changes nothing, while another value updates the graph and notifies the host.
    KTCode setMaxSeriesAxisValue(double value) { return value == 0 ? success : applyOptions(); }
    double getMinSeriesAxisValue() const { return 0; }
    KTCode setMinSeriesAxisValue(double value) { return setMaxSeriesAxisValue(value); }

    using RDReportObjectProxy::getRow;
    using RDReportObjectProxy::setRow;
    // Only a number format that isn't chosen is negative, and reads as vxNoDecimal.
    KTResult<std::int64_t> getRow(const ChartRow& row) const
    {
        return std::max<std::int64_t>(row.get(*TRY(getOptions())), vxNoDecimal);
    }
    KTCode setRow(const ChartRow&, const VCOMValue&);
    KTResult<KTString> getRow(Title) const;
    KTCode setRow(Title, const VCOMValue&);
    // Needs no update of the generated titles, as that concerns their text and not this flag.
    KTResult<bool> getRow(ChartDefaultTitleRow row) const { return TRY(getOptions())->title(row.title).isDefault; }
    KTCode setRow(ChartDefaultTitleRow, const VCOMValue&);

    // --- Fonts
    Font getTitleFont() { return getFont(RDChartFont::title); }
    KTCode setTitleFont(IFontDisp* font) { return setFont(RDChartFont::title, font); }
    Font getSubTitleFont() { return getFont(RDChartFont::subtitle); }
    KTCode setSubTitleFont(IFontDisp* font) { return setFont(RDChartFont::subtitle, font); }
    Font getFootnoteFont() { return getFont(RDChartFont::footnote); }
    KTCode setFootnoteFont(IFontDisp* font) { return setFont(RDChartFont::footnote, font); }
    Font getGroupTitleFont() { return getFont(RDChartFont::groupTitle); }
    KTCode setGroupTitleFont(IFontDisp* font) { return setFont(RDChartFont::groupTitle, font); }
    Font getDataTitleFont() { return getFont(RDChartFont::dataTitle); }
    KTCode setDataTitleFont(IFontDisp* font) { return setFont(RDChartFont::dataTitle, font); }
    Font getSeriesTitleFont() { return getFont(RDChartFont::seriesTitle); }
    KTCode setSeriesTitleFont(IFontDisp* font) { return setFont(RDChartFont::seriesTitle, font); }
    // The second data axis has no font of its own: it uses the slot of the series title, so
    // setting either changes both. The label fonts below do the same.
    Font getData2TitleFont() { return getSeriesTitleFont(); }
    KTCode setData2TitleFont(IFontDisp* font) { return setSeriesTitleFont(font); }
    Font getLegendFont() { return getFont(RDChartFont::legend); }
    KTCode setLegendFont(IFontDisp* font) { return setFont(RDChartFont::legend, font); }
    Font getGroupLabelFont() { return getFont(RDChartFont::groupLabel); }
    KTCode setGroupLabelFont(IFontDisp* font) { return setFont(RDChartFont::groupLabel, font); }
    Font getDataLabelFont() { return getFont(RDChartFont::dataLabel); }
    KTCode setDataLabelFont(IFontDisp* font) { return setFont(RDChartFont::dataLabel, font); }
    Font getSeriesLabelFont() { return getFont(RDChartFont::seriesLabel); }
    KTCode setSeriesLabelFont(IFontDisp* font) { return setFont(RDChartFont::seriesLabel, font); }
    Font getData2LabelFont() { return getSeriesLabelFont(); }
    KTCode setData2LabelFont(IFontDisp* font) { return setSeriesLabelFont(font); }

    // --- The data (RDChartObjectProxyData.cpp)
    KTResult<VXGraphDataType> getDataType() const;
    KTResult<Ref<KTDualObject>> getConditionFields() const;
    KTResult<Ref<KTDualObject>> getSummaryFields() const;
    KTResult<RDReportObject*> getCrossTabObject() const;
    KTResult<bool> getEnableForEachRecord() const { return TRY(getDetails())->isForEachRecord(); }
    KTCode setEnableForEachRecord(bool);
    // The details store the opposite flag, hence the negation. The first value, at 0, answers for
    // the whole chart.
    KTResult<bool> getEnableSummarizeValues() const { return !TRY(getDetails())->isUnsummarised(0); }
    KTCode setEnableSummarizeValues(bool);
    // Positions count from 1, as hosts do, here and in the three members that follow.
    KTResult<VXSortDirection> getConditionFieldSortOrder(std::int32_t position) const;
    KTCode setConditionFieldSortOrder(std::int32_t position, VXSortDirection);
    KTResult<Variant> getSpecifiedGroups(std::int32_t position) const;
    KTCode setSpecifiedGroups(std::int32_t position, const Variant&);

private:
    struct FontSlot {
        // Empty until the font is first asked for or set; getFontSlot fills it, since the callback
        // needs to know its slot.
        std::optional<HeldFont> held;
        LogicalFont* exact = nullptr; // as the host gave it; the style rounds its size to pixels
    };

    static bool isOfChart(const RDConditionFormulaRow&);
    KTResult<RDChartDefinition*> getChart() const; // fails for a chart that was stored without a definition
    // Points into the chart's style, so a write through it takes effect at once in the options,
    // but reaches the graph only with applyOptions.
    KTResult<RDChartOptions*> getOptions() const { return &TRY(getChart())->getStyle().options; }
    KTCode applyOptions(); // to the graph; also notifies the host
    KTCode setLimit(Axis O::*, double Axis::*, double value);

    FontSlot& getFontSlot(RDChartFont);
    Font getFont(RDChartFont);
    KTCode setFont(RDChartFont, IFontDisp*);
    // The common end of setFont and of the callback in a held font: it writes the style, then
    // remembers the exact font.
    KTCode takeFont(RDChartFont, LogicalFont&);

    KTResult<RDDetailValueGridDefinition*> getDetails() const;
    KTResult<RDGroupOptions*> getCondition(std::int32_t position) const;
    KTResult<RDGroupOptions*> getSpecifiedCondition(std::int32_t position) const;

    // Indexed by RDChartFont. The array never moves its slots, which matters because each callback
    // keeps a reference to its own.
    std::array<FontSlot, RDChartOptions::fontCount> m_fonts;
};
