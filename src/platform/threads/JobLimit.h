#pragma once

#include <exception>

namespace plat {

class JobCancelled : public std::exception {
public:
    const char* what() const noexcept override { return "cancelled"; }
};

// Ends what a job does for a single value: decoding a picture, laying out a text, reading HTML. While it exists, the
// pictures that this thread decodes may have that many pixels in all, and none once the job is cancelled. Those that
// are refused count as damaged.
class JobLimit {
public:
    JobLimit(std::int64_t mostPixels, std::function<bool()> isCancelled)
        : m_left(mostPixels)
        , m_isCancelled(std::move(isCancelled))
        , m_outer(std::exchange(current, this))
    {
    }
    ~JobLimit() { current = m_outer; }
    JobLimit(const JobLimit&) = delete;
    JobLimit& operator=(const JobLimit&) = delete;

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
    // For texts and metafiles, which can be as long as the database likes. It leaves a second after the cancel for the
    // page that the work has reached.
    static bool isOverdue()
    {
        using Clock = std::chrono::steady_clock;
        if (!isCancelled())
            return false;
        if (!current->m_deadline)
            current->m_deadline = Clock::now() + std::chrono::seconds {1};
        return Clock::now() > *current->m_deadline;
    }
    static void throwIfOverdue()
    {
        if (isOverdue())
            throw JobCancelled();
    }
    // Waits for what the work of another report may hold for long.
    template <typename Mutex>
    static std::unique_lock<Mutex> lock(Mutex& mutex)
    {
        std::unique_lock lock(mutex, std::defer_lock);
        while (!lock.try_lock_for(std::chrono::milliseconds {10}))
            throwIfOverdue();
        return lock;
    }

private:
    static inline thread_local JobLimit* current = nullptr;

    std::int64_t m_left;
    const std::function<bool()> m_isCancelled;
    std::optional<std::chrono::steady_clock::time_point> m_deadline; // from the cancel on
    JobLimit* const m_outer;
};

} // namespace plat
