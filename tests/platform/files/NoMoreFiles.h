#pragma once

#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

// Builds with the address sanitizer also check the types of objects. That opens a pipe for each new class, and reports
// an error if no file descriptor is left.
#ifdef __SANITIZE_ADDRESS__
inline constexpr bool newClassesNeedFiles = true;
#else
inline constexpr bool newClassesNeedFiles = false;
#endif

// While it exists, this process can't open another file, or only so many at a time.
class NoMoreFiles {
public:
    explicit NoMoreFiles(rlim_t left = 0)
    {
        const int next = open("/dev/null", O_RDONLY);
        close(next);
        getrlimit(RLIMIT_NOFILE, &m_before);
        const rlimit few {left > 0 ? static_cast<rlim_t>(next) + left : 0, m_before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
    }
    NoMoreFiles(const NoMoreFiles&) = delete;
    ~NoMoreFiles() { setrlimit(RLIMIT_NOFILE, &m_before); }

private:
    rlimit m_before {};
};
