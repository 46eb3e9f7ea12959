// Turns the value grid of an instance into the dataset and the theme of the map control.

#include "charts/valuegrid/DSValueGrids.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "maps/DSMapControl.h"
#include "messages/ktlib.h"
#include "reportdef/map/RDMapObject.h"
#include "reportdef/olapgrid/RDOlapGridObject.h"

KTCode DSMapControl::buildMap()
{
    DSMapViewState& view = m_instance->viewState;
    bool isFirstTime = view.layers.empty();
    bool isGrouped = m_instance->getMapGrid()->hasListConditionsOnly();
    if (isFirstTime)
        m_control.layers.clear();
    else if (!isGrouped && view.getCurrentLayer())
        m_instance->bindLayerName = view.getCurrentLayer()->name;

    m_instance->isDataBound = false;
    m_control.unbind();
    Layers installed = getInstalledLayers();
    auto bind = [&] {
        const MapDataset dataset = TRY(makeDataset());
        if (isGrouped)
            return bindCombinedRegions(
                dataset, installed, [&](const KTString& group) { return getNamedGroupMembers(group); });
        isGrouped = bindData(dataset, installed).failed();
        return isGrouped ? bindOlapMembers(dataset, installed) : success;
    };
    if (KTCode code = bind(); code.failed()) {
        m_instance->discardPictures();
        return code;
    }
    m_instance->isDataBound = true;

    // The layer that combined regions are made from lies right below them.
    const MapLayer* extent = isGrouped ? m_control.layers[1].data.get() : m_control.getBoundLayer();
    isFirstTime |= std::ranges::count(view.layers, extent->getName(), &DSMapLayerState::name) == 0;
    const double aspect = extent->getBounds().width() / extent->getBounds().height();
    m_instance->mapAspect = std::isnormal(aspect) ? std::clamp(aspect, 0.1, 10.0) : 1;
    resizeWindow();
    m_control.displayTransform = {};
    m_control.setBounds(extent->getBounds());
    createTheme();
    if (!isFirstTime) {
        restoreView();
        return success;
    }
    addBackground(installed);
    view.layers.clear();
    captureState();
    m_instance->initialCentre = view.centre;
    centreOnMatchedRegions();
    return success;
}

// --- Data

static const RDFieldDefinition* findFirstValueField(const RDValueGridDefinitionBase* values)
{
    if (const auto* standard = castTo<RDStandardValueGridDefinition>(values))
        return standard->getValueField(0);
    if (const auto* olap = castTo<RDOlapValueGridDefinition>(values))
        return olap->getGridObject() ? olap->getGridObject()->getValueField() : nullptr;
    const auto* crossTab = castTo<RDCrossTabValueGridDefinition>(values);
    return crossTab ? crossTab->getSummary() : nullptr;
}

KTResult<MapDataset> DSMapControl::makeDataset() const
{
    constexpr DSGridValueBase::Index mostFields = 20;
    const RDMapDefinition* definition = m_instance->getMapDefinition();
    const RDFieldDefinition* valueField =
        findFirstValueField(definition ? definition->getValueGridDefinition() : nullptr);
    if (!valueField)
        return codes::notSupported;

    MapDataset dataset;
    const auto* summary = castTo<RDSummaryFieldDefinitionBase>(valueField);
    if (summary && summary->getOperation() == RDSummaryOperation::average)
        dataset.aggregation = MapDataset::Aggregation::average;
    const DSMapValueGrid& grid = *m_instance->getMapGrid();
    const DSGridValueBase::Index fieldCount = std::clamp(grid.getNRows(), 1, mostFields);
    for (DSGridValueBase::Index field = 0; field < fieldCount; ++field)
        dataset.fields.push_back(grid.getRowLabel(field));
    if (fieldCount == 1 && dataset.fields.front().isEmpty())
        dataset.fields.front() = valueField->getDescriptiveName();

    std::unordered_map<KTString, KTString> substitutes;
    for (std::size_t i = 0; i < std::min(m_instance->valueNames.size(), m_instance->substituteNames.size()); ++i)
        substitutes.emplace(m_instance->valueNames[i], m_instance->substituteNames[i]);
    for (DSGridValueBase::Index region = 0; region < grid.getNColumns(); ++region) {
        MapDataset::Row& row = dataset.rows.emplace_back(grid.getColumnLabel(region), std::vector<double>());
        if (auto found = substitutes.find(row.name); found != substitutes.end())
            row.name = found->second == row.name ? KTString() : found->second;
        for (DSGridValueBase::Index field = 0; field < fieldCount; ++field)
            row.values.push_back(grid.getNumberAt(region, field));
    }
    return dataset;
}

std::shared_ptr<const MapLayer> DSMapControl::resolveBinding(std::span<const MapMatch> matches)
{
    auto getName = [](const MapMatch& match) { return match.layer->getName(); };
    if (m_instance->candidateLayers.empty())
        std::ranges::transform(matches, std::back_inserter(m_instance->candidateLayers), getName);
    auto chosen = std::ranges::find(matches, m_instance->bindLayerName, getName);
    if (chosen == matches.end()) {
        chosen = std::ranges::max_element(
            matches, {}, [](const MapMatch& match) { return std::pair(match.sourceMatches, match.tableMatches); });
    }
    return chosen == matches.end() ? nullptr : chosen->layer;
}

static void logMissingRegions(std::u16string_view outlines, std::span<const KTString> groups)
{
    if (groups.empty())
        return;
    DiagnosticLogger log(u"Draw map");
    log.addInformation(u"Outlines", outlines);
    for (const KTString& group : groups)
        log.addInformation(u"Group without a region", group);
}

KTCode DSMapControl::bindData(const MapDataset& dataset, const Layers& candidates)
{
    constexpr int matchThreshold = 10; // percent of the rows
    constexpr plat::Colour overridingColour = 0xC0C0C0;
    const std::shared_ptr<const MapLayer> layer =
        resolveBinding(m_control.findMatches(dataset, candidates, matchThreshold));
    if (!layer) {
        logMissingRegions(u"none fits", dataset.getNames());
        return codes::notSupported;
    }
    const std::vector<std::size_t> unmatched = m_control.bind(dataset, layer);
    m_instance->unmatchedRows.clear();
    std::vector<KTString> missing;
    for (const std::size_t row : unmatched) {
        missing.push_back(dataset.rows[row].name);
        m_instance->unmatchedRows.push_back(m_instance->getMapGrid()->getColumnLabel(static_cast<std::int32_t>(row)));
    }
    logMissingRegions(layer->getName(), missing);
    m_instance->hasUnmatchedRows =
        !unmatched.empty() && layer->getFeatures().size() != dataset.rows.size() - unmatched.size();
    for (MapControl::Layer& loaded : m_control.layers)
        loaded.regionColour = overridingColour;
    return success;
}

// Points and lines are drawn on the smallest layer of regions that surrounds them.
void DSMapControl::addBackground(const Layers& installed)
{
    const MapLayer& bound = *m_control.getBoundLayer();
    if (bound.getFeatureType() == MapFeatureType::region)
        return;
    std::shared_ptr<const MapLayer> best;
    for (const auto& layer : installed) {
        const MapBounds& bounds = layer->getBounds();
        if (layer->getFeatureType() == MapFeatureType::region && !m_control.findLayer(layer->getName())
            && bounds.contains({bound.getBounds().xMin, bound.getBounds().yMin})
            && bounds.contains({bound.getBounds().xMax, bound.getBounds().yMax})
            && (!best || bounds.width() < best->getBounds().width()))
            best = layer;
    }
    if (best)
        m_control.layers.push_back({best, {}});
}

// --- The theme

std::optional<double> getChartSizeScale(const RDMapStyle& style, MapThemeType type)
{
    constexpr double byCode[] = {0.5, 1, 2};
    auto code = static_cast<std::size_t>(type == MapThemeType::bar ? style.barSize : style.pieSize);
    const bool hasCharts = type == MapThemeType::bar || type == MapThemeType::pie;
    return hasCharts && code < std::size(byCode) ? std::optional(byCode[code]) : std::nullopt;
}

static MapTheme makeTheme(const RDMapStyle& style)
{
    using enum MapThemeType;
    using enum MapDistribution;
    constexpr MapThemeType types[] = {ranged, dotDensity, graduatedSymbol, pie, bar};
    // A style has no limits for custom ranges, so these are of equal size too.
    constexpr MapDistribution distributions[] = {equalCount, equalSize, naturalBreaks, standardDeviation, equalSize};
    auto lookUp = [](const auto& table, auto code) {
        auto index = static_cast<std::size_t>(code);
        return table[index < std::size(table) ? index : 0];
    };
    return {.type = lookUp(types, style.mapType),
        .rangeCount = style.rangeCount,
        .distribution = lookUp(distributions, style.rangeDistribution),
        .allowsEmptyRanges = style.allowsEmptyRanges,
        .firstColour = style.firstRangeColour,
        .lastColour = style.lastRangeColour,
        .isGraduated = style.isPieGraduated,
        .symbol = style.symbolStyle,
        .hasLargeDots = style.dotSize == RDMapDotSize::large};
}

void DSMapControl::createTheme()
{
    RDMapStyle& style = *m_instance->getStyle();
    const auto* groups = castTo<RDGroupValueGridDefinition>(m_instance->getMapDefinition()->getValueGridDefinition());
    if (groups && groups->getNValueFields() == 1
        && (style.mapType == RDMapType::pie || style.mapType == RDMapType::bar))
        style.mapType = RDMapType::ranged;

    MapTheme theme = makeTheme(style);
    if (m_control.getBoundLayer()->getFeatureType() == MapFeatureType::point) {
        theme.type = MapThemeType::graduatedSymbol;
        MapLayerSettings& settings = m_control.findLayer(m_control.getBoundLayer()->getName())->settings;
        settings.hasZoomRange = settings.visible = false;
    }
    theme.size *= m_instance->chartSizeFactor * getChartSizeScale(style, theme.type).value_or(1);
    theme.width *= m_instance->chartWidthFactor;
    m_control.theme = std::move(theme);
    m_control.title = style.title;
}

// The view moves towards the regions that have values, but not beyond the layers.
void DSMapControl::centreOnMatchedRegions()
{
    constexpr std::size_t mostFeatures = 1000;
    const MapLayer& layer = *m_control.getBoundLayer();
    MapBounds matched;
    for (std::size_t feature = 0; feature < layer.getFeatures().size(); ++feature) {
        if (m_control.getFeatureData(feature))
            matched.include(layer.getFeatures()[feature].bounds);
    }
    if (layer.getFeatures().size() > mostFeatures || !matched.isSet())
        return;
    MapBounds extent;
    for (const MapControl::Layer& loaded : m_control.layers)
        extent.include(loaded.data->getBounds());
    auto keepInside = [](double centre, double size, double low, double high) {
        return size >= high - low ? (low + high) / 2 : std::clamp(centre, low + size / 2, high - size / 2);
    };
    m_control.centre = {keepInside(matched.centre().x, m_control.zoom, extent.xMin, extent.xMax),
        keepInside(matched.centre().y, m_control.zoom / m_instance->mapAspect, extent.yMin, extent.yMax)};
    takeView();
}
