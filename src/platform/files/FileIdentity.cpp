/*
 * Takes a file's identity from its status, by path or by open descriptor; where the system gives
 * no status, all fields stay 0.
 */
#include "platform/files/FileIdentity.h"

#include "platform/files/File.h"

#include <sys/stat.h>

namespace plat {

static FileIdentity identityOf(const struct stat& status)
{
    // 2 s and 5 ns become 2'000'000'005.
    auto toNanoseconds = [](const timespec& time) { return time.tv_sec * 1'000'000'000 + time.tv_nsec; };
    return {status.st_dev, status.st_ino, status.st_size, toNanoseconds(status.st_mtim), toNanoseconds(status.st_ctim)};
}

FileIdentity FileIdentity::of(const std::string& nativePath)
{
    struct stat status { };
    // stat follows links, so this describes the target.
    return stat(nativePath.c_str(), &status) == 0 ? identityOf(status) : FileIdentity();
}

FileIdentity FileIdentity::of(const File& file)
{
    struct stat status { };
    return fstat(file.getDescriptor(), &status) == 0 ? identityOf(status) : FileIdentity();
}

} // namespace plat
