#pragma once

#include "plugins/documents/PageParts.h"
#include "plugins/rtfwriter/RtfDistances.h"

// What lies on a page, as far as the editable form shows it.
namespace rtf {

extern const pages::Object emptyObject; // of an item that only has a look

// An object or a horizontal line.
struct Item {
    Item(const TwipRect&, const pages::Object*, const pages::Box& = {});

    TwipRect rect;
    const pages::Object* object; // null for a line
    pages::Box box;
    TwipRect seen; // where the words of a plain text stand; its frame may reach beyond them
    TwipRect claim = {}; // what it covers in a table
    bool hasFrame = false; // which is its claim

    bool isLine() const { return !object && !rect.isEmpty(); } // otherwise it may only give a cell its look
    bool hasOwnLook() const { return object && (box.isVisible() || isTurned(*object)); }
    bool isGrid() const { return object && object->grid; }
    bool isPlainText() const; // without a visible frame
    bool isOneLine() const;
};
using Items = std::vector<Item>;
using Things = std::vector<const Item*>; // some of them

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

} // namespace rtf
