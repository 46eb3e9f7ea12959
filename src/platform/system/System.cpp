#include "platform/system/System.h"

#include "platform/files/Path.h"
#include "platform/files/Text.h"

#include <cinttypes>
#include <fstream>

#include <pwd.h>
#include <sys/resource.h>
#include <unistd.h>

namespace plat {

// The loader knows its files only by the names that it was given, which may be relative to a folder long left.
// The kernel lists them by their full paths.
static std::u16string findModulePath()
{
    const auto here = reinterpret_cast<std::uintptr_t>(&findModulePath);
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);) {
        std::uintptr_t start = 0;
        std::uintptr_t end = 0;
        if (std::sscanf(line.c_str(), "%" SCNxPTR "-%" SCNxPTR, &start, &end) == 2 && start <= here && here < end) {
            auto path = line.find('/');
            return path == std::string::npos ? std::u16string() : fromUtf8(std::string_view(line).substr(path));
        }
    }
    return {};
}

std::u16string modulePath()
{
    static const std::u16string path = findModulePath();
    return path;
}

std::u16string moduleFolder() { return splitPath(modulePath()).folder; }

std::u16string userName()
{
    passwd entry {};
    passwd* found = nullptr;
    char texts[4096];
    if (getpwuid_r(geteuid(), &entry, texts, sizeof texts, &found) == 0 && found)
        return fromUtf8(found->pw_name);
    return {};
}

std::uint64_t availableMemory()
{
    constexpr std::uint64_t plenty = std::uint64_t(1) << 40;

    rlimit limit {};
    if (getrlimit(RLIMIT_AS, &limit) != 0 || limit.rlim_cur == RLIM_INFINITY)
        return plenty;
    std::uint64_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    const std::uint64_t used = pages * static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
    return used < limit.rlim_cur ? limit.rlim_cur - used : 0;
}

} // namespace plat
