#pragma once

#include <array>
#include <functional>
#include <span>
#include <vector>

// The places in the code that request memory: a request with its callers. An export makes some 100,000 requests, most
// of them from places that have made one before. In a thorough run, each place fails once for each kind of fault. The
// work is done in child processes, which may crash or hang.
class Places {
public:
    struct Request {
        int number; // in the run
        std::uint64_t place; // the same in each process that runs these programs
        const void* caller;
        std::array<void*, 12> callers;
    };

    // Returns the first request of the work from each place that hasn't been tried with this kind of fault.
    static std::vector<Request> findNew(int kindOfFault, const std::function<void()>& work);
    // Does the work once for each request, which is to fail in it. Returns how many have failed in that way. The others
    // depend on time, or another process has tried them.
    static int tryEach(std::span<const Request>, const std::function<void(const Request&)>& work);

    // The seam calls this at each request. Returns false if it isn't the one that is to fail.
    static bool mayFail(int number, const void* caller);
    static void noteRefusal();
    static inline thread_local bool isLooking = false; // at the callers, which may need memory itself
};
