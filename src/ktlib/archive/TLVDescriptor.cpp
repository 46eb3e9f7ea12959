/*
 * Walks a stream of records, each a 16-bit tag and a 16-bit length followed by that many bytes. A
 * descriptor is opened on a file, a storage stream or a block of memory, and the functions then
 * share its one position. loadHeader checks that a value fits into the stream, and reading,
 * skipping and searching build on it. The explode functions expand records whose values are
 * imploded.
 */
#include "ktlib/archive/TLVDescriptor.h"

#include "ktlib/archive/KTImplode.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFile.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "platform/storage/Storage.h"

void TLVDescriptor::open(std::unique_ptr<KTFileBase> stream)
{
    // Drops m_buffer while the stream it was made on still exists; replacing the stream first
    // would leave it referring to a destroyed one.
    close();
    m_stream = std::move(stream);
    m_buffer.emplace(*m_stream);
    m_length = m_stream->getLength();
}

void TLVDescriptor::close()
{
    m_buffer.reset();
    m_stream.reset();
}

KTCode TLVDescriptor::loadHeader(std::uint16_t& tag, std::uint16_t& length)
{
    tag = length = 0;
    if (getPosition() >= m_length || !m_buffer)
        return codes::endOfFile;
    const std::uint64_t start = getPosition();
    std::uint16_t header[2] = {};
    const KTCode code = m_buffer->read(header, sizeof header);
    // The position is behind the 4-byte header here: in a stream of 10 bytes, the first record may
    // claim 6 but not 7. A cut or overlong record puts the position back to its start.
    if (code == codes::endOfFile || (code.succeeded() && header[1] > m_length - getPosition())) {
        TRY(m_buffer->seek(start));
        return KTRStoreError(codes::invalidTaggedRecord);
    }
    TRY(code);
    tag = header[0];
    length = header[1];
    return success;
}

KTCode TLVDescriptor::loadValue(void* buffer, std::size_t length)
{
    return m_buffer ? m_buffer->read(buffer, length) : codes::endOfFile;
}

KTCode OpenTLVFile(const KTString& path, std::uint32_t flags, TLVDescriptor& stream)
{
    auto file = std::make_unique<KTFile>();
    TRY(file->open(path, flags));
    stream.open(std::move(file));
    return success;
}

KTCode OpenTLVStream(plat::IStorage& storage, std::u16string_view name, TLVDescriptor& stream)
{
    MemoryHandle content;
    const plat::HResult result = plat::readStream(storage, name, content);
    // Returned as it is, unlike the other failures, which go through KTRStoreError.
    if (result == plat::STG_E_FILENOTFOUND)
        return codes::fileNotFound;
    if (plat::failed(result))
        return KTRStoreError(FileErrorFromHRESULT(result));
    return OpenTLVBlock(std::move(content), stream);
}

KTCode OpenTLVBlock(MemoryHandle block, TLVDescriptor& stream)
{
    stream.open(std::make_unique<KTMemFile>(std::move(block)));
    return success;
}

KTCode PeekTLV(TLVDescriptor& stream, std::uint16_t& tag, std::uint16_t& length)
{
    const std::uint64_t start = stream.getPosition();
    KTCode code = stream.loadHeader(tag, length);
    // Goes back even when the header failed. If this seek fails, its code replaces the header's.
    TRY(stream.seek(start));
    return code;
}

KTCode ReadTLV(TLVDescriptor& stream, std::uint16_t& tag, MemoryHandle& value)
{
    std::uint16_t length = 0;
    TRY(stream.loadHeader(tag, length));
    value.resize(length);
    return stream.loadValue(value.data(), length);
}

KTCode ReadBytesTLV(TLVDescriptor& stream, void* buffer, std::size_t count) { return stream.loadValue(buffer, count); }

KTCode SkipTLV(TLVDescriptor& stream)
{
    std::uint16_t tag = 0;
    std::uint16_t length = 0;
    TRY(stream.loadHeader(tag, length));
    return stream.seek(stream.getPosition() + length);
}

// Starts with the record at the current position and doesn't wrap round. Success leaves the
// position on the header of the found record, at 6 if only a record with 2 bytes of value precedes
// it. The end or a damaged record puts the position back and returns that code.
KTCode SeekTLV(TLVDescriptor& stream, std::uint16_t tag)
{
    const std::uint64_t start = stream.getPosition();
    while (true) {
        std::uint16_t foundTag = 0;
        std::uint16_t length = 0;
        const std::uint64_t place = stream.getPosition();
        KTCode code = stream.loadHeader(foundTag, length);
        if (code.succeeded() && foundTag == tag)
            return stream.seek(place);
        if (code.succeeded())
            code = stream.seek(stream.getPosition() + length);
        if (code.failed()) {
            TRY(stream.seek(start));
            return code;
        }
    }
}

KTCode SeekToTLV(TLVDescriptor& stream, std::uint64_t position) { return stream.seek(position); }

// --- Imploded records

static constexpr std::uint16_t maxImplodedLength = 65520;

// Peeks first, so a record that isn't wanted stays unread. Another tag or too long a value is
// reported like the end of the stream.
static KTCode readImploded(TLVDescriptor& stream, std::uint16_t tag, MemoryHandle& value)
{
    std::uint16_t length = 0;
    std::uint16_t foundTag = 0;
    TRY(PeekTLV(stream, foundTag, length));
    return foundTag == tag && length <= maxImplodedLength ? ReadTLV(stream, foundTag, value) : codes::endOfFile;
}

// Explodes each record of the run by itself and appends the results. Values of 65520 and 100 bytes
// report a progress of 65520, then 65620.
KTCode explodeRecords(TLVDescriptor& stream, std::uint16_t tag, KTFileBase& output,
    const std::function<void(std::uint64_t bytesRead)>& progress)
{
    MemoryHandle value;
    std::uint64_t bytesRead = 0;
    while (true) {
        const KTCode code = readImploded(stream, tag, value);
        if (code == codes::endOfFile && bytesRead > 0)
            return success; // the run ends where another record begins
        if (code == codes::invalidTaggedRecord && bytesRead > 0) { // or where the stream breaks off
            KTRIgnoreError();
            return success;
        }
        if (code == codes::endOfFile)
            return KTRStoreError(codes::invalidTaggedRecord);
        TRY(code);
        // An empty record ends the run too, even as the first one, and is consumed.
        if (value.empty())
            return success;
        bytesRead += value.size();
        if (progress)
            progress(bytesRead);
        KTMemFile input(std::move(value));
        TRY(explode(input, output));
        value = input.detach();
    }
}

KTCode explodeRecord(TLVDescriptor& stream, std::uint16_t tag, std::size_t maxLength, MemoryHandle& value)
{
    const KTCode code = readImploded(stream, tag, value);
    if (code == codes::endOfFile)
        return KTRStoreError(codes::invalidTaggedRecord);
    TRY(code);
    KTMemFile input(std::move(value));
    KTMemFile output;
    TRY(explode(input, output, maxLength));
    value = output.detach();
    return success;
}
