#pragma once

#include "ktlib/module/KTDLL.h"
#include "platform/threads/ServerThread.h"

// One operation for a library's own thread. Arguments and result are widened to machine words.
struct KTServerThreadMessage {
    std::uint32_t number; // 0 loads and 1 unloads the library; derived classes define the others
    std::span<const std::uintptr_t> arguments = {};
    std::uintptr_t result = 0;
    std::int32_t resultType = -1; // the kind of result, for callers that need to know it
};

// A library that, in thread-safe mode, gets its own thread on first use and keeps it until it is destroyed. All calls
// run on that thread in order of arrival. A caller keeps handling its own thread's events while it waits, so the
// library may call back.
class KTThreadSafeDLL : public KTDLL {
public:
    using KTDLL::KTDLL;
    ~KTThreadSafeDLL() override;

    KTCode loadDLL() override;
    void unloadDLL() override;

    bool IsInServerThread() const;
    // Returns whether a call must be sent to the library's thread. If `startThread` is true, the call needs the library
    // and the thread is started if necessary. A library that may be called on any thread returns false.
    virtual bool needMarshaling(bool startThread);
    // Runs the operation on the library's thread and returns whether it was recognised. Errors recorded there are moved
    // to the calling thread's error chain.
    bool SendServerThreadMessage(KTServerThreadMessage&);

protected:
    // Overrides call this implementation first.
    virtual bool onServerThreadMsg(KTServerThreadMessage&);

private:
    plat::ServerThread* getThread() const;

    mutable std::mutex m_threadLock; // guards the pointer, which never changes once it is set
    std::unique_ptr<plat::ServerThread> m_thread;
};
