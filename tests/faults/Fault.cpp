#include "faults/Fault.h"

#include <atomic>
#include <csignal>
#include <execinfo.h>
#include <gtest/gtest.h>
#include <set>

namespace {

std::atomic<const Fault*> currentFault;
std::atomic<int> pointsPassed;

// An export makes some 100,000 requests for memory, most of them from places that have made one before.
class NewPlaces {
public:
    // Adds the request unless one of the same kind of fault has come from there, in this or an earlier sweep.
    static void note(Fault::Kind kind, int request)
    {
        isNoting = true;
        std::array<void*, 12> callers {};
        backtrace(callers.data(), static_cast<int>(callers.size()));
        const std::scoped_lock lock(s_mutex);
        if (s_known.emplace(kind, callers).second)
            s_requests.push_back(request);
        isNoting = false;
    }
    static std::vector<int> takeRequests() { return std::exchange(s_requests, {}); }

    static inline thread_local bool isNoting = false; // which needs memory itself

private:
    static inline std::mutex s_mutex;
    static inline std::set<std::pair<Fault::Kind, std::array<void*, 12>>> s_known;
    static inline std::vector<int> s_requests;
};

// Prints how much each test has tried, since a sweep over few points passes as quietly as one over many.
struct Tally : testing::EmptyTestEventListener {
    void OnTestEnd(const testing::TestInfo&) override
    {
        if (found > 0)
            std::printf("             %d of %d points tried\n", tried, found);
        tried = found = 0;
    }

    static inline int tried = 0;
    static inline int found = 0;
};

const bool hasTally = (testing::UnitTest::GetInstance()->listeners().Append(new Tally), true);

} // namespace

bool Fault::during(const std::function<void()>& work) const
{
    pointsPassed = 0;
    currentFault = this;
    EXPECT_NO_THROW(work());
    currentFault = nullptr;
    return point != nowhere && pointsPassed >= point;
}

bool Fault::strikes(Seam seam)
{
    const Fault* fault = currentFault;
    if (!fault || fault->seam != seam || NewPlaces::isNoting)
        return false;
    const int reached = ++pointsPassed;
    if (fault->point == nowhere && seam == Seam::memory && isThorough())
        NewPlaces::note(fault->kind, reached);
    if (fault->point == nowhere || reached < fault->point)
        return false;
    if (fault->kind == Kind::fatal)
        std::raise(SIGKILL);
    return reached == fault->point || fault->kind == Kind::lasting;
}

bool isThorough() { return std::getenv("FAULT_POINTS") != nullptr; }

std::vector<int> choosePoints(int count, int usual)
{
    const char* given = std::getenv("FAULT_POINTS");
    const int wanted = std::min(count, !given ? usual : std::atoi(given) > 0 ? std::atoi(given) : count);
    std::vector<int> points;
    for (std::int64_t i = 0; i < wanted; ++i) // the middle of each equal share
        points.push_back(static_cast<int>((2 * i + 1) * count / (2 * wanted) + 1));
    return points;
}

int sweep(Fault fault, int usual, const std::function<void(const Fault&)>& attempt)
{
    attempt(fault);
    const std::vector<int> requests = NewPlaces::takeRequests();
    const bool countsPlaces = fault.seam == Seam::memory && isThorough();
    const int count = countsPlaces ? static_cast<int>(requests.size()) : pointsPassed.load();
    Tally::found += count;
    for (int point : choosePoints(count, usual)) {
        if (testing::Test::HasFailure())
            break;
        fault.point = countsPlaces ? requests[point - 1] : point;
        SCOPED_TRACE(testing::Message() << "point " << point << " of " << count << ", number " << fault.point);
        attempt(fault);
        ++Tally::tried;
    }
    return count;
}
