/*
 * Keeps an outline as a list of steps beside a list of points, from which each step takes as many
 * as its kind needs. The larger shapes are put together from the four basic calls. Arcs become
 * curves on the way, so the lists hold no other kind of step.
 */
#include "platform/drawing/Path.h"

#include <numbers>

namespace plat {

void Path::moveTo(PathPoint point)
{
    steps.push_back(Step::move);
    points.push_back(point);
}

void Path::lineTo(PathPoint point)
{
    steps.push_back(Step::line);
    points.push_back(point);
}

void Path::curveTo(PathPoint control1, PathPoint control2, PathPoint end)
{
    steps.push_back(Step::curve);
    points.insert(points.end(), {control1, control2, end});
}

void Path::close() { steps.push_back(Step::close); }

void Path::addArc(PathPoint centre, PathPoint radius, double from, double to)
{
    auto at = [&](double angle) {
        return PathPoint {centre.x + radius.x * std::cos(angle), centre.y + radius.y * std::sin(angle)};
    };
    if (steps.empty() || steps.back() == Step::close)
        moveTo(at(from));
    else
        lineTo(at(from));

    // One curve follows a quarter of an ellipse to a few parts in ten thousand.
    const int pieces = std::max(1, static_cast<int>(std::ceil(std::abs(to - from) / (std::numbers::pi / 2) - 1e-9)));
    // Negative when the arc runs backwards; the reach then turns negative too, and the control
    // points change sides by themselves.
    const double step = (to - from) / pieces;
    // Distance of the control points as a share of the radius: 4/3 * tan(pi/8), about 0.552, for a
    // quarter.
    const double reach = 4.0 / 3.0 * std::tan(step / 4);
    for (int i = 0; i < pieces; ++i) {
        const double begin = from + i * step;
        const double end = begin + step;
        const PathPoint start = at(begin);
        const PathPoint stop = at(end);
        curveTo({start.x - reach * radius.x * std::sin(begin), start.y + reach * radius.y * std::cos(begin)},
            {stop.x + reach * radius.x * std::sin(end), stop.y - reach * radius.y * std::cos(end)}, stop);
    }
}

void Path::addRectangle(double left, double top, double right, double bottom)
{
    moveTo({left, top});
    lineTo({right, top});
    lineTo({right, bottom});
    lineTo({left, bottom});
    close();
}

void Path::addRoundedRectangle(double left, double top, double right, double bottom, PathPoint radius)
{
    constexpr double quarter = std::numbers::pi / 2;
    if (left > right)
        std::swap(left, right);
    if (top > bottom)
        std::swap(top, bottom);
    // Opposite corners may meet but not overlap: a width of 10 cuts a radius of 8 to 5.
    radius.x = std::min(std::abs(radius.x), (right - left) / 2);
    radius.y = std::min(std::abs(radius.y), (bottom - top) / 2);
    // Begins a new figure; otherwise the first arc would be joined to one still open.
    moveTo({left, top + radius.y});
    addArc({left + radius.x, top + radius.y}, radius, 2 * quarter, 3 * quarter);
    addArc({right - radius.x, top + radius.y}, radius, 3 * quarter, 4 * quarter);
    addArc({right - radius.x, bottom - radius.y}, radius, 0, quarter);
    addArc({left + radius.x, bottom - radius.y}, radius, quarter, 2 * quarter);
    close();
}

} // namespace plat
