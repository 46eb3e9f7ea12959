#pragma once

#include <functional>
#include <string>
#include <vector>

// A *point* is one occasion for a fault, such as one write of an export. A sweep runs the same work once for each
// point, with the fault at that point. The variable FAULT_POINTS is the most points that a sweep tries, or "all".
// With FAULT_REQUESTS, each request for memory is a point, and not only the first one from each place.

// The places where the tests can step in.
enum class Seam {
    event, // a call of the host's handlers
    databaseRead, // a read of SQLite's file, or a piece of a server's answer
    write, // a call that needs room on the disk
    naming, // a call that gives a file its name
    memory, // a request of C++ for memory. A thorough run chooses them by the places that they come from; see Places.h
};

// The fault of one run.
struct Fault {
    enum class Kind {
        once,
        lasting, // all later calls fail too
        fatal, // the process is killed
    };
    static constexpr int nowhere = 0;

    // Runs the work with the fault. Returns whether the work got as far as its point.
    bool during(const std::function<void()>& work) const;
    // A seam calls this at each point, from any thread. Returns whether the call must fail.
    static bool strikes(Seam, const void* caller = nullptr);

    Seam seam;
    Kind kind = Kind::once;
    int point = nowhere; // counts from 1
};

bool isThorough(); // FAULT_POINTS is set
// Returns the numbers from 1 to `count` that are tried: `usual` of them, evenly spread, unless FAULT_POINTS is set.
std::vector<int> choosePoints(int count, int usual);

// Calls `attempt` without a fault to count the points, and then for the chosen ones. Returns the number of points.
int sweep(Fault, int usual, const std::function<void(const Fault&)>& attempt);
