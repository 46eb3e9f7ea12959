#pragma once

#include "ktlib/base/Geometry.h"

// A counter-clockwise rotation about a point, in degrees. Quarter turns are exact.
class KTRotation {
public:
    KTRotation(TwipPoint centre, std::int32_t angle);

    TwipPoint apply(TwipPoint) const;
    TwipPoint invert(TwipPoint) const;
    // These return the bounding rectangle of the rotated one.
    TwipRect apply(const TwipRect&) const;
    TwipRect invert(const TwipRect&) const;

private:
    TwipPoint turn(TwipPoint, double sine) const;

    TwipPoint m_centre;
    double m_sine = 0;
    double m_cosine = 1;
};
