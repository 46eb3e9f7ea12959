#include "query/run/QEQueryBurst.h"

#include "query/QESession.h"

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
        // If another thread is using the session, its query holds the lock anyway, and the session's watch ends it.
        if (const std::unique_lock lock(session->getMutex(), std::try_to_lock); lock)
            session->endReading();
    }
}

void QEQueryBurst::add(QESession& session)
{
    if (!outermostBurst)
        return;
    auto& sessions = outermostBurst->m_sessions;
    if (std::ranges::find(sessions, &session, &QERef<QESession>::get) == sessions.end())
        sessions.emplace_back(&session);
    else
        session.keepReading();
}
