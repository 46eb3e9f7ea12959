#pragma once

#include "ktlib/base/Geometry.h"

// A turn about a point, counter-clockwise in degrees, as texts are rotated. Quarter turns are exact.
class KTRotation {
public:
    KTRotation(TwipPoint centre, std::int32_t angle);

    TwipPoint apply(TwipPoint) const;
    TwipPoint invert(TwipPoint) const;
    // The rectangle around the turned one.
    TwipRect apply(const TwipRect&) const;
    TwipRect invert(const TwipRect&) const;

private:
    TwipPoint turn(TwipPoint, double sine) const;

    TwipPoint m_centre;
    double m_sine;
    double m_cosine;
};
