#pragma once

#include <thread>
#include <vector>

// Passes connections on to a server on this machine. Each piece of the server's answers is a point of
// Seam::databaseRead, at which a fault cuts all connections.
class Relay {
public:
    explicit Relay(int serverPort);
    ~Relay();

    int getPort() const { return m_port; }

private:
    struct Link {
        int client;
        int server;
    };

    void run();
    void acceptClient();
    void cutAll();

    int m_serverPort;
    int m_port = 0;
    int m_listener;
    std::vector<Link> m_links; // used by the thread alone
    std::thread m_thread;
};
