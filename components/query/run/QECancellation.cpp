#include "query/run/QECancellation.h"

#include "query/run/QERun.h"

void QECancellation::request()
{
    m_isRequested = true;
    const std::scoped_lock lock(m_runsMutex);
    for (QERun* run : m_runs)
        run->interrupt();
}

void QECancellation::add(QERun& run)
{
    const std::scoped_lock lock(m_runsMutex);
    m_runs.push_back(&run);
}

void QECancellation::remove(QERun& run)
{
    const std::scoped_lock lock(m_runsMutex);
    std::erase(m_runs, &run);
}
