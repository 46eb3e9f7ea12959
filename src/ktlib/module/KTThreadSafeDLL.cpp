/*
 * Runs a library's operations on a thread of its own, or directly on the caller's thread while the
 * library has none. SendServerThreadMessage passes a message across, onServerThreadMsg carries it
 * out there and fills in the result, and the caller then takes over the errors. Loading and
 * unloading travel the same way as messages, but go straight to the base class when they are
 * already on the library's thread.
 */
#include "ktlib/module/KTThreadSafeDLL.h"

#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/module/KTModule.h"
#include "messages/ktlib.h"
#include "platform/com/Object.h"
#include "platform/threads/ServerWait.h"

namespace {

constexpr std::uint32_t loadLibrary = 0;
constexpr std::uint32_t unloadLibrary = 1;

// Removes this thread's error chains that are newer than the given one, and returns them, newest first.
std::vector<KTErrorChain> takeErrorsSince(const std::shared_ptr<const KTErrorInfo>& known)
{
    std::vector<KTErrorChain> taken;
    for (;;) {
        KTErrorChain chain = GetKTErrorChain();
        if (chain.isEmpty() || chain.getNewest() == known)
            return taken;
        taken.push_back(std::move(chain));
        // Uncovers the next older chain for the following round.
        KTRIgnoreError();
    }
}

void beginThread()
{
    // The apartment is entered before the thread's state is created and left after it is
    // destroyed, so whatever the state owns lives entirely within it.
    plat::enterApartment();
    if (KTModule* module = GetModule())
        module->initThreadState();
}

void endThread()
{
    if (KTModule* module = GetModule())
        module->uninitThreadState();
    plat::leaveApartment();
}

} // namespace

// The library has to be unloaded here, while m_thread still exists to receive the message; members
// are destroyed right after this body.
KTThreadSafeDLL::~KTThreadSafeDLL() { KTThreadSafeDLL::unloadDLL(); }

KTCode KTThreadSafeDLL::loadDLL()
{
    if (IsInServerThread() || !needMarshaling(true))
        return KTDLL::loadDLL();
    KTServerThreadMessage message {loadLibrary};
    if (!SendServerThreadMessage(message))
        return KTRStoreError(codes::pluginStartFailed, {}, getModuleName());
    // The code crossed over widened to a machine word, so it is narrowed to 32 bits again.
    return KTCode(static_cast<std::uint32_t>(message.result));
}

void KTThreadSafeDLL::unloadDLL()
{
    // Passing false keeps an unload from starting a thread that would have nothing to do.
    if (IsInServerThread() || !needMarshaling(false)) {
        KTDLL::unloadDLL();
        return;
    }
    KTDoIfPossible([this] { // Destructors call this.
        KTServerThreadMessage message {unloadLibrary};
        SendServerThreadMessage(message);
    });
}

plat::ServerThread* KTThreadSafeDLL::getThread() const
{
    const std::lock_guard lock(m_threadLock);
    return m_thread.get();
}

bool KTThreadSafeDLL::IsInServerThread() const
{
    const plat::ServerThread* thread = getThread();
    return thread && thread->isCurrent();
}

bool KTThreadSafeDLL::needMarshaling(bool startThread)
{
    KTModule* module = GetModule();
    const std::lock_guard lock(m_threadLock);
    // The mode matters only for starting the thread. Once it exists, calls keep going to it even
    // if thread-safe mode has ended.
    if (!m_thread && startThread && module && module->inThreadSafeMode())
        m_thread = plat::ServerThread::start(beginThread, endThread);
    return m_thread != nullptr;
}

bool KTThreadSafeDLL::SendServerThreadMessage(KTServerThreadMessage& message)
{
    plat::ServerThread* thread = getThread();
    if (!thread)
        return onServerThreadMsg(message);

    bool isKnown = false;
    std::vector<KTErrorChain> errors;
    auto request = [&] {
        // Marks where the request's own errors begin, so that errors already on this thread, such
        // as those of an outer request that is waiting, stay there.
        auto known = GetKTErrorChain().getNewest();
        isKnown = onServerThreadMsg(message);
        errors = takeErrorsSince(known);
    };
    // The capture is evaluated on the calling thread, whereas getOwner() inside the body runs on
    // the library's thread. The guard puts that thread's previous owner back afterwards.
    thread->call([&, caller = plat::ServerWait::getOwner()] {
        // It may come while the thread waits within the request of another caller.
        const KTAtEnd end([outer = plat::ServerWait::getOwner()] { plat::ServerWait::workFor(outer); });
        plat::ServerWait::workFor(caller);
        if (KTModule* module = GetModule())
            module->runServerRequest(request);
        else
            request();
    });
    // The chains were taken newest first, so they are set in reverse. Taken as C, B, A, they are
    // set as A, B, C, and C is the newest again.
    for (auto error = errors.rbegin(); error != errors.rend(); ++error)
        SetKTErrorChain(*error);
    return isKnown;
}

bool KTThreadSafeDLL::onServerThreadMsg(KTServerThreadMessage& message)
{
    switch (message.number) {
    case loadLibrary:
        // The qualified call skips the override, because the choice of thread has already been
        // made.
        message.result = KTDLL::loadDLL().value();
        return true;
    case unloadLibrary:
        KTDLL::unloadDLL();
        return true;
    }
    // Tells an override that the number is left for it to handle.
    return false;
}
