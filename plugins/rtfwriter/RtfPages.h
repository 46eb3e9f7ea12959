#pragma once

#include "plugins/rtfwriter/RtfItems.h"
#include "plugins/rtfwriter/RtfText.h"

// The two ways of writing a page. Both append whole paragraphs.
namespace rtf {

// Everything is a shape at its place, in drawing order. Texts and pictures are in text boxes.
void appendExactPage(std::string& out, const pages::Page&, Tables&);

// Moves to another page what must lie behind the texts, where the page keeps its place: pictures under texts, lines
// through texts, and boxes that something crosses.
void takeBehind(const pages::Page&, Layout&, pages::Page& behind);
// The rest becomes flowing paragraphs and table rows. With PageEnd::open, the page footer follows the last section
// directly.
enum class PageEnd { open, kept };
void appendEditablePage(std::string& out, const pages::Page&, Layout, PageEnd, Tables&);

} // namespace rtf
