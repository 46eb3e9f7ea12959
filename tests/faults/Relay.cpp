/*
 * Copies bytes both ways between clients and a server on the loopback interface, and lets a
 * callback decide what happens to each piece of an answer. The constructor opens the listening
 * socket and then starts one thread, which polls that socket and both ends of each link. Callers
 * steer the thread through atomic flags, and the destructor ends it by shutting the listening
 * socket down.
 */
#include "faults/Relay.h"

#include "faults/Fault.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <unistd.h>

static sockaddr_in loopbackAddress(int port)
{
    return {.sin_family = AF_INET,
        .sin_port = htons(static_cast<std::uint16_t>(port)),
        .sin_addr = {htonl(INADDR_LOOPBACK)}};
}

// Returns false when either side has closed the connection.
static bool passOn(int from, int to)
{
    // An answer of 1200 bytes takes at least three pieces, and so at least three calls of
    // `m_atPiece`.
    char piece[512];
    const ssize_t length = recv(from, piece, sizeof piece, 0);
    return length > 0 && send(to, piece, static_cast<std::size_t>(length), MSG_NOSIGNAL) == length;
}

Relay::Fate Relay::findFault() { return Fault::strikes(Seam::databaseRead) ? Fate::cut : Fate::pass; }

Relay::Relay(int serverPort, std::function<Fate()> atPiece)
    : m_atPiece(std::move(atPiece))
    , m_serverPort(serverPort)
    , m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    sockaddr_in address = loopbackAddress(0);
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(m_listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(listen(m_listener, SOMAXCONN), 0);
    EXPECT_EQ(getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
    m_port = ntohs(address.sin_port);
    m_thread = std::thread(&Relay::run, this);
}

Relay::~Relay()
{
    // Comes first, or the thread could stay in the loop of the silence and never see the shutdown.
    m_isSilent = false;
    shutdown(m_listener, SHUT_RDWR); // ends the thread
    m_thread.join();
    close(m_listener);
}

bool Relay::hasNewClient() const
{
    pollfd listener {.fd = m_listener, .events = POLLIN, .revents = 0};
    return poll(&listener, 1, 0) > 0;
}

void Relay::run()
{
    while (true) {
        while (m_isSilent) { // The system accepts connections meanwhile.
            // beginSilence doesn't wake the thread from its poll, so this is reached after a
            // socket has stirred, for example when a client's question has been passed on.
            m_isAskedInVain = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            if (!m_isSilent)
                cutAll();
        }
        m_isAskedInVain = false;
        std::vector<pollfd> sockets {{m_listener, POLLIN}};
        for (const Link& link : m_links)
            sockets.insert(sockets.end(), {{link.client, POLLIN}, {link.server, POLLIN}});
        poll(sockets.data(), sockets.size(), -1);
        if (sockets[0].revents & POLLHUP)
            return cutAll();

        // Goes backwards, so that an erased link doesn't shift those still to come. Link 1 has
        // entries 3 and 4 of `sockets`, after the listener and link 0.
        for (std::size_t i = m_links.size(); i-- > 0;) {
            const auto [client, server] = m_links[i];
            const bool isAsked = sockets[2 * i + 1].revents != 0;
            const bool isAnswered = sockets[2 * i + 2].revents != 0;
            const Fate fate = isAnswered ? m_atPiece() : Fate::pass;
            if (fate == Fate::cut)
                cutAll();
            if (fate == Fate::silence)
                m_isSilent = true;
            // A cut has emptied the list, and a silence leaves the piece unread, so the loop can't
            // go on.
            if (fate != Fate::pass)
                break;
            if ((isAsked && !passOn(client, server)) || (isAnswered && !passOn(server, client))) {
                close(client);
                close(server);
                m_links.erase(m_links.begin() + static_cast<std::ptrdiff_t>(i));
            }
        }
        if (sockets[0].revents & POLLIN)
            acceptClient();
    }
}

void Relay::acceptClient()
{
    const Link link {
        accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC), socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    const sockaddr_in address = loopbackAddress(m_serverPort);
    EXPECT_EQ(connect(link.server, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    const int isOn = 1;
    for (int end : {link.client, link.server})
        setsockopt(end, IPPROTO_TCP, TCP_NODELAY, &isOn, sizeof isOn);
    m_links.push_back(link);
}

void Relay::cutAll()
{
    for (const Link& link : std::exchange(m_links, {})) {
        close(link.client);
        close(link.server);
    }
}
