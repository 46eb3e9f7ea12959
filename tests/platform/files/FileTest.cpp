/*
 * Tests opening, sharing, replacing and locking of files against the real file system, with
 * scratch folders to keep the tests apart. Opening is mostly probed through a helper that reports
 * the cause of a failure and lets the file go again. A replacement writes to a hidden copy beside
 * the target and takes its place on commit, which is why open readers, links, permissions and
 * leftovers are checked around it. The last two tests are about locks that a database holds in the
 * same process.
 */
#include "platform/files/File.h"

#include "platform/files/Access.h"
#include "platform/files/Path.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Text.h"

#include <fcntl.h>
#include <grp.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

using namespace plat;

static FileCause causeOfOpening(const std::u16string& path, std::uint32_t mode)
{
    File file;
    // The file goes out of scope on return, so a probe that succeeds leaves no share mode behind
    // for the next one.
    return file.open(path, mode).cause;
}

TEST(File, shareModesHoldWithinOneProcess)
{
    ScratchFolder folder;
    std::u16string path = folder / u"a";
    // A pair fails if one side denies what the other does, whichever came first. In the first row
    // the second opener refuses writers while the first is one; two that merely deny writing get
    // along, as neither writes.
    struct {
        std::uint32_t first;
        std::uint32_t second;
        FileCause answer;
    } const cases[] = {
        {access::readWrite, access::denyWrite, FileCause::sharingViolation},
        {access::denyWrite, access::readWrite | access::denyNone, FileCause::sharingViolation},
        {access::denyWrite, access::denyWrite, FileCause::none},
        {access::readWrite | access::denyNone, access::readWrite | access::denyNone, FileCause::none},
        {access::write | access::denyRead, access::read | access::denyNone, FileCause::sharingViolation},
        {access::readWrite | access::exclusive, access::read, FileCause::sharingViolation},
        {access::read, access::write | access::exclusive, FileCause::sharingViolation},
        {access::readWrite | access::exclusive, access::readWrite | access::create, FileCause::sharingViolation},
    };
    for (auto [first, second, answer] : cases) {
        EXPECT_FALSE(replaceFile(path, "content").failed());
        File holder;
        EXPECT_FALSE(holder.open(path, first).failed());
        // One refused case asks for access::create, which empties a file. The share modes must be
        // checked before that, or the 7 bytes of "content" would be gone.
        EXPECT_EQ(causeOfOpening(path, second), answer) << std::hex << first << " " << second;
        // Who was refused has changed nothing and holds nothing.
        EXPECT_EQ(holder.getLength(), 7);
        EXPECT_FALSE(holder.close().failed());
        // Exclusive access is granted only if neither the holder nor the probe has left an entry
        // behind.
        EXPECT_EQ(causeOfOpening(path, access::readWrite | access::exclusive), FileCause::none);
    }
}

TEST(File, opensAndTellsWhyNot)
{
    ScratchFolder folder;
    EXPECT_EQ(causeOfOpening(folder / u"none", access::read), FileCause::notFound);
    // Creating makes the file but not the folder it is to be in.
    EXPECT_EQ(causeOfOpening(folder / u"none/x", access::write | access::create), FileCause::notFound);
    EXPECT_EQ(causeOfOpening(folder.path, access::read), FileCause::accessDenied);
    EXPECT_EQ(causeOfOpening(u"", access::read), FileCause::badPath);
    // A null character would cut the path short for the system, and half a surrogate pair has no
    // UTF-8 form. Both are refused even with access::create, so no file with another name appears.
    for (const std::u16string& name : {std::u16string(u"a\0b", 3), std::u16string(u"a") + char16_t {0xD83D}})
        EXPECT_EQ(causeOfOpening(name, access::write | access::create), FileCause::badPath);

    // The test before a save makes a missing file and leaves the content of another.
    std::u16string path = folder / u"a";
    EXPECT_EQ(causeOfOpening(path, access::write | access::create | access::keepContent), FileCause::none);
    EXPECT_FALSE(replaceFile(path, "abc").failed());
    EXPECT_EQ(causeOfOpening(path, access::write | access::create | access::keepContent), FileCause::none);
    std::string content;
    EXPECT_FALSE(readFile(path, content).failed());
    EXPECT_EQ(content, "abc");
    // Without keepContent the same mode empties the file.
    EXPECT_EQ(causeOfOpening(path, access::write | access::create), FileCause::none);
    EXPECT_FALSE(readFile(path, content).failed());
    EXPECT_EQ(content, "");

    // A pipe without a writer doesn't keep anybody waiting.
    ASSERT_EQ(mkfifo(toUtf8(folder / u"pipe").c_str(), 0600), 0);
    // A plain open for reading waits until a writer comes, so the test would hang here.
    EXPECT_EQ(causeOfOpening(folder / u"pipe", access::read), FileCause::none);
}

TEST(File, replacingLeavesReadersAndPermissions)
{
    ScratchFolder folder;
    std::u16string path = folder / u"report.rpt";
    std::u16string link = folder / u"link.rpt";
    ASSERT_FALSE(replaceFile(path, "old").failed());
    ASSERT_EQ(chmod(toUtf8(path).c_str(), 0640), 0);
    ASSERT_EQ(symlink("report.rpt", toUtf8(link).c_str()), 0);

    File reader;
    ASSERT_FALSE(reader.open(path, access::read).failed());
    // Replacing through the link has to change the file it points to. The reader opened before
    // keeps the old file, as a new one takes over the name instead of being written into the old.
    ASSERT_FALSE(replaceFile(link, "new").failed());

    char old[3];
    std::size_t done = 0;
    ASSERT_FALSE(reader.read(old, 3, done).failed());
    EXPECT_EQ(std::string_view(old, done), "old");
    std::string content;
    ASSERT_FALSE(readFile(path, content).failed());
    EXPECT_EQ(content, "new");
    FileStatus status;
    ASSERT_FALSE(getFileStatus(path, status).failed());
    // The new file must take over the mode set above, not the default for new files.
    EXPECT_EQ(status.permissions, 0640);
    EXPECT_TRUE(sameFile(path, link));

    {
        // Destroyed without commit(), so its hidden copy must go with it; the listing below would
        // show it.
        FileReplacement abandoned;
        ASSERT_FALSE(abandoned.begin(path).failed());
        ASSERT_FALSE(abandoned.file.write("x", 1).failed());
    }
    EXPECT_EQ(folder.getNames(), (std::vector<std::u16string> {u"link.rpt", u"report.rpt"}));
    // A device can't be replaced like a file: the rename would put an ordinary file in its place.
    EXPECT_EQ(replaceFile(u"/dev/null", "x").cause, FileCause::accessDenied);

    // The link now points nowhere. Writing through it must make its target again and not put a
    // file in the link's place.
    ASSERT_EQ(unlink(toUtf8(path).c_str()), 0);
    ASSERT_FALSE(replaceFile(link, "first").failed());
    EXPECT_TRUE(sameFile(path, link));
}

// A report, or a document that is exported anew each night, stays open to those who share it.
TEST(File, replacingKeepsThoseWhoShareTheFile)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "Only the super user can become somebody else.";
    constexpr uid_t author = 1001, colleague = 1002;
    constexpr gid_t shared = 2000, own = 3000;
    ScratchFolder folder;
    const std::u16string path = folder / u"report.rpt";
    const std::string native = toUtf8(path);
    ASSERT_FALSE(replaceFile(path, "old").failed());
    // A replacement makes and renames files in the folder, so the colleague needs write access
    // there and not just to the report.
    ASSERT_EQ(chmod(native.substr(0, native.rfind('/')).c_str(), 0777), 0);
    ASSERT_EQ(chown(native.c_str(), author, shared), 0);

    // The owner writes, and so does the group; user 33 reads.
    struct Entry {
        std::uint16_t tag, rights;
        std::uint32_t user = UINT32_MAX;
    };
    // This has the layout in which the system takes access lists: a version of 4 bytes and five
    // entries of 8, so 44 bytes without padding. It can therefore be passed and compared as it
    // stands.
    const struct {
        std::uint32_t version = 2;
        Entry entries[5] = {{0x01, 6}, {0x02, 4, 33}, {0x04, 6}, {0x10, 6}, {0x20, 0}};
    } list;
    constexpr char listName[] = "system.posix_acl_access";
    // Not every file system keeps such lists; without them, owner, group and mode are still
    // checked.
    const bool hasLists = setxattr(native.c_str(), listName, &list, sizeof list, 0) == 0;
    // With a list, the group digit stands for its mask, which is 6 already, so this doesn't alter
    // the entries.
    ASSERT_EQ(chmod(native.c_str(), 0660), 0);

    // The groups change before the user, because the colleague has no right to change them; the
    // way back runs in the opposite order.
    ASSERT_EQ(setgroups(1, &shared), 0);
    ASSERT_EQ(setegid(own), 0);
    ASSERT_EQ(seteuid(colleague), 0);
    // The result is checked after the super user is back, since a failed assertion returns at once
    // and would leave the process running as the colleague.
    const FileError error = replaceFile(path, "new");
    ASSERT_EQ(seteuid(0), 0);
    ASSERT_EQ(setegid(0), 0);
    ASSERT_EQ(setgroups(0, nullptr), 0);

    EXPECT_FALSE(error.failed());
    struct stat status { };
    ASSERT_EQ(stat(native.c_str(), &status), 0);
    // The new file belongs to whoever wrote it, as an ordinary user can't give files away. The
    // group can be kept because the colleague is a member.
    EXPECT_EQ(status.st_uid, colleague);
    EXPECT_EQ(status.st_gid, shared);
    EXPECT_EQ(status.st_mode & 0777, 0660);
    char kept[sizeof list] = {};
    if (hasLists) {
        EXPECT_EQ(getxattr(native.c_str(), listName, kept, sizeof kept), std::ssize(kept));
        EXPECT_EQ(std::memcmp(kept, &list, sizeof list), 0);
    }
}

TEST(File, replacementRemovesWhatAKilledOneLeft)
{
    ScratchFolder folder;
    std::u16string path = folder / u"report.rpt";
    // A folder in the file's place stops a replacement when its hidden copy is complete.
    auto stopBeforeRenaming = [&](FileReplacement& replacement) {
        bool stopped =
            !replacement.begin(path).failed() && !createFolders(path).failed() && replacement.commit().failed();
        // The removal stands first, so the folder goes even if an earlier step failed.
        return std::filesystem::remove(path) && stopped;
    };
    auto die = [&] {
        FileReplacement killed;
        // _exit() runs no destructors, so the hidden copy stays as it would after a kill.
        // EXPECT_EXIT runs this in a child process.
        _exit(stopBeforeRenaming(killed) ? 0 : 1);
    };
    EXPECT_EXIT(die(), testing::ExitedWithCode(0), "");
    // The one name is the hidden copy of the dead child; the next replacement has to clear it
    // away.
    ASSERT_EQ(folder.getNames().size(), 1U);
    ASSERT_FALSE(replaceFile(path, "new").failed());
    EXPECT_EQ(folder.getNames(), std::vector<std::u16string> {u"report.rpt"});

    // The copies of replacements that are still at work stay, however many there are.
    ASSERT_FALSE(removeFile(path).failed());
    std::array<FileReplacement, 6> living;
    for (FileReplacement& replacement : living)
        ASSERT_TRUE(stopBeforeRenaming(replacement));
    ASSERT_FALSE(replaceFile(path, "new").failed());
    // Six copies whose owners still exist, and the new file: 7 names.
    EXPECT_EQ(folder.getNames().size(), living.size() + 1);
}

TEST(File, temporaryFilesBelongToTheUserAlone)
{
    ScratchFolder folder;
    File first;
    File second;
    ASSERT_FALSE(first.openTemporary(folder.path, u"QQ", access::readWrite | access::exclusive).failed());
    ASSERT_FALSE(second.openTemporary(folder.path, u"QQ", access::readWrite | access::exclusive).failed());
    // The same prefix in the same folder must still give two files.
    EXPECT_NE(first.getPath(), second.getPath());
    EXPECT_TRUE(splitPath(first.getPath()).name.starts_with(u"QQ"));
    FileStatus status;
    ASSERT_FALSE(getFileStatus(first.getPath(), status).failed());
    EXPECT_EQ(status.permissions, 0600);
    EXPECT_EQ(causeOfOpening(first.getPath(), access::read), FileCause::sharingViolation);
    EXPECT_TRUE(tempFolder().ends_with(u'/'));
}

// The system releases a process's locks on a file when it closes any descriptor of the file.
TEST(File, leavesTheLocksOfDatabases)
{
    ScratchFolder folder;
    // The starts contain null characters, so their lengths are given: 15 characters and the
    // closing null make 16.
    const struct {
        const char16_t* name;
        std::string_view start;
    } cases[] = {{u"a.db", {"SQLite format 3", 16}}, {u"a.db-shm", {"\x18\xE2\x2D\0\0\0\0\0", 8}}};
    for (const auto& [name, start] : cases) {
        const std::string path = toUtf8(folder / name);
        ASSERT_FALSE(replaceFile(folder / name, std::string(start) + std::string(100, 'x')).failed());
        ASSERT_EQ(symlink(path.c_str(), (path + "-symbolic").c_str()), 0);
        ASSERT_EQ(link(path.c_str(), (path + "-hard").c_str()), 0);
        // Opened past the File class, as a database library in this process would do it.
        const int database = open(path.c_str(), O_RDWR | O_CLOEXEC);
        struct flock lock { };
        lock.l_type = F_WRLCK;
        ASSERT_EQ(fcntl(database, F_SETLK, &lock), 0);
        // The links lead to the same file under other names, so going by the name wouldn't be
        // enough to protect the lock.
        for (const char* ending : {"-hard", "-symbolic", ""}) {
            std::string content;
            EXPECT_EQ(readFile(fromUtf8(path + ending), content).cause, FileCause::accessDenied) << ending;
        }
        // F_GETLK doesn't report locks of the calling process. The query for an open file
        // description does, and sets l_type to F_UNLCK if the lock is gone.
        EXPECT_EQ(fcntl(database, F_OFD_GETLK, &lock), 0);
        EXPECT_EQ(lock.l_type, F_WRLCK) << "the lock is gone";
        close(database);
    }
}

TEST(File, keepsDatabasesOpenOnlyForTheirLocks)
{
    const ScratchFolder folder;
    // Listing the folder takes a descriptor itself, but it does so in each count and cancels out.
    auto countOpen = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); };
    auto name = [&](int number) { return folder / fromUtf8(std::to_string(number)); };
    for (int i = 0; i < 20; ++i)
        ASSERT_FALSE(replaceFile(name(i), std::string("SQLite format 3", 16)).failed());
    const auto before = countOpen();
    for (int i = 0; i < 20; ++i) {
        const int database = open(toUtf8(name(i)).c_str(), O_RDONLY | O_CLOEXEC);
        struct flock lock { };
        lock.l_type = F_RDLCK;
        ASSERT_EQ(fcntl(database, F_SETLK, &lock), 0);
        EXPECT_EQ(causeOfOpening(name(i), access::read), FileCause::accessDenied);
        // One descriptor is the database, the other may be kept by the refused open, as closing it
        // would release the lock. Those of earlier rounds must be gone, or the count would grow
        // with each round.
        EXPECT_LE(countOpen(), before + 2) << "with that of the last lock alone";
        close(database);
    }
}
