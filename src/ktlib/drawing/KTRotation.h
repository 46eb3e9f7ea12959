#pragma once

#include "ktlib/base/Geometry.h"

// A counter-clockwise rotation about a point, in degrees. Quarter turns are exact.
class KTRotation {
public:
    KTRotation(TwipPoint centre, std::int32_t angle);

    TwipPoint apply(TwipPoint point) const { return isNone() ? point : turn(point, m_sine); }
    TwipPoint invert(TwipPoint point) const { return isNone() ? point : turn(point, -m_sine); }
    // These return the bounding rectangle of the rotated one.
    TwipRect apply(const TwipRect& rect) const { return isNone() ? ordered(rect) : turn(rect, m_sine); }
    TwipRect invert(const TwipRect& rect) const { return isNone() ? ordered(rect) : turn(rect, -m_sine); }

private:
    // Every value on a page passes through here, and nearly none is rotated.
    bool isNone() const { return m_cosine == 1; }
    static TwipRect ordered(const TwipRect& rect)
    {
        return {std::min(rect.left, rect.right), std::min(rect.top, rect.bottom), std::max(rect.left, rect.right),
            std::max(rect.top, rect.bottom)};
    }
    TwipPoint turn(TwipPoint, double sine) const;
    TwipRect turn(const TwipRect&, double sine) const;

    TwipPoint m_centre;
    double m_sine = 0;
    double m_cosine = 1;
};

// A field cuts its text, but not the marks above the letters of its first line.
inline TwipRect withRoomForMarks(TwipRect field)
{
    constexpr Twips room = 120;
    field.top = std::max(field.top, INT32_MIN + room) - room;
    return field;
}
