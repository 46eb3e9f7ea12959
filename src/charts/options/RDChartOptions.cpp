/*
 * Keeps a chart's type and sizes consistent and decides whether a type can draw the data at hand.
 * The setters write two forms of a value together: a subtype with its kind, or a host's step with
 * the engine's measure. The shape checks look the subtype up in the chartTypes table for its
 * limits on groups and values. fitsDataShape asks hasRoomFor first, then adds what the data must
 * already have.
 */
#include "charts/options/RDChartOptions.h"

#include "interfaces/ChartTypes.h"

// The engine's measures, by the steps that hosts set.
static constexpr std::array<std::int16_t, 5> barWidths {11, 36, 51, 81, 99};
static constexpr std::array<std::int16_t, 5> markerSizes {250, 500, 750, 1000, 1250};
static constexpr std::size_t middleStep = 2;

static std::int16_t getMeasure(const std::array<std::int16_t, 5>& measures, std::int32_t step)
{
    // A negative step becomes a huge index, so this one comparison sends it to the middle step, as
    // it does a step above 4.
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
    // Dividing drops the units: markedStackedLine, 14, gives 1, a line, and none, 1000, gives 100.
    // An unnamed subtype can give a kind without a name.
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
    // A width between two steps counts as the lower one: 60 finds 81 at index 3 and so gets step
    // 2. A width below 11 would give -1 and is raised to 0.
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
    // Just the exact measures have a step. Another size, such as 600, is reported as medium while
    // markerSizeValue keeps the 600.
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

static const ChartTypeFields& findTypeFields(RDChartSubtype type)
{
    static constexpr ChartTypeFields ofUnnamedType {
        .constant = noChartConstant, .mostConditions = 2, .fewestValues = 1, .mostValues = UINT8_MAX};
    const auto* found = std::ranges::find(chartTypes, static_cast<std::int32_t>(type), &ChartTypeFields::type);
    return found == std::end(chartTypes) ? ofUnnamedType : *found;
}

static bool takesExactNumber(const ChartTypeFields& fields)
{
    // One value exactly doesn't count here, as hasRoomFor lets such a type take more values when
    // there are no groups.
    return fields.fewestValues > 1 && fields.fewestValues == fields.mostValues;
}

std::size_t RDChartOptions::getFewestValues() const
{
    const ChartTypeFields& fields = findTypeFields(subtype);
    return takesExactNumber(fields) ? fields.fewestValues : 1;
}

bool RDChartOptions::hasRoomFor(DataShape shape) const
{
    if (kind == RDChartKind::fromGraph || kind == RDChartKind::none)
        return true;
    const ChartTypeFields& fields = findTypeFields(subtype);
    if (shape.mode == DataMode::forEachRecord && shape.groupLevels > 1) // the first one names the records
        return false;
    const std::size_t levels = shape.mode == DataMode::forEachRecord ? 1 : shape.groupLevels;
    // A second level takes the place of further values, so at most one value may go with it.
    if (levels > 1)
        return fields.mostConditions > 1 && shape.valueCount <= 1;
    // Without groups, a pie has a slice for each value.
    return shape.valueCount <= fields.mostValues || (levels == 0 && fields.mostValues == 1);
}

bool RDChartOptions::fitsDataShape(DataShape shape) const
{
    if (kind == RDChartKind::fromGraph || kind == RDChartKind::none)
        return true;
    const ChartTypeFields& fields = findTypeFields(subtype);
    const std::size_t levels = shape.mode == DataMode::forEachRecord ? 1 : shape.groupLevels;
    if (!hasRoomFor({levels, shape.valueCount, shape.mode})
        || (kind == RDChartKind::dateBars && shape.mode != DataMode::forEachRecord))
        return false;
    if (takesExactNumber(fields))
        return shape.valueCount == fields.fewestValues;
    if (levels == 0)
        return !isMultiplePie();
    // With one level, a chart without values passes, but one with too few doesn't: if the type
    // needs at least 2, then 0 and 2 fit and 1 fails.
    return levels > 1 || shape.valueCount == 0 || shape.valueCount >= fields.fewestValues;
}
