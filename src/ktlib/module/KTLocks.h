#pragma once

#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <thread>
#include <vector>

// Whether locks must lock: in thread-safe mode, and while there is no module to ask.
bool needsLocks();

// Locks for its own life where locks must lock, else does nothing.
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

// Many readers or one writer. The lock knows its threads: who has it gets it again, and lets it go as often as it
// took it.
class KTRWLock {
public:
    void lockRead();
    // False for a thread that only reads: two such threads would wait for each other for ever.
    [[nodiscard]] bool lockWrite();
    void unlock();

    KTLockType getThreadLockType() const; // of the calling thread

private:
    struct Holder {
        std::thread::id thread;
        std::size_t count = 0;
    };
    std::vector<Holder>::iterator findReader(std::thread::id);

    mutable std::mutex m_lock; // guards what follows
    std::condition_variable m_released;
    Holder m_writer; // count 0: nobody writes
    std::vector<Holder> m_readers;
    std::size_t m_waitingWriters = 0; // New readers let them go first.
};
