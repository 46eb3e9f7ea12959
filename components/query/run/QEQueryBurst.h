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
