#include "platform/system/ServerLogon.h"

#include "platform/system/Crypto.h"
#include "platform/threads/Event.h"

#include <thread>
#include <unistd.h>

namespace plat {

static std::atomic<int> logonsUnderWay = 0;
static std::atomic<std::uint32_t> endingThread = 0;

ServerLogon::ServerLogon()
{
    getCrypto(); // first, since a driver would have exit() end that library, too
    ++logonsUnderWay;
    if (endingThread == 0 || endingThread == currentThreadId())
        return;
    --logonsUnderWay;
    for (;;) // until the process has ended
        pause();
}

ServerLogon::~ServerLogon() { --logonsUnderWay; }

// Runs after the host's exit handlers and static objects, which may still log on or wait for threads that do, and
// before the destructors of libraries that were loaded later, such as Kerberos. It takes no lock, since another thread
// may have held that when a process was forked.
[[gnu::destructor]] static void finishLogons()
{
    endingThread = currentThreadId();
    const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(1); // A server may be silent.
    while (logonsUnderWay > 0 && std::chrono::steady_clock::now() < latest)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

} // namespace plat
