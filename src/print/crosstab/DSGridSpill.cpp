/*
 * Keeps computed grids in a stream and gets them back. writeGridSpill lays out a header, the grids
 * one after another, and an index of their places, while callbacks write and read the grids
 * themselves. readGridSpill reads the index first and then hands over one grid at a time.
 * storeGridStream and loadGridStream move such content to and from a report's stream, with a small
 * record in the archive that tells which stream it is and in what format.
 */
#include "print/crosstab/DSGridSpill.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTDoc.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/datasource.h"
#include "messages/grids.h"
#include "messages/ktlib.h"
#include "messages/totals.h"
#include "platform/files/Access.h"
#include "platform/locale/CodePages.h"
#include "print/records/DSReportStreamPool.h"

namespace {

// Numbers the format of the stream around the content, and is the newest that loadGridStream
// accepts. The layout of the content has its own version in SpillHeader.
constexpr std::uint16_t gridStreamVersion = 0x0900;
constexpr std::uint16_t implodedStreamVersion = 0x0600;
constexpr std::uint16_t firstDataVersion = 0x0600;
constexpr std::uint16_t lastVersionWithIdentifiers = 0x0800;
constexpr std::uint16_t spillMark = 0x0600;

// Packed, because the layout has no gaps: secondMark ends at byte 10, and an aligned indexStart
// would begin at 12.
struct [[gnu::packed]] SpillHeader {
    std::uint16_t firstMark = spillMark;
    std::uint16_t length = sizeof(SpillHeader);
    std::uint32_t entryCount = 0;
    std::uint16_t secondMark = spillMark;
    std::uint32_t indexStart = 0;
    std::uint32_t indexLength = 0;
    std::uint32_t entriesStart = sizeof(SpillHeader);
    std::uint32_t entriesLength = 0;
    std::uint16_t version = gridDataVersion;
};
static_assert(sizeof(SpillHeader) == 28);

struct IndexEntry : DSGridSpillEntry {
    std::uint32_t offset = 0; // from the start of the entries
};

// Calls `read` with an archive over a part of the content, and with that part.
template <typename Read>
KTCode readSection(std::span<const std::byte> content, std::uint64_t start, std::uint64_t length, std::uint16_t version,
    KTDoc* document, Read read)
{
    // The sum has 64 bits, so large 32-bit numbers can't wrap round: 0xFFFFFFFF plus 1 gives
    // 0x100000000 and not 0.
    if (start + length > content.size())
        return KTRStoreError(codes::damagedGrid);
    auto section = content.subspan(start, length);
    KTMemFile file(std::vector<std::byte>(section.begin(), section.end()));
    KTRecordArchive archive(file, version, 0, document);
    TRY(archive.rewind());
    return read(archive, section);
}

// Older keys have single-byte texts, without zeros.
KTString readKey(const std::string& bytes, std::uint16_t version)
{
    // ASCII text in 16-bit units has zero bytes, which tells the two forms apart: "1;" takes 4
    // bytes with two zeros among them, or 2 bytes without any.
    if (version <= lastVersionWithIdentifiers && bytes.find('\0') == bytes.npos)
        return plat::fromNarrow(bytes);
    std::u16string key((bytes.size() + 1) / sizeof(char16_t), u'\0');
    std::memcpy(key.data(), bytes.data(), bytes.size());
    return key;
}

KTCode readIndex(KTRecordArchive& archive, std::uint32_t count, DSGridOwners owners, std::vector<IndexEntry>& index)
{
    for (; count > 0; --count) {
        IndexEntry& entry = index.emplace_back();
        std::uint16_t length = 0;
        TRY(archive.load(entry.objectNumber));
        TRY(archive.load(entry.offset));
        TRY(archive.loadCount(length, 1));
        std::string key(length, '\0');
        TRY(archive.loadBlock(key.data(), length));
        entry.key = readKey(key, archive.getVersion());
    }
    // The owners follow the whole index in the order of its entries, so they must be read before
    // readGridSpill sorts it. Nothing in the header tells whether they were stored, so the caller
    // must pass the same choice as when writing.
    for (std::size_t i = 0; i < index.size() && owners == DSGridOwners::stored; ++i)
        TRY(archive.load(index[i].owner));
    return success;
}

struct GridStreamRecord {
    std::uint16_t streamVersion = 0; // 0: no grids are stored
    std::uint32_t streamID = 0;
    std::uint32_t streamSize = 0;

    static KTRecordLayout layout()
    {
        using Record = GridStreamRecord;
        static constexpr KTRecordField fields[] = {
            stored<&Record::streamVersion>("streamVersion"),
            onlyIf<&Record::streamVersion>(stored<&Record::streamID>("streamID")),
            onlyIf<&Record::streamVersion>(stored<&Record::streamSize>("streamSize")),
        };
        return {RecordType::gridStream, 0x0700, 1, fields};
    }
};

} // namespace

KTResult<std::vector<std::byte>> writeGridSpill(
    KTDoc* document, std::span<const DSGridSpillEntry> entries, DSGridOwners owners, const DSWriteGrid& writeGrid)
{
    KTMemFile file;
    KTRecordArchive archive(file, gridDataVersion, 0, document);
    SpillHeader header;
    // Reserves the place of the header. Its numbers are known only at the end, when it is copied
    // over these bytes.
    TRY(archive.storeBlock(&header, sizeof header));
    auto getPosition = [&]() -> KTResult<std::uint32_t> {
        // The flush brings what the archive has taken so far into the file, whose length is then
        // the position.
        TRY(archive.flush());
        if (file.getLength() > UINT32_MAX)
            return KTRStoreError(codes::storingGrids);
        return static_cast<std::uint32_t>(file.getLength());
    };

    std::vector<std::uint32_t> offsets;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        // Offsets count from the start of the entries: if the first grid takes 100 bytes after the
        // 28 of the header, the second starts at 128 and gets offset 100.
        offsets.push_back(TRY(getPosition()) - header.entriesStart);
        TRY(writeGrid(archive, i));
    }
    header.entryCount = static_cast<std::uint32_t>(entries.size());
    header.indexStart = TRY(getPosition());
    header.entriesLength = header.indexStart - header.entriesStart;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        auto keyBytes = std::as_bytes(std::span(entries[i].key.view()));
        TRY(archive.store(entries[i].objectNumber));
        TRY(archive.store(offsets[i]));
        TRY(storeCount(archive, keyBytes.size(), UINT16_MAX));
        TRY(archive.storeBlock(keyBytes.data(), keyBytes.size()));
    }
    for (std::size_t i = 0; i < entries.size() && owners == DSGridOwners::stored; ++i)
        TRY(archive.store(entries[i].owner));
    header.indexLength = TRY(getPosition()) - header.indexStart;

    std::vector<std::byte> content(file.getContent().begin(), file.getContent().end());
    std::memcpy(content.data(), &header, sizeof header);
    return content;
}

KTCode readGridSpill(
    KTDoc* document, std::span<const std::byte> content, DSGridOwners owners, const DSReadGrid& readGrid)
{
    SpillHeader header;
    if (content.size() < sizeof header)
        return KTRStoreError(codes::damagedGrid);
    std::memcpy(&header, content.data(), sizeof header);
    // A header that gives a smaller length, such as 26, ends before the version. The bytes copied
    // there belong to something else, so the first version is assumed.
    if (header.length < sizeof header)
        header.version = firstDataVersion;
    if (header.firstMark != spillMark || header.secondMark != spillMark || header.version < firstDataVersion
        || header.version > gridDataVersion)
        return KTRStoreError(codes::unknownTotallerVersion);

    std::vector<IndexEntry> index;
    TRY(readSection(content, header.indexStart, header.indexLength, header.version, nullptr,
        [&](KTRecordArchive& archive, auto) { return readIndex(archive, header.entryCount, owners, index); }));
    // The index has no lengths, so each grid ends where the next one in the stream begins, and the
    // last at entriesLength. Offsets 0 and 100 with 150 bytes of entries give lengths of 100 and
    // 50.
    std::ranges::sort(index, {}, &IndexEntry::offset);
    for (std::size_t i = 0; i < index.size(); ++i) {
        IndexEntry& entry = index[i];
        const std::uint32_t end = i + 1 < index.size() ? index[i + 1].offset : header.entriesLength;
        // After sorting, this can only be the last entry, when its offset lies past the entries.
        // It is skipped without an error.
        if (end < entry.offset)
            continue;
        // Copying the number from the record doesn't move the archive, so readGrid still starts at
        // the first byte.
        auto read = [&](KTRecordArchive& archive, std::span<const std::byte> record) {
            // The older index has identifiers of objects; the grid begins with the number.
            if (header.version <= lastVersionWithIdentifiers && record.size() >= sizeof entry.objectNumber)
                std::memcpy(&entry.objectNumber, record.data(), sizeof entry.objectNumber);
            return readGrid(archive, entry, record);
        };
        TRY(readSection(content, std::uint64_t {header.entriesStart} + entry.offset, end - entry.offset, header.version,
            document, read));
    }
    return success;
}

KTCode storeGridStream(
    KTRecordArchive& archive, DSReportStreamPool& pool, const char16_t* name, std::span<const std::byte> content)
{
    GridStreamRecord record;
    if (!content.empty()) {
        KTResult<SRStreamInfo> written = pool.writeRange(name, gridStreamVersion, content);
        if (written.failed())
            return KTRStoreError(codes::savedDataFailed, written.code());
        const SRStreamInfo stream = written.take();
        record = {gridStreamVersion, stream.number, static_cast<std::uint32_t>(stream.length)};
    }
    return storeRecord(archive, record);
}

KTResult<std::vector<std::byte>> expandImplodedGrids(
    DSReportStreamPool& pool, std::uint32_t number, const char16_t* name)
{
    KTMemFile content;
    TRY(TRY(pool.openWholeStream({number, name, implodedStreamVersion}))->explode(content));
    return content.detach();
}

KTResult<std::vector<std::byte>> loadGridStream(
    KTRecordArchive& archive, DSReportStreamPool& pool, const char16_t* name)
{
    GridStreamRecord record;
    // A missing record is no failure: streamID keeps its 0, and the result is empty.
    if (const KTCode code = loadRecord(archive, record); code != codes::recordNotFound)
        TRY(code);
    if (record.streamVersion > gridStreamVersion || record.streamID == 0)
        return std::vector<std::byte>();
    if (record.streamVersion == implodedStreamVersion)
        return expandImplodedGrids(pool, record.streamID, name);
    std::uint64_t size = record.streamSize; // older records lack it
    // Without a size in the record, the length of the opened stream is used. If no file is opened,
    // the size stays 0.
    if (auto file =
            size == 0 ? archive.getDocument()->openStream(record.streamID, plat::access::exclusive, name) : nullptr)
        size = file->getLength();
    return TRY(pool.openRange({record.streamID, name, record.streamVersion, 0, size}))->expand();
}
