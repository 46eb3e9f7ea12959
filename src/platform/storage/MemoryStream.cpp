/*
 * Serves a shared vector of bytes as a stream. Each stream has a position of its own, while its
 * clones and the other holders of the block share the bytes and the length. A write past the end
 * grows the block through setLength, which turns a failure to get memory into a result.
 */
#include "platform/storage/MemoryStream.h"

#include "platform/com/Object.h"

namespace plat {

namespace {

class MemoryStream final : public Implements<Object, IStream, FreeThreaded> {
public:
    explicit MemoryStream(MemoryBlock block)
        : m_block(std::move(block))
    {
    }

    HResult read(void* buffer, std::size_t count, std::size_t& done) override
    {
        // With 10 bytes and position 8, a request for 5 gets 2. At or past the end it gets none
        // and still succeeds, so callers must look at done.
        done = m_position < m_block->size() ? std::min(count, m_block->size() - m_position) : 0;
        std::copy_n(m_block->data() + (done > 0 ? m_position : 0), done, static_cast<std::byte*>(buffer));
        m_position += done;
        return S_OK;
    }

    HResult write(const void* bytes, std::size_t count) override
    {
        if (m_position > m_block->max_size() - count)
            return E_OUTOFMEMORY;
        // Growing fills a gap with zeros: 4 bytes, position 6 and 2 written bytes give 8, of which
        // those at 4 and 5 are zero. If it fails, the position stays.
        if (m_position + count > m_block->size()) {
            if (const HResult result = setLength(m_position + count); failed(result))
                return result;
        }
        std::copy_n(static_cast<const std::byte*>(bytes), count, m_block->data() + m_position);
        m_position += count;
        return S_OK;
    }

    HResult seek(std::uint64_t position) override
    {
        m_position = position;
        return S_OK;
    }
    std::uint64_t getPosition() override { return m_position; }
    std::uint64_t getLength() override { return m_block->size(); }

    HResult setLength(std::uint64_t length) override
    {
        try {
            m_block->resize(length);
            return S_OK;
        } catch (const std::exception&) { // too long for a vector, or for the memory
            return E_OUTOFMEMORY;
        }
    }

    HResult flush() override { return S_OK; }

    HResult clone(Ref<IStream>& out) override
    {
        auto copy = makeObject<MemoryStream>(m_block);
        copy->m_position = m_position;
        out = copy;
        return S_OK;
    }

private:
    MemoryBlock m_block;
    std::uint64_t m_position = 0;
};

} // namespace

Ref<IStream> openMemoryStream(MemoryBlock block) { return makeObject<MemoryStream>(std::move(block)); }

} // namespace plat
