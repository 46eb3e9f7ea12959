#pragma once

// The compound-file format. A file is a row of sectors of equal size behind a header. Streams are chains of sectors,
// linked by one table; short streams lie in smaller sectors inside the stream of the root entry, linked by a second
// table. The directory has an entry for each element, and the elements of a storage form a balanced tree.
namespace plat::compound {

static_assert(std::endian::native == std::endian::little, "these structures are read and written as they are");

// Values of the sector tables.
inline constexpr std::uint32_t lastRegularSector = 0xFFFFFFFA;
inline constexpr std::uint32_t headerTableSector = 0xFFFFFFFC; // part of the table of tables
inline constexpr std::uint32_t tableSector = 0xFFFFFFFD;
inline constexpr std::uint32_t endOfChain = 0xFFFFFFFE;
inline constexpr std::uint32_t freeSector = 0xFFFFFFFF;

inline constexpr std::uint32_t noEntry = 0xFFFFFFFF;
inline constexpr std::uint16_t byteOrderMark = 0xFFFE; // also at the start of a property set
inline constexpr std::uint16_t smallSectorShift = 9, largeSectorShift = 12, miniSectorShift = 6; // powers of 2
inline constexpr std::uint32_t miniSectorSize = 64;
inline constexpr std::uint32_t miniStreamCutoff = 4096; // shorter streams use the small sectors
inline constexpr std::array<std::uint8_t, 8> signature {0xD0, 0xCF, 0x11, 0xE0, 0xA1, 0xB1, 0x1A, 0xE1};

struct Header {
    std::array<std::uint8_t, 8> signature;
    std::array<std::uint8_t, 16> classId;
    std::uint16_t minorVersion;
    std::uint16_t majorVersion; // 3: sectors of 512 bytes, 4: of 4096
    std::uint16_t byteOrder;
    std::uint16_t sectorShift;
    std::uint16_t miniSectorShift;
    std::array<std::uint8_t, 6> reserved;
    std::uint32_t directorySectorCount; // 0 in version 3
    std::uint32_t tableSectorCount;
    std::uint32_t firstDirectorySector;
    std::uint32_t transaction;
    std::uint32_t miniStreamCutoff;
    std::uint32_t firstMiniTableSector;
    std::uint32_t miniTableSectorCount;
    std::uint32_t firstHeaderTableSector;
    std::uint32_t headerTableSectorCount;
    std::array<std::uint32_t, 109> tableSectors; // further ones are kept in sectors of their own
};
static_assert(sizeof(Header) == 512);

enum class EntryType : std::uint8_t { unused = 0, storage = 1, stream = 2, root = 5 };
enum class EntryColour : std::uint8_t { red = 0, black = 1 };

struct Entry {
    std::array<char16_t, 32> name;
    std::uint16_t nameSize; // in bytes, with the final zero
    EntryType type;
    EntryColour colour;
    std::uint32_t left;
    std::uint32_t right;
    std::uint32_t child;
    std::array<std::uint8_t, 16> classId;
    std::uint32_t stateBits;
    std::array<std::uint32_t, 2> created;
    std::array<std::uint32_t, 2> modified;
    std::uint32_t firstSector;
    std::uint32_t size;
    std::uint32_t sizeHigh; // not always cleared in version 3
};
static_assert(sizeof(Entry) == 128);

} // namespace plat::compound
