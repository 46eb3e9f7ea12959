#pragma once

#include "platform/files/File.h"
#include "platform/storage/Storage.h"

namespace plat {

class ByteReader;

// A standard property set of a compound file. Properties of types that this class doesn't expose are preserved.
class PropertySet {
public:
    static constexpr std::u16string_view summaryInformation = u"\x05SummaryInformation";

    std::u16string getText(std::uint32_t id) const; // empty when it is missing
    void setText(std::uint32_t id, std::u16string_view text); // an empty one removes it
    std::optional<FileTime> getTime(std::uint32_t id) const;
    void setTime(std::uint32_t id, FileTime time);
    // Clipboard data: its length, -1, the number of its format, then the data.
    std::span<const std::byte> getBlock(std::uint32_t id) const;
    void setBlock(std::uint32_t id, std::span<const std::byte> block); // an empty one removes it

    // Returns STG_E_FILENOTFOUND without such a stream, STG_E_DOCFILECORRUPT for a damaged one; both leave the set
    // empty.
    HResult load(IStorage& storage, std::u16string_view name);
    HResult store(IStorage& storage, std::u16string_view name) const;

private:
    struct Property {
        std::uint32_t type = 0;
        std::u16string text;
        std::vector<std::byte> bytes; // of everything that is no text
    };

    bool read(std::span<const std::byte> bytes);
    static std::optional<Property> readProperty(ByteReader reader, std::uint32_t codePage);

    std::map<std::uint32_t, Property> m_properties;
};

} // namespace plat
