#include "platform/system/System.h"

#include "platform/files/Path.h"
#include "platform/files/Text.h"

#include <cinttypes>
#include <dlfcn.h>
#include <fstream>
#include <sys/eventfd.h>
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
    // A process in a cage has no such list. The loader's name will do if it is a full path.
    Dl_info loaded {};
    const bool isFound = dladdr(reinterpret_cast<const void*>(here), &loaded) != 0 && loaded.dli_fname;
    return isFound && *loaded.dli_fname == '/' ? fromUtf8(loaded.dli_fname) : std::u16string();
}

// The list can't be read while the process has no memory or file descriptors left, so the next call tries again.
std::u16string modulePath()
{
    static std::mutex mutex;
    static std::u16string path;
    const std::scoped_lock lock(mutex);
    if (path.empty())
        path = findModulePath();
    return path;
}

std::u16string moduleFolder() { return splitPath(modulePath()).folder; }

bool hasSpareFiles()
{
    const int next = eventfd(0, EFD_CLOEXEC); // The system gives it the lowest free number.
    if (next < 0)
        return errno != EMFILE;
    close(next);
    rlimit allowed {};
    return getrlimit(RLIMIT_NOFILE, &allowed) != 0
        || static_cast<rlim_t>(next) < allowed.rlim_cur - allowed.rlim_cur / 8;
}

} // namespace plat
