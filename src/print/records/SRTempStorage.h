#pragma once

#include "ktlib/files/KTFileBase.h"
#include "platform/files/File.h"

// The scratch space of one report document and its subreports. Its streams share a budget of memory and, beyond that,
// one file without a name, which only this process can read and which disappears with it.
class SRTempStorage {
public:
    static constexpr std::size_t chunkSize = 0x10000;
    static constexpr std::size_t defaultMemoryBudget = 4 << 20;

    explicit SRTempStorage(std::size_t memoryBudget = defaultMemoryBudget)
        : m_memoryBudget(memoryBudget)
    {
    }

    std::uint64_t getFileLength() const { return m_fileLength; }
    std::size_t getMemoryBudget() const { return m_memoryBudget; }

private:
    friend class SRTempStream;

    KTResult<std::uint64_t> writeChunk(std::span<const std::byte>); // returns its position in the file
    void freeChunk(std::uint64_t position);
    KTCode read(std::uint64_t position, std::span<std::byte>) const;

    // Readers that jump are worth more memory: each jump would cost a call of the system.
    bool hasMemoryForJumps() const { return m_memoryUsed + chunkSize <= 10 * m_memoryBudget; }
    bool hasMemory() const { return m_memoryUsed + chunkSize <= m_memoryBudget; }

    std::size_t m_memoryBudget;
    std::size_t m_memoryUsed = 0;
    plat::File m_file;
    std::uint64_t m_fileLength = 0;
    std::vector<std::uint64_t> m_freeChunks;
};

// A scratch stream that grows at its end only. A write that fails leaves it as it was.
//
// Only its beginning takes memory at once. For a reader that goes from start to end the file is cheaper than new
// memory, so later chunks come back from the file when a reader jumps to them.
class SRTempStream final : public KTFileBase {
public:
    // The content must be shorter than a chunk.
    explicit SRTempStream(std::shared_ptr<SRTempStorage> storage, std::vector<std::byte> content = {})
        : m_storage(std::move(storage))
        , m_tail(std::move(content))
    {
    }
    ~SRTempStream() override;

    KTCode append(std::span<const std::byte>);
    // Returns bytes of the stream, valid until its next operation. It reads ahead when the requests follow each other.
    KTResult<std::span<const std::byte>> view(std::uint64_t position, std::size_t length);

    using KTFileBase::read;
    KTCode read(void* buffer, std::size_t count, std::size_t& done) override;
    KTCode write(const void* bytes, std::size_t count) override; // at the end, wherever the position is
    KTCode seek(std::uint64_t position) override;
    std::uint64_t getPosition() const override { return m_position; }
    std::uint64_t getLength() const override { return m_chunks.size() * SRTempStorage::chunkSize + m_tail.size(); }
    KTCode setLength(std::uint64_t) override; // only shortens
    KTCode close() override { return success; }
    void abort() override { }

private:
    struct Chunk {
        std::vector<std::byte> bytes; // empty when the chunk is in the file
        std::uint64_t filePosition = 0;
    };

    KTCode addChunk(std::span<const std::byte>);
    KTCode moveToMemory(Chunk&);
    void dropChunks(std::size_t keptCount);
    KTCode copy(std::uint64_t position, std::span<std::byte>) const;

    std::shared_ptr<SRTempStorage> m_storage;
    std::vector<Chunk> m_chunks; // all full
    std::vector<std::byte> m_tail;
    std::vector<std::byte> m_window; // what was last read; only the first m_windowLength bytes are valid
    std::uint64_t m_windowStart = 0;
    std::size_t m_windowLength = 0;
    std::uint64_t m_lastStart = 0; // of what was last viewed
    std::uint64_t m_lastEnd = 0;
    std::uint64_t m_position = 0;
};

// A stream that is a plain buffer while it is small, as those of a report's many subreports are.
class SROptionalStream {
public:
    explicit SROptionalStream(std::shared_ptr<SRTempStorage> storage, std::vector<std::byte> content = {})
        : m_storage(std::move(storage))
        , m_bytes(std::move(content))
    {
    }

    std::uint64_t getLength() const { return m_stream ? m_stream->getLength() : m_bytes.size(); }
    KTCode append(std::span<const std::byte>);
    // See SRTempStream::view.
    KTResult<std::span<const std::byte>> view(std::uint64_t position, std::size_t length);
    SRTempStream& get(); // the stream itself, which then exists
    const std::vector<std::byte>* getBuffer() const { return m_stream ? nullptr : &m_bytes; }

private:
    static constexpr std::size_t mostBytes = 4096;

    std::shared_ptr<SRTempStorage> m_storage;
    std::vector<std::byte> m_bytes; // until there is a stream
    std::unique_ptr<SRTempStream> m_stream;
};
