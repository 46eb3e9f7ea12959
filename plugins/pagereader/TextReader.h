#pragma once

#include "plugins/pagereader/SharedTables.h"

namespace pages {

// Reads paragraphs of laid-out lines up to a record of the given type, which is then the current one. The lines are as
// the layout left them: their tops count from the beginning of the whole text, and they are not aligned.
KTResult<Text> readLines(RecordReader&, const SharedTables&, PageRecordType end);

// Keeps the first lines of such a text, and moves them to their places in a box.
void placeLines(Text&, std::size_t lineCount, Twips firstLineTop, Twips boxWidth);

// Fills a text with a paragraph for each line of a plain value. It must be new, or have been filled in this way before.
void setPlainText(Text&, std::u16string_view, const Paragraph& format, const std::shared_ptr<const Font>&);

} // namespace pages
