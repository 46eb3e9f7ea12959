#pragma once

namespace plat {

// A TCP connection of this process.
struct Connection {
    int socket = -1;
    std::uint64_t id = 0; // no other connection ever has it, also if it uses the same descriptor later
    std::uint16_t port = 0; // on this side
    std::uint64_t receivedBytes = 0; // in all
    std::uint64_t unreadBytes = 0; // of these
};

std::vector<Connection> listConnections();

// While it exists, the connection receives no data. The other side sends them again afterwards.
class ConnectionHold {
public:
    explicit ConnectionHold(const Connection&);
    ConnectionHold(const ConnectionHold&) = delete;
    ConnectionHold& operator=(const ConnectionHold&) = delete;
    ~ConnectionHold();

    bool isHeld() const { return m_isHeld; }
    std::uint64_t countUnreadBytes() const; // which were received before

private:
    int m_socket; // a copy, through which the same connection is released if its descriptor is closed meanwhile
    bool m_isHeld = false;
};

} // namespace plat
