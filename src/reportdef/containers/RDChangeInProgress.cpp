/*
 * Keeps a stack of marks for each thread, linked through the objects themselves. Marks must end in
 * reverse order, on the thread that made them.
 */
#include "reportdef/containers/RDChangeInProgress.h"

#include "reportdef/containers/document/RDReportDocument.h"

static thread_local const RDChangeInProgress* innermostChange = nullptr;

RDChangeInProgress::RDChangeInProgress(const RDReportDocument& document)
    : m_mainReport(document.getMainReport())
    , m_outer(std::exchange(innermostChange, this))
{
}

RDChangeInProgress::~RDChangeInProgress() { innermostChange = m_outer; }

bool RDChangeInProgress::existsIn(const RDReportDocument& document)
{
    for (const RDChangeInProgress* change = innermostChange; change; change = change->m_outer) {
        // Main reports are compared, so a subreport's mark covers its whole family.
        if (&change->m_mainReport == &document.getMainReport())
            return true;
    }
    return false;
}
