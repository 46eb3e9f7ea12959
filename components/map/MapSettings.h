#pragma once

#include "ktlib/base/KTString.h"
#include "platform/drawing/Geometry.h"

// The plain settings of the map control. Report files store them.

// A zoom is the width of the view in map units.
struct MapLabelSettings {
    bool allowsDuplicates = false;
    bool allowsOverlap = false;
    bool hasZoomRange = false;
    std::int16_t maximum = 0; // 0: no limit
    double zoomMin = 0;
    double zoomMax = 0;
};

struct MapLayerSettings {
    bool autoLabel = true;
    bool overrideStyle = false; // regions without a value get the layer's own colour
    bool selectable = true;
    bool visible = true;
    bool hasZoomRange = false;
    double zoomMin = 0;
    double zoomMax = 0;
    MapLabelSettings labels;
};

// x' = a x + b y + c, y' = d x + e y + f
struct MapAffineTransform {
    double a = 1;
    double b = 0;
    double c = 0;
    double d = 0;
    double e = 1;
    double f = 0;
};

struct MapSymbolFont {
    static constexpr std::u16string_view builtInFace = u"Map Symbols";

    KTString name = builtInFace;
    std::int64_t size = 180000; // ten-thousandths of a point
    bool bold = false;
    bool italic = false;
    bool underline = false;
    bool strikethrough = false;
    std::int16_t weight = 400;
    std::int16_t charset = 0;
};

// The symbol is a character of its font. The built-in face has, from 33 on: square, diamond, circle, star, and a
// triangle that points up and one that points down.
struct MapSymbolStyle {
    std::int16_t character = 35;
    MapSymbolFont font;
    plat::Colour fontBackColour = 0xFFFFFF; // of the halo and of the opaque background
    plat::Colour fontColour = 0xFF0000;
    bool halo = false;
    bool opaque = false;
    std::int16_t rotation = 0; // degrees, counter-clockwise
    bool shadow = false;
};
