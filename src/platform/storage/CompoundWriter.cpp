/*
 * Writes a folder as a compound file in a single pass. Building a CompoundWriter flattens the
 * folder into directory entries and a list of streams, then layOut gives every part its sector
 * numbers. Writing sends the header, the tables, the directory and the stream contents through one
 * buffer to the sink. Sector numbers, table chains and contents all follow the order of the stream
 * list, so the loops over it must stay in step. Moving the streams to the new file uses positions
 * noted during writing, so it has to come after a successful write.
 */
#include "platform/storage/CompoundFile.h"

#include "platform/storage/CompoundFormat.h"

namespace plat {

namespace compound {
namespace {

// Gathers small pieces. After the first failure nothing more is written.
class Output {
public:
    explicit Output(const CompoundWriter::Sink& sink)
        : m_sink(sink)
    {
    }

    // Includes bytes still in the buffer, so it is the place in the file of whatever is written
    // next.
    std::uint64_t getPosition() const { return m_written + m_used; }
    HResult getResult() const { return m_result; }

    void write(const void* bytes, std::size_t count)
    {
        auto* source = static_cast<const std::byte*>(bytes);
        while (count > 0 && !failed(m_result)) {
            // The buffer is never full here, because advance empties it as soon as it fills. So
            // each part has at least one byte and the loop moves on.
            const std::size_t part = std::min(count, m_buffer.size() - m_used);
            std::copy_n(source, part, m_buffer.data() + m_used);
            advance(part);
            source += part;
            count -= part;
        }
    }

    void copy(const StreamBytes& bytes)
    {
        const std::uint64_t length = bytes.getLength();
        for (std::uint64_t position = 0; position < length && !failed(m_result);) {
            const std::size_t part = std::min<std::uint64_t>(length - position, m_buffer.size() - m_used);
            // Reads straight into the buffer. If this fails, the bytes are still counted, but
            // flush sees the error and doesn't pass them on.
            m_result = bytes.readAt(position, m_buffer.data() + m_used, part);
            position += part;
            advance(part);
        }
    }

    void padTo(std::uint32_t boundary, std::byte filler = {})
    {
        // Adds nothing at a boundary: from 1000 to a boundary of 512 it writes 24 bytes, from 1024
        // none.
        while (getPosition() % boundary != 0 && !failed(m_result)) {
            m_buffer[m_used] = filler;
            advance(1);
        }
    }

    void flush()
    {
        if (!failed(m_result) && m_used > 0)
            m_result = m_sink(m_buffer.data(), m_used);
        // The counters move on even after an error, which keeps room in the buffer for callers
        // that have yet to notice it.
        m_written += m_used;
        m_used = 0;
    }

private:
    void advance(std::size_t count)
    {
        m_used += count;
        if (m_used == m_buffer.size())
            flush();
    }

    // Only a reference, so the sink must outlive this object.
    const CompoundWriter::Sink& m_sink;
    std::vector<std::byte> m_buffer = std::vector<std::byte>(1 << 18);
    std::size_t m_used = 0;
    std::uint64_t m_written = 0;
    HResult m_result = S_OK;
};

// Writes a sector table for chains that lie one behind the other.
class TableOutput {
public:
    explicit TableOutput(Output& output)
        : m_output(output)
    {
    }

    // As the sectors of a chain are adjacent, each entry names the sector after it: a chain of 3
    // at sector 5 is written as 6, 7, endOfChain. A length of 0 writes nothing.
    void addChain(std::uint32_t length)
    {
        for (; length > 1; --length)
            add(m_sector + 1);
        if (length == 1)
            add(endOfChain);
    }
    void addMarks(std::uint32_t mark, std::uint32_t count)
    {
        for (; count > 0; --count)
            add(mark);
    }

private:
    void add(std::uint32_t value)
    {
        m_output.write(&value, sizeof value);
        ++m_sector;
    }

    Output& m_output;
    // The sector that the next entry describes. Marks advance it too, or the chains after them
    // would point to the wrong sectors.
    std::uint32_t m_sector = 0;
};

constexpr std::uint32_t unitsFor(std::uint64_t length, std::uint64_t unit)
{
    // Rounds up: 1000 bytes need 2 units of 512, and 0 bytes need none.
    return static_cast<std::uint32_t>((length + unit - 1) / unit);
}

std::array<std::uint32_t, 2> halves(std::uint64_t value)
{
    return {static_cast<std::uint32_t>(value), static_cast<std::uint32_t>(value >> 32)};
}

} // namespace

// Everything but the bytes is known before the first one is written, so the file is written from front to back:
// header, tables, directory, small streams, long streams, each without a gap.
struct WritingPlan {
    struct Stream {
        // An index, since the directory still grows while streams are gathered and a pointer would
        // go stale.
        std::uint32_t entry;
        std::shared_ptr<StreamData> data;
        // Held from the time of planning, so that the lengths used for the layout are those of the
        // bytes written.
        std::shared_ptr<const StreamBytes> bytes;
        // In the file; set by CompoundWriter::write.
        std::uint64_t position = 0;

        bool isSmall() const { return bytes->getLength() < miniStreamCutoff; }
    };

    std::vector<Entry> directory;
    std::vector<Stream> streams;
    std::uint32_t sectorSize = 512;
    std::uint32_t miniSectors = 0;
    // In sectors, in the order of the file
    std::uint32_t headerTableSectors = 0;
    std::uint32_t tableSectors = 0;
    std::uint32_t directorySectors = 0;
    std::uint32_t miniTableSectors = 0;
    std::uint32_t miniStreamSectors = 0;

    void addFolder(std::uint32_t index, const Folder& folder);
    std::uint32_t linkTree(std::uint32_t first, std::uint32_t last, int level, int redLevel);
    void layOut();
    void writeHeader(Output& output) const;
    void writeTables(Output& output) const;
};

void WritingPlan::addFolder(std::uint32_t index, const Folder& folder)
{
    directory[index].classId = folder.classId.toBytes();
    directory[index].stateBits = folder.stateBits;
    directory[index].created = halves(folder.created);
    directory[index].modified = halves(folder.modified);
    if (folder.elements.empty())
        return;

    // The elements get one unbroken block before any subfolder adds its own, as linkTree works on
    // a range. If the root has three elements they are entries 1 to 3, and the two elements of a
    // folder among them become 4 and 5.
    auto first = static_cast<std::uint32_t>(directory.size());
    auto last = static_cast<std::uint32_t>(first + folder.elements.size());
    directory.resize(last);
    std::uint32_t next = first;
    for (const auto& [name, element] : folder.elements) {
        Entry& entry = directory[next];
        // New entries are all zero, so leaving out the last character keeps the name terminated.
        name.copy(entry.name.data(), entry.name.size() - 1);
        entry.nameSize = static_cast<std::uint16_t>((name.size() + 1) * sizeof(char16_t));
        // Zero would be a link to the root entry.
        entry.child = noEntry;
        if (element.stream) {
            entry.type = EntryType::stream;
            streams.push_back({next, element.stream, element.stream->getBytes()});
        } else {
            entry.type = EntryType::storage;
            addFolder(next, *element.folder); // moves the entries
        }
        ++next;
    }
    // In a tree halved at each step only the lowest level can have gaps; its entries are the red ones.
    const int redLevel = last - first == 1 ? -1 : std::bit_width(last - first) - 1;
    // Five elements give a red level of 2, where the two lowest entries lie. A lone element would
    // be at level 0 and turn red, so -1 keeps it black.
    directory[index].child = linkTree(first, last, 0, redLevel);
}

std::uint32_t WritingPlan::linkTree(std::uint32_t first, std::uint32_t last, int level, int redLevel)
{
    if (first == last)
        return noEntry;
    // The block is in the folder's order, so the middle entry has the smaller ones on its left.
    // The range 1 to 5 gets 3 on top, 2 and 5 below it, and 1 and 4 at the bottom.
    const std::uint32_t middle = first + (last - first) / 2;
    directory[middle].colour = level == redLevel ? EntryColour::red : EntryColour::black;
    directory[middle].left = linkTree(first, middle, level + 1, redLevel);
    directory[middle].right = linkTree(middle + 1, last, level + 1, redLevel);
    return middle;
}

void WritingPlan::layOut()
{
    std::uint64_t total = 0;
    // One extra sector per stream covers the rounding up of its length. The sector size must be
    // settled first, because all the counts below depend on it.
    for (const Stream& stream : streams)
        total += stream.bytes->getLength() + sectorSize;
    if (total > 0x7FFF0000)
        sectorSize = 4096; // small sectors are for files of up to 2 GB

    directorySectors = unitsFor(directory.size() * sizeof(Entry), sectorSize);
    std::uint64_t longSectors = 0;
    for (const Stream& stream : streams) {
        const std::uint64_t length = stream.bytes->getLength();
        Entry& entry = directory[stream.entry];
        entry.size = halves(length)[0];
        entry.sizeHigh = halves(length)[1];
        if (length == 0) {
            entry.firstSector = endOfChain;
        } else if (stream.isSmall()) {
            // Small sectors are numbered within the root's stream, so their place is known
            // already: streams of 100 and 64 bytes start at 0 and 2. Long streams have to wait for
            // the size of the tables.
            entry.firstSector = miniSectors;
            miniSectors += unitsFor(length, miniSectorSize);
        } else {
            longSectors += unitsFor(length, sectorSize);
        }
    }
    miniTableSectors = unitsFor(std::uint64_t {miniSectors} * sizeof(std::uint32_t), sectorSize);
    miniStreamSectors = unitsFor(std::uint64_t {miniSectors} * miniSectorSize, sectorSize);

    // The table has entries for its own sectors too.
    const std::uint64_t others = directorySectors + miniTableSectors + miniStreamSectors + longSectors;
    const std::uint32_t perSector = sectorSize / sizeof(std::uint32_t);
    // More table sectors need more entries, so this repeats until the number holds. With 512-byte
    // sectors and 128 other sectors, 1 table sector is too few for 129 entries, and 2 suffice for
    // 130.
    for (std::uint32_t needed = 1; needed != tableSectors;) {
        tableSectors = needed;
        const std::uint32_t inHeader = std::tuple_size_v<decltype(Header::tableSectors)>;
        headerTableSectors = tableSectors > inHeader ? unitsFor(tableSectors - inHeader, perSector - 1) : 0;
        needed = unitsFor(others + tableSectors + headerTableSectors, perSector);
    }

    std::uint32_t next = headerTableSectors + tableSectors + directorySectors + miniTableSectors;
    // The root entry's own chain is the stream that holds all small sectors.
    directory[0].firstSector = miniSectors > 0 ? next : endOfChain;
    directory[0].size = miniSectors * miniSectorSize;
    next += miniStreamSectors;
    for (const Stream& stream : streams) {
        if (stream.isSmall())
            continue;
        directory[stream.entry].firstSector = next;
        next += unitsFor(stream.bytes->getLength(), sectorSize);
    }
}

void WritingPlan::writeHeader(Output& output) const
{
    const std::uint32_t firstTable = headerTableSectors;
    const std::uint32_t firstDirectory = firstTable + tableSectors;
    Header header {};
    header.signature = signature;
    header.minorVersion = 0x3E;
    header.majorVersion = sectorSize == 512 ? 3 : 4;
    header.byteOrder = byteOrderMark;
    header.sectorShift = static_cast<std::uint16_t>(std::countr_zero(sectorSize));
    header.miniSectorShift = std::countr_zero(miniSectorSize);
    header.directorySectorCount = sectorSize == 512 ? 0 : directorySectors;
    header.tableSectorCount = tableSectors;
    header.firstDirectorySector = firstDirectory;
    header.miniStreamCutoff = miniStreamCutoff;
    header.firstMiniTableSector = miniTableSectors > 0 ? firstDirectory + directorySectors : endOfChain;
    header.miniTableSectorCount = miniTableSectors;
    // These sectors come right after the header, so the first is sector 0 and the loop index below
    // is also the sector number.
    header.firstHeaderTableSector = headerTableSectors > 0 ? 0 : endOfChain;
    header.headerTableSectorCount = headerTableSectors;
    std::uint32_t table = 0;
    // `table` is not reset afterwards: the loop below goes on with the table sectors that found no
    // room here.
    for (std::uint32_t& sector : header.tableSectors)
        sector = table < tableSectors ? firstTable + table++ : freeSector;
    output.write(&header, sizeof header);
    // Fills up the first 4096 bytes when sectors are large, since sector 0 starts one full sector
    // into the file.
    output.padTo(sectorSize);

    // The rest of the table's sectors; each of these sectors ends with the number of the next one.
    for (std::uint32_t i = 0; i < headerTableSectors; ++i) {
        for (std::uint32_t left = sectorSize / sizeof(std::uint32_t) - 1; left > 0; --left) {
            std::uint32_t sector = table < tableSectors ? firstTable + table++ : freeSector;
            output.write(&sector, sizeof sector);
        }
        std::uint32_t next = i + 1 < headerTableSectors ? i + 1 : endOfChain;
        output.write(&next, sizeof next);
    }
}

void WritingPlan::writeTables(Output& output) const
{
    constexpr std::byte unusedFiller {0xFF};
    TableOutput table(output);
    // Entries are numbered simply by being written, so these calls must follow the order in which
    // layOut placed the parts.
    table.addMarks(headerTableSector, headerTableSectors);
    table.addMarks(tableSector, tableSectors);
    table.addChain(directorySectors);
    table.addChain(miniTableSectors);
    table.addChain(miniStreamSectors);
    for (const Stream& stream : streams) {
        if (!stream.isSmall())
            table.addChain(unitsFor(stream.bytes->getLength(), sectorSize));
    }
    // Four bytes of 0xFF read as freeSector, which marks the rest of the table as unused.
    output.padTo(sectorSize, unusedFiller);

    output.write(directory.data(), directory.size() * sizeof(Entry));
    // An entry's 128 bytes divide both sector sizes, so the boundary is met exactly. The test for
    // failure is needed because write no longer advances after an error and the loop would not
    // end.
    while (output.getPosition() % sectorSize != 0 && !failed(output.getResult())) {
        Entry unused {};
        unused.left = unused.right = unused.child = noEntry;
        output.write(&unused, sizeof unused);
    }

    // A second counter, as small sectors are numbered from 0 again.
    TableOutput miniTable(output);
    for (const Stream& stream : streams) {
        if (stream.isSmall())
            miniTable.addChain(unitsFor(stream.bytes->getLength(), miniSectorSize));
    }
    output.padTo(sectorSize, unusedFiller);
}

} // namespace compound

CompoundWriter::CompoundWriter(const Folder& root)
    : m_plan(std::make_unique<compound::WritingPlan>())
{
    using namespace compound;
    static constexpr std::u16string_view rootName = u"Root Entry";
    Entry entry {};
    rootName.copy(entry.name.data(), rootName.size());
    entry.nameSize = (rootName.size() + 1) * sizeof(char16_t);
    entry.type = EntryType::root;
    entry.colour = EntryColour::black;
    entry.left = entry.right = entry.child = noEntry;
    // The root has to be entry 0: addFolder and layOut use that index, and the reader expects it
    // there.
    m_plan->directory.push_back(entry);
    m_plan->addFolder(0, root);
    m_plan->layOut();
}

// Defined here because the header only declares WritingPlan, and unique_ptr needs the complete
// type to delete it.
CompoundWriter::~CompoundWriter() = default;

HResult CompoundWriter::write(const Sink& sink)
{
    compound::Output output(sink);
    m_plan->writeHeader(output);
    m_plan->writeTables(output);
    // Small streams go first, as layOut put the sectors that hold them before the long streams.
    for (const bool small : {true, false}) {
        for (compound::WritingPlan::Stream& stream : m_plan->streams) {
            if (stream.isSmall() != small)
                continue;
            stream.position = output.getPosition();
            output.copy(*stream.bytes);
            output.padTo(small ? compound::miniSectorSize : m_plan->sectorSize);
        }
        // Closes the last sector of the small streams, which are padded only to 64 bytes each.
        // After the long ones nothing is left to fill.
        output.padTo(m_plan->sectorSize);
    }
    output.flush();
    return output.getResult();
}

void CompoundWriter::moveStreamsTo(const std::shared_ptr<const File>& file)
{
    const auto stored = std::make_shared<const StoredFile>(file);
    for (compound::WritingPlan::Stream& stream : m_plan->streams) {
        const std::uint64_t length = stream.bytes->getLength();
        // Each stream was written without gaps, so one piece from its start describes it. The file
        // must hold exactly what write passed to the sink.
        stream.data->moveBytes(stream.bytes,
            std::make_shared<FileBytes>(stored, length, std::vector<FileBytes::Piece> {{0, stream.position}}));
    }
}

} // namespace plat
