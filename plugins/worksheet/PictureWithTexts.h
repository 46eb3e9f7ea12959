#pragma once

#include "plugins/documents/PageParts.h"

namespace worksheet {

// Draws texts into the picture that they are printed on. Returns no bytes for one that is transparent or damaged.
pages::PictureFile drawWithTexts(const pages::Object& picture, std::span<const pages::Object* const> texts);

} // namespace worksheet
