#include "platform/threads/ServerWait.h"

#include "platform/files/Settings.h"
#include "platform/threads/ConnectionHold.h"
#include "platform/threads/ServerWaitMarks.h"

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
    std::vector<LazyServerWaitLimit*> limits; // that may still have to begin
    ServerWaitMarks outer {}; // null in the engine itself
};

Waits& getWaits()
{
    static Waits& waits = *new Waits; // for calls at the end of the process, too
    return waits;
}

thread_local std::uint32_t worksFor = 0;

Wait makeWait() { return {currentThreadId(), ServerWait::getOwner()}; }

} // namespace

void ServerWait::workFor(std::uint32_t threadId) { worksFor = threadId; }
std::uint32_t ServerWait::getOwner() { return worksFor != 0 ? worksFor : currentThreadId(); }

static void beginWait()
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    if (waits.outer.begin)
        waits.outer.begin();
    try {
        const Wait& wait = waits.all.emplace_back(makeWait());
        for (LazyServerWaitLimit* limit : waits.limits)
            limit->noteWait(wait.owner);
    } catch (const std::exception&) { // Destructors wait, too. Without memory or another thread, this has no limit.
    }
}

static void endWait()
{
    Waits& waits = getWaits();
    const std::scoped_lock lock(waits.mutex);
    if (waits.outer.end)
        waits.outer.end();
    if (auto found = std::ranges::find(waits.all, makeWait()); found != waits.all.end())
        waits.all.erase(found);
}

ServerWait::ServerWait() { beginWait(); }
ServerWait::~ServerWait() { endWait(); }

ServerWaitMarks getServerWaitMarks() { return {beginWait, endWait}; }

void alsoUseServerWaitMarks(ServerWaitMarks marks)
{
    const std::scoped_lock lock(getWaits().mutex);
    getWaits().outer = marks;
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

static int findAwaited(const SystemCall& call)
{
    const int descriptor = static_cast<int>(call.arguments[0]);
    switch (call.number) {
    case SYS_connect:
    case SYS_read:
    case SYS_readv:
    case SYS_recvfrom:
    case SYS_recvmsg:
    case SYS_sendto:
    case SYS_sendmsg:
        return descriptor;
    case SYS_write:
    case SYS_writev:
        return descriptor > STDERR_FILENO ? descriptor : -1; // PostgreSQL's client prints what the server says.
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

static bool isSocket(int descriptor)
{
    int type = 0;
    socklen_t size = sizeof type;
    return getsockopt(descriptor, SOL_SOCKET, SO_TYPE, &type, &size) == 0;
}

// Returns false if the thread isn't asleep on a connection.
static bool interrupt(const Wait& wait)
{
    const std::optional<SystemCall> call = readSystemCall(wait.threadId);
    const int awaited = call ? findAwaited(*call) : -1;
    if (!isSocket(awaited)) // Closing the copy of a file would release the locks that the process has on it.
        return false;
    // The copy stays the same socket, whatever the thread does next.
    const int copy = fcntl(awaited, F_DUPFD_CLOEXEC, 0);
    if (copy < 0)
        return false;
    // Closed also if the next lines throw, since an open copy would keep the connection open.
    const std::unique_ptr<const int, decltype([](const int* descriptor) { close(*descriptor); })> owner(&copy);
    const bool isAwaited = readSystemCall(wait.threadId) == call && std::ranges::count(getCurrentWaits(), wait) > 0;
    return isAwaited && shutdown(copy, SHUT_RDWR) == 0;
}

// --- Limits

namespace {

// What the thread of a limit does.
class WaitWatch {
public:
    using IsLimited = std::function<bool(std::uint32_t threadId, std::uint32_t owner)>;

    WaitWatch(const std::stop_token& stop, const IsLimited& isLimited, std::condition_variable_any& woken)
        : m_stop(stop)
        , m_isLimited(isLimited)
        , m_woken(woken)
    {
    }

    void run(Milliseconds patience)
    {
        constexpr Milliseconds untilNextTry {100};
        for (Milliseconds pause = patience; sleep(pause); pause = untilNextTry) {
            try {
                // The thread may be busy with something else, so its connection is searched for ever more rarely.
                if (endWaits() == Outcome::stillWaiting && std::has_single_bit(++m_vainTries))
                    endStream();
            } catch (const std::bad_alloc&) { // The next try may find memory.
            }
        }
    }

private:
    enum class Outcome : std::uint8_t { noWait, stillWaiting, ended };

    // Returns false when the limit is destroyed.
    bool sleep(Milliseconds time)
    {
        std::unique_lock lock(m_mutex);
        m_woken.wait_for(lock, m_stop, time, [] { return false; });
        return !m_stop.stop_requested();
    }

    Outcome endWaits()
    {
        Outcome outcome = Outcome::noWait;
        for (const Wait& wait : getCurrentWaits()) {
            if (m_isLimited(wait.threadId, wait.owner))
                outcome = std::max(outcome, interrupt(wait) ? Outcome::ended : Outcome::stillWaiting);
        }
        if (outcome == Outcome::ended)
            m_vainTries = 0;
        return outcome;
    }

    // A thread that always finds data never waits in a system call, which would tell its connection. So each busy
    // connection is held back for a moment, until the thread waits for one. The others only lose that moment.
    void endStream()
    {
        static std::mutex searching;
        const std::unique_lock lock(searching, std::try_to_lock);
        if (!lock)
            return;
        constexpr Milliseconds betweenLooks {50};
        std::map<std::uint64_t, std::uint64_t> receivedBefore;
        for (const Connection& connection : listConnections())
            receivedBefore[connection.id] = connection.receivedBytes;
        if (!sleep(betweenLooks) || endWaits() != Outcome::stillWaiting)
            return;
        std::multimap<std::uint64_t, Connection, std::greater<>> busy; // by how much there was to read
        for (const Connection& connection : listConnections()) {
            busy.emplace(connection.receivedBytes - receivedBefore[connection.id] + connection.unreadBytes, connection);
        }
        for (const auto& [bytes, connection] : busy) {
            if (bytes == 0 || endsWhenHeld(connection))
                return;
        }
    }

    // Also returns true when the limit is destroyed.
    bool endsWhenHeld(const Connection& connection)
    {
        constexpr Milliseconds betweenLooks {5};
        constexpr int mostLooks = 200; // The reader of another connection may take minutes for what has arrived.
        constexpr int mostIdleLooks = 30;
        const ConnectionHold hold(connection);
        std::uint64_t unread = hold.countUnreadBytes(); // which the thread reads before it sleeps
        int idleLooks = 0;
        for (int looks = 0; hold.isHeld() && looks < mostLooks && idleLooks < mostIdleLooks; ++looks, ++idleLooks) {
            if (endWaits() == Outcome::ended || !sleep(betweenLooks))
                return true;
            const std::uint64_t left = hold.countUnreadBytes();
            if (left < std::exchange(unread, left))
                idleLooks = 0;
        }
        return false;
    }

    const std::stop_token& m_stop;
    const IsLimited& m_isLimited;
    std::mutex m_mutex;
    std::condition_variable_any& m_woken;
    std::uint32_t m_vainTries = 0; // since a wait was ended
};

} // namespace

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
{
    try {
        // Made here, since a thread that lacks memory ends the process.
        auto woken = std::make_shared<std::condition_variable_any>();
        m_watch = std::jthread([isLimited = std::move(isLimited), patience, woken](
                                   const std::stop_token& stop) { WaitWatch(stop, isLimited, *woken).run(patience); });
    } catch (const std::exception&) { // If no thread can be started, the waits have no time limit.
    }
}

LazyServerWaitLimit::LazyServerWaitLimit(Milliseconds patience)
    : m_threadId(ServerWait::getOwner())
    , m_patience(patience)
{
    const std::scoped_lock lock(getWaits().mutex);
    try {
        getWaits().limits.push_back(this);
    } catch (const std::bad_alloc&) {
    }
}

void LazyServerWaitLimit::noteWait(std::uint32_t owner)
{
    if (owner == m_threadId && !m_limit)
        m_limit.emplace(owner, m_patience);
}

LazyServerWaitLimit::~LazyServerWaitLimit()
{
    const std::scoped_lock lock(getWaits().mutex);
    std::erase(getWaits().limits, this);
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
    std::array<std::atomic<const void*>, 8> reports {}; // of nested calls, the outermost first; deeper ones don't count
    std::atomic<std::size_t> callCount = 0;
    std::atomic<std::uint64_t> number = 0; // of the outermost call
    std::atomic<bool> isLimited = false;
    // --- Used with the mutex held
    std::optional<ServerWaitLimit> limit;
    std::size_t limitedCall = 0; // with which the limit ends
};

thread_local CallingThread callingThread;

} // namespace

void HostCall::begin(const void* report)
{
    const std::size_t outerCalls = callingThread.callCount;
    if (outerCalls < callingThread.reports.size())
        callingThread.reports[outerCalls] = report; // before the call counts
    if (outerCalls == 0) {
        static std::atomic<std::uint64_t> callsOfProcess = 0;
        callingThread.number = ++callsOfProcess;
        beginSettingsCall();
    }
    ++callingThread.callCount;
}

void HostCall::end()
{
    const std::size_t outerCalls = --callingThread.callCount;
    if (outerCalls == 0) {
        callingThread.number = 0;
        endSettingsCall();
    }
    if (!callingThread.isLimited)
        return;
    const std::scoped_lock lock(getCallingThreads().mutex);
    if (outerCalls > callingThread.limitedCall)
        return;
    callingThread.limit.reset();
    callingThread.isLimited = false;
}

std::uint64_t HostCall::getNumber() { return callingThread.number; }

bool HostCall::isLimited()
{
    if (!callingThread.isLimited)
        return false;
    const std::scoped_lock lock(getCallingThreads().mutex); // It may be set only while the reports are compared.
    return callingThread.limit.has_value();
}

std::uint64_t HostCall::limitWaits(std::uint32_t threadId, const void* report, Milliseconds patience)
{
    const std::scoped_lock lock(getCallingThreads().mutex);
    auto found = getCallingThreads().all.find(threadId);
    if (found == getCallingThreads().all.end())
        return 0;
    CallingThread& thread = *found->second;
    const std::uint64_t number = thread.number; // before a further call can begin
    thread.isLimited = true; // Either end() sees this, or the call is seen to have ended.
    const std::size_t callCount = std::min<std::size_t>(thread.callCount, thread.reports.size());
    std::size_t call = 0;
    while (call < callCount && thread.reports[call] != report)
        ++call;
    if (call < callCount) {
        thread.limitedCall = thread.limit ? std::min(thread.limitedCall, call) : call;
        if (!thread.limit)
            thread.limit.emplace(threadId, patience);
    }
    thread.isLimited = thread.limit.has_value();
    return call < callCount ? number : 0;
}

} // namespace plat
