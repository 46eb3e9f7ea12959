#include "platform/threads/ServerWait.h"

#include <csignal>
#include <functional>
#include <gtest/gtest.h>
#include <optional>
#include <poll.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using namespace plat;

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
    const bool isOpen = write(ends[0], "x", 1) == 1;
    close(ends[0]);
    close(ends[1]);
    return isOpen;
}

TEST(ServerWaitLimit, endsMarkedWaitsAndNoOthers)
{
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
