#pragma once

#include <fstream>
#include <malloc.h>
#include <string>

// Makes the memory that the program holds now its peak.
inline void resetPeakMemory()
{
    constexpr int resetPeak = 5; // see proc(5)
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << resetPeak;
}

inline double getPeakMebibytes()
{
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word && word != "VmHWM:";) { }
    double kibibytes = 0;
    status >> kibibytes;
    return kibibytes / 1024;
}
