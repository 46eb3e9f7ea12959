#include "platform/system/OutsideNames.h"

#include "MachineSettings.h"

#include <fcntl.h>
#include <unistd.h>

using namespace plat;
using namespace std::string_literals;

static bool isRefused(Outside kind, std::u16string_view name)
{
    return !refuseOutside(kind, NamedBy::report, name).empty();
}

TEST(OutsideNames, leadToFilesAndNotIntoTheProcess)
{
    const ScratchFolder folder;
    ASSERT_FALSE(replaceFile(folder / u"a.png", "x").failed());
    const std::string file = toUtf8(folder / u"a.png");
    const int opened = open(file.c_str(), O_RDONLY | O_CLOEXEC);
    const std::u16string number = fromUtf8(std::to_string(opened));
    ASSERT_EQ(symlink("/proc/self", toUtf8(folder / u"link").c_str()), 0);
    EXPECT_FALSE(isRefused(Outside::file, folder / u"a.png"));
    EXPECT_FALSE(isRefused(Outside::file, u"a.png"));
    for (const std::u16string& name : {u"/dev/zero"s, u"/proc/self/pagemap"s, u"/proc/self/environ"s,
             u"/proc/self/fd/" + number, u"/dev/fd/" + number, u"/tmp/../proc/self/fd/" + number,
             u"/proc/self/root" + folder.path + u"/a.png", folder / u"link/maps"})
        EXPECT_TRUE(isRefused(Outside::file, name)) << toUtf8(name);
    close(opened);

    std::u16string deep = u"/no";
    while (deep.size() < 1'000'000)
        deep += u"/a";
    EXPECT_FALSE(isRefused(Outside::file, deep)) << "nor does it take hours to say so";
}

TEST(OutsideNames, canBeLimitedToSomeAddresses)
{
    EXPECT_FALSE(isRefused(Outside::address, u"http://logos/a.png"));
    const MachineSettings settings("[Reports]\nMayOpen = NoAddresses, , http://logos/a.png\n");
    EXPECT_FALSE(isRefused(Outside::address, u"http://logos/a.png"));
    EXPECT_TRUE(isRefused(Outside::address, u"http://logos/b.png"));
    EXPECT_TRUE(isRefused(Outside::socket, u""));
}
