#include "platform/threads/ServerWait.h"

#include <condition_variable>
#include <fcntl.h>
#include <fstream>
#include <iterator>
#include <poll.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace plat {

// --- Threads that wait

namespace {

struct Wait {
    std::uint32_t threadId;
    std::uint32_t owner; // the thread whose wait it counts as

    bool operator==(const Wait&) const = default;
};

struct Waits {
    std::mutex mutex;
    std::vector<Wait> all;
};

Waits& getWaits()
{
    static Waits& waits = *new Waits; // for calls at the end of the process, too
    return waits;
}

thread_local std::uint32_t worksFor = 0;

Wait makeWait()
{
    const std::uint32_t own = currentThreadId();
    return {own, worksFor != 0 ? worksFor : own};
}

} // namespace

void ServerWait::workFor(std::uint32_t threadId) { worksFor = threadId; }

ServerWait::ServerWait()
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    try {
        waits.all.push_back(makeWait());
    } catch (const std::bad_alloc&) { // Destructors wait, too. This one then has no limit.
    }
}

ServerWait::~ServerWait()
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    if (auto found = std::ranges::find(waits.all, makeWait()); found != waits.all.end())
        waits.all.erase(found);
}

static std::vector<Wait> getCurrentWaits()
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    return waits.all;
}

// --- Ending a wait. The library doesn't tell which socket it reads from, but the system does.

namespace {

struct SystemCall {
    long number = 0;
    std::array<std::uint64_t, 3> arguments {};

    bool operator==(const SystemCall&) const = default;
};

} // namespace

// Returns nothing for a thread that is running.
static std::optional<SystemCall> readSystemCall(std::uint32_t threadId)
{
    std::ifstream file("/proc/self/task/" + std::to_string(threadId) + "/syscall");
    SystemCall call;
    file >> call.number >> std::hex;
    for (std::uint64_t& argument : call.arguments)
        file >> argument;
    return file ? std::optional(call) : std::nullopt;
}

static int findAwaitedSocket(const SystemCall& call)
{
    switch (call.number) {
    case SYS_connect:
    case SYS_read:
    case SYS_readv:
    case SYS_recvfrom:
    case SYS_recvmsg:
    case SYS_write:
    case SYS_writev:
    case SYS_sendto:
    case SYS_sendmsg:
        return static_cast<int>(call.arguments[0]);
#ifdef SYS_poll
    case SYS_poll:
#endif
    case SYS_ppoll:
    case SYS_restart_syscall: { // which goes on with a poll after the process was stopped for a while
        // The list is on the stack of a thread that may go on at any time, so it isn't read through a pointer.
        std::ifstream memory("/proc/self/mem", std::ios::binary);
        pollfd first {.fd = -1, .events = 0, .revents = 0};
        memory.seekg(static_cast<std::streamoff>(call.arguments[0]));
        memory.read(reinterpret_cast<char*>(&first), sizeof first);
        return memory && first.events != 0 ? first.fd : -1;
    }
    default:
        return -1;
    }
}

static void endWait(const Wait& wait)
{
    const std::optional<SystemCall> call = readSystemCall(wait.threadId);
    if (!call)
        return;
    // The copy stays the same socket, whatever the thread does next.
    const int copy = fcntl(findAwaitedSocket(*call), F_DUPFD_CLOEXEC, 0);
    if (copy < 0)
        return;
    if (readSystemCall(wait.threadId) == call && std::ranges::count(getCurrentWaits(), wait) > 0)
        shutdown(copy, SHUT_RDWR);
    close(copy);
}

ServerWaitLimit::ServerWaitLimit(std::uint32_t threadId, Milliseconds patience)
    : ServerWaitLimit([threadId](std::uint32_t, std::uint32_t owner) { return owner == threadId; }, patience)
{
}

ServerWaitLimit::ServerWaitLimit(Milliseconds patience)
    : ServerWaitLimit(
        [own = currentThreadId()](std::uint32_t threadId, std::uint32_t) { return threadId == own; }, patience)
{
}

ServerWaitLimit::ServerWaitLimit(
    std::function<bool(std::uint32_t threadId, std::uint32_t owner)> isLimited, Milliseconds patience)
    : m_watch([isLimited = std::move(isLimited), patience](const std::stop_token& stop) {
        constexpr Milliseconds untilNextTry {100};
        std::mutex mutex;
        std::condition_variable_any woken;
        std::unique_lock lock(mutex);
        for (Milliseconds pause = patience; !stop.stop_requested(); pause = untilNextTry) {
            if (woken.wait_for(lock, stop, pause, [&] { return stop.stop_requested(); }))
                break;
            for (const Wait& wait : getCurrentWaits()) {
                if (isLimited(wait.threadId, wait.owner))
                    endWait(wait);
            }
        }
    })
{
}

// --- The calls of hosts

namespace {

struct CallingThread;

struct CallingThreads {
    std::mutex mutex;
    std::map<std::uint32_t, CallingThread*> all;
};

CallingThreads& getCallingThreads()
{
    static CallingThreads& threads = *new CallingThreads; // for calls at the end of the process, too
    return threads;
}

struct CallingThread {
    CallingThread()
    {
        const std::scoped_lock lock(getCallingThreads().mutex);
        getCallingThreads().all[id] = this;
    }
    ~CallingThread()
    {
        const std::scoped_lock lock(getCallingThreads().mutex);
        getCallingThreads().all.erase(id);
    }

    const std::uint32_t id = currentThreadId();
    std::atomic<int> callCount = 0; // of nested calls
    std::atomic<bool> isLimited = false;
    std::optional<ServerWaitLimit> limit; // used with the mutex held
};

thread_local CallingThread callingThread;

} // namespace

void HostCall::begin() { ++callingThread.callCount; }

void HostCall::end()
{
    if (--callingThread.callCount > 0 || !callingThread.isLimited)
        return;
    const std::scoped_lock lock(getCallingThreads().mutex);
    callingThread.limit.reset();
    callingThread.isLimited = false;
}

void HostCall::limitWaits(std::uint32_t threadId, Milliseconds patience)
{
    const std::scoped_lock lock(getCallingThreads().mutex);
    auto found = getCallingThreads().all.find(threadId);
    if (found == getCallingThreads().all.end() || found->second->limit)
        return;
    CallingThread& thread = *found->second;
    thread.isLimited = true; // Either end() sees this, or the call is seen to have ended.
    if (thread.callCount > 0)
        thread.limit.emplace(threadId, patience);
    else
        thread.isLimited = false;
}

} // namespace plat
