#pragma once

#include "plugins/rtfwriter/RtfText.h"

// The two ways of writing a page. Both append whole paragraphs.
namespace rtf {

// Everything is a shape at its place, in drawing order. Texts and pictures are in text boxes.
void appendExactPage(std::string& out, const pages::Page&, Tables&);

// Objects become flowing paragraphs and table rows. Vertical lines are left out. With PageEnd::open, the page
// footer follows the last section directly.
enum class PageEnd { open, kept };
void appendEditablePage(std::string& out, const pages::Page&, PageEnd, Tables&);
// Labels, and details in columns, are sections side by side. Returns a page for the editable form on which each column
// is a subreport without a name, or nothing if there are no columns.
std::optional<pages::Page> joinColumns(const pages::Page&);
// Returns the paragraph with what lies behind an editable page, such as "DRAFT"; nothing if there is none. Pictures
// under texts, lines through texts, and boxes that something crosses are part of it where the page keeps its place.
std::string writeMarks(const pages::Page&, PageEnd, Tables&);

inline constexpr std::string_view tinyParagraph = "\\pard\\plain\\fs2\\sl-1"; // takes no room; end it with \par

} // namespace rtf
