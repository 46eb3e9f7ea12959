#pragma once

#include "reportdef/reportobj/RDTwips.h"

// Rows and columns follow the same rules, so the code is written once for both. "Along" is the direction in which the
// groups of an axis follow each other: downwards for rows, to the right for columns. "Across" is the other direction.
enum class RDGridAxis : std::uint8_t { rows, columns };
inline constexpr std::array<RDGridAxis, 2> bothAxes {RDGridAxis::rows, RDGridAxis::columns};

constexpr RDGridAxis otherAxis(RDGridAxis axis)
{
    return axis == RDGridAxis::rows ? RDGridAxis::columns : RDGridAxis::rows;
}

// Lengths are returned in 64 bits, so that sums of stored lengths can't overflow. The setters clamp them.
using RDGridLength = std::int64_t;

constexpr RDGridLength along(RDGridAxis axis, TwipSize size)
{
    return axis == RDGridAxis::rows ? size.height : size.width;
}
constexpr RDGridLength along(RDGridAxis axis, TwipPoint point) { return axis == RDGridAxis::rows ? point.y : point.x; }
constexpr RDGridLength across(RDGridAxis axis, TwipSize size) { return along(otherAxis(axis), size); }
constexpr RDGridLength across(RDGridAxis axis, TwipPoint point) { return along(otherAxis(axis), point); }

constexpr void setAlong(RDGridAxis axis, TwipSize& size, RDGridLength length)
{
    (axis == RDGridAxis::rows ? size.height : size.width) = toTwips(length);
}
constexpr void setAlong(RDGridAxis axis, TwipPoint& point, RDGridLength place)
{
    (axis == RDGridAxis::rows ? point.y : point.x) = toTwips(place);
}
template <typename SizeOrPoint>
constexpr void setAcross(RDGridAxis axis, SizeOrPoint& target, RDGridLength length)
{
    setAlong(otherAxis(axis), target, length);
}
template <typename SizeOrPoint>
constexpr SizeOrPoint makeOnAxis(RDGridAxis axis, RDGridLength lengthAlong, RDGridLength lengthAcross)
{
    SizeOrPoint result;
    setAlong(axis, result, lengthAlong);
    setAcross(axis, result, lengthAcross);
    return result;
}

// One value for the rows and one for the columns.
template <typename T>
struct RDPerAxis {
    T rows {};
    T columns {};

    T& operator[](RDGridAxis axis) { return axis == RDGridAxis::rows ? rows : columns; }
    const T& operator[](RDGridAxis axis) const { return axis == RDGridAxis::rows ? rows : columns; }
    void transpose() { std::swap(rows, columns); }
    bool operator==(const RDPerAxis&) const = default;
};
