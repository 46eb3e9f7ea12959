#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/base/KTString.h"

// A stream of bytes: a file on disk, in memory, or inside a storage.
class KTFileBase {
public:
    KTFileBase() = default;
    KTFileBase(const KTFileBase&) = delete;
    KTFileBase& operator=(const KTFileBase&) = delete;
    virtual ~KTFileBase() = default;

    // Returns endOfFile when fewer bytes were left; `done` always receives the number read.
    // Reaching the end is normal, so no error is recorded.
    virtual KTCode read(void* buffer, std::size_t count, std::size_t& done) = 0;
    KTCode read(void* buffer, std::size_t count)
    {
        std::size_t done = 0;
        return read(buffer, count, done);
    }
    virtual KTCode write(const void* bytes, std::size_t count) = 0;

    virtual KTCode seek(std::uint64_t position) = 0; // beyond the end only when writing
    virtual std::uint64_t getPosition() const = 0;
    virtual std::uint64_t getLength() const = 0;
    virtual KTCode setLength(std::uint64_t) = 0;
    KTResult<std::uint64_t> seekToEnd(); // returns the length

    virtual KTCode flush() { return success; }
    virtual KTCode close() = 0;
    virtual void abort() = 0; // closes the stream and ignores errors
    virtual KTString getFileName() const { return {}; }
    // All bytes of a stream in memory that nobody changes; else nothing. They can be read where they are.
    virtual std::span<const std::byte> getFixedContent() const { return {}; }

    KTCode copyTo(KTFileBase& target, std::uint64_t length); // from the current position
    KTCode copyEntireStreamTo(KTFileBase& target);

    // Recursive, for streams shared by threads: hold it over a seek and the transfer that belongs to it.
    void lock() { m_lock.lock(); }
    void unlock() { m_lock.unlock(); }

private:
    std::recursive_mutex m_lock;
};
