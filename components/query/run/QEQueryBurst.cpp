#include "query/run/QEQueryBurst.h"

#include "query/QESession.h"

#include <thread>

static thread_local QEQueryBurst* outermostBurst = nullptr;

QEQueryBurst::QEQueryBurst()
{
    if (!outermostBurst)
        outermostBurst = this;
}

QEQueryBurst::~QEQueryBurst()
{
    if (outermostBurst != this)
        return;
    outermostBurst = nullptr;
    for (const QERef<QESession>& session : m_sessions) {
        // The thread that watches the session may hold the mutex for a moment. If another thread's query holds it, the
        // file is locked anyway, and the watching thread unlocks it later.
        constexpr int mostTries = 50;
        std::unique_lock lock(session->getMutex(), std::try_to_lock);
        for (int tries = 0; !lock && tries < mostTries; ++tries) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            (void)lock.try_lock();
        }
        if (lock)
            session->endReading();
    }
}

void QEQueryBurst::add(QESession& session)
{
    if (!outermostBurst)
        return;
    auto& sessions = outermostBurst->m_sessions;
    std::erase_if(
        sessions, [](const QERef<QESession>& each) { return each->hasGone(); }); // as after each write to its file
    if (std::ranges::find(sessions, &session, &QERef<QESession>::get) == sessions.end())
        sessions.emplace_back(&session);
    else
        session.keepReading();
}

// --- Look-ups

static thread_local QELookUps* currentLookUps = nullptr;

QELookUps::QELookUps()
    : m_outer(std::exchange(currentLookUps, this))
{
}

QELookUps::~QELookUps()
{
    currentLookUps = m_outer;
    leave();
}

void QELookUps::leave()
{
    if (const QERef<QESession> session = std::exchange(m_session, {})) {
        const std::scoped_lock lock(session->getMutex());
        session->endReading();
    }
}

void QELookUps::leaveAllBut(const QESession* session)
{
    if (currentLookUps && currentLookUps->m_session.get() != session)
        currentLookUps->leave();
}

void QELookUps::enter(QESession& session)
{
    if (!currentLookUps || currentLookUps->m_session.get() == &session)
        return;
    currentLookUps->leave();
    session.holdReading();
    currentLookUps->m_session = QERef<QESession>(&session);
}
