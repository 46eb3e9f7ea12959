#include "print/records/DSReportStreamPool.h"

#include "ktlib/archive/KTImplode.h"
#include "ktlib/archive/KTZCompressor.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/documents/KTOleStreamFile.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "messages/totals.h"
#include "print/records/SRRecordType.h"

// --- Stream infos

static constexpr std::uint16_t narrowVersion = 0x0701;
static constexpr std::uint16_t wideVersion = 0x0702; // the upper halves of the start and the length follow

KTCode SRStreamInfo::store(KTRecordArchive& archive) const
{
    const bool isWide = std::max(start, length) > UINT32_MAX;
    TRY(archive.startRecord(SRRecordType::streamInfo, isWide ? wideVersion : narrowVersion, 1));
    TRY(storeValues(archive, number, name, version));
    TRY(storeNumbers(archive, SRWidth::bits32, {start & UINT32_MAX, length & UINT32_MAX}));
    if (isWide)
        TRY(storeNumbers(archive, SRWidth::bits32, {start >> 32, length >> 32}));
    return archive.endRecord();
}

KTCode SRStreamInfo::load(KTRecordArchive& archive)
{
    const bool isWide = TRY(openRecord(archive, SRRecordType::streamInfo)) == wideVersion;
    TRY(loadValues(archive, number, name, version));
    start = TRY(loadNumber(archive, SRWidth::bits32));
    length = TRY(loadNumber(archive, SRWidth::bits32));
    if (isWide) {
        start |= TRY(loadNumber(archive, SRWidth::bits32)) << 32;
        length |= TRY(loadNumber(archive, SRWidth::bits32)) << 32;
    }
    return archive.skipRestOfRecord();
}

// --- Blocks

// It depends on nothing outside the range, so that a range can be copied as it is. A range of one block, which is
// the form of version 7, has zeros.
static KTCipherVector getBlockVector(std::uint64_t offset)
{
    return std::bit_cast<KTCipherVector>(std::array<std::uint64_t, 2> {offset, 0 - offset});
}

KTResult<SRStoredBlock> SRStreamCompressor::compress(KTFileBase& input, std::uint64_t offset, std::uint64_t length)
{
    SRStoredBlock block {.offset = m_output.getPosition() - m_start};
    std::uint32_t written = 0;
    TRY(KTZCompressor().compress(&input, offset, length, m_output, written, KTZCompressor::Encipher::yes,
        getEncipheringKey(), getBlockVector(block.offset)));
    block.length = m_output.getPosition() - m_start - block.offset;
    return block;
}

KTResult<SRStoredBlock> SRStreamCompressor::compress(std::span<const std::byte> bytes)
{
    KTMemFile input(std::vector(bytes.begin(), bytes.end()));
    return compress(input, 0, bytes.size());
}

KTCode SRStoredRange::expand(const SRStoredBlock& block, KTFileBase& output) const
{
    if (block.offset > m_info.length || block.length > m_info.length - block.offset)
        return KTRStoreError(codes::endOfFile);
    std::uint64_t written = 0;
    return KTZCompressor().decompress(*m_stream, m_info.start + block.offset, block.length, output, written,
        getEncipheringKey(), getBlockVector(block.offset));
}

KTResult<std::vector<std::byte>> SRStoredRange::expand() const
{
    KTMemFile output;
    TRY(expand({.length = m_info.length}, output));
    return output.detach();
}

KTResult<std::vector<std::byte>> SRStoredRange::readUncompressed() const
{
    std::vector<std::byte> bytes(m_info.length);
    TRY(m_stream->seek(m_info.start));
    TRY(m_stream->read(bytes.data(), bytes.size()));
    return bytes;
}

KTCode SRStoredRange::explode(KTFileBase& output) const
{
    TRY(m_stream->seek(m_info.start));
    return KTCompressor::uncompress(*m_stream, output);
}

// --- Loading

KTResult<std::shared_ptr<KTFileBase>> DSReportStreamPool::openStream(const SRStreamInfo& info)
{
    const plat::IStorage* storage = getDocument()->getStorage().get();
    std::erase_if(m_openStreams, [](const OpenStream& open) { return open.stream.expired(); });
    for (const OpenStream& open : m_openStreams) {
        if (open.storage == storage && open.number == info.number && open.name == info.name)
            return open.stream.lock();
    }
    std::shared_ptr<KTFileBase> stream =
        getDocument()->openStream(info.number, plat::access::read | plat::access::exclusive, info.name);
    if (!stream)
        return KTRStoreError(codes::missingSavedStream);
    m_openStreams.push_back({storage, info.number, info.name, stream});
    return stream;
}

KTCode DSReportStreamPool::moveRange(SRStoredRange& range, const SRStreamInfo& info)
{
    if (!getDocument())
        return KTRStoreError(codes::missingSavedStream);
    std::shared_ptr<KTFileBase> stream = TRY(openStream(info));
    if (info.start > stream->getLength() || info.length > stream->getLength() - info.start)
        return KTRStoreError(codes::missingSavedStream);
    range.m_info = info;
    range.m_stream = std::move(stream);
    range.m_storage = getDocument()->getStorage();
    return success;
}

KTResult<std::shared_ptr<SRStoredRange>> DSReportStreamPool::openRange(const SRStreamInfo& info)
{
    auto range = std::make_shared<SRStoredRange>();
    TRY(moveRange(*range, info));
    return range;
}

KTResult<std::shared_ptr<SRStoredRange>> DSReportStreamPool::openWholeStream(SRStreamInfo info)
{
    info.start = info.length = 0;
    std::shared_ptr<SRStoredRange> range = TRY(openRange(info));
    range->m_info.length = range->m_stream->getLength();
    return range;
}

// --- Saving

KTResult<SRStreamInfo> DSReportStreamPool::append(
    const KTString& name, std::uint16_t version, const std::function<KTCode(KTFileBase&)>& write)
{
    using namespace plat::access;
    KTDoc* document = getDocument();
    if (!document)
        return KTRStoreError(codes::missingSavedStream);
    std::uint32_t& number = m_numberOfName[name.string()];
    std::uint32_t mode = readWrite | exclusive;
    if (number == 0) {
        // A save into the document's present storage must not replace a stream that is still being read.
        auto isBeingRead = [&](const OpenStream& open) { return open.number == number && open.name == name; };
        do
            number = document->assignStreamID();
        while (std::ranges::any_of(m_openStreams, isBeingRead));
        mode |= create;
    }
    std::unique_ptr<KTFileBase> stream = document->openStream(number, mode, name);
    if (!stream)
        return KTRStoreError(codes::missingSavedStream);

    const auto start = TRY(stream->seekToEnd());
    SRStreamInfo info {.number = number, .name = name, .version = version, .start = start};
    TRY(write(*stream));
    info.length = stream->getLength() - info.start;
    TRY(stream->close());
    return info;
}

KTResult<SRStreamInfo> DSReportStreamPool::writeRange(const KTString& name, std::uint16_t version, const Writer& write)
{
    return append(name, version, [&](KTFileBase& stream) {
        SRStreamCompressor compressor(stream);
        return write(compressor);
    });
}

KTResult<SRStreamInfo> DSReportStreamPool::writeRange(
    const KTString& name, std::uint16_t version, std::span<const std::byte> bytes)
{
    return writeRange(name, version, [&](SRStreamCompressor& compressor) { return compressor.compress(bytes).code(); });
}

KTResult<SRStreamInfo> DSReportStreamPool::writeUncompressed(const KTString& name, std::span<const std::byte> bytes)
{
    return append(name, 0, [&](KTFileBase& stream) { return stream.write(bytes.data(), bytes.size()); });
}

KTResult<SRStreamInfo> DSReportStreamPool::copyRange(const std::shared_ptr<SRStoredRange>& range)
{
    const SRStreamInfo& source = range->m_info;
    if (getDocument() && getDocument()->getStorage().get() == range->m_storage.get())
        return source;
    SRStreamInfo copy = TRY(append(source.name, source.version, [&](KTFileBase& stream) {
        TRY(range->m_stream->seek(source.start));
        return range->m_stream->copyTo(stream, source.length);
    }));
    m_copies.emplace_back(range, copy);
    return copy;
}

void DSReportStreamPool::onSaveEnded(bool isOwnFile)
{
    m_numberOfName.clear();
    for (const auto& copy : std::exchange(m_copies, {})) {
        const std::shared_ptr<SRStoredRange> range = copy.first.lock();
        // If a stream can't be opened in the new file, it is still read from the old one, which stays open.
        KTDoIfPossible([&] {
            if (range && isOwnFile && moveRange(*range, copy.second).failed())
                KTRIgnoreError();
        });
    }
}
