#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/files/KTFileBuffer.h"

namespace plat {
struct IStorage;
}

// Streams of tagged records, in which the oldest reports, query files and database blocks are kept: a tag (u16), a
// length (u16) and the value, little-endian. A value may be such a stream itself.

// A block of bytes that grows as needed.
using MemoryHandle = std::vector<std::byte>;

// An open stream. It closes itself.
class TLVDescriptor {
public:
    static constexpr std::size_t headerSize = 4;

    TLVDescriptor() = default; // closed: every read returns endOfFile
    TLVDescriptor(const TLVDescriptor&) = delete;
    TLVDescriptor& operator=(const TLVDescriptor&) = delete;

    void open(std::unique_ptr<KTFileBase>);
    void close();

    // Reads the next header, or returns endOfFile without recording it. A record that runs over the end gives
    // invalidTaggedRecord.
    KTCode loadHeader(std::uint16_t& tag, std::uint16_t& length);
    KTCode loadValue(void* buffer, std::size_t length);
    std::uint64_t getPosition() const { return m_buffer ? m_buffer->getPosition() : 0; }
    KTCode seek(std::uint64_t position) { return m_buffer ? m_buffer->seek(position) : success; }

private:
    std::unique_ptr<KTFileBase> m_stream;
    std::optional<KTFileBuffer> m_buffer;
    std::uint64_t m_length = 0;
};

KTCode OpenTLVFile(const KTString& path, std::uint32_t flags, TLVDescriptor&); // flags as for KTFile
// Returns fileNotFound, without recording it, when the storage has no such stream.
KTCode OpenTLVStream(plat::IStorage&, std::u16string_view name, TLVDescriptor&);
KTCode OpenTLVBlock(MemoryHandle, TLVDescriptor&);

// At the end of the stream all of these return endOfFile, which is ordinary and not recorded.
KTCode PeekTLV(TLVDescriptor&, std::uint16_t& tag, std::uint16_t& length); // keeps the position
KTCode ReadTLV(TLVDescriptor&, std::uint16_t& tag, MemoryHandle& value); // whatever the tag
// The same. On entry `length` is the size of the buffer, on return that of the record.
KTCode ReadBytesTLV(TLVDescriptor&, void* buffer, std::size_t count); // raw bytes from the position
KTCode SkipTLV(TLVDescriptor&);
// Moves forward to the next record of the tag, so that it is read next. When there is none the position stays.
KTCode SeekTLV(TLVDescriptor&, std::uint16_t tag);
KTCode SeekToTLV(TLVDescriptor&, std::uint64_t position);

// Imploded data is kept in runs of records of one tag. `progress` receives the number of bytes read so far.
KTCode explodeRecords(TLVDescriptor&, std::uint16_t tag, KTFileBase& output,
    const std::function<void(std::uint64_t bytesRead)>& progress = {});
KTCode explodeRecord(TLVDescriptor&, std::uint16_t tag, std::size_t maxLength, MemoryHandle& value);
