#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>

// Just enough of HTTP for a browser on the same machine: GET requests for "/", answered one at a time.
class WebServer {
public:
    using Query = std::map<std::string, std::string>; // decoded
    using Handler = std::function<std::string(const Query&)>; // returns HTML; what it throws is shown as plain text

    explicit WebServer(std::uint16_t port); // 0: any free one
    WebServer(const WebServer&) = delete;
    WebServer& operator=(const WebServer&) = delete;
    ~WebServer();

    std::string getAddress() const { return "127.0.0.1:" + std::to_string(m_port); }
    [[noreturn]] void serve(const Handler&) const;

private:
    std::string answer(const std::string& request, const Handler&) const;

    int m_socket;
    std::uint16_t m_port = 0;
};
