// Every property of a chart's look, on every type that has it.
#include "automation/charts/ChartTest.h"
#include "charts/TestChart.h"

namespace {

using Type = RDChartSubtype;
using Kind = RDChartKind;
using Look = const RDChartOptions&;

// Only a stored graph can have a second value axis. Its options then name no type.
constexpr Type withTwoAxes = Type::none;

// Puts the properties of a table one after another on a chart of each type and checks that the
// picture changes where the property shows. Then it reopens the report and checks that values,
// options and pixels are the same. The functions here decide from the options of the chart where a
// property shows, and the table points to them.
bool isRound(Look look) { return look.isPieLike() || look.kind == Kind::funnel; }
bool always(Look) { return true; }
bool isPie(Look look) { return look.isPieLike(); }
bool isSinglePie(Look look) { return look.isSinglePie(); }
bool hasFigures(Look look) { return isRound(look) && !look.isMultiplePie(); } // in its legend
bool isThreeD(Look look) { return look.isThreeD(); }
bool hasAxis(Look look) { return !isRound(look); }
bool hasTwoAxes(Look look) { return look.subtype == withTwoAxes; }
// The title of the series and that of the second value axis are the same property, so either axis
// makes it show.
bool hasThirdTitle(Look look) { return isThreeD(look) || hasTwoAxes(look); }
bool hasLegend(Look look) { return !isThreeD(look) && look.kind != Kind::histogram; }
// Only charts with flat axes can be turned on their side.
bool hasDirection(Look look) { return hasAxis(look) && !isThreeD(look) && look.kind != Kind::dial; }
bool hasGroupLabels(Look look) { return look.kind != Kind::dial; }
// The numeric and the date bars are named one by one because their kind is not bar.
bool hasBars(Look look)
{
    return look.kind == Kind::bar || look.subtype == Type::numericBar || look.subtype == Type::dateBar;
}
// The first comparison relies on the order of the enumeration: every subtype from markedLine to
// markedPercentLine counts as having markers, and so would a new one put between them.
bool hasMarkers(Look look)
{
    return (look.subtype >= Type::markedLine && look.subtype <= Type::markedPercentLine)
        || look.subtype == Type::scatter || look.subtype == Type::radar;
}
bool isStacked(Look look)
{
    using enum RDChartSubtype;
    // A type that is not in this list counts as not stacked. The test then expects its picture to
    // change when zero may be left out of the axis.
    constexpr Type types[] = {stackedBar, percentBar, deepStackedBar, deepPercentBar, stackedLine, percentLine,
        markedStackedLine, markedPercentLine, stackedArea, percentArea, deepStackedArea, deepPercentArea, stackedRadar};
    return std::ranges::find(types, look.subtype) != std::end(types);
}
// On the other axes, 0 is among the values, has no meaning, or lies closer to them than they do to each other.
bool mayLeaveOutZero(Look look)
{
    return hasAxis(look) && !isStacked(look) && look.kind != Kind::dateBars && look.kind != Kind::histogram;
}

// The rows build on each other: a limit counts once the range is fixed, and a format once values are shown.
const struct Property {
    // A name may stand in several rows. The last value is the one that must be found in the file,
    // for example 300 and not 500 for MaxDataAxisValue.
    const char16_t* name;
    Variant value;
    // Null where the row only prepares a later one. The limit of 500 is put while the range is
    // still automatic, and it shows once AutoRangeDataAxis is false.
    bool (*shows)(Look);
} properties[] = {
    {u"GraphColor", +vxBlackAndWhiteGraph, always},
    {u"Title", u"Heading", always},
    {u"SubTitle", u"Second", always},
    {u"FootNote", u"Small print", always},
    {u"GroupsTitle", u"Across", always},
    {u"DataTitle", u"Up", hasAxis},
    {u"SeriesTitle", u"Back", hasThirdTitle},
    {u"LegendPosition", +vxPlaceLeft, hasLegend},
    {u"LegendLayout", +vxBothLayout, hasFigures},
    {u"BarSize", +vxSmallBarSize, hasBars},
    {u"PieSize", +vxSmallPieSize, isPie},
    {u"SliceDetachment", +vxLargestSlice, isSinglePie},
    {u"MarkerSize", +vxLargeMarkers, hasMarkers},
    {u"MarkerShape", +vxTriangleShape, hasMarkers},
    {u"ViewingAngle", +vxTallView, isThreeD},
    {u"DataPoint", +vxShowValue, always},
    {u"DataValueNumberFormat", +vxOneDecimal, always},
    {u"GroupAxisGridline", +vxMajorGridlines, isThreeD},
    {u"SeriesAxisGridline", +vxMajorGridlines, isThreeD},
    {u"DataAxisGridline", +vxMajorAndMinorGridlines, hasAxis},
    {u"Data2AxisGridline", +vxMajorAndMinorGridlines, hasTwoAxes},
    {u"EnableAutoScaleDataAxis", true, mayLeaveOutZero},
    {u"EnableAutoScaleData2Axis", true, hasTwoAxes},
    {u"TitleFont", 20, always},
    {u"SubTitleFont", 14, always},
    {u"FootnoteFont", 12, always},
    {u"GroupTitleFont", 12, always},
    {u"DataTitleFont", 12, hasAxis},
    {u"SeriesTitleFont", 12, isThreeD},
    {u"LegendFont", 9, hasLegend},
    {u"GroupLabelFont", 9, hasGroupLabels},
    {u"DataLabelFont", 9, hasAxis},
    {u"SeriesLabelFont", 9, isThreeD},
    {u"MaxDataAxisValue", 500.0, nullptr},
    {u"AutoRangeDataAxis", false, hasAxis},
    {u"MaxDataAxisValue", 300.0, hasAxis},
    {u"MinDataAxisValue", -40.0, hasAxis},
    {u"DataAxisNumberFormat", +vxTwoDecimal, hasAxis},
    {u"DataAxisDivisionMethod", +vxManualDivision, hasAxis},
    {u"DataAxisDivisionNumber", 4, hasAxis},
    {u"MaxData2AxisValue", 700.0, nullptr},
    {u"AutoRangeData2Axis", false, hasTwoAxes},
    {u"MaxData2AxisValue", 400.0, hasTwoAxes},
    {u"MinData2AxisValue", -20.0, hasTwoAxes},
    {u"Data2AxisNumberFormat", +vxCurrencyNoDecimal, hasTwoAxes},
    {u"Data2AxisDivisionMethod", +vxManualDivision, hasTwoAxes},
    {u"Data2AxisDivisionNumber", 3, hasTwoAxes},
    {u"GraphDirection", +vxHorizontalGraph, hasDirection},
    {u"EnableShowLegend", false, hasLegend},
    {u"IsTitleByDefault", true, always},
    {u"IsSubTitleByDefault", true, always},
    {u"IsFootnoteByDefault", true, always},
    {u"IsGroupsTitleByDefault", true, always},
    {u"IsDataTitleByDefault", true, hasAxis},
    {u"IsSeriesTitleByDefault", true, hasThirdTitle},
};

// The value of a font is its size.
std::pair<Late, const char16_t*> findMember(const Late& chart, const char16_t* name)
{
    // Gives the object and the member to put or to read. For "LegendFont" that is the font and its
    // Size, for other names the chart itself. The test uses it both before and after reopening.
    return std::u16string_view(name).ends_with(u"Font") ? std::pair(chart(name), u"Size") : std::pair(chart, name);
}

// The parameter is the subtype, or withTwoAxes for the stored graph with a second value axis.
class ChartProperties : public ChartTest, public testing::WithParamInterface<Type> {
protected:
    // Adds a chart with as many values as the type needs. It sets the type on the definition
    // itself and not through GraphType, because not every type has to be one that a host can put.
    Late addChartOfType(Type type) const
    {
        // The share evens out the number of records: 3 * 300, 2 * 450 and 1 * 900 are all 900. The
        // totals of a are then 930, 990 and 960 for East, West and North, so leaving out zero
        // changes the picture clearly. The share is added first because the other formulas refer
        // to it.
        const std::vector<std::u16string> all {u"{@a}", u"{@b}", u"{@c}", u"{@d}"};
        // The totals of the regions, which have one to three records, lie close together.
        for (auto [name, formula] : {std::pair(u"share",
                                         u"select {sales.region} case 'East': 300 case 'West': 450 "
                                         u"default: 900"),
                 {u"a", u"{sales.amount} + {@share}"}, {u"b", u"{sales.units} * 3 + {@share}"},
                 {u"c", u"{sales.units} + {@share} * 0.99"}, {u"d", u"{sales.units} + {@share} * 0.98"}})
            report(u"FormulaFields")(u"Add", name, formula);
        RDChartOptions wanted;
        wanted.setType(type == withTwoAxes ? Type::sideBySideBar : type);
        // Two values are tried first, then 1, 3 and 4, until the type accepts the count together
        // with one condition. A dial starts with one value, and date bars keep two without being
        // asked.
        std::size_t count = wanted.kind == Kind::dial ? 1 : 2;
        for (std::size_t other : {1, 3, 4})
            count = wanted.kind == Kind::dateBars || wanted.fitsDataShape({1, count}) ? count : other;

        const Late chart = addChart(u"RH", vxDetailGraph, {u"{sales.region}"}, {all.begin(), all.begin() + count});
        chart.put(u"Height", 4800);
        RDChartDefinition& definition = *objectOf(chart).getChartDefinition();
        // The options must have their type before applyChartType() is called to carry it over to
        // the chart.
        definition.getStyle().options.setType(wanted.subtype);
        definition.applyChartType();
        // The chart was built as side by side bars up to here. Only then are the stored type and
        // the subtype changed, and the subtype none is what hasTwoAxes() looks for.
        if (type == withTwoAxes) {
            definition.getStyle().getGraph().setType({ChartFamily::bar, ChartType::sideBySide + 1});
            definition.getStyle().options.subtype = Type::none;
        }
        return chart;
    }
};

// Each change is made on top of the earlier ones, so the order of the table matters, and the file
// is tested with all of them at once.
TEST_P(ChartProperties, changeThePictureAndSurviveTheFile)
{
    const Late chart = addChartOfType(GetParam());
    std::map<std::u16string, std::string> expected;
    std::vector<std::uint32_t> pixels; // empty when they may have changed
    for (const auto& [name, value, shows] : properties) {
        // The options are read again for each row, because the rows before it have changed the
        // chart.
        const bool isShown = shows && shows(objectOf(chart).getOptions());
        // The template of the colour mode has one axis, and the file has no place for these two on other types.
        const std::u16string_view which = name;
        // Other properties are put even where they do not show, since the file has to keep them
        // all the same.
        if (which == u"GraphColor" ? GetParam() == withTwoAxes
                                   : !isShown && (which == u"ViewingAngle" || which == u"SliceDetachment"))
            continue;
        // Takes the last picture if nothing has changed since, which saves drawing it twice. It is
        // drawn anew after a row that does not show, so such a change is not mistaken for the
        // effect of this row.
        const std::vector<std::uint32_t> before = isShown && pixels.empty() ? getPixels() : pixels;
        const auto [owner, member] = findMember(chart, name);
        owner.put(member, value);
        // The value goes through the same conversion to text as the one that is read back later.
        expected[name] = Late(value).string();
        pixels = isShown ? getPixels() : std::vector<std::uint32_t>();
        EXPECT_TRUE(!isShown || pixels != before) << KTString(name).toUtf8();
    }
    pixels = getPixels();
    // The last rows of the table make the titles default again, so the typed texts such as
    // "Heading" are gone and must not be expected from the file.
    for (const char16_t* title : {u"Title", u"SubTitle", u"FootNote", u"GroupsTitle", u"DataTitle", u"SeriesTitle"})
        expected[title] = chart(title).string(); // they are generated again

    // This is a copy, since the chart that it comes from does not outlast reopen().
    const RDChartOptions options = objectOf(chart).getOptions();
    reopen();
    for (const auto& [name, value] : expected) {
        const auto [owner, member] = findMember(chartIn(u"RH"), name.c_str());
        EXPECT_EQ(owner(member).string(), value) << KTString(name).toUtf8();
    }
    // Finds differences in options that have no row in the table, and the pixels do the same for
    // what the options do not hold.
    EXPECT_TRUE(objectOf(chartIn(u"RH")).getOptions() == options);
    EXPECT_TRUE(getPixels() == pixels);
}

// The stored graph with two axes is added by hand to the types that the program lists.
std::vector<Type> listTypes()
{
    std::vector<Type> types = getAllSubtypes();
    types.push_back(withTwoAxes);
    return types;
}

// GoogleTest needs a different name for each parameter, made of letters, digits and underscores.
// The number of the subtype gives one.
INSTANTIATE_TEST_SUITE_P(All, ChartProperties, testing::ValuesIn(listTypes()),
    [](const auto& type) { return "type" + std::to_string(static_cast<int>(type.param)); });

} // namespace
