#pragma once

// Returns true in thread-safe mode, and also while no module exists.
bool needsLocks();

// Holds the mutex for its lifetime if needsLocks() is true, and otherwise does nothing.
class KTThreadSafeLock {
public:
    explicit KTThreadSafeLock(std::recursive_mutex& mutex)
        : m_lock(mutex, std::defer_lock)
    {
        if (needsLocks())
            m_lock.lock();
    }

private:
    std::unique_lock<std::recursive_mutex> m_lock;
};
