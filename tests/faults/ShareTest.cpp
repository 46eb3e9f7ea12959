// On a Windows share, a USB disk or a container's volume, all files belong to one user, who need not be that of the
// host. Nobody else may change their permissions.
#include "faults/Examples.h"

#include <dlfcn.h>
#include <sys/stat.h>
#include <unistd.h>

static std::string share; // the path of its folder, or empty

static bool isOnShare(const char* path) { return !share.empty() && std::string_view(path).starts_with(share); }

static bool isOnShare(int descriptor)
{
    char path[4096] = {};
    return !share.empty()
        && readlink(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), path, sizeof path - 1) > 0
        && isOnShare(path);
}

template <typename File>
static int showOwner(int result, File file, struct stat* status)
{
    constexpr uid_t somebody = 4711;
    if (result == 0 && isOnShare(file))
        status->st_uid = somebody;
    return result;
}

#define REAL(function) reinterpret_cast<decltype(&function)>(dlsym(RTLD_NEXT, #function))

#pragma GCC visibility push(default)
extern "C" {

int fchmod(int descriptor, mode_t mode) noexcept
{
    static const auto real = REAL(fchmod);
    if (!isOnShare(descriptor))
        return real(descriptor, mode);
    errno = EPERM;
    return -1;
}

int fstat(int descriptor, struct stat* status) noexcept
{
    static const auto real = REAL(fstat);
    return showOwner(real(descriptor, status), descriptor, status);
}

int lstat(const char* path, struct stat* status) noexcept
{
    static const auto real = REAL(lstat);
    return showOwner(real(path, status), path, status);
}

} // extern "C"
#pragma GCC visibility pop
#undef REAL

namespace {

class Share : public testing::Test {
protected:
    Share() { share = opened.folder.getPath(); }
    ~Share() override { share.clear(); }

    const OpenReport opened {getExample("statement")};
};

} // namespace

TEST_F(Share, takesEachDocumentAgainAndAgain)
{
    for (const Output& output : getExports()) {
        const Files first = opened.produce(output);
        // What a killed export has left belongs to the share's user, too.
        std::filesystem::create_directory(opened.folder / (".~" + output.file + ".parts"));
        EXPECT_EQ(opened.write(output), plat::S_OK) << output.file;
        std::filesystem::remove(opened.folder / (".~" + output.file + ".parts"));
        EXPECT_EQ(Files::readComparably(opened.folder.getPath()), first) << output.file;
    }
}

TEST_F(Share, doesNotAdmitMorePeople)
{
    opened.produce(asPdf);
    std::filesystem::permissions(opened.folder / asPdf.file, std::filesystem::perms::owner_all);
    const Files earlier = Files::read(opened.folder.getPath());
    EXPECT_TRUE(failed(opened.write(asPdf)));
    EXPECT_EQ(Files::read(opened.folder.getPath()), earlier);
}
