/*
 * Serves a single page to browsers through a socket bound to the loopback address. The constructor
 * claims the port, and serve then runs one loop on one thread that gathers the bytes of each
 * connection until the blank line after the headers. The gathered text goes to answer, which
 * checks it, decodes the query and wraps what the handler returns. Each connection gets at most
 * one response and is then closed, and while a handler runs or a response is sent, the others
 * wait.
 */
#include "WebServer.h"

#include <algorithm>
#include <arpa/inet.h>
#include <charconv>
#include <poll.h>
#include <sstream>
#include <sys/socket.h>
#include <system_error>
#include <unistd.h>
#include <vector>

namespace {

constexpr std::size_t maxRequestSize = 64 * 1024;

// Undoes the encoding of query text: "a%20b+c" becomes "a b c". A percent sign without two
// hexadecimal digits after it, as in "5%" or "%zz", stays as it is.
std::string decode(const std::string& text)
{
    std::string result;
    for (const char *c = text.data(), *end = c + text.size(); c < end; ++c) {
        unsigned char byte = 0;
        if (*c == '%' && end - c > 2 && std::from_chars(c + 1, c + 3, byte, 16).ptr == c + 3) {
            result += static_cast<char>(byte);
            c += 2;
        } else {
            result += *c == '+' ? ' ' : *c;
        }
    }
    return result;
}

// Splits before decoding, so that an encoded "%26" or "%3D" ends up inside a value instead of
// separating. Pairs without "=" are dropped and the last of equal names wins: "a=1&b&a=2" gives
// only a = 2.
WebServer::Query parseQuery(const std::string& text)
{
    WebServer::Query query;
    std::istringstream pairs(text);
    for (std::string pair; std::getline(pairs, pair, '&');) {
        if (std::size_t sign = pair.find('='); sign != std::string::npos)
            query[decode(pair.substr(0, sign))] = decode(pair.substr(sign + 1));
    }
    return query;
}

std::string makeResponse(const std::string& status, const std::string& type, const std::string& body)
{
    return "HTTP/1.1 " + status + "\r\nContent-Type: text/" + type
        + "; charset=utf-8\r\nContent-Length: " + std::to_string(body.size())
        + "\r\nX-Content-Type-Options: nosniff\r\nCache-Control: no-store\r\nConnection: close\r\n\r\n" + body;
}

// One send may take only part of the bytes, so the rest is offered again until nothing is left or
// a call fails. MSG_NOSIGNAL turns a connection closed by the browser into such a failure instead
// of a signal that ends the process.
void sendAll(int connection, std::string_view bytes)
{
    // The limit holds for each send, not for the whole response. Without it, a browser that stops
    // reading would block serve for everyone.
    constexpr timeval patience {.tv_sec = 10, .tv_usec = 0};
    setsockopt(connection, SOL_SOCKET, SO_SNDTIMEO, &patience, sizeof patience);
    for (ssize_t count = 0; !bytes.empty() && (count = send(connection, bytes.data(), bytes.size(), MSG_NOSIGNAL)) > 0;)
        bytes.remove_prefix(static_cast<std::size_t>(count));
}

} // namespace

WebServer::WebServer(std::uint16_t port)
    : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    sockaddr_in address {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    int yes = 1;
    setsockopt(m_socket, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    // getsockname overwrites the address with the bound one, which is how port 0 becomes the real
    // number in m_port.
    if (bind(m_socket, generic, size) < 0 || listen(m_socket, SOMAXCONN) < 0
        || getsockname(m_socket, generic, &size) < 0) {
        // Built before close, which may change errno. The destructor does not run for a
        // constructor that throws, so the socket is closed here.
        std::system_error error(errno, std::generic_category(), "cannot listen on port " + std::to_string(port));
        close(m_socket);
        throw error;
    }
    m_port = ntohs(address.sin_port);
}

WebServer::~WebServer() { close(m_socket); }

std::string WebServer::answer(const std::string& request, const Handler& handler) const
{
    // A foreign site could have its own name resolved to this machine, and then read the report through the browser.
    std::string lowered = request;
    std::ranges::transform(lowered, lowered.begin(), [](unsigned char c) { return std::tolower(c); });
    // The line breaks on both sides make this match a whole header line, port included: on port
    // 8080, "localhost:80801" does not pass.
    auto hasHost = [&](const std::string& name) {
        return lowered.find("\r\nhost: " + name + ":" + std::to_string(m_port) + "\r\n") != std::string::npos;
    };
    if (!hasHost("127.0.0.1") && !hasHost("localhost"))
        return makeResponse("403 Forbidden", "plain", "Use http://" + getAddress() + "/\n");

    std::string method, target;
    // Read from the request as it came, since the lowered copy would change the values in the
    // query.
    std::istringstream(request) >> method >> target;
    if (method != "GET" || (target != "/" && !target.starts_with("/?")))
        return makeResponse("404 Not Found", "plain", "There is nothing here.\n");
    try {
        return makeResponse("200 OK", "html", handler(parseQuery(target == "/" ? "" : target.substr(2))));
    } catch (const std::exception& error) {
        return makeResponse("400 Bad Request", "plain", error.what());
    }
}

// Browsers open connections before they need them, so all are watched at once.
void WebServer::serve(const Handler& handler) const
{
    std::map<int, std::string> requests; // by connection
    for (;;) {
        std::vector<pollfd> watched {{m_socket, POLLIN, 0}};
        for (const auto& [connection, request] : requests)
            watched.push_back({connection, POLLIN, 0});
        poll(watched.data(), watched.size(), -1);

        for (const pollfd& ready : watched) {
            if (ready.revents == 0)
                continue;
            if (ready.fd == m_socket) {
                if (int connection = accept4(m_socket, nullptr, nullptr, SOCK_CLOEXEC); connection >= 0)
                    requests.emplace(connection, "");
                continue;
            }
            char buffer[4096];
            ssize_t count = recv(ready.fd, buffer, sizeof buffer, 0);
            // Headers may arrive in pieces, so the search below covers all text gathered so far. A
            // count of 0 means the other side has closed, and a negative one an error; both add
            // nothing and end the connection.
            std::string& request = requests[ready.fd].append(buffer, count > 0 ? static_cast<std::size_t>(count) : 0);
            bool isComplete = request.find("\r\n\r\n") != std::string::npos;
            if (isComplete)
                sendAll(ready.fd, answer(request, handler));
            if (isComplete || count <= 0 || request.size() > maxRequestSize) {
                close(ready.fd);
                requests.erase(ready.fd);
            }
        }
    }
}
