#pragma once

#include "platform/drawing/Surface.h"

// The geometry that all surfaces share, so that a drawing looks the same on each of them. Results are in device units.
namespace plat {

struct Bounds {
    double left = 0;
    double top = 0;
    double right = 0;
    double bottom = 0;
};
Bounds boundsOf(std::span<const PathPoint>, const Transform&);
Bounds boundsOf(const Bounds&, const Transform&);

// How a pen draws under a transform.
struct Stroke {
    double width = 1;
    PenEnd end = PenEnd::flat;
    PenCorner corner = PenCorner::sharp;
    std::array<double, 6> dashes {}; // lengths of dashes and gaps, alternating
    std::size_t dashCount = 0; // 0: a solid line

    bool operator==(const Stroke&) const = default;
};
Stroke describeStroke(const Pen&, const Transform&, const SurfaceInfo&);

// The lines of a hatch that cover the bounds. They lie at fixed places of the surface, so that neighbouring hatches
// meet. Unlike other paths, whole coordinates are the corners of pixels.
struct HatchLines {
    Path lines;
    Stroke stroke;
};
HatchLines describeHatch(Hatch, Bounds, const SurfaceInfo&);

// The part of a source rectangle that lies within the bitmap, and the transform from that part's pixels to the device.
struct BitmapPlace {
    Rect part;
    Transform toDevice;
};
std::optional<BitmapPlace> placeBitmap(const Bitmap&, const Rect& source, const Rect& target, const Transform&);
void narrowToClip(BitmapPlace&, const Region& clip, int margin); // leaves out pixels that are farther outside the clip

// The transform to the device from the frame of a text of that width, in which the text runs along the x axis from 0
// and its baseline is at y = 0.
Transform getTextFrame(const Surface&, Point position, double width);

// The underline and the strike-out line of a text in its frame, as far as the font has them.
struct TextBars {
    std::array<Bounds, 2> bars;
    std::size_t count = 0;
};
TextBars getTextBars(const Font&, double width);

} // namespace plat
