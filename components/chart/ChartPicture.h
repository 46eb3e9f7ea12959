#pragma once

#include "chart/ChartAttribute.h"
#include "ktlib/drawing/FontManager.h"
#include "platform/drawing/Path.h"

class KTPort;

// Positions in a picture are twips from its top left corner.
struct ChartPoint {
    double x = 0;
    double y = 0;

    ChartPoint operator+(ChartPoint other) const { return {x + other.x, y + other.y}; }
    ChartPoint operator-(ChartPoint other) const { return {x - other.x, y - other.y}; }
    ChartPoint operator*(double factor) const { return {x * factor, y * factor}; }
};
using ChartOutline = std::vector<ChartPoint>;

struct ChartBox {
    double left = 0;
    double top = 0;
    double right = 0;
    double bottom = 0;

    static ChartBox around(std::span<const ChartPoint>);
    double width() const { return right - left; }
    double height() const { return bottom - top; }
    ChartPoint centre() const { return {(left + right) / 2, (top + bottom) / 2}; }
    ChartBox inset(double by) const { return {left + by, top + by, right - by, bottom - by}; }
    ChartBox unionWith(const ChartBox&) const;
    bool contains(const ChartBox&) const;
    bool intersects(const ChartBox&) const;
    ChartOutline corners() const { return {{left, top}, {right, top}, {right, bottom}, {left, bottom}}; }
};

struct ChartFill {
    plat::Colour colour = 0;
    ChartHatch hatch = ChartHatch::none;

    ChartFill shaded(double light) const; // below 1 towards black, above 1 towards white
};

struct ChartStroke {
    plat::Colour colour = 0;
    double width = 10;
    int dash = 0; // 0 is solid; higher numbers go round the patterns
};

// One thing in a picture: an area, a line or a line of text. Without any of them it only catches hits.
struct ChartItem {
    struct Text {
        KTString text;
        LogicalFont* font = nullptr;
        plat::Colour colour = 0;
        int angle = 0; // degrees, counter-clockwise
    };

    std::optional<ChartElement> element {}; // none for decoration, which hits pass through
    ChartOutline outline {}; // of a text: its four corners, from the top left one as it is read
    bool isClosed = true;
    std::optional<ChartFill> fill {};
    std::optional<ChartStroke> stroke {};
    std::optional<Text> text {};

    bool isHit(ChartPoint) const;
};

// A chart that is laid out: what is drawn, from the back to the front.
struct ChartPicture {
    TwipSize size;
    std::vector<ChartItem> items;
    FontManager fonts; // owns the fonts of the items

    void draw(KTPort&, TwipPoint origin) const;
    ChartElement findElement(ChartPoint) const; // the whole chart when nothing else is there
    // An index of `all` matches every series or group.
    std::optional<ChartBox> findBounds(ChartElement) const;
};

// Returns the part of a line of text that its letters fill. Figures leave a tenth free above and below them.
ChartOutline getInk(const ChartOutline& line, std::u16string_view text);

// Returns whether two convex outlines overlap.
bool overlap(const ChartOutline&, const ChartOutline&);
