#pragma once

namespace plat {

class Surface;

enum class Ending : bool { abort, finish };

// A document that is printed page by page. Each operation returns whether it succeeded; after a failure the document
// can only be ended, and nothing of it stays in the queue or on the disk.
class Pages {
public:
    virtual ~Pages() = default;

    virtual Surface& getSurface() = 0; // the same for all pages; between them its state is kept

    // Sets the number of copies. Call it before the document is started.
    virtual bool setCopies(std::int32_t copies, bool collate) = 0;
    // Without a file the document is sent to the printer.
    virtual bool startDocument(std::u16string_view name, std::u16string_view file = {}) = 0;
    virtual bool startPage() = 0;
    virtual bool endPage() = 0;
    virtual bool endDocument(Ending) = 0;
};

} // namespace plat
