#pragma once

#include "reportdef/containers/Forward.h"

// Marks the time in which the engine calls the host from the middle of an operation on a report. That operation still
// refers to parts of the report, so the host may not restructure or run the report, nor any of its subreports.
class RDChangeInProgress {
public:
    explicit RDChangeInProgress(const RDReportDocument&);
    RDChangeInProgress(const RDChangeInProgress&) = delete;
    RDChangeInProgress& operator=(const RDChangeInProgress&) = delete;
    ~RDChangeInProgress();

    static bool existsIn(const RDReportDocument&);

private:
    const RDReportDocument& m_mainReport;
    const RDChangeInProgress* m_outer; // on the same thread
};
