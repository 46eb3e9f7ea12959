#pragma once

#include "map/MapControl.h"

// Nominal font sizes are printed at these scales.
inline constexpr double mapFontScale = 0.48;
inline constexpr double legendFontScale = 0.68;

inline constexpr plat::Colour mapTextColour = 0x282828;
inline constexpr plat::Colour mapBorderColour = 0x787878;
inline constexpr plat::Colour mapPaperColour = 0xFFFFFF;

struct MapTextStyle {
    KTString face;
    double size; // points
    bool isBold = false;

    double measure(const KTString&) const;
    KTString shorten(const KTString&, double width) const; // with an ellipsis
};

// Draws on a surface in points. The state of the surface is restored at the end.
class MapCanvas {
public:
    using Point = plat::PathPoint;
    struct Line {
        plat::Colour colour;
        double width;
    };

    MapCanvas(plat::Surface&, const plat::Rect& target, double widthInPoints);
    MapCanvas(const MapCanvas&) = delete;
    MapCanvas& operator=(const MapCanvas&) = delete;
    ~MapCanvas() { m_surface.restore(); }

    void drawPath(plat::Path, std::optional<plat::Colour> fill, std::optional<Line>);
    void drawRectangle(Point corner, MapSize, plat::Colour fill, std::optional<Line> = {});
    void drawText(Point leftMiddle, const KTString&, const MapTextStyle&, plat::Colour);
    void drawSymbol(Point centre, double size, const MapSymbolStyle&);
    void drawPie(Point centre, double diameter, std::span<const double> values); // the positive ones
    void drawBars(Point middleOfBase, double width, std::span<const double> heights);

private:
    std::int32_t toUnits(double points) const { return static_cast<std::int32_t>(std::lround(points * m_scale)); }
    Point toSurface(Point) const;

    plat::Surface& m_surface;
    Point m_origin;
    double m_scale;
};

void addCircle(plat::Path&, MapCanvas::Point centre, double diameter);
plat::Colour getFieldColour(std::size_t field); // in pies and bars

// What the map and its legend both derive from a theme and the values. Sizes are points.
class MapThemeScale {
public:
    static constexpr plat::Colour dotColour = 0x2A2AB2;

    explicit MapThemeScale(const MapControl&); // it must have a theme and a bound layer

    double getMeasure(std::span<const double> values) const; // the number that the size of a symbol shows
    double getDiameter(double measure) const; // of a symbol or a pie
    double getBarHeight(double value) const { return value / largest * fullSize; }

    const MapTheme& theme;
    std::vector<MapRange> ranges;
    double largest = 0; // of the measures; 1 when all are 0
    double fullSize = 0;
    double barsWidth = 0;
    double dotValue = 1;
    double dotSize = 0;
};
