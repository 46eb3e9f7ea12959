/*
 * Keeps the one table that says what each attribute of a chart is called, how many numbers its
 * value has and what it starts with, and finds rows in it by number or by name. The table is
 * ordered by number, which the build checks, so the search by number can halve its way through,
 * while the search by name goes from row to row. The rest turns stored values, which are kept as
 * floating-point numbers, into integers and colours, and tells from a chart's type whether it has
 * a second value axis.
 */
#include "chart/ChartAttribute.h"

// The width is the count of numbers in a value: a colour has 3, the margins of a pie 4, and the
// words of a title none, since they are text. The initial value may be left out, or be shorter
// than the width, as for yGrid, which gives two of its four numbers.
std::span<const ChartAttributeInfo> getChartAttributes()
{
    using enum ChartAttribute;
    // Effects are kept for editing clients; a printed chart doesn't show them.
    static constexpr ChartAttributeInfo attributes[] = {
        // number, name, width, meaning, initial value
        {needsLayout, "needsLayout", 1, "the chart has changed since an editor saw it"},
        {barGap, "barGap", 1, "the room between the bars of two groups, in percent of a group's width", {19}},
        {legendBySeries, "legendBySeries", 1, "the legend lists series, not groups; it follows colourBy", {1}},
        {effectOrder, "effectOrder", 1, "when an element's effect is played", {1}},
        {effectPathMode, "effectPathMode", 1, "how the path of an effect is followed", {1}},
        {effectStrength, "effectStrength", 1, "in percent", {100}},
        {extraValues, "extraValues", 1, "how many values a point has beyond its first"},
        {hasExtraValues, "hasExtraValues", 1, "a point has several values"},
        {depthEffect, "depthEffect", 1, "a flat chart is drawn with depth"},
        {xFromZero, "xFromZero", 1, "a numeric group axis includes 0"},
        {yAutoScale, "yAutoScale", 1, "the value axis follows the data and need not include 0"},
        {y2AutoScale, "y2AutoScale", 1, "the same for the second value axis"},
        {labelStagger, "labelStagger", 2, "the second number puts every other group label on a lower line"},
        {yGrid, "yGrid", 4, "manual divisions or not, their number, major lines, minor lines", {0, 1}},
        {y2Grid, "y2Grid", 4, "the same for the second value axis", {0, 1}},
        {hasOwnColour, "hasOwnColour", 1, "a single value doesn't take its colour from the palette"},
        {markerShape, "markerShape", 1, "a ChartMarkerShape", {1}},
        {markerSize, "markerSize", 1, "in hundredths of a point, across the marker and its margin", {750}},
        {isVertical, "isVertical", 1, "values rise upwards, not to the right", {1}},
        {yRange, "yRange", 3, "fixed or not, maximum, minimum"},
        {y2Range, "y2Range", 3, "the same for the second value axis"},
        {effectPath, "effectPath", 1, "the path of an effect", {1}},
        {markers, "markers", 1, "a ChartMarkers", {2}},
        {effect2, "effect2", 1, "the element has an effect of this kind"},
        {effect3, "effect3", 1, "likewise"},
        {effectEnd, "effectEnd", 1, "where an effect ends"},
        {effect8, "effect8", 1, "the element has an effect of this kind"},
        {effectStart, "effectStart", 1, "where an effect starts"},
        {effect5, "effect5", 1, "the element has an effect of this kind"},
        {effect6, "effect6", 1, "likewise"},
        {effect7, "effect7", 1, "likewise"},
        {effect15, "effect15", 1, "likewise"},
        {effectCount, "effectCount", 1, "how often an effect is played", {1}},
        {effect0, "effect0", 1, "the element has an effect of this kind"},
        {effect4, "effect4", 1, "likewise"},
        {effect1, "effect1", 1, "likewise"},
        {dataLabelParts, "dataLabelParts", 1, "what data labels say, as bits of chartLabelPart"},
        {showLegend, "showLegend", 1, "the legend is drawn", {1}},
        {groupLabels, "groupLabels", 1, "has the bit chartAxisLabelsShown", {2}},
        {showGroupTitle, "showGroupTitle", 1, "the title of the group axis is drawn", {1}},
        {showYTitle, "showYTitle", 1, "the title of the value axis is drawn", {1}},
        {showY2Title, "showY2Title", 1, "the title of the second value axis is drawn", {1}},
        {xLabels, "xLabels", 1, "has the bit chartAxisLabelsShown, for a numeric group axis", {2}},
        {yLabels, "yLabels", 1, "likewise for the value axis", {2}},
        {y2Labels, "y2Labels", 1, "likewise for the second value axis", {2}},
        {pieTilt, "pieTilt", 1, "how far a pie leans back, 0 to 60"},
        {pieMargins, "pieMargins", 4, "left, top, right and bottom of a pie, in percent of its radius", {8, 8, 8, 8}},
        {piesPerRow, "piesPerRow", 1, "at most; 0 is any number"},
        {sliceLabelParts, "sliceLabelParts", 1, "what the labels of slices say, as bits of chartLabelPart"},
        {showPieLabels, "showPieLabels", 1, "each of several pies is named"},
        {sliceOffset, "sliceOffset", 1, "how far a slice is pulled out, in percent of the farthest"},
        {pieThickness, "pieThickness", 1, "of a pie or funnel, 0 to 100"},
        {showDataLabels, "showDataLabels", 1, "values are labelled"},
        {needsLayout3D, "needsLayout3D", 1, "like needsLayout"},
        {divisions3D, "divisions3D", 2, "manual divisions or not, their number", {0, 1}},
        {floorGrid3D, "floorGrid3D", 3, "lines for groups, values and series"},
        {leftWallGrid3D, "leftWallGrid3D", 3, "likewise"},
        {rightWallGrid3D, "rightWallGrid3D", 3, "likewise"},
        {markerShape3D, "markerShape3D", 1, "like markerShape", {1}},
        {markerSize3D, "markerSize3D", 1, "like markerSize", {750}},
        {yRange3D, "yRange3D", 3, "like yRange"},
        {showGroupLabels3D, "showGroupLabels3D", 1, "groups are labelled", {1}},
        {showGroupTitle3D, "showGroupTitle3D", 1, "the title of the group axis is drawn", {1}},
        {showYLabels3D, "showYLabels3D", 1, "the left value axis is labelled", {1}},
        {showYTitle3D, "showYTitle3D", 1, "its title is drawn", {1}},
        {showY2Labels3D, "showY2Labels3D", 1, "the right value axis is labelled"},
        {showY2Title3D, "showY2Title3D", 1, "its title is drawn"},
        {showSeriesLabels3D, "showSeriesLabels3D", 1, "series are labelled", {1}},
        {showSeriesTitle3D, "showSeriesTitle3D", 1, "the title of the series axis is drawn", {1}},
        {showLegend3D, "showLegend3D", 1, "like showLegend"},
        {viewingAngle, "viewingAngle", 1, "one of 16 views, from 1", {1}},
        {colourBy, "colourBy", 1, "a ChartColourBy", {1}},
        {legendFitted, "legendFitted", 1,
            "the legend takes its size from its entries, as it always does when it is drawn"},
        {legendValues, "legendValues", 1, "a ChartLegendValues, for pies and funnels", {5}},
        {reverseGroups, "reverseGroups", 1, "the last group comes first"},
        {reverseSeries, "reverseSeries", 1, "the last series comes first"},
        {seriesInColumns, "seriesInColumns", 1, "a column of the data is a series, and a row a group"},
        {graphOption, "graphOption", 1, "is kept for the report"},
        {fillColour, "fillColour", 3, "red, green and blue, each up to 65535", {0x9900, 0x9900, 0x9900}},
        {textColour, "textColour", 3, "likewise", {0x3300, 0x3300, 0x3300}},
        {fontFace, "fontFace", 2, "pitch and family, character set; the text is the face", {0, 1}},
        {fontSize, "fontSize", 1, "in tenths of a point", {68}},
        {fontStyle, "fontStyle", 1, "bits of chartFontStyle"},
        {graphType, "graphType", 2, "a ChartType", {2, 8}},
        {isFilled, "isFilled", 1, "an entry of the palette fills its areas", {1}},
        {lineColour, "lineColour", 3, "like fillColour; without it a line has the colour of its series"},
        {placement, "placement", 4, "left, top, right and bottom of an element that was moved, in placementUnits"},
        {showFootnote, "showFootnote", 1, "the footnote is drawn", {1}},
        {showSubtitle, "showSubtitle", 1, "the subtitle is drawn", {1}},
        {showTitle, "showTitle", 1, "the title is drawn", {1}},
        {dataOrigin, "dataOrigin", 2, "is kept for editors"},
        {dataLabelFormat, "dataLabelFormat", 3, "a ChartNumberFormat", {0, 0, 1}},
        {xFormat, "xFormat", 3, "likewise, for a numeric group axis", {0, 0, 1}},
        {yFormat, "yFormat", 3, "likewise, for the value axis", {0, 0, 1}},
        {y2Format, "y2Format", 3, "likewise, for the second value axis", {0, 0, 1}},
        {sliceLabelFormat, "sliceLabelFormat", 3, "likewise, for the labels of slices", {0, 0, 1}},
        {effectDirection, "effectDirection", 1, "one bit, which also names the kind of effect"},
        {legendSide, "legendSide", 1, "a ChartLegendSide", {1}},
        {allMarkerSizes, "allMarkerSizes", 1, "the size that was last given to all markers", {750}},
        {allMarkerShapes, "allMarkerShapes", 1, "the shape that was last given to all markers", {1}},
        {xAxisKind, "xAxisKind", 2, "the groups are dates, the groups are numbers"},
        {engineValue, "engineValue", 1, "is kept for the report"},
        {titleWords, "titleWords", 0, "the text of a title"},
        {isRemoved, "isRemoved", 1, "the element isn't drawn"},
        {fillHatch, "fillHatch", 1, "a ChartHatch, of an entry of the palette"},
        {lineDash, "lineDash", 1, "the pattern of a series' line; 0 is solid"},
        {isOutlined, "isOutlined", 1, "areas have black edges, for print without colours"},
    };
    // `describe` searches by halves and would miss rows that are out of order. A new row therefore
    // goes where its number belongs, not at the end or by its name; in the wrong place it stops
    // the build.
    static_assert(std::ranges::is_sorted(attributes, {}, &ChartAttributeInfo::number));
    // The array is static, so the span, and pointers or references to its rows, stay valid for the
    // whole run.
    return attributes;
}

// The attribute must have a row in the table. The search yields the first row whose number is not
// less than the one asked for, so for a number without a row that would be the next higher one, or
// the end.
const ChartAttributeInfo& describe(ChartAttribute attribute)
{
    // The span is a temporary, but its iterators point into the static array, so the reference
    // outlives this statement.
    return *std::ranges::lower_bound(getChartAttributes(), attribute, {}, &ChartAttributeInfo::number);
}

// For names that come from outside the program's own constants: an unknown one gives null, which
// callers must expect, while `describe` takes it for granted that the row exists. Upper and lower
// case must match, so "bargap" doesn't find barGap.
const ChartAttributeInfo* findChartAttribute(std::string_view name)
{
    // A plain search from the first row, because the order by number says nothing about names.
    const auto found = std::ranges::find(getChartAttributes(), name, &ChartAttributeInfo::name);
    // Each call makes a new span, but all of them cover the same array, so this end can be
    // compared with the iterator found above.
    return found == getChartAttributes().end() ? nullptr : &*found;
}

std::int32_t ChartValue::integer(std::size_t index) const
{
    const double number = numbers[index];
    // Converting a double that doesn't fit the integer type is undefined in C++, so the number is
    // first brought into range: 1e12 becomes 2147483647. NaN needs its own test, because it
    // compares false with both limits and would pass through the clamp unchanged.
    return std::isnan(number) ? 0 : static_cast<std::int32_t>(std::clamp<double>(number, INT32_MIN, INT32_MAX));
}

bool ChartType::hasSecondAxis() const
{
    // The family is looked at first, because the minor types that count differ between families.
    // Areas and lines have absolute and stacked forms with two axes, each either dual or split.
    if (family == ChartFamily::area || family == ChartFamily::line)
        return minor == dualAbsolute || minor == splitAbsolute || minor == dualStacked || minor == splitStacked;
    // Bars have side-by-side forms where areas and lines have absolute ones; the stacked forms
    // count for both.
    if (family == ChartFamily::bar)
        return minor == dualStacked || minor == splitStacked || minor == dualSideBySide || minor == splitSideBySide;
    return family != ChartFamily::special || minor == dualScatter || minor == dualStock;
}

// Reads the first three numbers as red, green and blue, so it is meant for values of width 3 such
// as fillColour, textColour and lineColour.
plat::Colour ChartValue::toColour() const
{
    // Channels are stored with 16 bits and drawn with 8, so the upper byte is kept: 0x9900 becomes
    // 0x99, which is 153, and 65535 becomes 255. The numbers must stay within 0 to 65535, as the
    // cast keeps only the low eight bits of the shifted number: 65536 would come out as 0. A NaN
    // gives 0 by way of `integer`.
    const auto channel = [&](std::size_t index) { return static_cast<std::uint8_t>(integer(index) >> 8); };
    return plat::colourOf(channel(0), channel(1), channel(2));
}
