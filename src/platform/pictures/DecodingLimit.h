#pragma once

#include "platform/com/Exceptions.h"

namespace plat {

// While it exists, the pictures that this thread decodes may have that many pixels in all, and none once the work that
// needs them is cancelled. Those that are refused count as damaged.
class DecodingLimit {
public:
    DecodingLimit(std::int64_t mostPixels, std::function<bool()> isCancelled)
        : m_left(mostPixels)
        , m_isCancelled(std::move(isCancelled))
        , m_outer(std::exchange(current, this))
    {
    }
    ~DecodingLimit() { current = m_outer; }
    DecodingLimit(const DecodingLimit&) = delete;
    DecodingLimit& operator=(const DecodingLimit&) = delete;

    static bool take(std::int64_t pixels) // false: this picture is refused
    {
        if (!current)
            return true;
        if (!isReached())
            current->m_left -= pixels;
        return !isReached() && !isCancelled();
    }
    // For decoders, which ask now and then.
    static bool isCancelled() { return current && current->m_isCancelled(); }
    static bool isReached() { return current && current->m_left < 0; }
    // For texts and metafiles, which can be as long as the database likes.
    static void throwIfCancelled()
    {
        if (isCancelled())
            throw OleException(E_ABORT);
    }

private:
    static inline thread_local DecodingLimit* current = nullptr;

    std::int64_t m_left;
    const std::function<bool()> m_isCancelled;
    DecodingLimit* const m_outer;
};

} // namespace plat
