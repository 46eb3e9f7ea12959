/*
 * Implements a stream on a vector that it owns or on one shared with others. Reads go through
 * getContent and work for both, while writing and changing the length need an own vector. The
 * position is independent of the length and may lie beyond it.
 */
#include "ktlib/files/KTMemFile.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

std::vector<std::byte> KTMemFile::detach()
{
    assert(!m_shared);
    m_position = 0;
    return std::exchange(m_content, {});
}

KTCode KTMemFile::read(void* buffer, std::size_t count, std::size_t& done)
{
    const std::span<const std::byte> content = getContent();
    // Beyond the end nothing is read; the test comes first because the subtraction would wrap
    // around.
    done = m_position < content.size() ? std::min(count, content.size() - static_cast<std::size_t>(m_position)) : 0;
    if (done > 0)
        std::memcpy(buffer, content.data() + m_position, done);
    m_position += done;
    return done < count ? codes::endOfFile : success;
}

KTCode KTMemFile::write(const void* bytes, std::size_t count)
{
    if (count == 0)
        return success;
    if (m_shared)
        return KTRStoreError(codes::notSupported);
    // Compares by subtraction, since position + count could overflow.
    if (m_position > m_content.max_size() || count > m_content.max_size() - m_position)
        return KTRStoreError(codes::diskFull);
    if (m_content.empty())
        m_content.reserve(std::max(m_growth, count));

    auto position = static_cast<std::size_t>(m_position);
    if (position > m_content.size())
        m_content.resize(position); // what was passed over reads as zeros
    auto first = static_cast<const std::byte*>(bytes);
    // The part that overlaps is replaced and the rest appended: with 10 bytes, position 8 and
    // count 5, 2 are replaced and 3 added.
    const std::size_t replaced = std::min(count, m_content.size() - position);
    std::copy_n(first, replaced, m_content.begin() + static_cast<std::ptrdiff_t>(position));
    m_content.insert(m_content.end(), first + replaced, first + count);
    m_position += count;
    return success;
}

KTCode KTMemFile::seek(std::uint64_t position)
{
    m_position = position;
    return success;
}

KTCode KTMemFile::setLength(std::uint64_t length)
{
    if (m_shared)
        return KTRStoreError(codes::notSupported);
    if (length > m_content.max_size())
        return KTRStoreError(codes::diskFull);
    m_content.resize(static_cast<std::size_t>(length));
    return success;
}
