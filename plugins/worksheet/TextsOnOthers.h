#pragma once

#include "plugins/pagereader/Page.h"

// Texts that stand beside each other, or on the colour or in the frame of another object.
namespace worksheet {

TwipRect findWords(const pages::Object&); // without the empty part of their frame
inline bool isAtRight(const pages::Object& object)
{
    return !object.text.paragraphs.empty() && object.text.paragraphs[0].getShownAlignment() == vxRightAlign;
}
inline bool liesIn(const TwipRect& inner, const TwipRect& outer) { return inner.unionWith(outer) == outer; }
// Whether something else is printed in the frame of a text.
bool holdsOthers(const pages::Object& text, const pages::Section&);
// Whether a line stands beside the one above it, which begins higher only since its letters are larger.
bool areLevel(std::span<const pages::Object* const> above, std::span<const pages::Object* const> line);

} // namespace worksheet
