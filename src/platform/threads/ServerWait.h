#pragma once

#include "platform/threads/Event.h"

#include <thread>

namespace plat {

// Stands around a call of a library that waits for a server, without an end if that stays silent.
class ServerWait {
public:
    // From now on the waits of this thread count as waits of that other thread, for which it works.
    static void workFor(std::uint32_t threadId);
    static std::uint32_t getOwner(); // the thread whose waits those of this thread count as

    ServerWait();
    ~ServerWait();
    ServerWait(const ServerWait&) = delete;
    ServerWait& operator=(const ServerWait&) = delete;
};

// From `patience` on until it is destroyed, it shuts each connection on which that thread waits for a server. The
// library's call then fails.
class ServerWaitLimit {
public:
    // Also ends the waits of threads that work for that one.
    ServerWaitLimit(std::uint32_t threadId, Milliseconds patience);
    explicit ServerWaitLimit(Milliseconds patience); // of this thread alone

private:
    ServerWaitLimit(std::function<bool(std::uint32_t threadId, std::uint32_t owner)> isLimited, Milliseconds patience);

    std::jthread m_watch;
};

// Sets the limit above when the first wait of this thread, or of a thread that works for it, begins. So it starts no
// thread unless a server is asked.
class LazyServerWaitLimit {
public:
    explicit LazyServerWaitLimit(Milliseconds patience); // never throws: without memory, nothing is limited
    ~LazyServerWaitLimit();
    LazyServerWaitLimit(const LazyServerWaitLimit&) = delete;
    LazyServerWaitLimit& operator=(const LazyServerWaitLimit&) = delete;

    void noteWait(std::uint32_t owner); // begins the limit if that wait is the first one

private:
    const std::uint32_t m_threadId;
    const Milliseconds m_patience;
    std::optional<ServerWaitLimit> m_limit;
};

// Marks the calls of a host, in which a thread may wait for servers several times. Calls may be nested.
class HostCall {
public:
    static void begin(const void* report); // whose object is called, or null; it is only compared
    static void end();
    static std::uint64_t getNumber(); // of this thread's outermost call, which no other call has; 0 outside
    // If the thread is making a call for that report, this limits all its waits until that call ends. Returns the
    // call's number, else 0. It may be used from any thread.
    static std::uint64_t limitWaits(std::uint32_t threadId, const void* report, Milliseconds patience);
    static bool isLimited(); // whether that holds for the present call of this thread, which should end soon
};

// How long a server may stay silent after a cancel, or where nobody can cancel. Only tests change it.
inline Milliseconds patienceAfterCancel {10'000};

} // namespace plat
