/*
 * Holds a chart's options, its highlighting and the graph that draws them, and keeps the three
 * consistent. Edits are made in the options and pushed to the graph through changeGraph, which
 * also drops the record of the data loaded last. Drawing goes through bindWithData, which repairs
 * a graph that fell behind and reloads data only if something changed. Highlighting items refer to
 * fields of the value grid, so the owner of the grid must have them released before it goes and
 * refreshed after it changes.
 */
#include "charts/object/RDChartStyle.h"

#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/drawing/FontManager.h"
#include "reportdef/containers/document/RDReportDocument.h"
#include "reportdef/paragraphs/RDNewObjectFont.h"
#include "reportdef/reportobj/analysis/RDValueGridDefinition.h"

static void setDefaultFonts(RDChartOptions& options, const LogicalFont& base)
{
    struct Row {
        std::int32_t points;
        std::uint32_t style = 0;
    };
    constexpr std::uint32_t bold = KTFontDesc::bold;
    constexpr std::int32_t pointsPerInch = 72;
    // The rows must stay in the order of options.fonts, since both are read by the same index.
    constexpr Row rows[RDChartOptions::fontCount] = {
        {14, bold}, {10}, {8, bold | KTFontDesc::italic}, // title, subtitle, footnote
        {8, bold}, {8, bold}, {8, bold}, // the titles of the axes
        {7}, {7}, {7}, {7}, // the legend and the labels
    };
    for (std::size_t i = 0; i < options.fonts.size(); ++i) {
        plat::FontDescription& font = options.fonts[i] = base.getLogFont(KTFontDesc::screenDpi);
        // Points become pixels, multiplied before dividing to lose less in whole numbers: 14
        // points at 96 dots per inch give -18. The minus sign asks for the height of the
        // characters instead of the line, as in a Windows LOGFONT.
        font.height = -rows[i].points * KTFontDesc::screenDpi / pointsPerInch;
        if (rows[i].style & bold)
            font.weight = KTFontDesc::boldWeight;
        if (rows[i].style & KTFontDesc::italic)
            font.italic = 1;
    }
}

RDChartStyle::RDChartStyle(RDReportDefinition& report)
    : m_report(report)
    , m_graph(*DSChartInterface::newGraph())
{
    // Without a font for new charts the options keep the fonts they were made with.
    if (const LogicalFont* font = findNewObjectFont(report.getFontManager(), RDNewObjectFont::chart))
        setDefaultFonts(options, *font);
}

RDChartStyle::~RDChartStyle() = default;

DSChartInterface* RDChartStyle::getChartInterface() const
{
    RDReportDocument* document = RDReportDocument::of(m_report.getDocument());
    return document ? &DSChartInterface::of(*document) : nullptr;
}

// --- From the options to the graph

template <typename Change>
void RDChartStyle::changeGraph(Change change)
{
    m_feed.reset();
    // The graph counts as behind while it is being changed. If the change throws, the flag stays
    // set and bindWithData applies the whole style again; otherwise the former state returns,
    // because a partial change doesn't catch up on earlier ones.
    const bool wasBehind = std::exchange(m_isGraphBehind, true);
    if (DSChartInterface* charts = getChartInterface())
        change(charts->setGraph(m_graph));
    m_isGraphBehind = wasBehind;
}

void RDChartStyle::applyToGraph()
{
    m_unreadGraph.reset();
    changeGraph([&](const DSChartBinding& graph) { graph->applyStyle(options); });
    m_isGraphBehind = false;
}

void RDChartStyle::applyTitles()
{
    changeGraph([&](const DSChartBinding& graph) { graph->setStyleTitles(options); });
}

void RDChartStyle::applyChartType()
{
    m_unreadGraph.reset();
    changeGraph([&](const DSChartBinding& graph) {
        // A chart of the kind fromGraph takes its look from the graph itself, which a template
        // would overwrite.
        if (options.kind != RDChartKind::fromGraph)
            graph->applyTemplate(options.kind, options.subtype, options.graphColor);
        // Highlighting needs the normal colours in the options too, and the template has just
        // changed them in the graph.
        if (getHighlightingItems())
            graph->readPaletteIntoStyle(options);
    });
}

void RDChartStyle::applyDataArrangement(const RDValueGridDefinitionBase& values)
{
    changeGraph([&](const DSChartBinding& graph) { graph->applyDefaultOrientation(values.isSingleSeries()); });
    m_arrangement = values.isSingleSeries() ? Arrangement::singleSeries : Arrangement::severalSeries;
}

void RDChartStyle::followDataArrangement(const RDValueGridDefinitionBase& values)
{
    const Arrangement needed = values.isSingleSeries() ? Arrangement::singleSeries : Arrangement::severalSeries;
    // A loaded graph already has its orientation, so the first call only notes which arrangement
    // it stands for. Later calls turn the graph when a single series becomes several, or the
    // reverse.
    if (m_arrangement == Arrangement::asLoaded)
        m_arrangement = needed;
    else if (m_arrangement != needed)
        applyDataArrangement(values);
}

template <auto... members>
static void copyMembers(RDChartOptions& target, const RDChartOptions& source)
{
    ((target.*members = source.*members), ...);
}

void RDChartStyle::assignFrom(const RDChartStyle& other)
{
    using O = RDChartOptions;
    const RDChartOptions& source = other.options;
    for (std::size_t i = 0; i < options.titles.size(); ++i) {
        // Only a title that is empty and not generated takes the other style's text, so nothing
        // the chart already says is lost.
        if (O::Title& title = options.titles[i]; title.text.isEmpty() && !title.isDefault)
            title.text = source.titles[i].text;
    }
    copyMembers<&O::fonts, &O::direction, &O::barSize, &O::barWidthValue, &O::pieSize, &O::pieSizeValue,
        &O::sliceDetachment, &O::markerSize, &O::markerSizeValue, &O::markerShape, &O::groupGridlines, &O::dataAxis,
        &O::data2Axis, &O::seriesAxis, &O::engineValue, &O::hasDepthEffect>(options, source);
    // These settings make sense only between charts of exactly the same type, so they stay as they
    // are if the kind or the subtype differs.
    if (options.kind == source.kind && options.subtype == source.subtype) {
        copyMembers<&O::showLegend, &O::legendPosition, &O::legendLayout, &O::graphColor, &O::dataLabels,
            &O::dataLabelFormat, &O::viewingAngle>(options, source);
        copyHighlightingItems(other.getHighlightingItems());
    }
    applyToGraph();
}

// --- Data

void RDChartStyle::applyChartChanges(DSChartSource& source, std::uint32_t changes)
{
    m_feed.reset();
    if (DSChartInterface* charts = getChartInterface())
        charts->applyChartChanges(source, changes);
}

DSChartBinding RDChartStyle::bindWithData(DSChartSource& source)
{
    if (m_isGraphBehind)
        applyToGraph();
    DSChartInterface& charts = *getChartInterface();
    const DSChartValueGrid* grid = source.getValueGrid();
    // The feed sums up what the graph was last given. An equal feed skips loading, while a new
    // grid revision, subtitle, notice or window triggers it.
    Feed feed {grid ? std::optional(grid->getRevision()) : std::nullopt, source.getSubtitle(), source.getNotice(),
        source.getDataWindow()};
    if (m_feed != feed) {
        m_feed.reset(); // in case this throws, and leaves half of the new data
        charts.setChartSource(source)->loadChartData();
        m_feed = std::move(feed);
    }
    // The source is bound again even if its data was still current, as the caller draws through
    // this binding.
    return charts.setChartSource(source);
}

// --- Highlighting

const ChartHighlightingList* RDChartStyle::getHighlightingItems() const
{
    return m_highlighting.items.empty() ? nullptr : &m_highlighting;
}

bool RDChartStyle::hasActiveHighlighting() const
{
    return std::ranges::any_of(m_highlighting.items, &ChartHighlightingItem::isActive);
}

void RDChartStyle::copyHighlightingItems(const ChartHighlightingList* source)
{
    // The copies are finished before the old items are replaced, so a failing clone leaves the
    // list whole. A null source empties it.
    std::vector<std::unique_ptr<ChartHighlightingItem>> copies;
    for (std::size_t i = 0; source && i < source->items.size(); ++i)
        copies.push_back(source->items[i]->clone());
    m_highlighting.items = std::move(copies);
    changeGraph([&](const DSChartBinding& graph) {
        // Colours already in the options are kept; the palette is read only if there are none.
        if (getHighlightingItems() && options.seriesColours.empty())
            graph->readPaletteIntoStyle(options);
    });
}

void RDChartStyle::resolveHighlightingFields(const RDValueGridDefinitionBase& values)
{
    const auto* standard = castTo<RDStandardValueGridDefinition>(&values);
    for (const auto& item : m_highlighting.items) {
        if (item->field || !standard)
            continue;
        RDFieldDefinition* field = standard->getValueField(item->valueIndex);
        // If the stored index has no field in this grid, the item falls back to the first value.
        item->field.set(field ? field : standard->getValueField(0));
    }
}

void RDChartStyle::releaseSummariesOfChart()
{
    for (const auto& item : m_highlighting.items) {
        const auto* summary = castTo<RDSummaryFieldDefinition>(item->field.get());
        // Summaries placed elsewhere and plain fields don't belong to the chart's grid, so items
        // on them stay tied. The index is left alone, as it can lead back to a value later.
        if (summary && summary->getLocation() == RDSummaryFieldDefinition::Location::valueGrid)
            item->field.set(nullptr);
    }
}

// An item on a summary moves to the chart's value that is the same summary, and is deleted if there is none.
void RDChartStyle::fitItemsToSummaries(const RDValueGridDefinitionBase& values)
{
    // The cast relies on refreshHighlighting calling this only for a detail grid.
    const auto& details = static_cast<const RDDetailValueGridDefinition&>(values);
    resolveHighlightingFields(details);
    for (auto& item : m_highlighting.items) {
        if (!item->field || !isA<RDSummaryFieldDefinition>(*item->field))
            continue;
        // The very same field wins over an equal summary, so with two equal values an item stays
        // on its own one. An item without a match loses its field, by which refreshHighlighting
        // then deletes it.
        std::optional<std::size_t> index = details.indexOfValueField(*item->field);
        for (std::size_t i = 0; !index && i < details.getNValueFields(); ++i) {
            if (isSameSummary(*details.getValueField(i), *item->field))
                index = i;
        }
        item->field.set(index ? details.getValueField(*index) : nullptr);
        item->valueIndex = static_cast<std::uint16_t>(index.value_or(0));
    }
}

// Colours follow the innermost condition, or the value if there is only one.
static bool isColouredBy(const RDStandardValueGridDefinition& values, const RDFieldDefinition& field)
{
    // With one condition the index is 0, with two it is 1, the inner one.
    const RDFieldDefinition* condition = values.getConditionField(values.getConditionCount() == 1 ? 0 : 1);
    if (&field == condition)
        return true;
    // With several values the colours can't follow a single one, so only the condition counts.
    if (values.getNValueFields() != 1)
        return false;
    const RDFieldDefinition& value = *values.getValueField(0);
    const auto* details = castTo<RDDetailValueGridDefinition>(&values);
    // An item may also name the field beneath the value, but only where the chart shows that value
    // without groups or without summarising it.
    const bool showsPlainValues = !condition || (details && details->isUnsummarised(0));
    return isSameSummary(field, value) || (showsPlainValues && value.getSummarizedField() == &field);
}

void RDChartStyle::refreshHighlighting(const RDValueGridDefinitionBase& values)
{
    const auto* standard = castTo<RDStandardValueGridDefinition>(&values);
    if (!getHighlightingItems() || !standard)
        return;
    const bool isOfDetails = values.getKind() == RDValueGridKind::detail;
    // A chart of totals keeps its items, even those without a field, and merely turns them off, so
    // they can return when the totals are switched off.
    const bool showsTotalsOnly = isOfDetails && standard->showsTotals;
    if (!showsTotalsOnly) {
        if (isOfDetails)
            fitItemsToSummaries(values);
        std::erase_if(m_highlighting.items, [](const auto& item) { return !item->field; });
    }
    // The field is dereferenced only when totals aren't shown, and in that case items without one
    // have just been erased.
    for (const auto& item : m_highlighting.items)
        item->isActive = !showsTotalsOnly && isColouredBy(*standard, *item->field);
}
