#pragma once

#include "platform/drawing/Surface.h"

#include <memory>

struct _cairo_surface;

namespace plat {

// Draws on a surface of cairo: a picture, or the current page of a document. `unit` is the length of a device unit
// on it; on a PDF page of 600 units an inch that is 72.0 / 600. The origin of device units lies at
// SurfaceInfo::printableOffset. The surface holds its own reference to the target and finishes no page.
std::unique_ptr<Surface> createCairoSurface(_cairo_surface* target, const SurfaceInfo&, double unit);

} // namespace plat
