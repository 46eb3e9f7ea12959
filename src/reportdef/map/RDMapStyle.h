#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "map/MapSettings.h"

// The numbers of these enumerations are stored. A file may hold others, which are kept and count as the default.
enum class RDMapType : std::uint16_t { ranged = 0, dotDensity = 1, graduatedSymbol = 2, pie = 3, bar = 4 };
enum class RDMapDistribution : std::uint16_t {
    equalCount = 0,
    equalSize = 1,
    naturalBreaks = 2,
    standardDeviation = 3,
    custom = 4,
};
enum class RDMapDotSize : std::uint16_t { small = 0, large = 1 };
enum class RDMapChartSize : std::uint16_t { half = 0, normal = 1, doubled = 2 };
enum class RDMapLegendLayout : std::uint16_t { full = 0, compact = 1, hidden = 2 };

// The symbol of a graduated map. The values of the bitmap are only loaded and stored again.
struct RDMapSymbolStyle : MapSymbolStyle {
    std::uint32_t bitmapColour = 0;
    KTString bitmapName;
    bool bitmapOverridesColour = false;
    std::int32_t bitmapSize = 14;
    bool isBitmapTransparent = false;
};

// How a map looks. Definitions and instances may share one. Only the values of its own type are stored.
struct RDMapStyle {
    KTString title;
    RDMapType mapType = RDMapType::ranged;

    RDMapDistribution rangeDistribution = RDMapDistribution::equalCount;
    std::uint16_t rangeCount = 5;
    bool allowsEmptyRanges = true;
    std::uint32_t firstRangeColour = 0x000000;
    std::uint32_t lastRangeColour = 0xFFFFFF;

    RDMapDotSize dotSize = RDMapDotSize::small;
    RDMapSymbolStyle symbolStyle;
    RDMapChartSize pieSize = RDMapChartSize::normal;
    bool isPieGraduated = true;
    RDMapChartSize barSize = RDMapChartSize::normal;

    bool isLegendShown = true;
    RDMapLegendLayout legendLayout = RDMapLegendLayout::full;
    bool usesLegendTitles = false; // else the legend is titled after the value field
    KTString legendTitle;
    KTString legendSubtitle;

    std::int32_t option = 1; // only loaded and stored again

    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
    KTString dump() const;
};
