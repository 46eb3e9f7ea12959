/*
 * Ties the fields a chart shows to the style that draws it, and keeps the style's highlighting,
 * arrangement and generated titles in step with those fields. Changes of the fields flow through
 * followValueGrid, changes of the type through applyChartType; both work on the RDChartStyle,
 * which passes the result to the graph. Whether a type suits the fields is decided by reducing the
 * fields to a data shape that RDChartOptions judges. In a file the base class's data comes before
 * the style, because a loaded style looks up its highlighted fields in the value grid.
 */
#include "charts/object/RDChartDefinition.h"

#include "charts/object/RDChartTitles.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/chartdefinition.h"
#include "messages/document.h"
#include "messages/ktlib.h"

RDChartDefinition::RDChartDefinition(
    RDReportDefinition& report, std::unique_ptr<RDValueGridDefinitionBase> values, std::shared_ptr<RDChartStyle> style)
    : RDAnalysisObjectDefinition(report, std::move(values))
    , m_style(std::move(style))
{
}

// The body runs before the base class is destroyed, so the value grid is still there while the
// style lets go of its summaries. A style that lives on would otherwise keep highlighting items
// tied to a chart that is gone.
RDChartDefinition::~RDChartDefinition() { m_style->releaseSummariesOfChart(); } // the style may be shared

std::shared_ptr<RDChartDefinition> RDChartDefinition::create(
    RDReportDefinition& report, std::unique_ptr<RDValueGridDefinitionBase> values, RDChartSubtype type)
{
    auto definition =
        std::make_shared<RDChartDefinition>(report, std::move(values), std::make_shared<RDChartStyle>(report));
    // The type must be set first, since applyChartType picks the template by the kind and subtype
    // in the options.
    definition->getStyle().options.setType(type);
    definition->applyChartType();
    return definition;
}

void RDChartDefinition::setStyle(std::shared_ptr<RDChartStyle> style)
{
    m_style = std::move(style);
    // Items without a field know only the index of a value, so they can be tied to a field only
    // once the grid is present.
    if (getValueGridDefinition() && getValueGridDefinition()->getKind() == RDValueGridKind::detail)
        m_style->resolveHighlightingFields(*getValueGridDefinition());
}

void RDChartDefinition::setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase> values)
{
    // Items let go of the old grid's summaries while that grid still exists. They keep their
    // valueIndex, by which refreshHighlighting can tie them to the value at the same position of a
    // new detail grid.
    m_style->releaseSummariesOfChart();
    RDAnalysisObjectDefinition::setValueGridDefinition(std::move(values));
    if (getValueGridDefinition())
        m_style->refreshHighlighting(*getValueGridDefinition());
}

// --- Keeping the style in step with the data

RDChartOptions::DataShape RDChartDefinition::getDataShape() const
{
    using enum RDChartOptions::DataMode;
    const RDValueGridDefinitionBase* grid = getValueGridDefinition();
    if (const auto* crossTab = castTo<RDCrossTabValueGridDefinition>(grid)) {
        // The second condition counts only if there is a first one, so a cross-tab has 0, 1 or 2
        // levels.
        const std::size_t levels = !crossTab->getConditions()[0] ? 0 : crossTab->isSecondConditionInUse() ? 2 : 1;
        return {levels, crossTab->getSummary() ? 1U : 0U, grouped};
    }
    const auto* values = castTo<RDStandardValueGridDefinition>(grid);
    // Any other grid counts as one value, with two levels if it has several series and one if it
    // has a single series. A missing grid gives one level and one value.
    if (!values)
        return {grid && !grid->isSingleSeries() ? 2U : 1U, 1, grouped};
    const auto* details = castTo<RDDetailValueGridDefinition>(values);
    // Showing each record takes precedence over showing totals when both are set.
    const auto mode = !details       ? grouped
        : details->isForEachRecord() ? forEachRecord
        : details->showsTotals       ? summarised
                                     : grouped;
    return {values->getConditionCount(), values->getNValueFields(), mode};
}

bool RDChartDefinition::fitsData(const RDChartOptions& options) const { return options.fitsDataShape(getDataShape()); }

bool RDChartDefinition::hasRoomFor(std::size_t newConditions, std::size_t newValues) const
{
    const auto [levels, values, mode] = getDataShape();
    // A chart with one condition and two values that is asked about one more condition tests two
    // levels and two values, in its present mode.
    return m_style->options.hasRoomFor({levels + newConditions, values + newValues, mode});
}

bool RDChartDefinition::mayShowEachRecord(bool isOn) const
{
    using enum RDChartOptions::DataMode;
    // The level count is 0 whatever conditions the chart has now, so these don't stand in the way
    // of the switch.
    return m_style->options.hasRoomFor({0, getDataShape().valueCount, isOn ? forEachRecord : grouped});
}

// Summaries are checked before the run, but not the fields that a chart of each record shows, nor those of a cross-tab.
static bool hasNumbers(const RDValueGridDefinitionBase* grid)
{
    // A cross-tab without a summary passes, which leaves it to describeMissingFields to report too
    // few values instead of a wrong type.
    if (const auto* crossTab = castTo<RDCrossTabValueGridDefinition>(grid))
        return !crossTab->getSummary() || isNumericType(crossTab->getSummary()->getValueType());
    const auto* details = castTo<RDDetailValueGridDefinition>(grid);
    for (std::size_t i = 0; details && details->isForEachRecord() && i < details->getNValueFields(); ++i) {
        // A summary is judged by the field it summarises, because its own type may be numeric, as
        // for a count of names.
        const auto* summary = castTo<RDSummaryFieldDefinition>(details->getValueField(i));
        const RDFieldDefinition* shown = summary ? summary->getSummarizedField() : details->getValueField(i);
        if (shown && (isTextType(shown->getValueType()) || shown->getValueType() == RDValueType::boolean))
            return false; // dates and times have a place on an axis
    }
    return true;
}

KTString RDChartDefinition::describeMissingFields() const
{
    if (!hasNumbers(getValueGridDefinition()))
        return KTString::fromMessage(codes::nonNumericSummaryInChart);
    const auto [levels, values, mode] = getDataShape();
    const RDValueGridDefinitionBase* grid = getValueGridDefinition();
    // A chart of groups without any shows the totals of its place.
    const bool needsCondition = grid && grid->getKind() != RDValueGridKind::group;
    KTString text;
    // Charts of each record and charts of totals do without a condition; only grouped mode asks
    // for one.
    if (needsCondition && levels == 0 && mode == RDChartOptions::DataMode::grouped)
        text = KTString::fromMessage(codes::chartNeedsCondition);
    // A missing condition and missing values are reported together, on separate lines.
    if (const std::size_t fewest = m_style->options.getFewestValues(); values < fewest) {
        text += text.isEmpty() ? u"" : u"\n";
        text += KTString::fromMessage(codes::chartNeedsSummaries, {static_cast<std::int64_t>(fewest)});
    }
    return text;
}

void RDChartDefinition::applyChartType()
{
    // The template goes first, so that the arrangement and the titles are set on top of it. The
    // final applyToGraph writes all the options, including a palette that was read from the
    // template for highlighting.
    m_style->applyChartType();
    if (const RDValueGridDefinitionBase* values = getValueGridDefinition())
        m_style->applyDataArrangement(*values);
    updateDefaultTitles();
    m_style->applyToGraph();
}

void RDChartDefinition::followValueGrid()
{
    if (const RDValueGridDefinitionBase* values = getValueGridDefinition()) {
        // Items must be refitted before anything draws, because their fields may have been
        // replaced or removed along with the chart's values.
        m_style->refreshHighlighting(*values);
        m_style->followDataArrangement(*values);
    }
    updateDefaultTitles();
}

void RDChartDefinition::updateDefaultTitles()
{
    const RDValueGridDefinitionBase* values = getValueGridDefinition();
    // Titles can't be generated from an incomplete grid, so the last ones stay.
    if (!values || !values->isComplete())
        return;
    RDChartOptions& options = m_style->options;
    // The copy allows the graph to be left alone if no text changed. Applying titles makes the
    // style forget which data it has loaded, and so costs a reload at the next drawing.
    const auto before = options.titles;
    for (std::size_t i = 0; i < options.titles.size(); ++i) {
        RDChartOptions::Title& title = options.titles[i];
        if (title.isDefault)
            title.text = makeDefaultTitle(static_cast<RDChartTitle>(i), options, *values, getReport());
    }
    if (options.titles != before)
        m_style->applyTitles();
}

bool RDChartDefinition::canComputeLookWhileReading() const
{
    const ChartHighlightingList* list = getHighlightingItems();
    // Inactive items count as well: a single one that depends on a print-time field makes this
    // false.
    return !list || std::ranges::all_of(list->items, &ChartHighlightingItem::isFreeOfPrintTimeFields);
}

// In older files a single pie of several values meant their totals, whatever its condition was.
void RDChartDefinition::upgradeAfterLoad()
{
    auto* details = castTo<RDDetailValueGridDefinition>(getValueGridDefinition());
    // A pie with one condition and three values, for example, ends up with no condition and three
    // totals. Since the condition is then gone, a second call changes nothing.
    if (details && details->lacksTotalsOption && m_style->options.isSinglePie() && details->getConditionCount() == 1
        && details->getNValueFields() > 1 && std::ranges::count(details->summariseFlags, 0) > 0) {
        details->showsTotals = true;
        details->removeCondition(0);
    }
}

// --- Records

KTRecordLayout RDChartDefinition::chartLayout()
{
    static constexpr KTRecordField parts[] = {
        byHand<&RDChartDefinition::storeContents, &RDChartDefinition::loadContents>("contents")};
    return {.type = RecordType::chartDefinition,
        .level = 4,
        .parts = parts,
        .end = RecordType::endOfChartDefinition,
        .stopType = RecordType::endOfChartObject};
}

KTCode RDChartDefinition::storeContents(KTRecordArchive& archive) const
{
    TRY(storeRecord(archive, layout(), this));
    // The style comes after the base class's record, in the order in which loadContents reads
    // them.
    return m_style->store(archive);
}

KTCode RDChartDefinition::loadContents(KTRecordArchive& archive)
{
    TRY(RDAnalysisObjectDefinition::load(archive));
    // The base class has loaded the grid by now, which setStyle needs to find the fields of the
    // highlighting items.
    setStyle(TRY(RDChartStyle::loadNew(archive, getReport())));
    return success;
}

KTCode RDChartDefinition::store(KTRecordArchive& archive)
{
    if (!getValueGridDefinition())
        return KTRStoreError(codes::notSupported);
    followValueGrid(); // It isn't told when one of its fields is renamed, or its group is deleted.
    return storeRecord(archive, chartLayout(), this);
}

KTCode RDChartDefinition::load(KTRecordArchive& archive) { return loadRecord(archive, chartLayout(), this); }

KTString RDChartDefinition::dump() const { return RDAnalysisObjectDefinition::dump() + m_style->dump(); }

KTResult<DSChartType> convertOldGraphType(std::int32_t oldCode)
{
    using Kind = RDChartKind;
    using enum RDChartSubtype;
    // Codes 0 and 1 mean the same bars. Code 500 gives the kind for which the style applies no
    // template, and 1000 is a known code that stands for no chart, so it succeeds.
    static constexpr std::pair<std::int32_t, DSChartType> types[] = {
        {0, {Kind::bar, sideBySideBar}},
        {1, {Kind::bar, sideBySideBar}},
        {2, {Kind::bar, stackedBar}},
        {3, {Kind::bar, percentBar}},
        {4, {Kind::bar, deepSideBySideBar}},
        {5, {Kind::bar, deepStackedBar}},
        {6, {Kind::bar, deepPercentBar}},
        {40, {Kind::pie, deepPie}},
        {41, {Kind::doughnut, doughnut}},
        {42, {Kind::pie, multiplePie}},
        {43, {Kind::pie, proportionalPie}},
        {80, {Kind::line, markedLine}},
        {120, {Kind::area, stackedArea}},
        {160, {Kind::riser3D, riser}},
        {161, {Kind::surface3D, surface}},
        {500, {Kind::fromGraph, none}},
        {1000, {Kind::none, none}},
    };
    for (const auto& [code, type] : types) {
        if (code == oldCode)
            return type;
    }
    return KTRStoreError(codes::notSupported);
}
