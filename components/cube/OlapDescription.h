#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"

// Level 0 of every dimension holds one member, which stands for all others. Levels 1 and up are those described here.
struct OlapLevel {
    KTString name;
    KTString keyColumn; // tells the members under one parent apart, and orders them
    KTString captionColumn; // empty: the key is the caption
};

struct OlapDimensionInfo {
    KTString name;
    KTString caption;
    std::vector<OlapLevel> levels;
};

struct OlapMeasure {
    enum class Function : std::uint8_t { sum, count, minimum, maximum, average };

    KTString name;
    KTString caption;
    KTString column; // empty for a count of rows
    Function function = Function::sum;
};

// What a cube consists of, as its description file says. docs/cubes.md shows that file.
struct OlapDescription {
    static constexpr std::u16string_view measuresName = u"Measures";

    KTString name;
    KTString table; // or a view, which may join several tables
    std::vector<OlapDimensionInfo> dimensions; // the last one is "Measures", whose level 1 holds the measures
    std::vector<OlapMeasure> measures;

    static KTResult<OlapDescription> parse(std::u16string_view xml);
    static KTResult<OlapDescription> read(const KTString& path);
};
