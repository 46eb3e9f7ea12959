#pragma once

#include "platform/drawing/Surface.h"

struct _cairo_surface;

namespace plat {

// Draws on a surface of cairo, with one device unit for each of its pixels. It holds its own reference to the target.
std::unique_ptr<Surface> createCairoSurface(_cairo_surface* target, const SurfaceInfo&);

} // namespace plat
