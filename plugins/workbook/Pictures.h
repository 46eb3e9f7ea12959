#pragma once

#include "plugins/workbook/Records.h"

namespace xls {

struct Range { // both ends belong to it
    std::size_t firstRow = 0;
    std::size_t lastRow = 0;
    std::size_t firstColumn = 0;
    std::size_t lastColumn = 0;
};

// A place across or down the sheet.
struct Position {
    std::size_t index = 0; // of a column or a row
    double fraction = 0; // how far into it
};

struct PlacedPicture {
    std::size_t picture = 0; // from Pictures::add
    Position left;
    Position top;
    Position right;
    Position bottom;
    std::int32_t width = 0; // in place of `right`, for a picture that keeps it while columns still get wider
    std::int32_t frameWidth = 0; // of the line around it; 0 for none
    std::uint32_t frameColour = 0;
    std::int32_t height = 0; // in place of `bottom`, for a picture that reaches over rows that follow
};

// The pictures of a workbook, each stored once, and the drawings that place them on its sheets.
class Pictures {
public:
    enum class Format { png, jpeg };
    static constexpr std::size_t maxPerSheet = 65000;

    std::size_t add(Format, std::span<const std::byte> file);

    // Call the first one for each sheet, and then the second one, which writes several records at a time.
    Bytes writeDrawing(std::span<const PlacedPicture>);
    void writeStore(const std::function<void(const Bytes&)>& write) const;

private:
    struct File {
        explicit File(std::span<const std::byte> content)
            : bytes(reinterpret_cast<const char*>(content.data()), content.size())
            , hash(std::hash<std::string>()(bytes))
        {
        }
        bool operator==(const File& other) const { return bytes == other.bytes; }

        std::string bytes;
        std::size_t hash;
    };
    struct GetHash {
        std::size_t operator()(const File& file) const { return file.hash; }
    };
    struct Stored {
        Format format;
        const File* file;
        std::size_t useCount = 0;
    };
    static Bytes writeStoredHead(const Stored&, std::size_t position); // what comes before the file

    std::unordered_map<File, std::size_t, GetHash> m_numbers;
    std::vector<Stored> m_stored;
    std::size_t m_drawingCount = 0;
    std::size_t m_shapeCount = 0;
    std::size_t m_clusterCount = 0; // shapes get their ids in clusters, each of which belongs to one drawing
    Bytes m_clusters;
};

} // namespace xls
