/*
 * Lets an automation host read and change the type, options, titles and fonts of a chart in a
 * report. A setter typically compares the given value with the present one, writes a change into
 * the options of the chart's style and ends in applyOptions, which brings the graph up to date and
 * notifies the host. Except for fonts, a value equal to the present one returns success before
 * that step. Each font also has a slot that remembers the font as the host gave it.
 */
#include "automation/charts/RDChartObjectProxy.h"

#include "automation/charts/Charts.h"
#include "interfaces/ChartTypes.h"
#include "interfaces/IGraphObjectFront.h"
#include "ktlib/drawing/FontManager.h"
#include "messages/chartdefinition.h"
#include "messages/ktlib.h"
#include "reportdef/containers/definition/RDReportDefinition.h"

void registerChartProxy() { registerObjectProxy<RDChartObjectProxy, IGraphObjectFront>(); }

// Narrows the formulas of text and picture objects to those of a chart, by leaving out the one for
// growing.
bool RDChartObjectProxy::isOfChart(const RDConditionFormulaRow& row)
{
    return isOfTextOrPicture(row) && row.kind != RDFormattingKind::canGrow;
}

KTResult<RDChartDefinition*> RDChartObjectProxy::getChart() const
{
    if (RDChartDefinition* definition = getObject().getChartDefinition())
        return definition;
    return KTRStoreError(codes::notSupported);
}

KTCode RDChartObjectProxy::applyOptions()
{
    // The graph takes over the style first, so that whoever is notified next finds it up to date.
    TRY(getChart())->getStyle().applyToGraph();
    reportChanged(getReportDocument(), RDChange::objectChanged, {.object = &getObject()});
    return success;
}

// --- The type

namespace {

// Further numbers that older hosts give. All types that hosts know are in the table of chart types.
constexpr std::pair<std::int32_t, RDChartSubtype> olderNumbers[] = {
    {23, RDChartSubtype::deepStackedArea},
    {71, RDChartSubtype::scatter},
    {72, RDChartSubtype::scatter},
    {73, RDChartSubtype::scatter},
    {82, RDChartSubtype::radar},
    {91, RDChartSubtype::bubble},
    {101, RDChartSubtype::highLow},
    {102, RDChartSubtype::highLow},
    {103, RDChartSubtype::highLow},
    {105, RDChartSubtype::highLowOpenClose},
};

// Relies on the order of the enumerators: those from numericBar on have no number for hosts. There
// is no lower bound, so setGraphType has to turn negative numbers away itself.
bool isKnownToHosts(RDChartSubtype type) { return type < RDChartSubtype::numericBar; }

// The table of chart types goes first, then the older numbers, so 72 becomes scatter unless the
// table has a row for it. A number found in neither is taken as the engine's own.
RDChartSubtype toChartSubtype(VXGraphType given)
{
    for (const ChartTypeFields& row : chartTypes) {
        if (row.constant == given)
            return static_cast<RDChartSubtype>(row.type);
    }
    for (const auto& [number, type] : olderNumbers) {
        if (number == given)
            return type;
    }
    return static_cast<RDChartSubtype>(given);
}

} // namespace

KTResult<VXGraphType> RDChartObjectProxy::getGraphType() const
{
    const RDChartSubtype present = TRY(getOptions())->subtype;
    for (const ChartTypeFields& row : chartTypes) {
        // Rows without a constant are skipped, or their placeholder would reach the host as a
        // type.
        if (row.constant != noChartConstant && row.type == static_cast<std::int32_t>(present))
            return static_cast<VXGraphType>(row.constant);
    }
    return isKnownToHosts(present) ? static_cast<VXGraphType>(present) : vxUnknownGraph;
}

KTCode RDChartObjectProxy::setGraphType(VXGraphType given)
{
    RDChartDefinition& chart = *TRY(getChart());
    // A copy, so that a type refused further down leaves the chart as it was.
    RDChartOptions options = chart.getStyle().options;
    const RDChartSubtype type = toChartSubtype(given);
    if (given < 0)
        return refusals::invalidArgument;
    if (!isKnownToHosts(type))
        return isKnownToHosts(options.subtype) ? refusals::notImplemented : success;
    if (type == options.subtype)
        return success;
    options.setType(type);
    if (!chart.fitsData(options))
        return KTRStoreError(codes::chartTypeDoesNotFit);
    // Tested on the new options, before they are moved into the style.
    if (!options.hasRoomFor({.groupLevels = 2, .valueCount = 1}))
        chart.getValueGridDefinition()->forgetMissingConditions();
    chart.getStyle().options = std::move(options);
    chart.applyChartType();
    return applyOptions();
}

// --- Options

KTCode RDChartObjectProxy::setRow(const ChartRow& row, const VCOMValue& given)
{
    RDChartDefinition& chart = *TRY(getChart());
    RDChartOptions& options = chart.getStyle().options;
    const std::int64_t value = std::get<std::int64_t>(given);
    if (row.accepts && !row.accepts(value))
        return refusals::invalidArgument;
    if (value == row.get(options))
        return success;
    row.set(options, value);
    if (row.choosesTemplate)
        chart.applyChartType();
    return applyOptions();
}

KTCode RDChartObjectProxy::setLimit(Axis O::*axis, double Axis::*limit, double value)
{
    // The exchange stores the new limit and returns the old one, so one expression both writes and
    // compares. Going from 10 to 20 yields 10, which differs from 20, and the graph is updated.
    return std::exchange(TRY(getOptions())->*axis.*limit, value) == value ? success : applyOptions();
}

KTResult<VXLegendPosition> RDChartObjectProxy::getLegendPosition() const
{
    const RDLegendPosition position = TRY(getOptions())->legendPosition;
    const bool isKnown = position >= RDLegendPosition::right && position <= RDLegendPosition::custom;
    // Adds the engine's position to vxPlaceRight, so both enumerations must list the positions in
    // the same order, with right as 0 in the engine's.
    return isKnown ? static_cast<VXLegendPosition>(vxPlaceRight + static_cast<std::int32_t>(position)) : vxPlaceCustom;
}

KTCode RDChartObjectProxy::setLegendPosition(VXLegendPosition given)
{
    using enum RDLegendPosition;
    // Older hosts have other numbers, from 0 to 2.
    static constexpr std::pair<std::int32_t, RDLegendPosition> positions[] = {{0, right}, {1, bottom}, {2, custom},
        {vxPlaceRight, right}, {vxPlaceLeft, left}, {vxPlaceBottom, bottom}, {vxPlaceCustom, custom}};
    RDLegendPosition& present = TRY(getOptions())->legendPosition;
    for (const auto& [number, position] : positions) {
        if (number == given)
            return position == custom || std::exchange(present, position) == position ? success : applyOptions();
    }
    return refusals::invalidArgument;
}

// --- Titles

KTResult<KTString> RDChartObjectProxy::getRow(Title which) const
{
    TRY(getChart())->updateDefaultTitles(); // a field may have been renamed, or a summary changed
    return TRY(getOptions())->title(which).text;
}

KTCode RDChartObjectProxy::setRow(Title which, const VCOMValue& given)
{
    RDChartStyle& style = TRY(getChart())->getStyle();
    const KTString& text = std::get<KTString>(given);
    // Compares with the refreshed title. Putting the text that a generated title already shows
    // therefore leaves it generated.
    if (text == TRY(getRow(which)))
        return success;
    style.options.title(which) = {.text = text, .isDefault = false};
    if (which == Title::dataAxis)
        style.applyChartChanges(getObject(), DSChartInterface::axisTitlesChanged);
    return applyOptions();
}

KTCode RDChartObjectProxy::setRow(ChartDefaultTitleRow row, const VCOMValue& given)
{
    RDChartDefinition& chart = *TRY(getChart());
    const bool isDefault = std::get<std::int64_t>(given) != 0;
    chart.updateDefaultTitles(); // a title that is the host's from now on keeps its present text
    if (std::exchange(chart.getStyle().options.title(row.title).isDefault, isDefault) == isDefault)
        return success;
    // The second update gives a title that has just become a generated one its generated text, in
    // place of the host's.
    chart.updateDefaultTitles();
    return applyOptions();
}

// --- Fonts

RDChartObjectProxy::FontSlot& RDChartObjectProxy::getFontSlot(RDChartFont which)
{
    FontSlot& slot = m_fonts[static_cast<std::size_t>(which)];
    if (!slot.held) {
        // The callback keeps a reference to the slot and reads slot.held, so it must not run
        // before emplace has finished. It makes its own hold and checks that this object is alive
        // before it touches the report.
        slot.held.emplace(*this, IGraphObject::iid, [this, which, &slot]() -> KTCode {
            const VCOMCallHold hold(*this);
            TRY(check(VCOMGuard::alive));
            return takeFont(which, *TRY(slot.held->find(getDefinition().getFontManager())));
        });
    }
    return slot;
}

RDChartObjectProxy::Font RDChartObjectProxy::getFont(RDChartFont which)
{
    const plat::FontDescription& font = TRY(getOptions())->font(which);
    FontSlot& slot = getFontSlot(which);
    // The exact font counts only while it still matches the style, which may have been given
    // another font since. It spares the host a rounded size: at 96 dots per inch, 10 points are
    // 13.3 pixels, and the stored 13 would read back as 9.75 points.
    const bool isAsGiven = slot.exact && slot.exact->getLogFont(KTFontDesc::screenDpi) == font;
    return slot.held->get(isAsGiven ? slot.exact : getDefinition().getFontManager().findFont(font));
}

KTCode RDChartObjectProxy::setFont(RDChartFont which, IFontDisp* font)
{
    // Refuses a chart without a definition before the held font is replaced.
    TRY(getChart());
    return takeFont(which, *TRY(getFontSlot(which).held->set(font, getDefinition().getFontManager())));
}

KTCode RDChartObjectProxy::takeFont(RDChartFont which, LogicalFont& font)
{
    // The style is written first. If that fails, the slot keeps its former exact font.
    TRY(getOptions())->font(which) = font.getLogFont(KTFontDesc::screenDpi);
    getFontSlot(which).exact = &font;
    return applyOptions();
}
