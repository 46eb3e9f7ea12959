#pragma once

#include "plugins/documents/PageParts.h"
#include "plugins/rtfwriter/RtfDistances.h"

// What lies on a page, as far as the editable form shows it.
namespace rtf {

// A text, a picture or a level line.
struct Item {
    Item(const TwipRect&, const pages::Object*);
    explicit Item(const pages::Box& line);

    TwipRect rect;
    const pages::Object* object; // null for a line
    pages::Border border = {}; // of a line
    TwipRect seen; // where the words of a text stand; its frame may reach beyond them
    TwipRect claim = {}; // what it covers in a table
    bool hasFrame = false; // which is its claim

    bool isLine() const { return !object; }
    bool isTurned() const { return object && pages::isTurned(*object); }
    bool isPlainText() const { return object && !object->text.paragraphs.empty() && !isTurned(); }
    bool isOneLine() const;
    Twips getLowerEndOfLetters() const; // A line below it underlines them.
};
using Items = std::vector<Item>;
using Things = std::vector<const Item*>; // some of them

// A frame or a colour.
struct Mark : pages::Box {
    const pages::Object* object = nullptr; // whose frame it is, if any
    bool isBehind = false; // the texts, where no cell can show it
};

struct Layout {
    Items things;
    std::vector<Mark> boxes; // and frames, in drawing order
    std::vector<Mark> uprights; // vertical lines
    std::vector<Mark> shades; // sections with a colour, and the cells of cross-tabs
};
Layout collectThings(const pages::Page&);
double getSize(const pages::Box&); // Larger boxes lie behind smaller ones.
bool isBehindPage(const pages::Section&); // A mark that lies behind the whole page takes no room in the text.

} // namespace rtf
