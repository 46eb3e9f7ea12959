/*
 * Keeps the contents of streams and lets them change without disturbing a holder of a snapshot.
 * StreamData reads whatever StreamBytes it has been given; its first change copies them into a
 * WrittenBytes, and so does a later one while a snapshot is held. WrittenBytes stays in memory
 * until it outgrows one block or the shared allowance is spent, then moves for good to blocks of
 * the ScratchFile. A write reserves room, fills any gap with zeros and then puts the bytes.
 * WrittenBytes has no lock, so StreamData's lock must cover each change.
 */
#include "platform/storage/StreamData.h"

namespace plat {

// Memory never exceeds one block, so a stream that moves to the scratch file fits into its first
// block.
static constexpr std::size_t memoryPerStream = ScratchFile::blockSize;
// 32 MiB for all streams that share a scratch file, enough for 512 of them at the full 64 KiB.
static constexpr std::size_t memoryForAll = 32 << 20;
static constexpr std::uint64_t longestStream = std::uint64_t {1} << 40;

HResult resultOf(FileError error)
{
    switch (error.cause) {
    case FileCause::none:
        return S_OK;
    case FileCause::notFound:
        return STG_E_FILENOTFOUND;
    case FileCause::badPath:
        return STG_E_PATHNOTFOUND;
    case FileCause::tooManyOpenFiles:
        return STG_E_TOOMANYOPENFILES;
    case FileCause::accessDenied:
        return STG_E_ACCESSDENIED;
    // Both kinds of conflict give the one code that openStorage promises.
    case FileCause::sharingViolation:
    case FileCause::lockViolation:
        return STG_E_LOCKVIOLATION;
    case FileCause::diskFull:
        return STG_E_MEDIUMFULL;
    default:
        return E_FAIL;
    }
}

HResult ScratchFile::allocate(std::uint32_t& block)
{
    const std::lock_guard guard(m_lock);
    if (!m_freeBlocks.empty()) {
        block = m_freeBlocks.back();
        m_freeBlocks.pop_back();
        return S_OK;
    }
    if (!m_file.isOpen()) {
        if (const HResult result = resultOf(m_file.openScratch()); failed(result))
            return result;
    }
    // Keeps the capacity at least equal to the number of blocks handed out: it grows from 0 to 1,
    // 3, 7 and so on. Even if all blocks come back at once, release doesn't allocate, which
    // matters because a destructor calls it.
    if (m_blockCount == m_freeBlocks.capacity())
        m_freeBlocks.reserve(2 * std::size_t {m_blockCount} + 1); // so that release needs no memory
    block = m_blockCount++;
    return S_OK;
}

void ScratchFile::release(std::span<const std::uint32_t> blocks)
{
    const std::lock_guard guard(m_lock);
    m_freeBlocks.insert(m_freeBlocks.end(), blocks.begin(), blocks.end());
}

HResult ScratchFile::read(std::uint32_t block, std::size_t offset, void* buffer, std::size_t count) const
{
    std::size_t done = 0;
    const HResult result = resultOf(m_file.readAt(std::uint64_t {block} * blockSize + offset, buffer, count, done));
    // The file may end before the range does; a short read counts as a failure, since callers rely
    // on getting every byte.
    return failed(result) ? result : done == count ? S_OK : E_FAIL;
}

HResult ScratchFile::write(std::uint32_t block, std::size_t offset, const void* bytes, std::size_t count)
{
    return resultOf(m_file.writeAt(std::uint64_t {block} * blockSize + offset, bytes, count));
}

bool ScratchFile::reserveMemory(std::size_t size)
{
    // Adding first and testing the sum makes this one atomic step. A refused size is taken back,
    // and the stream goes to the scratch file instead.
    if ((m_memoryInUse += size) <= memoryForAll)
        return true;
    m_memoryInUse -= size;
    return false;
}

WrittenBytes::~WrittenBytes()
{
    // After a move to the scratch file the size is 0, so memory already returned isn't returned
    // twice.
    m_scratch->returnMemory(m_memory.size());
    if (!m_blocks.empty())
        m_scratch->release(m_blocks);
}

// Calls `transfer`(block, offset in the block, offset in the buffer, count) for each piece of the range.
template <typename Transfer>
static HResult forEachBlock(
    std::span<const std::uint32_t> blocks, std::uint64_t position, std::size_t count, const Transfer& transfer)
{
    for (std::size_t done = 0; done < count;) {
        // With position 65000 and count 1000, the first piece is 536 bytes at offset 65000 of
        // block 0, the second 464 bytes at offset 0 of block 1.
        const std::size_t offset = (position + done) % ScratchFile::blockSize;
        const std::size_t part = std::min(count - done, ScratchFile::blockSize - offset);
        const HResult result = transfer(blocks[(position + done) / ScratchFile::blockSize], offset, done, part);
        if (failed(result))
            return result;
        done += part;
    }
    return S_OK;
}

HResult WrittenBytes::readAt(std::uint64_t position, void* buffer, std::size_t count) const
{
    assert(position + count <= m_length);
    if (m_blocks.empty()) {
        std::copy_n(m_memory.data() + position, count, static_cast<std::byte*>(buffer));
        return S_OK;
    }
    return forEachBlock(m_blocks, position, count, [&](auto block, auto offset, auto done, auto part) {
        return m_scratch->read(block, offset, static_cast<std::byte*>(buffer) + done, part);
    });
}

HResult WrittenBytes::put(std::uint64_t position, const void* bytes, std::size_t count)
{
    if (m_blocks.empty()) {
        std::copy_n(static_cast<const std::byte*>(bytes), count, m_memory.data() + position);
        return S_OK;
    }
    return forEachBlock(m_blocks, position, count, [&](auto block, auto offset, auto done, auto part) {
        return m_scratch->write(block, offset, static_cast<const std::byte*>(bytes) + done, part);
    });
}

// Reserves that many bytes, in memory or, once and for all, in the scratch file.
HResult WrittenBytes::reserve(std::uint64_t length)
{
    if (length > longestStream)
        return STG_E_MEDIUMFULL;
    if (m_blocks.empty()) {
        if (length <= m_memory.size())
            return S_OK;
        // Rounds up to a power of two from 256 to 65536, so that small writes seldom resize: 100
        // gives 256, and 5000 gives 8192. Only the growth is charged to the shared allowance.
        const std::size_t size =
            std::max<std::size_t>(std::bit_ceil(std::min<std::uint64_t>(length, memoryPerStream)), 256);
        if (length <= memoryPerStream && m_scratch->reserveMemory(size - m_memory.size())) {
            m_memory.resize(size);
            return S_OK;
        }
    }
    // Reached by long streams, by short ones that were refused memory, and by those already in
    // blocks. Blocks gained before a failure stay with the stream for later use or release.
    while (m_blocks.size() * ScratchFile::blockSize < length) {
        std::uint32_t block = 0;
        if (const HResult result = m_scratch->allocate(block); failed(result))
            return result;
        const bool first = m_blocks.empty();
        m_blocks.push_back(block);
        if (first && !m_memory.empty()) {
            const HResult result = m_scratch->write(block, 0, m_memory.data(), m_memory.size());
            // Having no blocks means that the bytes are in memory. Giving the block back restores
            // that state, so the old contents stay readable.
            if (failed(result)) {
                m_scratch->release(m_blocks);
                m_blocks.clear();
                return result;
            }
            m_scratch->returnMemory(m_memory.size());
            m_memory = {};
        }
    }
    return S_OK;
}

// From the end to that position.
HResult WrittenBytes::fillWithZeros(std::uint64_t end)
{
    // The zeros must really be written: memory behind a shortened length and reused blocks still
    // hold old bytes.
    static constexpr std::byte zeros[4096] {};
    while (m_length < end) {
        const std::size_t part = std::min<std::uint64_t>(end - m_length, sizeof zeros);
        if (const HResult result = put(m_length, zeros, part); failed(result))
            return result;
        m_length += part;
    }
    return S_OK;
}

HResult WrittenBytes::write(std::uint64_t position, const void* bytes, std::size_t count)
{
    // Tested before the addition, because a huge position would wrap the sum round to a small
    // length.
    if (position > longestStream)
        return STG_E_MEDIUMFULL;
    HResult result = reserve(position + count);
    if (!failed(result))
        result = fillWithZeros(position);
    if (!failed(result))
        result = put(position, bytes, count);
    // With length 10, writing 5 bytes at 20 zeros 10 to 19 and gives length 25; writing them at 2
    // leaves it at 10.
    if (!failed(result))
        m_length = std::max(m_length, position + count);
    return result;
}

HResult WrittenBytes::setLength(std::uint64_t length)
{
    // Shortening keeps the memory and blocks, which later growth uses again.
    if (length <= m_length) {
        m_length = length;
        return S_OK;
    }
    const HResult result = reserve(length);
    return failed(result) ? result : fillWithZeros(length);
}

HResult WrittenBytes::copyFrom(const StreamBytes& source, std::uint64_t length)
{
    // Expects an empty target and a source of at least this length. Each write advances m_length
    // and thereby the loop: 150000 bytes go as 65536, 65536 and 18928.
    std::vector<std::byte> buffer(std::min<std::uint64_t>(length, ScratchFile::blockSize));
    while (m_length < length) {
        const std::size_t part = std::min<std::uint64_t>(length - m_length, buffer.size());
        HResult result = source.readAt(m_length, buffer.data(), part);
        if (!failed(result))
            result = write(m_length, buffer.data(), part);
        if (failed(result))
            return result;
    }
    return S_OK;
}

std::uint64_t StreamData::getLength() const
{
    const std::lock_guard guard(m_lock);
    return m_bytes->getLength();
}

HResult StreamData::checkEnd() const
{
    const std::uint64_t length = getLength();
    std::byte last {};
    std::size_t done = 0;
    return length > 0 ? read(length - 1, &last, 1, done) : S_OK;
}

std::shared_ptr<const StreamBytes> StreamData::getBytes() const
{
    const std::lock_guard guard(m_lock);
    return m_bytes;
}

HResult StreamData::read(std::uint64_t position, void* buffer, std::size_t count, std::size_t& done) const
{
    done = 0;
    // Held while reading too, since a write may change the same bytes in place.
    const std::lock_guard guard(m_lock);
    const std::uint64_t length = m_bytes->getLength();
    if (position >= length)
        return S_OK;
    // At position 90 of 100 bytes, a request for 50 yields 10 and still succeeds.
    const std::size_t available = std::min<std::uint64_t>(count, length - position);
    const HResult result = m_bytes->readAt(position, buffer, available);
    if (!failed(result))
        done = available;
    return result;
}

HResult StreamData::makeWritable(std::uint64_t keptLength, const std::shared_ptr<ScratchFile>& scratch)
{
    // The caller holds m_lock, which getBytes also needs, so no new snapshot can appear after this
    // test. A count above 1 means that someone still reads these bytes, and they must not change.
    if (m_writable && m_bytes.use_count() == 1) {
        // The previous holder finished reading the bytes before it released them.
        std::atomic_thread_fence(std::memory_order_acquire);
        return S_OK;
    }
    auto copy = std::make_shared<WrittenBytes>(scratch);
    const HResult result = copy->copyFrom(*m_bytes, std::min(keptLength, m_bytes->getLength()));
    if (failed(result))
        return result;
    // Set only after a complete copy; a failure above leaves the stream as it was.
    m_writable = copy.get();
    m_bytes = std::move(copy);
    return S_OK;
}

HResult StreamData::write(
    std::uint64_t position, const void* bytes, std::size_t count, const std::shared_ptr<ScratchFile>& scratch)
{
    const std::lock_guard guard(m_lock);
    const HResult result = makeWritable(UINT64_MAX, scratch);
    return failed(result) ? result : m_writable->write(position, bytes, count);
}

HResult StreamData::setLength(std::uint64_t length, const std::shared_ptr<ScratchFile>& scratch)
{
    const std::lock_guard guard(m_lock);
    // Passing the new length avoids copying bytes that are about to be cut off.
    const HResult result = makeWritable(length, scratch);
    return failed(result) ? result : m_writable->setLength(length);
}

void StreamData::moveBytes(const std::shared_ptr<const StreamBytes>& from, std::shared_ptr<const StreamBytes> to)
{
    const std::lock_guard guard(m_lock);
    // Comparing pointers is enough while the caller holds `from` as a snapshot, because any change
    // then puts another object here.
    if (m_bytes != from)
        return;
    m_bytes = std::move(to);
    // The new bytes weren't made by this stream, so the next change has to copy them first.
    m_writable = nullptr;
}

} // namespace plat
