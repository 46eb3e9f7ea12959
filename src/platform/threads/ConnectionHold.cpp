#include "platform/threads/ConnectionHold.h"

#include "platform/files/Folder.h"

#include <fcntl.h>
#include <linux/filter.h>
#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace plat {

// Returns 0 for what isn't a socket.
static std::uint64_t readSocketId(int socket)
{
    std::uint64_t id = 0;
    socklen_t size = sizeof id;
    return getsockopt(socket, SOL_SOCKET, SO_COOKIE, &id, &size) == 0 ? id : 0;
}

static std::uint64_t countUnread(int socket)
{
    int count = 0;
    ioctl(socket, FIONREAD, &count);
    return static_cast<std::uint64_t>(count);
}

static std::uint16_t readPort(int socket)
{
    sockaddr_in6 address {}; // which has the port where that of a shorter address is
    socklen_t size = sizeof address;
    return getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) == 0 ? ntohs(address.sin6_port) : 0;
}

std::vector<Connection> listConnections()
{
    std::vector<Connection> connections;
    std::vector<std::string> names;
    (void)listFolder("/proc/thread-self/fd", names); // The next call may succeed.
    for (const std::string& name : names) {
        const int socket = std::atoi(name.c_str());
        tcp_info info {};
        socklen_t size = sizeof info;
        if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) == 0)
            connections.push_back({.socket = socket,
                .id = readSocketId(socket),
                .port = readPort(socket),
                .receivedBytes = info.tcpi_bytes_received,
                .unreadBytes = countUnread(socket)});
    }
    return connections;
}

static bool hasFilter(int socket)
{
    socklen_t size = 0;
    return getsockopt(socket, SOL_SOCKET, SO_GET_FILTER, nullptr, &size) != 0 || size > 0;
}

// Acknowledgements and resets pass, so that the connection can send meanwhile, and notices its end.
static bool dropData(int socket)
{
    constexpr std::uint32_t headerSizePlace = 12; // in its upper four bits, as a number of words
    sock_filter program[] = {
        BPF_STMT(BPF_LD | BPF_B | BPF_ABS, headerSizePlace),
        BPF_STMT(BPF_ALU | BPF_AND | BPF_K, 0xF0),
        BPF_STMT(BPF_ALU | BPF_RSH | BPF_K, 2),
        BPF_STMT(BPF_MISC | BPF_TAX, 0),
        BPF_STMT(BPF_LD | BPF_W | BPF_LEN, 0),
        BPF_JUMP(BPF_JMP | BPF_JGT | BPF_X, 0, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, 0),
        BPF_STMT(BPF_RET | BPF_K, UINT32_MAX),
    };
    const sock_fprog filter {.len = std::size(program), .filter = program};
    return setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &filter, sizeof filter) == 0;
}

// Only sockets are copied: closing the copy of a file would release the locks that the process has on it.
ConnectionHold::ConnectionHold(const Connection& connection)
    : m_socket(readSocketId(connection.socket) == connection.id ? fcntl(connection.socket, F_DUPFD_CLOEXEC, 0) : -1)
    , m_isHeld(readSocketId(m_socket) == connection.id && !hasFilter(m_socket) && dropData(m_socket))
{
}

ConnectionHold::~ConnectionHold()
{
    constexpr int unused = 0; // but required
    if (m_isHeld)
        setsockopt(m_socket, SOL_SOCKET, SO_DETACH_FILTER, &unused, sizeof unused);
    if (m_socket >= 0)
        close(m_socket);
}

std::uint64_t ConnectionHold::countUnreadBytes() const { return countUnread(m_socket); }

} // namespace plat
