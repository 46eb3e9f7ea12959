/*
 * Checks that a limit ends waits for a server that are marked as such, and leaves other waits,
 * connections and file locks alone. The tests hold a ServerWaitLimit and a ServerWait on the stack
 * while a thread blocks on a silent socket pair, on an endless TCP stream or on a FIFO. They then
 * look at what came through, whether the socket still works, or whether a filter is attached to
 * it. Waits that must survive last 300 ms or more against limits of 20 ms, so that the limit has
 * surely passed. The HostCall tests nest calls on one thread and need each begin to be paired with
 * an end.
 */
#include "platform/threads/ServerWait.h"

#include <csignal>
#include <fcntl.h>
#include <functional>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <optional>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using namespace plat;

namespace {

// A connection of this process over TCP, whose other end sends a counted stream until it is closed or told to stop.
class Flood {
public:
    Flood()
    {
        const int listener = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address {};
        socklen_t size = sizeof address;
        // Without a bind, listen takes a free port on the wildcard address. getsockname then tells
        // the port, and connecting to the wildcard address reaches this same machine.
        EXPECT_EQ(listen(listener, 1), 0);
        EXPECT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
        EXPECT_EQ(connect(m_end, reinterpret_cast<const sockaddr*>(&address), size), 0);
        // The accept stands in the capture, so it runs on the constructing thread before the
        // listener is closed below. The connect before it needs no accept, as the backlog
        // completes it.
        m_sender = std::jthread([this, other = accept(listener, nullptr, nullptr)](const std::stop_token& stop) {
            std::vector<std::uint32_t> numbers(1 << 14);
            // The count is set after a block has been sent and before the next look at the stop
            // request. A failed send leaves by the break and is not counted.
            for (std::uint32_t next = 0; !stop.stop_requested(); m_sentCount = next) {
                std::ranges::generate(numbers, [&] { return next++; });
                // With MSG_NOSIGNAL a closed connection makes send fail, where SIGPIPE would
                // otherwise end the test program.
                if (send(other, numbers.data(), numbers.size() * sizeof next, MSG_NOSIGNAL) <= 0)
                    break;
            }
            close(other);
        });
        close(listener);
    }
    Flood(const Flood&) = delete;
    Flood& operator=(const Flood&) = delete;
    // The socket is closed before m_sender is destroyed and joined. A sender that is blocked
    // because nobody reads would not see the stop request, but its send fails once this end is
    // closed.
    ~Flood() { close(m_end); }

    void stop() { m_sender.request_stop(); }
    // Reads until the end, and returns how many numbers came in their order.
    std::uint32_t read() const
    {
        std::vector<std::uint32_t> numbers(1 << 8); // so few that there is always something left to read
        const auto size = static_cast<ssize_t>(numbers.size() * sizeof numbers[0]);
        std::uint32_t next = 0;
        // MSG_WAITALL fills the whole buffer unless the stream ends or fails. One send of 64 KiB
        // is 64 buffers of 1 KiB, so a regular end leaves no remainder that would be dropped.
        while (recv(m_end, numbers.data(), numbers.size() * sizeof numbers[0], MSG_WAITALL) == size) {
            for (const std::uint32_t number : numbers) {
                if (number != next++)
                    return 0;
            }
        }
        return next;
    }
    // Final once read() has met the end of the stream, since the sender stores the count before it
    // closes its socket.
    std::uint32_t getSentCount() const { return m_sentCount; }
    int getSocket() const { return m_end; }
    bool hasFilter() const
    {
        // A length of 0 asks only for the size of the filter. An error counts as a filter too.
        socklen_t size = 0;
        return getsockopt(m_end, SOL_SOCKET, SO_GET_FILTER, nullptr, &size) != 0 || size != 0;
    }

private:
    int m_end = socket(AF_INET, SOCK_STREAM, 0);
    std::atomic<std::uint32_t> m_sentCount = 0;
    // Declared last, so that the thread is joined before the counter that it writes is destroyed.
    std::jthread m_sender;
};

} // namespace

// Waits for the other end of a socket, which says nothing, and returns whether that was still open afterwards.
static bool waitForSilence(const std::function<void(int)>& wait, bool isMarked, bool isLimitOfOneThread = false)
{
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    std::optional<ServerWaitLimit> limit;
    if (isLimitOfOneThread)
        limit.emplace(Milliseconds {20});
    else
        limit.emplace(currentThreadId(), Milliseconds {20});
    std::optional<ServerWait> mark;
    if (isMarked)
        mark.emplace();
    wait(ends[0]);
    // The other end is still open in this process, so the write fails only if the ended wait has
    // made this socket unusable.
    const bool isOpen = write(ends[0], "x", 1) == 1;
    close(ends[0]);
    close(ends[1]);
    return isOpen;
}

TEST(ServerWaitLimit, endsMarkedWaitsAndNoOthers)
{
    // Writing to a socket whose wait was ended would otherwise kill the program with SIGPIPE.
    signal(SIGPIPE, SIG_IGN);
    const auto read = [](int socket) {
        char byte = 0;
        EXPECT_EQ(recv(socket, &byte, 1, 0), 0);
    };
    const auto pollFor = [](int milliseconds) {
        return [milliseconds](int socket) {
            pollfd entry {.fd = socket, .events = POLLIN, .revents = 0};
            poll(&entry, 1, milliseconds);
        };
    };
    EXPECT_FALSE(waitForSilence(read, true));
    EXPECT_FALSE(waitForSilence(pollFor(-1), true));
    EXPECT_TRUE(waitForSilence(pollFor(300), false));
    const auto inBackground = [](const std::function<void(int)>& work) {
        return [work](int socket) {
            // The capture is evaluated on the calling thread, so caller is the thread that the
            // limit may name, not the new one. With a limit on the caller the background wait
            // ends, while a limit of one thread leaves it alone.
            std::thread([&, caller = currentThreadId()] {
                ServerWait::workFor(caller);
                const ServerWait wait;
                work(socket);
            }).join();
        };
    };
    EXPECT_FALSE(waitForSilence(inBackground(read), false));
    EXPECT_TRUE(waitForSilence(inBackground(pollFor(300)), false, true));
    EXPECT_FALSE(waitForSilence(read, true, true));
}

// A thread may work for several reports in turn, or for one within a call for another.
TEST(HostCall, limitsOnlyWaitsForTheCancelledReport)
{
    // Only the addresses count, as three distinct keys. The third one belongs to no call.
    const int reports[3] = {};
    const auto isWaitEnded = [] {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        pollfd entry {.fd = ends[0], .events = POLLIN, .revents = 0};
        const ServerWait wait;
        const bool isEnded = poll(&entry, 1, 300) == 1;
        close(ends[0]);
        close(ends[1]);
        return isEnded;
    };
    // Report 0 is the outer call and 1 the inner. Cancelling 0 ends waits in both, as the outer
    // cannot go on before the inner returns. Cancelling 1 ends the first wait, but the second one
    // times out after 300 ms.
    const struct {
        int cancelled;
        bool endsInner;
        bool endsOuter;
    } cases[] = {{0, true, true}, {1, true, false}, {2, false, false}};
    for (const auto& [cancelled, endsInner, endsOuter] : cases) {
        HostCall::begin(&reports[0]);
        HostCall::begin(&reports[1]);
        EXPECT_EQ(HostCall::limitWaits(currentThreadId(), &reports[cancelled], Milliseconds {20}),
            cancelled < 2 ? HostCall::getNumber() : 0);
        EXPECT_EQ(isWaitEnded(), endsInner) << cancelled;
        HostCall::end();
        EXPECT_EQ(isWaitEnded(), endsOuter) << cancelled;
        HostCall::end();
    }
}

TEST(HostCall, hasItsOwnNumber)
{
    EXPECT_EQ(HostCall::getNumber(), 0u);
    std::uint64_t former = 0;
    for (int i = 0; i < 2; ++i) {
        HostCall::begin(nullptr);
        const std::uint64_t number = HostCall::getNumber();
        EXPECT_GT(number, former);
        HostCall::begin(nullptr);
        HostCall::end();
        EXPECT_EQ(HostCall::getNumber(), number) << "after a call within it";
        HostCall::end();
        former = number;
    }
    EXPECT_EQ(HostCall::getNumber(), 0u);
}

// Closing any descriptor of a file releases the locks that the process has on it.
TEST(ServerWaitLimit, leavesTheLocksOfFiles)
{
    const std::string path = testing::TempDir() + "locked" + std::to_string(getpid());
    // A FIFO can block a reader and still takes record locks. Opened for reading and writing, it
    // neither blocks in open nor reports an end for want of a writer.
    ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
    const int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
    const int other = open(path.c_str(), O_RDWR | O_CLOEXEC);
    struct flock lock { };
    lock.l_type = F_WRLCK;
    ASSERT_EQ(fcntl(file, F_SETLK, &lock), 0);
    {
        const ServerWaitLimit limit(Milliseconds {20});
        const ServerWait wait;
        const std::jthread writer([other] {
            std::this_thread::sleep_for(Milliseconds {300});
            EXPECT_EQ(write(other, "x", 1), 1);
        });
        char byte = 0;
        EXPECT_EQ(read(file, &byte, 1), 1);
    }
    // A process never conflicts with its own record locks, so F_SETLK's counterpart would find
    // none. The query for an open file description does see them, and sets l_type to F_UNLCK if
    // there is no lock.
    EXPECT_EQ(fcntl(other, F_OFD_GETLK, &lock), 0);
    EXPECT_EQ(lock.l_type, F_WRLCK) << "the lock is gone";
    close(file);
    close(other);
    unlink(path.c_str());
}

TEST(ServerWaitLimit, endsStreamsWithoutAnEndAndNoOthers)
{
    Flood other;
    std::uint32_t readFromOther = 0;
    std::jthread otherReader([&] { readFromOther = other.read(); });
    // Nobody stops this flood, so read() returns only when the limit ends the stream. A result
    // above 0 also shows that no number was missing until then.
    const auto readWithoutAnEnd = [] {
        const Flood flood;
        const ServerWaitLimit limit(currentThreadId(), Milliseconds {200});
        const ServerWait wait;
        EXPECT_GT(flood.read(), 0U);
    };
    std::jthread sameElsewhere(readWithoutAnEnd);
    readWithoutAnEnd();
    sameElsewhere.join();
    { // One that is busy with something else.
        const ServerWaitLimit limit(currentThreadId(), Milliseconds {20});
        const ServerWait wait;
        const auto start = std::chrono::steady_clock::now();
        while (std::chrono::steady_clock::now() - start < Milliseconds {400}) { }
    }
    EXPECT_FALSE(other.hasFilter());
    other.stop();
    otherReader.join();
    EXPECT_GT(readFromOther, 0U);
    // Equal counts mean that the unmarked connection lost nothing while the limits of other
    // threads ran out.
    EXPECT_EQ(readFromOther, other.getSentCount());
}

// The reader of another connection may be so slow that it always has something left to read.
TEST(ServerWaitLimit, holdsOtherConnectionsForAMoment)
{
    const Flood other;
    const std::jthread slowReader([&other](const std::stop_token& stop) {
        // At 64 bytes every 5 ms the reader falls far behind a sender of 64 KiB blocks.
        for (char part[64]; !stop.stop_requested(); std::this_thread::sleep_for(Milliseconds {5}))
            EXPECT_GT(recv(other.getSocket(), part, sizeof part, 0), 0);
    });
    const ServerWaitLimit limit(Milliseconds {20});
    const ServerWait wait; // This thread is busy with something else.
    // The filter has to appear and go again, or the test hangs here. Unread bytes afterwards show
    // that its removal did not wait for the reader to catch up.
    while (!other.hasFilter()) { }
    while (other.hasFilter()) { }
    int unread = 0;
    EXPECT_EQ(ioctl(other.getSocket(), FIONREAD, &unread), 0);
    EXPECT_GT(unread, 0);
}
