// Takes the place of the system's calls that write files, for the engine and its plug-ins alike. Each of them fails as
// on a full disk when a fault strikes, and otherwise calls the real one.
#include "faults/Fault.h"

#include <cerrno>
#include <cstdio>
#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

#define REAL(function) reinterpret_cast<decltype(&function)>(dlsym(RTLD_NEXT, #function))

static bool diskRefuses(Seam seam)
{
    if (!Fault::strikes(seam))
        return false;
    errno = ENOSPC;
    return true;
}

// Returns 0 for pipes, folders and the standard streams.
static ino_t identifyFile(int descriptor)
{
    struct stat status { };
    const bool isFile = descriptor > STDERR_FILENO && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode);
    return isFile ? status.st_ino : 0;
}

// The latest files that were flushed after the last write. Flushing them again needs no room.
static thread_local std::array<ino_t, 4> flushedFiles;

static bool diskRefuses(int descriptor)
{
    if (identifyFile(descriptor) == 0)
        return false;
    flushedFiles = {};
    return diskRefuses(Seam::write);
}

#pragma GCC visibility push(default)
extern "C" {

ssize_t write(int descriptor, const void* bytes, size_t count)
{
    static const auto real = REAL(write);
    return diskRefuses(descriptor) ? -1 : real(descriptor, bytes, count);
}

ssize_t pwrite(int descriptor, const void* bytes, size_t count, off_t position)
{
    static const auto real = REAL(pwrite);
    return diskRefuses(descriptor) ? -1 : real(descriptor, bytes, count, position);
}

size_t fwrite(const void* items, size_t size, size_t count, FILE* file)
{
    static const auto real = REAL(fwrite);
    return diskRefuses(fileno(file)) ? 0 : real(items, size, count, file);
}

int ftruncate(int descriptor, off_t length) noexcept
{
    static const auto real = REAL(ftruncate);
    return diskRefuses(descriptor) ? -1 : real(descriptor, length);
}

// No test cuts the power, so none needs to wait for the disk.
int fsync(int descriptor)
{
    const ino_t file = identifyFile(descriptor);
    if (file == 0 || std::ranges::count(flushedFiles, file) > 0)
        return 0;
    if (diskRefuses(Seam::write))
        return -1;
    *std::shift_left(flushedFiles.begin(), flushedFiles.end(), 1) = file;
    return 0;
}

int mkdir(const char* path, mode_t mode) noexcept
{
    static const auto real = REAL(mkdir);
    return diskRefuses(Seam::write) ? -1 : real(path, mode);
}

int linkat(int fromFolder, const char* from, int toFolder, const char* to, int flags) noexcept
{
    static const auto real = REAL(linkat);
    return diskRefuses(Seam::naming) ? -1 : real(fromFolder, from, toFolder, to, flags);
}

int rename(const char* from, const char* to) noexcept
{
    static const auto real = REAL(rename);
    return diskRefuses(Seam::naming) ? -1 : real(from, to);
}

} // extern "C"
#pragma GCC visibility pop
