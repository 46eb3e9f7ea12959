#pragma once

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

// Passes connections on to a server on this machine.
class Relay {
public:
    // What the relay does with a packet from the server: pass it on, close all connections, or forward nothing more.
    enum class Fate { pass, cut, silence };
    static Fate findFault(); // Each piece is a point of Seam::databaseRead, at which a fault cuts.

    explicit Relay(int serverPort, std::function<Fate()> atPiece = findFault);
    ~Relay();

    int getPort() const { return m_port; }
    // Stops forwarding the server's replies, and accepts no new client until endSilence is called.
    void beginSilence() { m_isSilent = true; }
    bool isAskedInVain() const { return m_isAskedInVain; } // a client waits for an answer
    bool hasNewClient() const; // that waits for the end of the silence
    void endSilence() { m_isSilent = false; } // The connections that it had are lost.

private:
    struct Link {
        int client;
        int server;
    };

    void run();
    void acceptClient();
    void cutAll();

    std::function<Fate()> m_atPiece;
    std::atomic<bool> m_isSilent = false;
    std::atomic<bool> m_isAskedInVain = false;
    int m_serverPort;
    int m_port = 0;
    int m_listener;
    std::vector<Link> m_links; // used by the thread alone
    std::thread m_thread;
};
