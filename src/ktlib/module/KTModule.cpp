/*
 * Holds the process's one module and each thread's own state. The first module to call
 * InitInstance is registered, and a module's destructor withdraws only its own registration.
 */
#include "ktlib/module/KTModule.h"

#include "platform/locale/Locale.h"

static std::atomic<KTModule*> theModule;
static thread_local std::unique_ptr<KTThreadState> threadState;

KTThreadState::KTThreadState()
    : m_threadId(plat::currentThreadId())
{
}

KTThreadState* KtGetThreadState() { return threadState.get(); }

KTModule* GetModule() { return theModule; }

KTModule::~KTModule()
{
    KTModule* self = this;
    theModule.compare_exchange_strong(self, nullptr);
}

bool KTModule::InitInstance()
{
    KTModule* none = nullptr;
    // On failure, none receives the registered module. Repeating the call on the same module
    // therefore succeeds, while a second module is refused.
    return theModule.compare_exchange_strong(none, this) || none == this;
}

void KTModule::ExitInstance()
{
    // This frees the calling thread's state only; other threads have to free theirs.
    uninitThreadState();
    theModule = nullptr;
}

void KTModule::releaseSharedState()
{
    plat::reloadLocales();
    m_isThreadSafe = false;
}

bool KTModule::initThreadState(std::unique_ptr<KTThreadState> state)
{
    if (!threadState)
        threadState = state ? std::move(state) : std::make_unique<KTThreadState>();
    return true;
}

void KTModule::uninitThreadState() { threadState.reset(); }
