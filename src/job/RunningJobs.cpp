#include "job/RunningJobs.h"

#include "job/RDExportSettings.h"

namespace runningJobs {

static std::mutex lock;
static std::map<const RDReportDocument*, RDExportSettings*> jobs;

void add(const RDReportDocument& document, RDExportSettings& job)
{
    const std::scoped_lock locked(lock);
    jobs[&document] = &job;
}

void remove(const RDReportDocument& document)
{
    const std::scoped_lock locked(lock);
    jobs.erase(&document);
}

bool isEmpty()
{
    const std::scoped_lock locked(lock);
    return jobs.empty();
}

bool cancel(const RDReportDocument& document)
{
    const std::scoped_lock locked(lock); // the job can't end meanwhile
    auto found = jobs.find(&document);
    if (found == jobs.end())
        return false;
    found->second->cancel();
    return true;
}

} // namespace runningJobs
