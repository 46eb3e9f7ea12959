/*
 * Keeps streams of bytes partly in memory and partly in a scratch file that the streams of one
 * SRTempStorage share. A stream is a row of chunks of equal size, each in memory or in the file,
 * and a tail that append turns into a chunk when it is full. Reading through view gives bytes in
 * place where one chunk in memory or the tail holds them, and otherwise copies them to a window.
 * SROptionalStream begins as a plain buffer and makes a stream when that no longer suffices. The
 * storage must outlive its streams, as their destructors give chunks back to it.
 */
#include "print/records/SRTempStorage.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFile.h"
#include "messages/ktlib.h"

static constexpr std::size_t chunkSize = SRTempStorage::chunkSize;

KTResult<std::uint64_t> SRTempStorage::writeChunk(std::span<const std::byte> bytes)
{
    if (!m_file.isOpen())
        TRY(recordTemporaryFileError(m_file.openScratch()));
    std::uint64_t position = m_freeChunks.empty() ? m_fileLength : m_freeChunks.back();
    if (const std::size_t count = m_fileLength / chunkSize + 1; count > m_freeChunks.capacity())
        m_freeChunks.reserve(2 * count); // so that freeing a chunk needs no memory
    TRY(recordTemporaryFileError(m_file.writeAt(position, bytes.data(), bytes.size())));
    // The length and the free list change only after the write has succeeded, so a failure loses
    // no chunk.
    if (m_freeChunks.empty())
        m_fileLength += chunkSize;
    else
        m_freeChunks.pop_back();
    return position;
}

// Runs in the destructor of a stream and so must not throw; writeChunk has reserved a place for
// each chunk of the file.
void SRTempStorage::freeChunk(std::uint64_t position)
{
    m_freeChunks.push_back(position);
    // Once every chunk is free, the file is given up, and the next writeChunk opens another and
    // begins at 0.
    if (m_freeChunks.size() * chunkSize == m_fileLength) {
        m_file = {};
        m_freeChunks.clear();
        m_fileLength = 0;
    }
}

KTCode SRTempStorage::read(std::uint64_t position, std::span<std::byte> buffer) const
{
    std::size_t done = 0;
    TRY(recordTemporaryFileError(m_file.readAt(position, buffer.data(), buffer.size(), done)));
    return done == buffer.size() ? success : KTRStoreError(codes::endOfFile);
}

// --- Streams

SRTempStream::~SRTempStream() { dropChunks(0); }

void SRTempStream::dropChunks(std::size_t keptCount)
{
    for (; m_chunks.size() > keptCount; m_chunks.pop_back()) {
        // Empty bytes are the mark of a chunk that lies in the file; a chunk in memory is always
        // full.
        if (m_chunks.back().bytes.empty())
            m_storage->freeChunk(m_chunks.back().filePosition);
        else
            m_storage->m_memoryUsed -= chunkSize;
    }
}

KTCode SRTempStream::addChunk(std::span<const std::byte> bytes)
{
    constexpr std::size_t chunksKeptAtOnce = 8;
    const bool hasMemory = m_storage->hasMemory();
    // A stream's first 8 chunks stay in memory while there is room. Later ones go to the file even
    // then, and are kept in memory only if writing fails.
    if (!hasMemory || m_chunks.size() >= chunksKeptAtOnce) {
        KTResult<std::uint64_t> position = m_storage->writeChunk(bytes);
        if (position.succeeded())
            m_chunks.push_back({.filePosition = *position});
        if (position.succeeded() || !hasMemory)
            return position.code();
        // The chunk is kept after all, so the error of the write must not linger.
        KTRIgnoreError();
    }
    m_chunks.push_back({.bytes {bytes.begin(), bytes.end()}});
    m_storage->m_memoryUsed += chunkSize;
    return success;
}

KTCode SRTempStream::moveToMemory(Chunk& chunk)
{
    std::vector<std::byte> bytes(chunkSize);
    // Reads before freeing, so that after a failure the chunk still has its place in the file.
    TRY(m_storage->read(chunk.filePosition, bytes));
    m_storage->freeChunk(chunk.filePosition);
    m_storage->m_memoryUsed += chunkSize;
    chunk.bytes = std::move(bytes);
    return success;
}

KTCode SRTempStream::append(std::span<const std::byte> bytes)
{
    const std::size_t oldChunkCount = m_chunks.size();
    const std::size_t oldTailLength = m_tail.size();
    // With a tail 10 bytes short of a chunk, appending a chunk and 30 bytes fills the tail with
    // 10, adds two chunks and leaves a tail of 20.
    const std::size_t count = std::min(bytes.size(), chunkSize - oldTailLength);
    m_tail.insert(m_tail.end(), bytes.begin(), bytes.begin() + count);
    if (m_tail.size() < chunkSize)
        return success;

    KTCode code = addChunk(m_tail);
    for (bytes = bytes.subspan(count); code.succeeded() && bytes.size() >= chunkSize; bytes = bytes.subspan(chunkSize))
        code = addChunk(bytes.first(chunkSize));
    if (code.failed()) {
        // Undoes the whole append, including the bytes that filled the tail, so the caller finds
        // the stream as it was.
        dropChunks(oldChunkCount);
        m_tail.resize(oldTailLength);
        return code;
    }
    m_tail.assign(bytes.begin(), bytes.end());
    return success;
}

// The range must lie within the stream, which the callers see to: there is no check here, and an
// empty tail would be taken for a chunk in the file.
KTCode SRTempStream::copy(std::uint64_t position, std::span<std::byte> buffer) const
{
    while (!buffer.empty()) {
        const std::size_t index = position / chunkSize;
        const std::size_t offset = position % chunkSize;
        const std::span<std::byte> piece = buffer.first(std::min(buffer.size(), chunkSize - offset));
        const std::vector<std::byte>& bytes = index < m_chunks.size() ? m_chunks[index].bytes : m_tail;
        if (bytes.empty())
            TRY(m_storage->read(m_chunks[index].filePosition + offset, piece));
        else
            std::memcpy(piece.data(), bytes.data() + offset, piece.size());
        position += piece.size();
        buffer = buffer.subspan(piece.size());
    }
    return success;
}

// The span points into a chunk, the tail or the window, so the next view, append or setLength may
// invalidate it.
KTResult<std::span<const std::byte>> SRTempStream::view(std::uint64_t position, std::size_t length)
{
    if (position > getLength() || length > getLength() - position)
        return KTRStoreError(codes::endOfFile);
    constexpr std::uint64_t nearDistance = 4096;
    // After a request for bytes 1000 to 1200, one that starts anywhere from 1000 to 5296 goes on
    // from it; any other is a jump.
    const bool isSequential = position >= m_lastStart && position <= m_lastEnd + nearDistance;
    m_lastStart = position;
    m_lastEnd = position + length;
    const std::size_t index = position / chunkSize;
    const std::size_t offset = position % chunkSize;
    const std::vector<std::byte>& bytes = index < m_chunks.size() ? m_chunks[index].bytes : m_tail;
    if (offset + length <= bytes.size())
        return std::span<const std::byte>(bytes).subspan(offset, length);

    const std::uint64_t windowEnd = m_windowStart + m_windowLength;
    if (position < m_windowStart || position + length > windowEnd) {
        // The window doubles with each request that goes on behind it, and shrinks to the request after a jump.
        if (!isSequential && index < m_chunks.size() && bytes.empty() && m_storage->hasMemoryForJumps()) {
            TRY(moveToMemory(m_chunks[index]));
            // This can't repeat: the chunk is now in memory, and the same position counts as
            // sequential.
            return view(position, length);
        }
        // After a window of 1000 bytes, a sequential request for 300 reads 2000, and a jump reads
        // just 300.
        std::size_t wanted = std::max(length, isSequential ? std::min(2 * m_windowLength, chunkSize) : 0);
        wanted = static_cast<std::size_t>(std::min<std::uint64_t>(wanted, getLength() - position));
        if (m_window.size() < wanted)
            m_window.resize(wanted);
        // A failed copy may leave the window half overwritten, so it counts as empty until the
        // copy is done.
        m_windowLength = 0;
        TRY(copy(position, std::span(m_window).first(wanted)));
        m_windowStart = position;
        m_windowLength = wanted;
    }
    return std::span<const std::byte>(m_window).subspan(position - m_windowStart, length);
}

KTCode SRTempStream::read(void* buffer, std::size_t count, std::size_t& done)
{
    done = 0;
    auto available = static_cast<std::size_t>(std::min<std::uint64_t>(count, getLength() - m_position));
    TRY(copy(m_position, {static_cast<std::byte*>(buffer), available}));
    m_position += done = available;
    // At the end of the stream the bytes that exist are still delivered, and the code is returned
    // without storing an error.
    return done == count ? success : codes::endOfFile;
}

KTCode SRTempStream::write(const void* bytes, std::size_t count)
{
    // Bytes go to the end of the stream, wherever the position is.
    TRY(append({static_cast<const std::byte*>(bytes), count}));
    m_position = getLength();
    return success;
}

KTCode SRTempStream::seek(std::uint64_t position)
{
    if (position > getLength())
        return KTRStoreError(codes::endOfFile);
    m_position = position;
    return success;
}

KTCode SRTempStream::setLength(std::uint64_t length)
{
    if (length > getLength())
        return KTRStoreError(codes::notSupported);
    std::vector<std::byte> tail(length % chunkSize);
    // The new tail may lie in a chunk that is about to be dropped, so it is copied first. Cutting
    // 2.5 chunks to 1.25 copies a quarter from the second chunk and keeps only the first.
    TRY(copy(length - tail.size(), tail));
    dropChunks(length / chunkSize);
    m_tail = std::move(tail);
    // Later appends may put other bytes where the window was read.
    m_windowLength = 0;
    m_position = std::min(m_position, length);
    return success;
}

// --- Streams that begin as a buffer

KTCode SROptionalStream::append(std::span<const std::byte> bytes)
{
    if (m_stream || m_bytes.size() + bytes.size() > mostBytes)
        return get().append(bytes);
    m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
    return success;
}

KTResult<std::span<const std::byte>> SROptionalStream::view(std::uint64_t position, std::size_t length)
{
    // A range outside the buffer also goes to the stream, whose view refuses it with endOfFile.
    const bool isInBuffer = !m_stream && position <= m_bytes.size() && length <= m_bytes.size() - position;
    return isInBuffer ? std::span<const std::byte>(m_bytes).subspan(position, length) : get().view(position, length);
}

SRTempStream& SROptionalStream::get()
{
    // There is no way back: once the stream exists, append and view use it alone.
    if (!m_stream)
        m_stream = std::make_unique<SRTempStream>(m_storage, std::move(m_bytes)); // which stay if this throws
    return *m_stream;
}
