#pragma once

#include "plugins/documents/PageParts.h"

#include <memory_resource>

// What lies on a page, as far as the editable form shows it.
namespace rtf {

inline constexpr Twips overlapOfNeighbours = 90; // at most

struct Item;
using Items = std::pmr::vector<Item>;
extern const pages::Object emptyObject; // of an item that only has a look

// An object or a horizontal line.
struct Item {
    TwipRect rect;
    const pages::Object* object = nullptr; // null for a line
    pages::Box box;
    pages::Colour shading = pages::noColour; // of its section
    const Items* onBox = nullptr; // what lies on a box, which is one item then; its object is empty
    TwipRect shaded; // the section that has this shading

    bool isLine() const { return !object && !rect.isEmpty(); } // otherwise it may only give a cell its look
    bool hasOwnLook() const { return object && (box.isVisible() || isTurned(*object)); }
    bool isGrid() const { return object && object->grid; }
    bool needsCell() const { return onBox || hasOwnLook() || isGrid(); }
    bool isOneLine() const;
};

void collectLines(const pages::Content&, Items&);
// The objects of a subreport count as objects of the section that shows it.
void collectObjects(const pages::Content&, const pages::Section&, Items&, const pages::Section* coloured = nullptr);

// What may lie around or between the items of several rows, and even of several sections.
struct Frames {
    std::vector<pages::Box> boxes; // the smallest first
    std::vector<pages::Box> uprights; // vertical lines
    std::vector<pages::Box> shades; // coloured sections of subreports
};
Frames collectFrames(const pages::Content&);
bool isSeen(const pages::Box&, pages::Colour behind = pages::noColour); // White is the paper's colour.
double getSize(const pages::Box&); // Larger boxes lie behind smaller ones.

bool isBlank(const pages::Text&); // Such a text keeps its frame and its colour.
bool isStrip(const Item&); // only the colour of a section in a subreport
bool isPlainText(const Item&); // a text without a visible frame
Twips getBottom(const Item&); // of its letters, if it is a plain text
TwipRect getSeenPlace(const Item&); // The frame of a text may reach beyond its letters.
TwipRect getBounds(const Items&);

} // namespace rtf
