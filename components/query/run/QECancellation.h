#pragma once

#include "query/base/QEObject.h"

class QERun;

// Stops the runs that were started with it, from any thread. While a request is pending, each of their database calls
// returns qe::cancelled. A run that was idle from the request until it is cleared can go on.
class QECancellation final : public QEObject {
public:
    void request(); // returns when the running statements have stopped
    void clear() { m_isRequested = false; }
    bool isRequested() const { return m_isRequested; }

private:
    friend class QERun;
    void add(QERun&);
    void remove(QERun&);

    std::atomic<bool> m_isRequested = false;
    std::mutex m_runsMutex;
    std::vector<QERun*> m_runs;
};
