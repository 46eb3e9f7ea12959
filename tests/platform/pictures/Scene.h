/*
 * Draws a fixed sample scene on a Surface and measures how far two bitmaps differ, so that
 * renderings can be compared by a number. The scene runs through shapes, clipping, text, bitmaps,
 * mixes and a transform. It changes the surface's state as it goes, so each later call draws with
 * what the earlier ones left set.
 */
#pragma once

#include "platform/drawing/Surface.h"

#include <cmath>
#include <cstdint>

namespace plat {

inline Bitmap whiteBitmap(std::int32_t width, std::int32_t height)
{
    Bitmap bitmap {.width = width, .height = height};
    bitmap.pixels.assign(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), 0xFFFFFFFF);
    return bitmap;
}

// Left half red, right half blue.
inline Bitmap flag(std::int32_t width = 30, std::int32_t height = 20)
{
    Bitmap bitmap = whiteBitmap(width, height);
    // Halving rounds down, so an odd width gives blue the extra column: of 5 columns, 0 and 1 are
    // red and 2 to 4 blue.
    for (std::int32_t y = 0; y < height; ++y) {
        for (std::int32_t x = 0; x < width; ++x)
            bitmap.row(y)[static_cast<std::size_t>(x)] = x < width / 2 ? 0xFFFF0000 : 0xFF0000FF;
    }
    return bitmap;
}

// Something of everything, 200 by 150 units large.
inline void drawScene(Surface& surface)
{
    surface.fillRectangle({0, 0, 200, 150}, {.colour = colourOf(240, 240, 200)});
    surface.setPen({.width = 3, .colour = colourOf(0, 0, 200)});
    surface.setBrush({.colour = colourOf(250, 150, 0)});
    surface.drawRectangle({10, 10, 60, 50});
    surface.drawEllipse({70, 10, 120, 50});
    surface.setBrush({.style = BrushStyle::hatched, .colour = colourOf(0, 120, 0), .hatch = Hatch::cross});
    surface.drawRoundedRectangle({130, 10, 190, 50}, {20, 20});

    surface.setPen({.colour = 0});
    surface.setBrush({.style = BrushStyle::hollow});
    const Point zigzag[] = {{10, 60}, {40, 80}, {70, 60}, {100, 80}};
    surface.drawPolyline(zigzag);

    // Only the overlap of clip and rectangle turns red, 110 to 150 across and 60 to 75 down.
    // Without the restore, everything after it would be clipped too.
    surface.save();
    surface.intersectClip(Rect {110, 60, 150, 90});
    surface.fillRectangle({100, 50, 200, 75}, {.colour = colourOf(200, 0, 0)});
    surface.restore();

    surface.setFont(findFont({.height = -18, .face = u"Arial"}));
    surface.setTextColour(colourOf(80, 0, 80));
    surface.drawText({10, 90}, u"Amount 12.50");
    surface.setFont(findFont({.height = -14, .escapement = 900, .face = u"Times New Roman"}));
    surface.drawText({180, 140}, u"Upwards");

    surface.drawBitmap(flag(), {0, 0, 30, 20}, {10, 120, 70, 145}, Smooth::no);
    surface.setMix(Mix::darken);
    surface.drawBitmap(flag(), {0, 0, 30, 20}, {80, 120, 95, 140}, Smooth::no);
    surface.setMix(Mix::replace);
    // Halved and then shifted, the circle covers 100 to 130 across and 115 to 145 down.
    surface.setTransform({.xx = 0.5, .yy = 0.5, .dx = 100, .dy = 115});
    surface.drawEllipse({0, 0, 60, 60});
    surface.setTransform({});
}

// The mean difference of colour channels, 0 to 255.
inline double difference(const Bitmap& a, const Bitmap& b)
{
    // The test for emptiness also keeps the division below from dividing by zero.
    if (a.width != b.width || a.height != b.height || a.pixels.empty())
        return 255;
    double sum = 0;
    for (std::size_t i = 0; i < a.pixels.size(); ++i) {
        // The top byte, alpha, is left out. If one of the three channels differs by 30 in every
        // pixel, the result is 10.
        for (int shift : {0, 8, 16})
            sum +=
                std::abs(static_cast<int>(a.pixels[i] >> shift & 255) - static_cast<int>(b.pixels[i] >> shift & 255));
    }
    return sum / static_cast<double>(a.pixels.size()) / 3;
}

} // namespace plat
