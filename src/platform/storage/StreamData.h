#pragma once

#include "platform/com/Result.h"
#include "platform/files/File.h"

namespace plat {

HResult resultOf(FileError error);

// The bytes of a stream, wherever they are.
class StreamBytes {
public:
    virtual ~StreamBytes() = default;
    virtual std::uint64_t getLength() const = 0;
    // Exactly `count` bytes, which must lie within the length.
    virtual HResult readAt(std::uint64_t position, void* buffer, std::size_t count) const = 0;
};

// Holds new streams that are too long to keep in memory: one nameless file in blocks of equal size.
class ScratchFile {
public:
    static constexpr std::size_t blockSize = 65536;

    HResult allocate(std::uint32_t& block);
    void release(std::span<const std::uint32_t> blocks);
    HResult read(std::uint32_t block, std::size_t offset, void* buffer, std::size_t count) const;
    HResult write(std::uint32_t block, std::size_t offset, const void* bytes, std::size_t count);

    // Short streams share a limited amount of memory.
    bool reserveMemory(std::size_t size);
    void returnMemory(std::size_t size) { m_memoryInUse -= size; }

private:
    std::mutex m_lock; // guards the file's making and the free blocks
    File m_file;
    std::uint32_t m_blockCount = 0;
    std::vector<std::uint32_t> m_freeBlocks;
    std::atomic<std::size_t> m_memoryInUse = 0;
};

// Bytes written since the file was opened. A short stream is kept in memory, a longer one in the scratch file.
class WrittenBytes final : public StreamBytes {
public:
    explicit WrittenBytes(std::shared_ptr<ScratchFile> scratch)
        : m_scratch(std::move(scratch))
    {
    }
    ~WrittenBytes() override;

    std::uint64_t getLength() const override { return m_length; }
    HResult readAt(std::uint64_t position, void* buffer, std::size_t count) const override;
    HResult write(std::uint64_t position, const void* bytes, std::size_t count); // zeros fill a gap before it
    HResult setLength(std::uint64_t length);
    HResult copyFrom(const StreamBytes& source, std::uint64_t length);

private:
    HResult reserve(std::uint64_t length);
    HResult fillWithZeros(std::uint64_t end);
    HResult put(std::uint64_t position, const void* bytes, std::size_t count);

    std::shared_ptr<ScratchFile> m_scratch;
    std::uint64_t m_length = 0;
    std::vector<std::byte> m_memory; // as long as there are no blocks
    std::vector<std::uint32_t> m_blocks;
};

// A stream of the tree. All that have it open see the same bytes.
class StreamData {
public:
    explicit StreamData(std::shared_ptr<const StreamBytes> bytes)
        : m_bytes(std::move(bytes))
    {
    }

    std::uint64_t getLength() const;
    HResult checkEnd() const; // fails when the bytes don't reach as far as the length says
    HResult read(std::uint64_t position, void* buffer, std::size_t count, std::size_t& done) const;
    HResult write(std::uint64_t position, const void* bytes, std::size_t count, const std::shared_ptr<ScratchFile>&);
    HResult setLength(std::uint64_t length, const std::shared_ptr<ScratchFile>&);

    // Returns a snapshot of the bytes. While it is held, later changes are made to a copy.
    std::shared_ptr<const StreamBytes> getBytes() const;
    // Replaces the bytes by an equal copy elsewhere, unless they were changed meanwhile.
    void moveBytes(const std::shared_ptr<const StreamBytes>& from, std::shared_ptr<const StreamBytes> to);

private:
    HResult makeWritable(std::uint64_t keptLength, const std::shared_ptr<ScratchFile>&);

    mutable std::mutex m_lock;
    std::shared_ptr<const StreamBytes> m_bytes;
    WrittenBytes* m_writable = nullptr; // the same object, when this stream made it
};

} // namespace plat
