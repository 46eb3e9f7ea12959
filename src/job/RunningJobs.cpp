#include "job/RunningJobs.h"

#include "job/RDExportSettings.h"
#include "ktlib/base/KTScope.h"
#include "platform/threads/ServerWait.h"
#include "reportdef/containers/document/RDReportDocument.h"

#include <condition_variable>

namespace runningJobs {

namespace {

struct Job {
    RDExportSettings* settings;
    const RDReportDocument* mainReport;
    std::uint64_t hostCall;
    int cancelCount = 0; // calls of cancel() that are using it
};

} // namespace

static std::mutex lock; // never held during a cancel, which may wait for a silent server
static std::condition_variable cancelReturned;
static std::map<const RDReportDocument*, Job> jobs;

void add(const RDReportDocument& document, RDExportSettings& job)
{
    const std::scoped_lock locked(lock);
    jobs[&document] = {&job, &document.getMainReport(), plat::HostCall::getNumber()};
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

bool cancel(const RDReportDocument& mainReport, std::optional<std::uint64_t> hostCall)
{
    std::unique_lock locked(lock);
    std::vector<Job*> found;
    found.reserve(jobs.size());
    for (auto& [document, job] : jobs) {
        if (job.mainReport != &mainReport || (hostCall && job.hostCall != *hostCall))
            continue;
        ++job.cancelCount; // The job can't end meanwhile.
        found.push_back(&job);
    }
    locked.unlock();
    const KTAtEnd end([&] { // also when there is no memory to cancel with
        const std::scoped_lock again(lock);
        for (Job* job : found)
            --job->cancelCount;
        cancelReturned.notify_all();
    });
    for (const Job* job : found)
        job->settings->cancel();
    return !found.empty();
}

} // namespace runningJobs
