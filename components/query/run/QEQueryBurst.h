#pragma once

#include "query/Forward.h"
#include "query/base/QEObject.h"

// Stands around many small queries of one thread, such as those of the subreports on a page. From the second query on,
// a data file stays locked for reading in between, because locking and checking it takes longer than a small query.
// When the burst ends, nothing stays locked.
class QEQueryBurst {
public:
    QEQueryBurst();
    ~QEQueryBurst();
    QEQueryBurst(const QEQueryBurst&) = delete;
    QEQueryBurst& operator=(const QEQueryBurst&) = delete;

    // Is called before each query, with the session's mutex held. Without a burst on this thread it does nothing.
    static void add(QESession&);

private:
    std::vector<QERef<QESession>> m_sessions;
};

// Stands around look-ups that follow each other at once, such as those of a report's tables. A data file stays locked
// for reading between them, but not while another session is asked, which may be that of a slow server.
class QELookUps {
public:
    QELookUps();
    ~QELookUps();
    QELookUps(const QELookUps&) = delete;
    QELookUps& operator=(const QELookUps&) = delete;

    // These do nothing unless an object of this class exists on the calling thread.
    // Unlocks the file of another session than this one, which may be null. Call it before waiting for a user.
    static void leaveAllBut(const QESession*);
    static void enter(QESession&); // keeps the session's file locked; call it with the session's mutex locked

private:
    void leave();

    QELookUps* const m_outer;
    QERef<QESession> m_session; // whose file is locked
};
