#pragma once

#include "ktlib/base/KTSpareBlocks.h"
#include "ktlib/files/KTFileBase.h"

// Reads and writes another stream through a window of up to 64 KB, starting at the stream's position. It
// doesn't own the stream, and takes its lock for each transfer, so that several buffers can share one.
// Writing through one buffer and reading through another needs a flush of both between.
class KTFileBuffer final : public KTFileBase {
public:
    static constexpr std::size_t maxSize = 65536;

    explicit KTFileBuffer(KTFileBase&, std::size_t size = maxSize);
    ~KTFileBuffer() override; // writes pending bytes

    using KTFileBase::read;
    KTCode read(void* buffer, std::size_t count, std::size_t& done) override;
    KTCode write(const void* bytes, std::size_t count) override;
    KTCode seek(std::uint64_t position) override
    {
        if (position < m_start || position > m_start + m_filled)
            return moveWindow(position);
        m_next = static_cast<std::size_t>(position - m_start);
        return success;
    }
    std::uint64_t getPosition() const override { return m_start + m_next; }
    std::uint64_t getLength() const override;
    KTCode setLength(std::uint64_t) override;
    KTCode flush() override; // writes pending bytes, drops the window and moves the stream to this position
    KTCode close() override { return flush(); } // the stream stays open
    void abort() override; // drops pending bytes
    KTString getFileName() const override { return m_file.getFileName(); }

    // The fast path for small values. It returns false, and does nothing, when the bytes aren't inside the window.
    bool readInWindow(void* buffer, std::size_t count)
    {
        if (m_filled - m_next < count)
            return false;
        if (count > 0)
            std::memcpy(buffer, m_bytes + m_next, count); // no call for a small constant, unlike std::copy_n
        m_next += count;
        return true;
    }
    bool writeInWindow(const void* bytes, std::size_t count)
    {
        if (m_next + count > m_room)
            return false;
        if (count == 0)
            return true;
        std::copy_n(static_cast<const std::byte*>(bytes), count, m_window.get() + m_next);
        m_changedFrom = std::min(m_changedFrom, m_next);
        m_next += count;
        m_filled = std::max(m_filled, m_next);
        m_changedTo = std::max(m_changedTo, m_next);
        return true;
    }
    // Changes what was written before, without moving there.
    bool changeInWindow(std::uint64_t position, const void* bytes, std::size_t count)
    {
        if (position < m_start || position + count > m_start + std::min(m_filled, m_room))
            return false;
        auto place = static_cast<std::size_t>(position - m_start);
        std::copy_n(static_cast<const std::byte*>(bytes), count, m_window.get() + place);
        m_changedFrom = std::min(m_changedFrom, place);
        m_changedTo = std::max(m_changedTo, place + count);
        return true;
    }

private:
    using Windows = KTSpareBlocks<maxSize, 4>;

    void placeWindow(std::uint64_t start);
    KTCode moveWindow(std::uint64_t start);
    KTCode writeChanges();

    KTFileBase& m_file;
    std::size_t m_size;
    Windows::Owner m_window;
    const std::byte* m_bytes; // the window's, or those of a stream that never changes
    std::size_t m_room; // how many bytes of the window can be written
    std::uint64_t m_start; // where the window lies in the stream
    std::size_t m_next = 0; // the position in the window
    std::size_t m_filled = 0; // bytes of the window that are known
    std::size_t m_changedFrom; // start of the pending bytes; above m_changedTo when there are none
    std::size_t m_changedTo = 0;
};
