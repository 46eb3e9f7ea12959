/*
 * Fetches pictures from a small local HTTP server and from files, and compares the bytes or the
 * error code with what is expected. The server runs on a thread of its own and answers most paths
 * with the path itself, which shows how the address was escaped on its way. A few paths lead to
 * redirects, errors or too much data.
 */
#include "main/PictureFetch.h"

#include "main/ScratchSettings.h"
#include "messages/host.h"
#include "messages/ktlib.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

// An HTTP server on the loopback address. Apart from a few special paths, it responds with the path it was asked for.
class EchoServer {
public:
    EchoServer()
    {
        // Keeps a proxy set in the environment from taking the requests meant for this server.
        setenv("no_proxy", "127.0.0.1", 1);
        // The port is left at zero, so the system picks a free one; getsockname then tells which,
        // for url.
        sockaddr_in address {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(m_socket, reinterpret_cast<sockaddr*>(&address), size), 0);
        getsockname(m_socket, reinterpret_cast<sockaddr*>(&address), &size);
        listen(m_socket, 1);
        url = KTString::fromUtf8("http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)));
        m_thread = std::thread([this] {
            for (int client; (client = accept(m_socket, nullptr, nullptr)) >= 0; close(client))
                respond(client);
        });
    }
    ~EchoServer()
    {
        // Shutting the socket down makes the waiting accept fail, which ends the thread's loop.
        // Closing it only after the join keeps the thread from using a descriptor that is already
        // gone.
        shutdown(m_socket, SHUT_RDWR);
        m_thread.join();
        close(m_socket);
    }

    KTString url;

private:
    static void respond(int client)
    {
        char request[4096] = {};
        recv(client, request, sizeof request - 1, 0);
        // Skips "GET " and takes everything up to the next space.
        const std::string path(request + 4, std::strchr(request + 4, ' '));
        // No length is sent: with HTTP/1.0 the body ends when the accepting loop closes the
        // connection.
        const std::string response = "HTTP/1.0 "
            + (path == "/missing"       ? "404 Not Found\r\n\r\nsorry"
                    : path == "/moved"  ? "302 Found\r\nLocation: /there\r\n\r\n"
                    : path == "/escape" ? "302 Found\r\nLocation: file:///etc/passwd\r\n\r\n"
                    : path == "/huge"   ? "200 OK\r\n\r\n" + std::string(2 << 20, 'x')
                                        : "200 OK\r\n\r\n" + path);
        send(client, response.data(), response.size(), MSG_NOSIGNAL);
    }

    int m_socket = socket(AF_INET, SOCK_STREAM, 0);
    std::thread m_thread;
};

// Gives the error code as digits on failure and the bytes as text otherwise, so one table of
// strings can hold both outcomes.
static std::string fetch(const KTString& location)
{
    auto bytes = fetchPicture(location, nullptr);
    return bytes.failed() ? std::to_string(bytes.code().value())
                          : std::string(reinterpret_cast<const char*>(bytes->data()), bytes->size());
}

static std::string textOf(KTCode code) { return std::to_string(code.value()); }

TEST(PictureFetch, urls)
{
    // The limit is one megabyte, and "/huge" sends 2 << 20 bytes, twice that.
    ScratchSettings settings("[FormatOptions]\nMaxPictureMegabytes = 1\n");
    EchoServer server;
    // Spaces and non-ASCII letters are escaped and escapes already present are kept, so %3F does
    // not become %253F. A lone % becomes %25. A redirect may lead to another path but not to a
    // file.
    const std::pair<const char16_t*, std::string> cases[] = {
        {u"/a b/ü.png", "/a%20b/%C3%BC.png"},
        {u"/a%3Fb+c?x=1%262&y=a+b c&z=100%", "/a%3Fb+c?x=1%262&y=a+b%20c&z=100%25"},
        {u"/moved", "/there"},
        {u"/missing", textOf(codes::curlNetworkError)},
        {u"/escape", textOf(codes::curlBadUrl)},
        {u"/huge", textOf(codes::memoryFull)},
    };
    for (const auto& [path, expected] : cases)
        EXPECT_EQ(fetch(server.url + path), expected);
    EXPECT_EQ(fetch(u"file:///etc/passwd"), textOf(codes::curlBadUrl));
}

TEST(PictureFetch, files)
{
    ScratchFolder folder;
    ASSERT_FALSE(plat::replaceFile(folder / u"logo", "bytes").failed());
    ASSERT_FALSE(plat::replaceFile(folder / u"empty", "").failed());
    // Opening a pipe that nobody writes to would block, so it has to be refused without waiting
    // for data.
    ASSERT_EQ(mkfifo(plat::toUtf8(folder / u"pipe").c_str(), 0600), 0);

    EXPECT_EQ(fetch(folder / u"logo"), "bytes");
    EXPECT_EQ(fetch(folder / u"empty"), textOf(codes::invalidFileHandle));
    EXPECT_EQ(fetch(folder / u"pipe"), textOf(codes::invalidFileHandle));
    EXPECT_EQ(fetch(folder / u"other"), textOf(codes::fileNotFound));
    EXPECT_EQ(fetch(u"logo"), textOf(codes::notSupported)); // There is no report to start from.
}
