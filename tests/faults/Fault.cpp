/*
 * Makes one chosen call of a seam fail, and repeats a test's work with the failure at different
 * points. Fault::during() publishes the fault, the replaced system functions ask Fault::strikes()
 * whether to fail, and sweep() first counts the points and then tries a selection of them. The
 * state is shared by the whole process, so only one fault can be under way at a time.
 */
#include "faults/Fault.h"

#include "faults/Places.h"

#include <atomic>
#include <csignal>
#include <gtest/gtest.h>

namespace {

// Null while no fault is under way. Atomic, like the two below, because any thread of the process
// may reach a seam.
std::atomic<const Fault*> currentFault;
std::atomic<int> pointsPassed;
std::atomic<bool> hasStruck;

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

// Initialized before main(), which registers the tally without a call from a test. GoogleTest owns
// the listener.
const bool hasTally = (testing::UnitTest::GetInstance()->listeners().Append(new Tally), true);

} // namespace

bool Fault::during(const std::function<void()>& work) const
{
    // The counters are reset before the fault is published, so that no point is missed or counted
    // twice.
    pointsPassed = 0;
    hasStruck = false;
    currentFault = this;
    EXPECT_NO_THROW(work());
    currentFault = nullptr;
    return hasStruck;
}

bool Fault::strikes(Seam seam, const void* caller)
{
    const Fault* fault = currentFault;
    if (!fault || fault->seam != seam || Places::isLooking)
        return false;
    // Counting starts at 1, so point 3 lets two calls pass.
    const int reached = ++pointsPassed;
    // A memory request that Places turns down isn't refused, and the strike moves on to a later
    // one.
    if (reached < fault->point || (seam == Seam::memory && !hasStruck && !Places::mayFail(reached, caller))
        || fault->point == nowhere)
        return false;
    if (fault->kind == Kind::fatal)
        std::raise(SIGKILL);
    // The exchange lets just one thread be the first. After it, only a lasting fault refuses
    // again.
    const bool isFirst = !hasStruck.exchange(true);
    if (seam == Seam::memory)
        Places::noteRefusal();
    return isFirst || fault->kind == Kind::lasting;
}

bool isThorough() { return std::getenv("FAULT_POINTS") != nullptr; }

// Returns points from 1 to count. For 3 of 10 these are 2, 6 and 9; when all are wanted, 1 to 10.
// FAULT_POINTS overrides the usual number, and a value that isn't a positive number means all. A
// count of 0 gives none.
std::vector<int> choosePoints(int count, int usual)
{
    const char* given = std::getenv("FAULT_POINTS");
    const int wanted = std::min(count, !given ? usual : std::atoi(given) > 0 ? std::atoi(given) : count);
    std::vector<int> points;
    for (std::int64_t i = 0; i < wanted; ++i) // the middle of each equal share
        points.push_back(static_cast<int>((2 * i + 1) * count / (2 * wanted) + 1));
    return points;
}

static int sweepPlaces(const Fault& fault, const std::function<void(const Fault&)>& attempt)
{
    const std::vector<Places::Request> requests =
        Places::findNew(static_cast<int>(fault.kind), [&] { attempt(fault); });
    const int count = static_cast<int>(requests.size());
    std::vector<Places::Request> chosen;
    for (const int point : choosePoints(count, count))
        chosen.push_back(requests[point - 1]);
    Tally::found += count;
    Tally::tried += Places::tryEach(chosen, [&](const Places::Request& request) {
        SCOPED_TRACE(testing::Message() << "request " << request.number);
        attempt({fault.seam, fault.kind, 1}); // at the first request that is from that place
    });
    return count;
}

int sweep(Fault fault, int usual, const std::function<void(const Fault&)>& attempt)
{
    if (fault.seam == Seam::memory && isThorough() && !std::getenv("FAULT_REQUESTS"))
        return sweepPlaces(fault, attempt);
    attempt(fault);
    const int count = pointsPassed;
    Tally::found += count;
    for (int point : choosePoints(count, usual)) {
        // Stops at the first failure, since later points would mostly repeat it.
        if (testing::Test::HasFailure())
            break;
        fault.point = point;
        SCOPED_TRACE(testing::Message() << "point " << point << " of " << count);
        attempt(fault);
        ++Tally::tried;
    }
    return count;
}
