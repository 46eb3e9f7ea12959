/*
 * Hands out a report's pictures by location and saves their bytes with the report. getGraphic
 * looks among the few decoded pictures in m_recent, then in m_instances, which says where the
 * bytes lie, and fetches what neither knows. Fetched bytes are appended to m_backing; those of a
 * loaded report stay compressed in m_storedValues until readBytes needs them. A byteCount of 0
 * marks a picture that could not be had. storeCache brings the remaining bytes into m_backing,
 * then writes the value stream and after it the index stream, which loadCache reads back.
 */
#include "print/graphics/PFObjectInstanceManager.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTError.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "main/PictureFetch.h"
#include "messages/ktlib.h"
#include "messages/pages.h"
#include "platform/com/Exceptions.h"
#include "platform/files/Access.h"
#include "platform/pictures/Picture.h"
#include "print/records/SRRecordType.h"
#include "reportdef/containers/definition/RDReportDefinition.h"
#include "reportdef/containers/document/RDReportDocument.h"

namespace {

// The numbers are written into saved reports and expected again on loading, so changing one would
// make existing reports unreadable.
enum class GraphicsRecordType : std::uint16_t { cache = 122, index = 123, endOfIndex = 124, instance = 125 };

constexpr std::uint16_t recordVersion = 0x0701;
constexpr std::uint16_t streamFormat = 0x1100;
constexpr std::uint16_t archiveVersion = 0x0700;
// Saving and loading both open the streams by these constants; the names that loadCache reads from
// the cache record are not used for it.
constexpr const char16_t* indexStreamName = u"DynamicGraphicIndexStream";
constexpr const char16_t* valueStreamName = u"DynamicGraphicValueStream";
constexpr std::uint32_t forWriting = plat::access::create | plat::access::readWrite | plat::access::exclusive;

struct IndexHead {
    std::uint32_t count = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {stored<&IndexHead::count>("count")};
        return {GraphicsRecordType::index, recordVersion, 1, fields};
    }
};

constexpr KTRecordLayout endOfIndex {GraphicsRecordType::endOfIndex, recordVersion, 0};

} // namespace

// One picture in the index stream. byteCount is its full size, while valueOffset and
// compressedLength mark its compressed block in the value stream.
struct PFObjectInstanceManager::IndexEntry {
    KTString location;
    std::uint32_t byteCount = 0;
    std::uint32_t valueOffset = 0;
    std::uint32_t compressedLength = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&IndexEntry::location>("location"),
            stored<&IndexEntry::byteCount>("byteCount"),
            stored<&IndexEntry::valueOffset>("valueOffset"),
            stored<&IndexEntry::compressedLength>("compressedLength"),
        };
        return {GraphicsRecordType::instance, recordVersion, 4, fields};
    }
};

PFObjectInstanceManager& PFObjectInstanceManager::of(RDReportDocument& document)
{
    return document.attachments.get<PFObjectInstanceManager>(document);
}

PFObjectInstanceManager* PFObjectInstanceManager::find(const RDReportDocument& document)
{
    return document.attachments.find<PFObjectInstanceManager>();
}

PFObjectInstanceManager::PFObjectInstanceManager(RDReportDocument& document)
    : m_document(document)
    , m_backing(std::make_unique<SRTempStream>(std::make_shared<SRTempStorage>(16 * SRTempStorage::chunkSize)))
{
}

// --- Pictures

std::shared_ptr<const plat::Picture> PFObjectInstanceManager::getGraphic(const KTString& location)
{
    constexpr std::size_t mostInMemory = 10;
    // The list runs from the longest unused to the latest used. A hit moves to the back: of A, B
    // and C, asking for A leaves B, C, A.
    if (auto found = std::ranges::find(m_recent, location, &Recent::location); found != m_recent.end()) {
        std::rotate(found, found + 1, m_recent.end());
        return m_recent.back().picture;
    }
    if (location.isEmpty())
        return nullptr;
    const auto known = m_instances.find(location.string());
    const bool isNew = known == m_instances.end() || known->second.isLost();
    // A copy, so that an exception while loading leaves the map as it was. fetchGraphic and
    // readBytes note in it where the bytes now lie, and it goes into the map once the outcome is
    // known.
    Instance instance = isNew ? Instance() : known->second;
    // An earlier try found no picture here. It isn't fetched again until forgetFailures or
    // flushCache drops the entry.
    if (!isNew && instance.byteCount == 0)
        return nullptr;

    auto load = [&]() -> KTResult<std::shared_ptr<const plat::Picture>> {
        return isNew ? fetchGraphic(location, instance) : plat::Picture::load(TRY(readBytes(instance)));
    };
    auto picture = load(); // throws without memory, and then nothing is known of the picture
    // This is a shortage of the moment, so it is thrown before the map is changed; recorded as
    // missing, the picture would stay away after files were free again.
    if (picture.code() == codes::tooManyOpenFiles)
        throw plat::FileException(plat::FileCause::tooManyOpenFiles, 0, location.string());
    if (picture.failed())
        KTRIgnoreError();
    const bool isMissing = picture.failed() || !*picture;
    if (isMissing && m_document.getDefinition().isCancelled()) // which says nothing about the picture
        return nullptr;
    // A missing picture is recorded as an empty instance, whose byteCount of 0 stops later calls
    // early.
    m_instances.insert_or_assign(location.string(), isMissing ? Instance() : instance);
    if (isMissing) {
        DiagnosticLogger(u"A picture is missing or has no known format").addInformation(u"Location", location);
        return nullptr;
    }
    if (m_recent.size() == mostInMemory)
        m_recent.erase(m_recent.begin());
    return m_recent.emplace_back(location, picture.take()).picture;
}

// Locations may come from data, so bytes that are no picture are never kept: they would be saved with the report.
KTResult<std::shared_ptr<const plat::Picture>> PFObjectInstanceManager::fetchGraphic(
    const KTString& location, Instance& instance)
{
    const std::vector<std::byte> bytes =
        TRY(fetchPicture(location, &m_document, [this] { return m_document.getDefinition().isCancelled(); }));
    // byteCount has 32 bits, so a larger content is treated as no picture.
    std::shared_ptr<const plat::Picture> picture = bytes.size() <= UINT32_MAX ? plat::Picture::load(bytes) : nullptr;
    if (!picture)
        return picture;
    // The size is set before the bytes are kept. If keep fails, the instance has a size but no
    // place, which tells it from a missing picture, whose size is 0.
    instance.byteCount = static_cast<std::uint32_t>(bytes.size());
    if (keep(bytes, instance).failed())
        KTRIgnoreError(); // On a full disk the picture is shown, but not kept, and fetched again at its next use.
    return picture;
}

KTCode PFObjectInstanceManager::keep(std::span<const std::byte> bytes, Instance& instance)
{
    // Bytes are only appended, so the length before the append is where they begin. The instance
    // changes after the append has succeeded.
    const std::uint64_t offset = m_backing->getLength();
    TRY(m_backing->append(bytes));
    instance = {static_cast<std::uint32_t>(bytes.size()), offset};
    return success;
}

// The instance is the one in the map under this location. getGraphic assigns to that same entry,
// so it may already have fetched and kept the bytes when it returns. If it answered from m_recent
// or could not keep them, they are taken from the picture itself.
KTCode PFObjectInstanceManager::keepLost(const KTString& location, Instance& instance)
{
    const std::shared_ptr<const plat::Picture> picture = getGraphic(location);
    return picture && instance.isLost() ? keep(picture->getBytes(), instance) : success;
}

KTResult<std::vector<std::byte>> PFObjectInstanceManager::readBytes(Instance& instance)
{
    // First use since the report was loaded: the bytes are expanded into m_backing, and later
    // reads find them there.
    if (!instance.backingOffset) {
        const KTCode code = decompressInstance(instance);
        if (code.failed() && !meansDamage(code)) { // The disk is full.
            KTRIgnoreError();
            // Expands into memory instead. backingOffset stays empty, so the next read tries the
            // disk again.
            KTMemFile content;
            TRY(m_storedValues->expand(instance.stored, content));
            return content.detach();
        }
        TRY(code);
    }
    std::vector<std::byte> bytes(instance.byteCount);
    TRY(m_backing->seek(*instance.backingOffset));
    if (const KTCode code = m_backing->read(bytes.data(), bytes.size()); code.failed())
        return KTRStoreError(codes::graphicReadFailed, code);
    return bytes;
}

KTCode PFObjectInstanceManager::decompressInstance(Instance& instance)
{
    if (!m_storedValues)
        return KTRStoreError(codes::graphicValuesMissing);
    const std::uint64_t offset = m_backing->getLength();
    const KTCode code = m_storedValues->expand(instance.stored, *m_backing);
    // The expanded size must be the one in the index. If 5000 bytes are expected and 4990 come
    // out, the file is cut back to its former length and the read fails, though expand reported
    // success.
    if (code.failed() || m_backing->getLength() - offset != instance.byteCount) {
        TRY(m_backing->setLength(offset));
        return KTRStoreError(codes::graphicReadFailed, code);
    }
    instance.backingOffset = offset;
    return success;
}

void PFObjectInstanceManager::forgetFailures()
{
    // Only the failures go, so their next use fetches them anew; pictures with bytes keep their
    // entries.
    std::erase_if(m_instances, [](const auto& entry) { return entry.second.byteCount == 0; });
}

void PFObjectInstanceManager::flushCache()
{
    m_instances.clear();
    m_recent.clear();
    m_storedValues = nullptr;
    // Offsets in m_instances point into this file, so it is emptied only together with them. If
    // that fails, the old bytes just take up room, because new ones are appended at the actual
    // length.
    if (m_backing->setLength(0).failed())
        KTRIgnoreError();
}

void PFObjectInstanceManager::swap(PFObjectInstanceManager& other)
{
    // All four change places together: the instances hold offsets into m_backing and
    // m_storedValues and mean nothing beside those of another manager. Each manager keeps its own
    // document.
    m_instances.swap(other.m_instances);
    m_recent.swap(other.m_recent);
    m_backing.swap(other.m_backing);
    m_storedValues.swap(other.m_storedValues);
}

// --- Storing

KTCode PFObjectInstanceManager::storeCache(KTRecordArchive& archive)
{
    // The file that holds the loaded pictures may be the one that this save replaces. A damaged one is left out.
    for (auto& [location, instance] : m_instances) {
        // Missing pictures have nothing to save, and those with a backing offset are already where
        // writeValueStream reads.
        if (instance.byteCount == 0 || instance.backingOffset)
            continue;
        const KTCode code = instance.isLost() ? keepLost(location, instance) : decompressInstance(instance);
        if (code.failed()) {
            // Only damage costs just the one picture, whose instance is emptied. Any other
            // failure, such as a full disk, ends the save.
            if (!meansDamage(code))
                return code;
            KTRIgnoreError();
            instance = {};
        }
    }
    // Let go only after the loop, which still expands from it, and before the streams are opened
    // for writing.
    m_storedValues = nullptr;

    // Without pictures no streams are written, though the cache record still names them.
    // loadIndexStream accepts an absent index stream as an empty cache.
    if (std::ranges::any_of(m_instances, [](const auto& entry) { return entry.second.byteCount > 0; })) {
        KTResult<std::vector<IndexEntry>> index = writeValueStream();
        if (const KTCode code = index.failed() ? index.code() : writeIndexStream(*index); code.failed())
            return KTRStoreError(codes::storeGraphicsFailed, code);
    }
    TRY(archive.startRecord(GraphicsRecordType::cache, recordVersion, 1));
    for (const char16_t* name : {indexStreamName, valueStreamName})
        TRY((SRStreamInfo {0, name, streamFormat}.store(archive)));
    return archive.endRecord();
}

KTResult<std::vector<PFObjectInstanceManager::IndexEntry>> PFObjectInstanceManager::writeValueStream()
{
    auto file = m_document.openStream(0, forWriting, valueStreamName);
    if (!file)
        return KTRStoreError(codes::storeGraphicsFailed);
    SRStreamCompressor compressor(*file);
    std::vector<IndexEntry> index;
    for (const auto& [location, instance] : m_instances) {
        if (instance.byteCount == 0)
            continue;
        // Reads from m_backing alone, so the instance needs its backing offset from the loop in
        // storeCache.
        const SRStoredBlock block = TRY(compressor.compress(*m_backing, *instance.backingOffset, instance.byteCount));
        // The index holds 32-bit offsets and lengths. A block of 500 bytes at 4294967000 would end
        // at 4294967500, beyond the limit of 4294967295, and the save fails rather than cut the
        // number short.
        if (block.offset + block.length > UINT32_MAX)
            return KTRStoreError(codes::notSupported);
        index.push_back({location, instance.byteCount, static_cast<std::uint32_t>(block.offset),
            static_cast<std::uint32_t>(block.length)});
    }
    TRY(file->close());
    return index;
}

KTCode PFObjectInstanceManager::writeIndexStream(std::span<const IndexEntry> index)
{
    auto file = m_document.openStream(0, forWriting, indexStreamName);
    if (!file)
        return KTRStoreError(codes::storeGraphicsFailed);
    // loadIndexStream reads in this same order: stream header, count, entries, end record. A
    // change here needs the same change there.
    KTRecordArchive archive(*file, archiveVersion, RDReportDocument::savedDataFormat, &m_document);
    TRY(archive.storeStreamHeader());
    TRY(storeRecord(archive, IndexHead {static_cast<std::uint32_t>(index.size())}));
    for (const IndexEntry& entry : index)
        TRY(storeRecord(archive, entry));
    TRY(storeRecord(archive, endOfIndex, this));
    TRY(archive.compress());
    return file->close();
}

// --- Loading

KTCode PFObjectInstanceManager::loadCache(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    // Offsets of earlier pictures must not mix with those of the loaded report. This also leaves
    // the cache empty when the record itself can't be read.
    flushCache();
    std::uint16_t version = recordVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(GraphicsRecordType::cache, version, {}, length));
    for (SRStreamInfo& stream : std::array<SRStreamInfo, 2>()) {
        TRY(stream.load(archive));
        // Older stream formats are accepted, newer ones refused.
        if (stream.version > streamFormat)
            return KTRStoreError(codes::versionMismatch);
    }
    TRY(archive.skipRestOfRecord());
    const KTCode code = loadIndexStream(pool);
    if (code.succeeded())
        return success;
    // A failure may come after some entries were read, so these are dropped again: the cache is
    // loaded whole or is empty.
    flushCache();
    return KTRStoreError(codes::loadGraphicsFailed, code);
}

KTCode PFObjectInstanceManager::loadIndexStream(DSReportStreamPool& pool)
{
    auto file = m_document.openStream(0, plat::access::exclusive, indexStreamName);
    if (!file)
        return success;
    KTRecordArchive archive(*file, archiveVersion, RDReportDocument::savedDataFormat, &m_document);
    TRY(archive.loadStreamHeader());
    IndexHead head;
    TRY(loadRecord(archive, head));
    for (std::uint32_t i = 0; i < head.count; ++i) {
        IndexEntry entry;
        TRY(loadRecord(archive, entry));
        // Nothing is expanded yet. Without a backing offset, the block's offset and length tell
        // decompressInstance what to expand at first use. If a location comes twice, the later
        // entry wins.
        m_instances[entry.location.string()] = {
            entry.byteCount, std::nullopt, {entry.valueOffset, entry.compressedLength}};
    }
    TRY(loadRecord(archive, endOfIndex, this));
    TRY(archive.endDecompress());

    auto values = m_document.openStream(0, plat::access::exclusive, valueStreamName);
    if (!values)
        return success; // the pictures are then missing
    const SRStreamInfo whole {0, valueStreamName, streamFormat, 0, values->getLength()};
    // The stream was opened exclusively just to learn its length, and is released before the pool
    // opens it.
    values = nullptr;
    m_storedValues = TRY(pool.openRange(whole));
    return success;
}
