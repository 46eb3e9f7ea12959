#pragma once

#include "map/MapSettings.h"

enum class MapThemeType { ranged, bar, pie, graduatedSymbol, dotDensity };
enum class MapDistribution { equalCount, equalSize, naturalBreaks, standardDeviation };

// How the values of the features are shown. Pies and bars show all fields, the other types the first one.
struct MapTheme {
    static constexpr double normalSize = 0.25;

    MapThemeType type = MapThemeType::ranged;

    std::uint16_t rangeCount = 5;
    MapDistribution distribution = MapDistribution::equalCount;
    bool allowsEmptyRanges = true;
    plat::Colour firstColour = 0x000000; // the ranges between get the colours between
    plat::Colour lastColour = 0xFFFFFF;

    double size = normalSize; // of the largest pie or bar; the normal size is in proportion to the map
    double width = normalSize; // of all bars of a feature together
    bool isGraduated = true; // the area of a pie shows the sum of its values

    MapSymbolStyle symbol;
    bool hasLargeDots = false;
};

// The values from `low` up to `high`. A value on a limit belongs to the higher range.
struct MapRange {
    double low;
    double high;
    std::size_t count = 0;
    plat::Colour colour = 0;
};

std::vector<MapRange> makeRanges(const MapTheme&, std::vector<double> values); // ascending
const MapRange* findRange(std::span<const MapRange>, double value); // null without ranges

double roundUpToStep(double); // 1, 2 or 5 times a power of ten
