#pragma once

#include "ktlib/module/KTDLL.h"
#include "platform/threads/ServerThread.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

// One operation for a library's own thread. Arguments and result are widened to machine words.
struct KTServerThreadMessage {
    std::uint32_t number; // 0 loads and 1 unloads the library; derived classes own the others
    std::span<const std::uintptr_t> arguments = {};
    std::uintptr_t result = 0;
    std::int32_t resultType = -1; // what kind of result it is, where the caller wants to know
};

// In thread-safe mode each library gets a thread of its own on first use and keeps it for its life. All its calls run
// there, in the order of their arrival; whoever waits for one goes on handling the events of its own thread, so the
// library may call back.
class KTThreadSafeDLL : public KTDLL {
public:
    using KTDLL::KTDLL;
    ~KTThreadSafeDLL() override;

    KTCode loadDLL() override;
    void unloadDLL() override;

    bool IsInServerThread() const;
    // Whether a call belongs on the library's thread. `startThread` says that the call needs the library, so that a
    // missing thread is started. A library that may be called on any thread answers false.
    virtual bool needMarshaling(bool startThread);
    // Runs the operation on the library's thread and answers whether it was known. Errors recorded there are handed to
    // the calling thread, as if it had run here.
    bool SendServerThreadMessage(KTServerThreadMessage&);

protected:
    // Derived classes ask this one first.
    virtual bool onServerThreadMsg(KTServerThreadMessage&);

private:
    plat::ServerThread* getThread() const;

    mutable std::mutex m_threadLock; // guards the pointer, which stays as it is once it is set
    std::unique_ptr<plat::ServerThread> m_thread;
};
