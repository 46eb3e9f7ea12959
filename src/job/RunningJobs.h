#pragma once

#include "reportdef/containers/Forward.h"

class RDExportSettings;

// The jobs that are running in the process. Through this list another thread finds a report's job without reading the
// document, which the job's own thread is changing. Any thread may call these functions.
namespace runningJobs {

void add(const RDReportDocument&, RDExportSettings&);
void remove(const RDReportDocument&);
bool isEmpty();
// Cancels the jobs of a main report and its subreports, or only those that began in that call of the host (see
// plat::HostCall). Returns false when none is running.
bool cancel(const RDReportDocument& mainReport, std::optional<std::uint64_t> hostCall = {});

} // namespace runningJobs
