#pragma once

#include "platform/drawing/Geometry.h"

namespace plat {

struct PathPoint {
    double x = 0;
    double y = 0;
    bool operator==(const PathPoint&) const = default;
};

// Figures of lines and curves. Whole coordinates lie in the middle of a pixel, as the points of lines do.
class Path {
public:
    enum class Step : std::uint8_t { move, line, curve, close }; // with 1, 1, 3 and no points

    void moveTo(PathPoint);
    void lineTo(PathPoint);
    void curveTo(PathPoint control1, PathPoint control2, PathPoint end);
    void close();

    // Adds the part of the ellipse from one angle to another, in radians from the right end clockwise as seen on the
    // page; backwards when `to` is the smaller. A figure that is open is joined with it by a line.
    void addArc(PathPoint centre, PathPoint radius, double from, double to);
    void addRectangle(double left, double top, double right, double bottom);
    void addRoundedRectangle(double left, double top, double right, double bottom, PathPoint cornerRadius);

    bool isEmpty() const { return steps.empty(); }

    std::vector<Step> steps;
    std::vector<PathPoint> points;
    bool winding = false; // the fill rule: non-zero winding, otherwise even-odd
};

} // namespace plat
