#include "platform/threads/ServerWait.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <fcntl.h>
#include <fstream>
#include <mutex>
#include <poll.h>
#include <string>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace plat {

// --- Threads that wait

namespace {

struct Waits {
    std::mutex mutex;
    std::vector<std::uint32_t> threadIds; // once for each wait
};

Waits& getWaits()
{
    static Waits& waits = *new Waits; // for calls at the end of the process, too
    return waits;
}

} // namespace

ServerWait::ServerWait()
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    waits.threadIds.push_back(currentThreadId());
}

ServerWait::~ServerWait()
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    waits.threadIds.erase(std::ranges::find(waits.threadIds, currentThreadId()));
}

static bool isWaiting(std::uint32_t threadId)
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    return std::ranges::count(waits.threadIds, threadId) > 0;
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
    case SYS_ppoll: {
        // The list is on the stack of a thread that may go on at any time, so it isn't read through a pointer.
        std::ifstream memory("/proc/self/mem", std::ios::binary);
        pollfd first {.fd = -1, .events = 0, .revents = 0};
        memory.seekg(static_cast<std::streamoff>(call.arguments[0]));
        memory.read(reinterpret_cast<char*>(&first), sizeof first);
        return memory ? first.fd : -1;
    }
    default:
        return -1;
    }
}

static void endWait(std::uint32_t threadId)
{
    const std::optional<SystemCall> call = readSystemCall(threadId);
    if (!call || !isWaiting(threadId))
        return;
    // The copy stays the same socket, whatever the thread does next.
    const int copy = fcntl(findAwaitedSocket(*call), F_DUPFD_CLOEXEC, 0);
    if (copy < 0)
        return;
    if (readSystemCall(threadId) == call && isWaiting(threadId))
        shutdown(copy, SHUT_RDWR);
    close(copy);
}

ServerWaitLimit::ServerWaitLimit(std::vector<std::uint32_t> threadIds, Milliseconds patience)
    : m_watch([threadIds = std::move(threadIds), patience](const std::stop_token& stop) {
        constexpr Milliseconds untilNextTry {100};
        std::mutex mutex;
        std::condition_variable_any woken;
        std::unique_lock lock(mutex);
        for (Milliseconds pause = patience; !stop.stop_requested(); pause = untilNextTry) {
            if (!woken.wait_for(lock, stop, pause, [&] { return stop.stop_requested(); }))
                std::ranges::for_each(threadIds, endWait);
        }
    })
{
}

} // namespace plat
