#pragma once

#include "plugins/format/FormatPlugin.h"
#include "plugins/pagereader/PageReader.h"

// The job of a format that reads formatted pages. Deriving from it adds the entry points for pages and page ranges.
class PageFormatJob : public QPFJob {
public:
    using QPFJob::QPFJob;

    virtual void addPage(const pages::Page&) = 0;

    QPFPageRangeOptions range;
    pages::PageWidth pageWidth = pages::PageWidth::inParts; // see qpfPageOption::horizontalPages
    pages::Page emptiedPage; // gives its memory to the next one

protected:
    void writeText(std::string_view text) { write(std::as_bytes(std::span(text))); }
};

// The entry of a format that wants its texts in lines and its pictures as bitmaps, with further bits of qpfPageOption.
QPFFormatEntry makePageFormatEntry(const char16_t* name, std::uint32_t index, std::uint8_t pageOptions = 0);
