#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <thread>
#include <vector>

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

enum class KTLockType : std::uint16_t { none = 0, read = 1, write = 2 };

// A recursive lock for many readers or one writer. A thread that holds it may take it again, and must unlock it as
// often as it locked it.
class KTRWLock {
public:
    void lockRead();
    // Returns false if the thread holds only a read lock, because two such threads would deadlock.
    [[nodiscard]] bool lockWrite();
    void unlock();

    KTLockType getThreadLockType() const; // of the calling thread

private:
    struct Holder {
        std::thread::id thread;
        std::size_t count = 0;
    };
    std::vector<Holder>::iterator findReader(std::thread::id);

    mutable std::mutex m_lock; // guards the members below
    std::condition_variable m_released;
    Holder m_writer; // its count is 0 while there is no writer
    std::vector<Holder> m_readers;
    std::size_t m_waitingWriters = 0; // Waiting writers have priority over new readers.
};
