/*
 * Checks how a file class reports failures and file times. Failures come back as codes and are
 * also recorded in a shared error chain, except for reaching the end while reading.
 */
#include "ktlib/files/KTFile.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/VariantDate.h"
#include "platform/files/Access.h"
#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/ScratchFolder.h"
#include "platform/locale/Clock.h"

using namespace plat;

// The local file closes when the function returns, so the tests can open the path again at once.
static KTCode write(const KTString& path, std::string_view content)
{
    KTFile file;
    TRY(file.open(path, access::write | access::create));
    return file.write(content.data(), content.size());
}

TEST(KTFile, recordsWhatWentWrong)
{
    ScratchFolder folder;
    SetKTErrorChain({});
    KTFile file;
    EXPECT_EQ(file.open(folder / u"none", access::read), codes::fileNotFound);
    EXPECT_EQ(GetKTErrorChain().getFirstErrorString(), u"File not found.");

    ASSERT_TRUE(write(folder / u"a", "abc").succeeded());
    // While this handle is open, the write below must fail on opening, and the content stays
    // "abc".
    ASSERT_TRUE(file.open(folder / u"a", access::read | access::exclusive).succeeded());
    EXPECT_EQ(write(folder / u"a", "xyz"), codes::fileInUse);

    // Being at the end is no fault worth a record.
    SetKTErrorChain({});
    char buffer[8];
    std::size_t done = 0;
    EXPECT_EQ(file.read(buffer, 8, done), codes::endOfFile);
    // Eight bytes were asked for and three were there; the count is right although the read
    // returns a code.
    EXPECT_EQ(done, 3);
    EXPECT_TRUE(GetKTErrorChain().isEmpty());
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
    // The tolerance of 0.001 days is about 86 seconds, far less than the hour or more by which a
    // time in UTC would be off in most zones.
    EXPECT_NEAR(modified.days, fromCalendar(now.date, now.time)->days, 0.001);
    EXPECT_EQ(KTFile::GetTimes(folder / u"none", created, accessed, modified), codes::fileNotFound);
}
