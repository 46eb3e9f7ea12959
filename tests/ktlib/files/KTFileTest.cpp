#include "ktlib/files/KTFile.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTFileSearch.h"
#include "messages/ktlib.h"
#include "platform/com/VariantDate.h"
#include "platform/files/Access.h"
#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/ScratchFolder.h"
#include "platform/locale/Clock.h"

using namespace plat;

static KTCode write(const KTString& path, std::string_view content)
{
    KTFile file;
    TRY(file.open(path, access::write | access::create));
    return file.write(content.data(), content.size());
}

static std::string contentOf(const KTString& path)
{
    std::string content;
    return readFile(path, content).failed() ? "none" : content;
}

TEST(KTFile, recordsWhatWentWrong)
{
    ScratchFolder folder;
    SetKTErrorChain({});
    KTFile file;
    EXPECT_EQ(file.open(folder / u"none", access::read), codes::fileNotFound);
    EXPECT_EQ(GetKTErrorChain().getFirstErrorString(), u"File not found.");
    EXPECT_EQ(file.open(File()), codes::invalidFileHandle);

    ASSERT_TRUE(write(folder / u"a", "abc").succeeded());
    ASSERT_TRUE(file.open(folder / u"a", access::read | access::exclusive).succeeded());
    EXPECT_EQ(write(folder / u"a", "xyz"), codes::fileInUse);

    // Being at the end is no fault worth a record.
    SetKTErrorChain({});
    char buffer[8];
    std::size_t done = 0;
    EXPECT_EQ(file.read(buffer, 8, done), codes::endOfFile);
    EXPECT_EQ(done, 3);
    EXPECT_TRUE(GetKTErrorChain().isEmpty());
}

TEST(KTFile, aBackupPutsBackFileTimesAndPermissions)
{
    ScratchFolder folder;
    KTString path = folder / u"report.rpt";
    ASSERT_TRUE(write(path, "old").succeeded());
    FileStatus status;
    ASSERT_FALSE(getFileStatus(path, status).failed());
    status.permissions = 0640;
    status.modified -= std::chrono::hours(1000);
    ASSERT_FALSE(setFileStatus(path, status).failed());

    KTFileInfo info;
    KTString backup;
    ASSERT_TRUE(info.getInfo(path).succeeded());
    ASSERT_TRUE(KTFile::BackupFile(path, backup).succeeded());
    ASSERT_TRUE(write(path, "half of the new").succeeded());
    ASSERT_TRUE(KTFile::RestoreFile(path, backup).succeeded());
    ASSERT_TRUE(info.setInfo(path).succeeded());

    EXPECT_EQ(contentOf(path), "old");
    FileStatus restored;
    ASSERT_FALSE(getFileStatus(path, restored).failed());
    EXPECT_EQ(restored.permissions, 0640);
    EXPECT_EQ(restored.modified, status.modified);
    EXPECT_EQ(folder.getNames().size(), 1);

    EXPECT_EQ(KTFile::BackupFile(folder / u"none", backup), codes::fileNotFound);
    EXPECT_TRUE(backup.isEmpty());
    EXPECT_EQ(folder.getNames().size(), 1);
}

TEST(KTFile, timesAreLocal)
{
    ScratchFolder folder;
    ASSERT_TRUE(write(folder / u"a", "").succeeded());
    VariantDate created;
    VariantDate accessed;
    VariantDate modified;
    ASSERT_TRUE(KTFile::GetTimes(folder / u"a", created, accessed, modified).succeeded());
    LocalTime now = getLocalTime();
    EXPECT_NEAR(modified.days, fromCalendar(now.date, now.time)->days, 0.001);
    EXPECT_EQ(KTFile::GetTimes(folder / u"none", created, accessed, modified), codes::fileNotFound);
}

TEST(KTFileSearch, findsInTheOrderOfTheFolders)
{
    ScratchFolder folder;
    for (const char16_t* path : {u"b/x1.txt", u"a/X3.TXT", u"a/x2.txt", u"a/y.txt", u"c/x0.txt", u"c/vxxf_pdf.so"}) {
        ASSERT_FALSE(createFolders(splitPath(folder / path).folder).failed());
        ASSERT_TRUE(write(folder / path, "").succeeded());
    }
    ASSERT_FALSE(createFolders(folder / u"a/x.txt").failed());

    auto search = [&](const KTString& folders, const KTString& pattern, const KTString& further) {
        KTFileSearch files;
        files.open(folders, pattern, further);
        std::u16string names;
        KTString path;
        while (files.next(path).succeeded())
            names += path.string().substr(folder.path.size() + 1) + u' ';
        EXPECT_EQ(GetKTErrorChain().getFirstCode(), codes::noMoreFiles);
        KTRIgnoreError();
        return names;
    };
    KTString folders = u";" + (folder / u"b") + u";;" + (folder / u"missing") + u";" + (folder / u"a") + u"/;";
    EXPECT_EQ(search(folders, u"x*.txt", folder / u"c"), u"b/x1.txt a/x2.txt a/X3.TXT c/x0.txt ");
    EXPECT_EQ(search(folder / u"c", u"vxxf_*.dll", {}), u"c/vxxf_pdf.so ");
    EXPECT_EQ(search({}, u"*", {}), u"");
}
