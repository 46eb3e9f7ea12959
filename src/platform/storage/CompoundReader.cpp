/*
 * Turns a compound file into a tree of folders and streams. The header is checked first, then the
 * sector table is loaded, then the directory, whose chain needs that table, then the table of
 * small sectors, which needs the root entry. After that the tree of entries is walked and a folder
 * or stream is made for each element. Streams become lists of pieces in one shared StoredFile, so
 * damage in a stream's chain shows when it is read. Following a chain uses up a budget of sectors,
 * which bounds the work on a damaged file.
 */
#include "platform/storage/CompoundFile.h"

#include "platform/storage/CompoundFormat.h"

namespace plat {

StoredFile::StoredFile(std::shared_ptr<const File> file)
    : m_file(std::move(file))
    , m_length(m_file->getLength())
{
    constexpr std::size_t longest = 65536;
    if (m_length > longest)
        return;
    m_content.resize(m_length);
    std::size_t done = 0;
    // Failure leaves the same state as a long file: no content, so that readAt goes to the file
    // itself.
    if (m_file->readAt(0, m_content.data(), m_content.size(), done).failed() || done < m_length)
        m_content.clear(); // whoever needs the bytes will get the error
}

HResult StoredFile::readAt(std::uint64_t position, void* buffer, std::size_t count, std::size_t& done) const
{
    if (m_content.empty())
        return resultOf(m_file->readAt(position, buffer, count, done));
    // Clamping the position keeps the subtraction from wrapping. With a length of 120, reading 50
    // bytes at 100 gives 20 and reading at 200 gives 0; a short count is still S_OK, so callers
    // must compare it.
    done = std::min<std::uint64_t>(count, m_length - std::min(position, m_length));
    if (done > 0)
        std::memcpy(buffer, m_content.data() + position, done);
    return S_OK;
}

HResult FileBytes::readAt(std::uint64_t position, void* buffer, std::size_t count) const
{
    // Pieces are sorted by start, so the piece holding the position is the one before the first
    // that starts later. There is none before it when the list is empty, which is how a damaged
    // stream is marked.
    auto piece = std::upper_bound(m_pieces.begin(), m_pieces.end(), position,
        [](std::uint64_t offset, const Piece& candidate) { return offset < candidate.start; });
    if (count > 0 && piece == m_pieces.begin())
        return STG_E_DOCFILECORRUPT;

    auto* target = static_cast<std::byte*>(buffer);
    while (count > 0) {
        // A piece ends where the next one starts, the last at m_length. With pieces starting at 0
        // and 1024 and a length of 1500, reading 600 bytes at 900 takes 124 from the first and 476
        // from the second. The range asked for must lie within the length.
        const std::uint64_t end = piece == m_pieces.end() ? m_length : piece->start;
        const std::size_t part = std::min<std::uint64_t>(count, end - position);
        const Piece& current = *std::prev(piece);
        std::size_t done = 0;
        const HResult result = m_file->readAt(current.position + position - current.start, target, part, done);
        if (failed(result))
            return result;
        if (done < part)
            return STG_E_DOCFILECORRUPT; // the file was cut
        target += part;
        position += part;
        count -= part;
        ++piece;
    }
    return S_OK;
}

namespace compound {
namespace {

constexpr int deepestFolder = 256; // real files have a handful

// A table of sectors: what follows each one. A sector belongs to one stream, so all chains together are no longer
// than the table; files that say otherwise would take endless time and memory.
struct SectorTable {
    std::vector<std::uint32_t> next;
    // Sectors not yet given to a chain. It only falls while chains are followed, so streams that
    // share sectors run out of it sooner or later.
    std::size_t unclaimed = 0;

    // Calls `add`(sector) for the first `count` sectors of a chain.
    template <typename Add>
    bool follow(std::uint32_t sector, std::uint64_t count, const Add& add)
    {
        // Refusing before the first step means that an absurd length costs no time or memory.
        if (count > unclaimed)
            return false;
        unclaimed -= count;
        for (; count > 0; --count) {
            // This also catches a chain that ends too soon, since endOfChain is past the end of a
            // table of ordinary size. By then `add` may have been called for some sectors, so
            // callers must drop what they gathered.
            if (sector >= next.size())
                return false;
            add(sector);
            sector = next[sector];
        }
        return true;
    }
};

// Serves for a single read, as the budgets and m_seen are used up on the way.
class CompoundReader {
public:
    explicit CompoundReader(const std::shared_ptr<const File>& file)
        : m_file(std::make_shared<const StoredFile>(file))
    {
    }

    HResult read(Folder& root);

private:
    using Pieces = std::vector<FileBytes::Piece>;

    HResult readTable();
    HResult readMiniTable();
    HResult readDirectory();
    HResult readFolder(std::uint32_t firstElement, int depth, Folder& folder);

    // The header takes the place of one whole sector, hence the 1: with 512-byte sectors, sector 0
    // lies at 512 and sector 3 at 2048.
    std::uint64_t positionOf(std::uint32_t sector) const { return (std::uint64_t {sector} + 1) * m_sectorSize; }
    std::uint64_t chainLength(std::uint32_t sector) const; // in sectors
    std::shared_ptr<FileBytes> locate(std::uint32_t sector, std::uint64_t length);
    std::shared_ptr<FileBytes> locateSmall(std::uint32_t sector, std::uint64_t length);
    std::shared_ptr<FileBytes> streamOf(const Entry& entry);

    std::shared_ptr<const StoredFile> m_file;
    Header m_header {};
    std::uint32_t m_sectorSize = 0;
    std::uint32_t m_sectorCount = 0; // in the file; the last one may be cut
    SectorTable m_table;
    SectorTable m_miniTable;
    std::vector<std::uint64_t> m_miniPositions; // where each sector of the stream of small sectors lies
    std::vector<Entry> m_entries;
    std::vector<bool> m_seen; // by entry
};

// Joins sectors that are adjacent in the file.
void addSector(std::vector<FileBytes::Piece>& pieces, std::uint64_t start, std::uint64_t position)
{
    // The sum is where this part would lie if the last piece simply went on. Sectors 3, 4 and 9 of
    // 512 bytes lie at 2048, 2560 and 5120 and give two pieces, {0, 2048} and {1024, 5120}.
    if (pieces.empty() || pieces.back().position + start - pieces.back().start != position)
        pieces.push_back({start, position});
}

// The length of a chain that nothing else tells; more than there are sectors when it never ends.
std::uint64_t CompoundReader::chainLength(std::uint32_t sector) const
{
    std::uint64_t length = 0;
    // A chain that loops is left at m_sectorCount + 1, a length that the callers' checks or the
    // budget in follow then refuse.
    while (sector < m_table.next.size() && length <= m_sectorCount) {
        sector = m_table.next[sector];
        ++length;
    }
    return length;
}

std::shared_ptr<FileBytes> CompoundReader::locate(std::uint32_t sector, std::uint64_t length)
{
    Pieces pieces;
    std::uint64_t start = 0;
    // Dividing first avoids the overflow that adding m_sectorSize - 1 could cause, as a version 4
    // entry can claim nearly 2^64 bytes.
    const std::uint64_t count = length / m_sectorSize + (length % m_sectorSize != 0 ? 1 : 0); // for any length
    const bool sound = m_table.follow(sector, count, [&](std::uint32_t next) {
        addSector(pieces, start, positionOf(next));
        start += m_sectorSize;
    });
    // A damaged stream may claim any length. With one byte, whoever reads or copies it gets the error at once.
    return std::make_shared<FileBytes>(m_file, sound ? length : 1, sound ? std::move(pieces) : Pieces());
}

std::shared_ptr<FileBytes> CompoundReader::locateSmall(std::uint32_t sector, std::uint64_t length)
{
    Pieces pieces;
    std::uint64_t start = 0;
    const bool sound =
        m_miniTable.follow(sector, (length + miniSectorSize - 1) / miniSectorSize, [&](std::uint32_t next) {
            const std::uint64_t offset = std::uint64_t {next} * miniSectorSize;
            // Small sector 10 is at offset 640 of the root's stream; with 512-byte sectors that is
            // 128 bytes into its second sector. The index is in range because readMiniTable cuts
            // the small table to the sectors located here.
            addSector(pieces, start, m_miniPositions[offset / m_sectorSize] + offset % m_sectorSize);
            start += miniSectorSize;
        });
    return std::make_shared<FileBytes>(m_file, length, sound ? std::move(pieces) : Pieces());
}

HResult CompoundReader::readTable()
{
    std::vector<std::uint32_t> sectors(m_header.tableSectors.begin(), m_header.tableSectors.end());
    const std::uint32_t perSector = m_sectorSize / sizeof(std::uint32_t);
    // What lies beyond the file needs no table.
    const std::uint32_t needed = std::min(m_header.tableSectorCount, (m_sectorCount + perSector - 1) / perSector);

    std::vector<std::uint32_t> part(perSector);
    // Each of these sectors holds perSector - 1 table sectors and then the number of the next such
    // sector. Every pass adds entries, so even a chain that loops ends once `needed` is reached.
    for (std::uint32_t next = m_header.firstHeaderTableSector; sectors.size() < needed; next = part.back()) {
        std::size_t done = 0;
        const HResult result = m_file->readAt(positionOf(next), part.data(), m_sectorSize, done);
        if (failed(result) || done < m_sectorSize)
            return STG_E_DOCFILECORRUPT;
        sectors.insert(sectors.end(), part.begin(), part.end() - 1);
    }
    sectors.resize(needed);

    // The table is scattered like a stream, so it is read through a temporary FileBytes, which
    // also reports a cut file.
    Pieces pieces;
    for (std::size_t i = 0; i < sectors.size(); ++i)
        addSector(pieces, std::uint64_t {i} * m_sectorSize, positionOf(sectors[i]));
    const std::uint64_t length = std::uint64_t {needed} * m_sectorSize;
    m_table.next.resize(length / sizeof(std::uint32_t));
    m_table.unclaimed = m_sectorCount;
    return FileBytes(m_file, length, std::move(pieces)).readAt(0, m_table.next.data(), length);
}

HResult CompoundReader::readMiniTable()
{
    const Entry& root = m_entries.front();
    // Takes the shorter of what the chain and the root's size cover, so a disagreement between
    // them is no error here.
    const std::uint64_t sectors = std::min<std::uint64_t>(
        chainLength(root.firstSector), (std::uint64_t {root.size} + m_sectorSize - 1) / m_sectorSize);
    if (!m_table.follow(root.firstSector, sectors, [&](auto sector) { m_miniPositions.push_back(positionOf(sector)); }))
        return STG_E_DOCFILECORRUPT;

    const std::uint64_t length = chainLength(m_header.firstMiniTableSector) * m_sectorSize;
    // Entries for small sectors that don't exist are left out: three 512-byte sectors hold 24
    // small ones, though one table sector has 128 entries.
    const std::uint64_t usable = std::min<std::uint64_t>(
        length / sizeof(std::uint32_t), m_miniPositions.size() * (m_sectorSize / miniSectorSize));
    // With the small table left empty, follow refuses any small stream that is not empty.
    if (usable == 0)
        return S_OK;
    auto table = locate(m_header.firstMiniTableSector, length);
    m_miniTable.next.resize(usable);
    m_miniTable.unclaimed = usable;
    return table->readAt(0, m_miniTable.next.data(), usable * sizeof(std::uint32_t));
}

HResult CompoundReader::readDirectory()
{
    const std::uint64_t length = chainLength(m_header.firstDirectorySector) * m_sectorSize;
    // The upper bound stops a looping chain before memory is taken for it, and the lower one
    // ensures that there is a first entry.
    if (length == 0 || length > std::uint64_t {m_sectorCount} * m_sectorSize)
        return STG_E_DOCFILECORRUPT;
    m_entries.resize(length / sizeof(Entry));
    m_seen.resize(m_entries.size());
    const HResult result = locate(m_header.firstDirectorySector, length)->readAt(0, m_entries.data(), length);
    if (failed(result))
        return result;
    return m_entries.front().type == EntryType::root ? S_OK : STG_E_DOCFILECORRUPT;
}

std::shared_ptr<FileBytes> CompoundReader::streamOf(const Entry& entry)
{
    std::uint64_t length = entry.size;
    // In version 3 the high half may hold leftovers, so it counts only from version 4 on.
    if (m_header.majorVersion > 3)
        length |= std::uint64_t {entry.sizeHigh} << 32;
    return length < miniStreamCutoff ? locateSmall(entry.firstSector, length) : locate(entry.firstSector, length);
}

std::uint64_t joined(const std::array<std::uint32_t, 2>& halves) { return std::uint64_t {halves[1]} << 32 | halves[0]; }

// Walks the tree of a storage's elements from the smallest name to the greatest.
HResult CompoundReader::readFolder(std::uint32_t firstElement, int depth, Folder& folder)
{
    if (depth > deepestFolder)
        return STG_E_DOCFILECORRUPT;
    std::vector<std::uint32_t> above;
    // The left links are followed down with `above` as the stack, then an entry is taken and its
    // right link is next. Siblings thus need no recursion, however lopsided their tree; only
    // nested folders do.
    for (std::uint32_t index = firstElement; index != noEntry || !above.empty();) {
        for (; index != noEntry; index = m_entries[index].left) {
            // An entry reached twice means a loop or a shared branch. The root is not marked
            // beforehand, but a link back to it is refused below for its type.
            if (index >= m_entries.size() || m_seen[index])
                return STG_E_DOCFILECORRUPT;
            m_seen[index] = true;
            above.push_back(index);
        }
        const Entry& entry = m_entries[above.back()];
        above.pop_back();
        index = entry.right;

        // Some programs write a storage without a name. It is kept like any other.
        std::u16string name;
        // The size counts the final zero: "abc" has 8 bytes, and 8 / 2 - 1 gives 3 characters.
        if (entry.nameSize >= 2 * sizeof(char16_t) && entry.nameSize <= sizeof entry.name)
            name.assign(entry.name.data(), entry.nameSize / sizeof(char16_t) - 1);
        else if (entry.nameSize > sizeof entry.name || entry.type != EntryType::storage)
            return STG_E_DOCFILECORRUPT;
        Element element;
        if (entry.type == EntryType::stream) {
            element.stream = std::make_shared<StreamData>(streamOf(entry));
        } else if (entry.type == EntryType::storage) {
            element.folder = std::make_shared<Folder>();
            element.folder->classId = Guid::fromBytes(entry.classId);
            element.folder->stateBits = entry.stateBits;
            element.folder->created = joined(entry.created);
            element.folder->modified = joined(entry.modified);
            const HResult result = readFolder(entry.child, depth + 1, *element.folder);
            if (failed(result))
                return result;
        } else {
            return STG_E_DOCFILECORRUPT;
        }
        // The end is the right hint when the tree is in order. Otherwise the container still puts
        // the name in its own place.
        folder.elements.emplace_hint(folder.elements.end(), std::move(name), std::move(element));
    }
    return S_OK;
}

HResult CompoundReader::read(Folder& root)
{
    std::size_t done = 0;
    HResult result = m_file->readAt(0, &m_header, sizeof m_header, done);
    if (failed(result))
        return result;
    if (done < sizeof m_header || m_header.signature != signature || m_header.byteOrder != byteOrderMark
        || (m_header.sectorShift != smallSectorShift && m_header.sectorShift != largeSectorShift)
        || m_header.miniSectorShift != miniSectorShift || m_header.miniStreamCutoff != miniStreamCutoff)
        return STG_E_DOCFILECORRUPT;

    m_sectorSize = 1u << m_header.sectorShift;
    // Counts the header as a sector and rounds up: 1600 bytes make 4 units of 512, so 3 sectors,
    // the last with only 64 bytes.
    const std::uint64_t sectors = (m_file->getLength() + m_sectorSize - 1) / m_sectorSize;
    if (sectors < 2 || sectors > lastRegularSector)
        return STG_E_DOCFILECORRUPT;
    m_sectorCount = static_cast<std::uint32_t>(sectors - 1);

    result = readTable();
    if (!failed(result))
        result = readDirectory();
    if (!failed(result))
        result = readMiniTable();
    if (failed(result))
        return result;
    // The root folder is filled in place, so after a later failure it may hold part of the tree.
    root.classId = Guid::fromBytes(m_entries.front().classId);
    root.stateBits = m_entries.front().stateBits;
    root.modified = joined(m_entries.front().modified);
    return readFolder(m_entries.front().child, 0, root);
}

} // namespace
} // namespace compound

// The reader goes away here, but the streams share ownership of its StoredFile and stay readable.
HResult readCompoundFile(const std::shared_ptr<const File>& file, Folder& root)
{
    return compound::CompoundReader(file).read(root);
}

} // namespace plat
