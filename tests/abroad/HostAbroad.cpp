// Preloaded into a test program, this makes it and the programs that it starts hosts of another country: with a locale
// that they have set for themselves, a clock on 1 January, and upward rounding. The user's locale stays as it is.
#include <cfenv>
#include <clocale>
#include <cstdlib>
#include <ctime>
#include <string_view>

#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

static std::time_t readSeconds()
{
    timespec now {};
    syscall(SYS_clock_gettime, CLOCK_REALTIME, &now);
    return now.tv_sec;
}

static const std::time_t untilNewYear = [] {
    const std::time_t now = readSeconds();
    tm day {};
    gmtime_r(&now, &day);
    tm newYear {.tm_sec = day.tm_sec, .tm_min = day.tm_min, .tm_hour = day.tm_hour, .tm_mday = 1};
    newYear.tm_year = day.tm_year + 1;
    return timegm(&newYear) - now;
}();

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept
{
    const auto result = static_cast<int>(syscall(SYS_clock_gettime, clock, time));
    if (result == 0 && clock == CLOCK_REALTIME)
        time->tv_sec += untilNewYear;
    return result;
}

std::time_t time(std::time_t* result) noexcept
{
    const std::time_t now = readSeconds() + untilNewYear;
    if (result)
        *result = now;
    return now;
}

int gettimeofday(timeval* __restrict result, void* __restrict) noexcept
{
    timespec now {};
    clock_gettime(CLOCK_REALTIME, &now);
    *result = {.tv_sec = now.tv_sec, .tv_usec = now.tv_nsec / 1000};
    return 0;
}

} // extern "C"

// The system's own programs, which judge the documents, stay at home.
[[gnu::constructor]] static void goAbroad()
{
    char path[4096] = {};
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    const char* const locale = std::getenv("HOST_LOCALE");
    if (!locale || length <= 0 || std::string_view(path, static_cast<std::size_t>(length)).starts_with("/usr/"))
        return;
    if (!std::setlocale(LC_ALL, locale))
        std::abort();
    std::fesetround(FE_UPWARD);
}
