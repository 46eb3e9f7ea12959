#include "charts/options/RDChartOptions.h"

// The engine's measures, by the steps that hosts set.
static constexpr std::array<std::int16_t, 5> barWidths {11, 36, 51, 81, 99};
static constexpr std::array<std::int16_t, 5> markerSizes {250, 500, 750, 1000, 1250};
static constexpr std::size_t middleStep = 2;

static std::int16_t getMeasure(const std::array<std::int16_t, 5>& measures, std::int32_t step)
{
    const auto index = static_cast<std::size_t>(step);
    return measures[index < measures.size() ? index : middleStep];
}

const KTString* RDChartOptions::findNamedValue(const KTString& key) const
{
    const auto found = namedValues.find(key.view());
    return found == namedValues.end() ? nullptr : &found->second;
}

void RDChartOptions::setType(RDChartSubtype type)
{
    subtype = type;
    kind = static_cast<RDChartKind>(static_cast<std::int32_t>(type) / 10);
}

void RDChartOptions::setBarSize(VXBarSize size)
{
    barSize = size;
    barWidthValue = getMeasure(barWidths, size);
}

void RDChartOptions::setBarWidthValue(std::int16_t width)
{
    barWidthValue = width;
    const auto reached = std::ranges::upper_bound(barWidths, width) - barWidths.begin();
    barSize = static_cast<VXBarSize>(std::max<std::ptrdiff_t>(reached - 1, 0));
}

void RDChartOptions::setPieSize(VXPieSize size) { setPieSizeValue(static_cast<std::int16_t>(size)); }

void RDChartOptions::setPieSizeValue(std::int16_t size)
{
    pieSizeValue = size;
    pieSize = static_cast<VXPieSize>(size);
}

void RDChartOptions::setMarkerSize(VXMarkerSize size)
{
    markerSize = size;
    markerSizeValue = getMeasure(markerSizes, size);
}

void RDChartOptions::setMarkerSizeValue(std::int16_t size)
{
    markerSizeValue = size;
    const auto found = std::ranges::find(markerSizes, size);
    markerSize = found == markerSizes.end() ? vxMediumMarkers : static_cast<VXMarkerSize>(found - markerSizes.begin());
}

bool RDChartOptions::hasDataAxis() const
{
    using enum RDChartKind;
    constexpr RDChartKind kinds[] = {bar, line, area, scatter, radar, bubble, stock, numericAxis, dateBars};
    return std::ranges::count(kinds, kind) > 0;
}

bool RDChartOptions::isMultiplePie() const
{
    using enum RDChartSubtype;
    constexpr RDChartSubtype subtypes[] = {multiplePie, proportionalPie, multipleDoughnut, proportionalDoughnut};
    return isPieLike() && std::ranges::count(subtypes, subtype) > 0;
}

bool RDChartOptions::fitsDataShape(std::size_t groupLevels, std::size_t valueCount, DataMode mode) const
{
    using Subtype = RDChartSubtype;
    if (kind == RDChartKind::fromGraph || kind == RDChartKind::none)
        return true;
    if (mode == DataMode::forEachRecord)
        groupLevels = 1;
    if (groupLevels > 1 && valueCount > 1)
        return false;

    const bool hasOneSeries = groupLevels == 1 && valueCount == 1;
    const bool hasSeveralSeries = groupLevels > 1 || (groupLevels == 1 && valueCount > 1);
    const auto hasValuesPerPoint = [&](std::size_t count) { return groupLevels <= 1 && valueCount == count; };
    if (isMultiplePie())
        return groupLevels > 0 && !hasOneSeries;
    if (isThreeD())
        return !hasOneSeries;
    if (subtype == Subtype::pie || subtype == Subtype::deepPie || subtype == Subtype::doughnut
        || kind == RDChartKind::funnel)
        return !hasSeveralSeries;
    if (kind == RDChartKind::scatter || subtype == Subtype::highLow)
        return hasValuesPerPoint(2);
    if (kind == RDChartKind::bubble)
        return hasValuesPerPoint(3);
    if (subtype == Subtype::highLowOpenClose)
        return hasValuesPerPoint(4);
    return kind != RDChartKind::dateBars || (mode == DataMode::forEachRecord && valueCount == 2);
}
