#pragma once

#include "platform/threads/Event.h"

#include <cstdint>
#include <thread>
#include <vector>

namespace plat {

// Stands around a call of a library that waits for a server, without an end if that stays silent.
class ServerWait {
public:
    ServerWait();
    ~ServerWait();
    ServerWait(const ServerWait&) = delete;
    ServerWait& operator=(const ServerWait&) = delete;
};

// From `patience` on until it is destroyed, it shuts the connections for whose servers these threads wait. Their calls
// then fail.
class ServerWaitLimit {
public:
    ServerWaitLimit(std::vector<std::uint32_t> threadIds, Milliseconds patience);

private:
    std::jthread m_watch;
};

} // namespace plat
