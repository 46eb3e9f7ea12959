#pragma once

#include "platform/threads/TaskQueue.h"

// The module's data for one thread. It is destroyed on that thread, together with everything it owns.
class KTThreadState {
public:
    KTThreadState();
    KTThreadState(const KTThreadState&) = delete;
    KTThreadState& operator=(const KTThreadState&) = delete;
    virtual ~KTThreadState() = default;

    std::uint32_t getThreadId() const { return m_threadId; }

private:
    const std::uint32_t m_threadId;
};

// Returns the calling thread's state, or null.
KTThreadState* KtGetThreadState();

// The single object that represents the module; the engine derives its own class from it. State that is set up for the
// first client and released after the last one is set up again for the next client.
class KTModule {
public:
    KTModule() = default;
    KTModule(const KTModule&) = delete;
    KTModule& operator=(const KTModule&) = delete;
    virtual ~KTModule();

    virtual bool InitInstance(); // makes this the module that GetModule returns
    virtual void ExitInstance();

    // In thread-safe mode several threads may use the engine: locks are active, and loaded libraries get their own
    // threads. The first client that requests the mode enables it, and it stays enabled until the last client is
    // released.
    bool inThreadSafeMode() const { return m_isThreadSafe; }
    void setThreadSafeMode(bool on) { m_isThreadSafe = on; }

    // Call this after the last client is released. It leaves thread-safe mode, unloads the optional engines, and
    // discards the cached data of the user's locale.
    void releaseSharedState();

    // Gives the calling thread the state passed in, or else a new one of the module's kind. A thread that already has a
    // state keeps it. Worker threads call this when they start, and uninitThreadState when they end, even on failure.
    virtual bool initThreadState(std::unique_ptr<KTThreadState> state = nullptr);
    void uninitThreadState();

    // A silent module shows no alerts. They are logged, and return their unattended answers.
    bool isSilent() const { return m_isSilent; }
    void SetSilent(bool silent) { m_isSilent = silent; }

    // Every request to a library's own thread is run through this function, on that thread.
    virtual void runServerRequest(const std::function<void()>& request) { request(); }

private:
    std::atomic<bool> m_isThreadSafe = false;
    std::atomic<bool> m_isSilent = false;
};

// Returns the module, or null before InitInstance and after ExitInstance.
KTModule* GetModule();

// Waits for an event or for the end of a thread, and handles the calling thread's events meanwhile. Returns false on
// timeout.
inline bool WaitWithMessageLoop(plat::Event& event, plat::Milliseconds timeout = plat::forever)
{
    return plat::waitDispatching(event, timeout);
}
