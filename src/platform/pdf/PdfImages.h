#pragma once

#include "platform/pdf/PdfFile.h"

namespace plat {

// The pictures of a document. Each is written when it is first drawn.
class PdfImages {
public:
    explicit PdfImages(PdfFile& file)
        : m_file(file)
    {
    }

    // Only the given part is stored, so that what was cropped away isn't in the file.
    PdfObject find(const Bitmap&, const Rect& part, Smooth);
    PdfObject findKnown(const Bitmap&, const Rect& part, Smooth) const; // by its identity; none: it isn't there yet
    PdfObject findFile(std::span<const std::byte>, Size pixels); // none: a PDF can't hold it as it is

private:
    using Key = std::array<std::uint64_t, 7>;

    static Key makeKey(const Bitmap&, const Rect& part, Smooth, std::uint64_t first, std::uint64_t second);
    PdfObject write(const Bitmap&, const Rect& part, Smooth);
    PdfObject writeFile(std::string_view file, Size pixels);
    PdfObject writePixels(
        std::string_view description, const Bitmap&, const Rect& part, std::initializer_list<int> shifts);

    PdfFile& m_file;
    std::map<Key, PdfObject> m_byIdentity;
    std::map<Key, PdfObject> m_byContent;
};

} // namespace plat
