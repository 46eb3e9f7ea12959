#include "job/RunningJobs.h"

#include "job/RDExportSettings.h"

#include <condition_variable>

namespace runningJobs {

namespace {

struct Job {
    RDExportSettings* settings;
    int cancelCount = 0; // calls of cancel() that are using it
};

} // namespace

static std::mutex lock; // never held during a cancel, which may wait for a silent server
static std::condition_variable cancelReturned;
static std::map<const RDReportDocument*, Job> jobs;

void add(const RDReportDocument& document, RDExportSettings& job)
{
    const std::scoped_lock locked(lock);
    jobs[&document] = {&job};
}

void remove(const RDReportDocument& document)
{
    std::unique_lock locked(lock);
    auto found = jobs.find(&document);
    if (found == jobs.end())
        return;
    cancelReturned.wait(locked, [&] { return found->second.cancelCount == 0; });
    jobs.erase(found);
}

bool isEmpty()
{
    const std::scoped_lock locked(lock);
    return jobs.empty();
}

bool cancel(const RDReportDocument& document)
{
    std::unique_lock locked(lock);
    auto found = jobs.find(&document);
    if (found == jobs.end())
        return false;
    ++found->second.cancelCount; // The job can't end meanwhile.
    locked.unlock();
    found->second.settings->cancel();
    locked.lock();
    --found->second.cancelCount;
    cancelReturned.notify_all();
    return true;
}

} // namespace runningJobs
