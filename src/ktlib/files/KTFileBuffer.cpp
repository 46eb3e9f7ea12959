/*
 * Keeps one stretch of the stream in a window and serves reads and writes from it while they fit.
 * Otherwise pending bytes are written, the window moves to the current position, and the request
 * is tried again or goes straight to the stream. The stream's own position may be changed by
 * others, so each transfer seeks first, under the same lock.
 */
#include "ktlib/files/KTFileBuffer.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "messages/ktlib.h"

KTFileBuffer::KTFileBuffer(KTFileBase& file, std::size_t size)
    : m_file(file)
    , m_size(std::clamp<std::size_t>(size, 1, maxSize))
    , m_window(Windows::take())
    , m_bytes(m_window.get())
    , m_room(m_size)
    , m_start(file.getPosition())
    , m_changedFrom(m_size)
{
}

KTFileBuffer::~KTFileBuffer()
{
    // A destructor can't report a failure; callers that need to know flush first.
    KTDoIfPossible([this] {
        if (writeChanges().failed())
            KTRIgnoreError();
    });
}

KTCode KTFileBuffer::read(void* buffer, std::size_t count, std::size_t& done)
{
    auto target = static_cast<std::byte*>(buffer);
    done = 0;
    while (true) {
        // Limited to what the window holds, so readInWindow can't refuse.
        const std::size_t inWindow = std::min(count - done, m_filled - m_next);
        (void)readInWindow(target + done, inWindow);
        done += inWindow;
        if (done == count)
            return success;

        TRY(moveWindow(getPosition()));
        const std::scoped_lock lock(m_file);
        if (const std::span<const std::byte> fixed = m_file.getFixedContent(); m_start < fixed.size()) {
            // The whole stream becomes the window, starting at 0, and the old start becomes the
            // position in it. No byte is copied until the caller's read. A room of 0 makes
            // writeInWindow refuse, as these bytes belong to the stream.
            m_next = static_cast<std::size_t>(std::exchange(m_start, 0));
            m_bytes = fixed.data();
            m_filled = fixed.size();
            m_room = 0;
            continue;
        }
        TRY(m_file.seek(m_start));
        std::size_t arrived = 0;
        const bool isLarge = count - done >= m_size;
        KTCode code =
            isLarge ? m_file.read(target + done, count - done, arrived) : m_file.read(m_window.get(), m_size, arrived);
        if (code.failed() && code != codes::endOfFile)
            return code;
        // Large reads bypass the window, which is empty now; moving its start alone advances the
        // position.
        if (isLarge) {
            m_start += arrived;
            done += arrived;
            return code;
        }
        // An endOfFile from a partly filled window is passed over here: the next round delivers
        // these bytes, and only a read that brings nothing ends the loop.
        m_filled = arrived;
        if (arrived == 0)
            return codes::endOfFile;
    }
}

KTCode KTFileBuffer::write(const void* bytes, std::size_t count)
{
    if (writeInWindow(bytes, count))
        return success;
    TRY(moveWindow(getPosition()));
    // Succeeds now if the bytes fit in an empty window; larger blocks go directly to the stream.
    if (writeInWindow(bytes, count))
        return success;

    const std::scoped_lock lock(m_file);
    TRY(m_file.seek(m_start));
    TRY(m_file.write(bytes, count));
    m_start += count;
    return success;
}

std::uint64_t KTFileBuffer::getLength() const
{
    // Pending bytes may reach past the stream's end: with 100 bytes there and 10 pending from
    // position 96, the length is 106.
    return std::max(m_file.getLength(), m_changedFrom < m_changedTo ? m_start + m_changedTo : 0);
}

KTCode KTFileBuffer::setLength(std::uint64_t length)
{
    TRY(moveWindow(getPosition()));
    const std::scoped_lock lock(m_file);
    return m_file.setLength(length);
}

KTCode KTFileBuffer::flush()
{
    TRY(moveWindow(getPosition()));
    const std::scoped_lock lock(m_file);
    return m_file.seek(m_start);
}

void KTFileBuffer::abort()
{
    placeWindow(getPosition());
    m_changedTo = 0;
    m_changedFrom = m_size;
}

// Leaves the pending range alone, although it counts from m_start. Callers must write those bytes
// before or drop the range, as moveWindow and abort do.
void KTFileBuffer::placeWindow(std::uint64_t start)
{
    m_start = start;
    m_next = m_filled = 0;
    m_bytes = m_window.get();
    m_room = m_size;
}

KTCode KTFileBuffer::moveWindow(std::uint64_t start)
{
    TRY(writeChanges());
    placeWindow(start);
    return success;
}

KTCode KTFileBuffer::writeChanges()
{
    if (m_changedFrom >= m_changedTo)
        return success;
    const std::scoped_lock lock(m_file);
    TRY(m_file.seek(m_start + m_changedFrom));
    TRY(m_file.write(m_window.get() + m_changedFrom, m_changedTo - m_changedFrom));
    // Reset only after success, so that after a failure the bytes are still pending.
    m_changedFrom = m_size;
    m_changedTo = 0;
    return success;
}
