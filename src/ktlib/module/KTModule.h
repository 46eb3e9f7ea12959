#pragma once

#include "platform/threads/TaskQueue.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>

// What a module keeps for a thread. Deleting it deletes what hangs on it, on that same thread.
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

// The calling thread's state, or none.
KTThreadState* KtGetThreadState();

// The engine's one module object; the engine derives its own. What begins with the first client and ends with the last
// one begins again with the next.
class KTModule {
public:
    KTModule() = default;
    KTModule(const KTModule&) = delete;
    KTModule& operator=(const KTModule&) = delete;
    virtual ~KTModule();

    virtual bool InitInstance(); // makes this the module that GetModule answers
    virtual void ExitInstance();

    // In thread-safe mode many threads use the engine: locks lock, and libraries get threads of their own. The first
    // client that asks for it turns it on; it goes off only after the last one has gone.
    bool inThreadSafeMode() const { return m_isThreadSafe; }
    void setThreadSafeMode(bool on) { m_isThreadSafe = on; }

    // After the last client has gone: ends thread-safe mode, unloads the engines that were found apart from ours, and
    // forgets what was read of the user's locale.
    void releaseSharedState();

    // Gives the calling thread its state: the one given, else a new one of the module's kind. A thread that has one
    // keeps it. Worker threads do this at their start, and the opposite at their end, also when they fail.
    virtual bool initThreadState(std::unique_ptr<KTThreadState> state = nullptr);
    void uninitThreadState();

    // A silent module shows no alerts. They go to the log and answer for themselves.
    bool isSilent() const { return m_isSilent; }
    void SetSilent(bool silent) { m_isSilent = silent; }

    // Handles one waiting event of the calling thread; false when there was none.
    bool pumpOneMessage() { return plat::pumpOne(); }
    void pumpWaitingMessages() { plat::pumpAll(); }

    // Every request to the thread of a library goes through here, on that thread.
    virtual void runServerRequest(const std::function<void()>& request) { request(); }

private:
    std::atomic<bool> m_isThreadSafe = false;
    std::atomic<bool> m_isSilent = false;
};

// The module, or none before its start and after its end.
KTModule* GetModule();

// Waits for an event, or the end of a thread, while the calling thread's events go on being handled. False when the
// time is over.
inline bool WaitWithMessageLoop(plat::Event& event, plat::Milliseconds timeout = plat::forever)
{
    return plat::waitDispatching(event, timeout);
}
