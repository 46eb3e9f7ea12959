/*
 * Turns points and rectangles about a centre with a sine and cosine worked out once in the
 * constructor. Inverting uses the same formula with the sine negated.
 */
#include "ktlib/drawing/KTRotation.h"

#include <numbers>

namespace {

// Clamping comes first because casting a value outside the range is undefined.
Twips rounded(double value) { return static_cast<Twips>(std::clamp<double>(std::round(value), INT32_MIN, INT32_MAX)); }

} // namespace

KTRotation::KTRotation(TwipPoint centre, std::int32_t angle)
    : m_centre(centre)
{
    // The remainder keeps the sign of the angle: -90 becomes 270, and 450 becomes 90.
    const std::int32_t turn = (angle % 360 + 360) % 360;
    if (turn == 0)
        return;
    const double radians = turn * std::numbers::pi / 180;
    // In floating point, the sine of pi and the cosine of pi/2 aren't quite 0, so these zeros are
    // set directly.
    m_sine = turn % 180 == 0 ? 0 : std::sin(radians);
    m_cosine = turn % 180 == 90 ? 0 : std::cos(radians);
}

// The y axis points downwards, so the sine's sign is the other way round.
TwipPoint KTRotation::turn(TwipPoint point, double sine) const
{
    const double x = static_cast<double>(point.x) - m_centre.x;
    const double y = static_cast<double>(point.y) - m_centre.y;
    return {rounded(m_centre.x + x * m_cosine + y * sine), rounded(m_centre.y - x * sine + y * m_cosine)};
}

TwipRect KTRotation::turn(const TwipRect& rect, double sine) const
{
    // After a turn any corner can be the outermost, so all four are compared.
    const TwipPoint a = turn(TwipPoint {rect.left, rect.top}, sine);
    const TwipPoint b = turn(TwipPoint {rect.right, rect.top}, sine);
    const TwipPoint c = turn(TwipPoint {rect.left, rect.bottom}, sine);
    const TwipPoint d = turn(TwipPoint {rect.right, rect.bottom}, sine);
    return {std::min({a.x, b.x, c.x, d.x}), std::min({a.y, b.y, c.y, d.y}), std::max({a.x, b.x, c.x, d.x}),
        std::max({a.y, b.y, c.y, d.y})};
}
