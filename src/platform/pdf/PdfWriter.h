#pragma once

#include "platform/drawing/Surface.h"

namespace plat {

struct PdfInformation {
    std::u16string title;
    std::u16string author;
    std::u16string subject;
    std::u16string keywords;
};

// Writes a PDF document while it is drawn. Each page is written when it ends, so memory doesn't grow with the pages.
// Fonts are embedded as subsets, text can be searched and copied, and a picture that recurs is stored once.
class PdfWriter {
public:
    // Receives the document's bytes in order, and returns false when it can't write them. It is first called after a
    // page was started.
    using Sink = std::function<bool(std::span<const std::byte>)>;

    // All pages have the physical size of the information. The surface's origin is at its printable offset.
    static std::unique_ptr<PdfWriter> create(const SurfaceInfo&, Sink);
    virtual ~PdfWriter() = default;

    virtual Surface& getSurface() = 0; // what is drawn outside of a page is dropped
    virtual void startPage() = 0;

    // These return false when anything has failed so far; the document is then unusable.
    virtual bool endPage() = 0;
    virtual bool finish(const PdfInformation&) = 0; // a document without pages gets an empty one
};

} // namespace plat
