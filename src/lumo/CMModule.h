#pragma once

#include "ktlib/module/KTModule.h"

// The engine's module object. The state that the whole process shares is set up for the first client and released after
// the last one, and a later client starts afresh with the settings as they are then.
class CMModule final : public KTModule {
public:
    // Counts as a client for as long as it exists. Each Application and each main Report object has one.
    class Client {
    public:
        Client();
        Client(const Client&) = delete;
        Client& operator=(const Client&) = delete;
        ~Client();

    private:
        const std::uint32_t m_threadId;
    };

    ~CMModule() override;
    bool InitInstance() override;

private:
    void addClient(std::uint32_t threadId);
    void removeClient(std::uint32_t threadId);
    void onLastClient();

    std::mutex m_lifecycleLock; // guards the map, and is held while the shared state is set up or released
    std::map<std::uint32_t, std::size_t> m_clientsByThread;
};

CMModule& getModule(); // starts it on the first call
