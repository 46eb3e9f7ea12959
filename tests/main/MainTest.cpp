/*
 * Exercises the settings-backed options, the encoding of logon texts, the MD5 digest, temporary
 * files and the method trace. Tests that depend on settings create a ScratchSettings first, since
 * the option groups are cached and the logon key is stored in the settings folder. Its destructor
 * drops the cached groups again, so one test's values do not reach the next. Failures are provoked
 * with real conditions, such as a folder that takes no files, or by swapping one function of the
 * crypto library.
 */
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "main/CMMethodTrace.h"
#include "main/LogonText.h"
#include "main/MD5.h"
#include "main/ScratchSettings.h"
#include "main/TempFile.h"
#include "platform/system/Crypto.h"

#include <unistd.h>

TEST(OptionGroups, userOverridesMachineOverridesDefault)
{
    // The first text is the user's file, the second the machine's. IndexSpeed is No because the
    // user's value wins, and MaxRecordsToRead is 12 because only the machine has it. "maybe" is no
    // valid answer and leaves DoAsyncQuery on, as the machine says; the lower-case "yes" does not
    // switch SortFieldNames on.
    ScratchSettings settings("[DatabaseOptions]\nIndexSpeed = No\nGroupingOnServer = Yes\nSortFieldNames = yes\n"
                             "DoAsyncQuery = maybe\nLinkMethod = LinkByKey\n[DatabaseServer]\nBrowseTimeout = 7\n"
                             "NRecordsThreshold = 40000\n",
        "[DatabaseOptions]\nIndexSpeed = Yes\nDoAsyncQuery = Yes\nMaxRecordsToRead = 12\n");
    const DatabaseOptionGroup& options = getDatabaseOptionGroup();
    EXPECT_FALSE(options.indexSpeed);
    EXPECT_FALSE(options.groupingOnServer);
    EXPECT_FALSE(options.sortFieldNames);
    EXPECT_TRUE(options.doAsyncQuery);
    EXPECT_EQ(options.maxRecordsToRead, 12);
    EXPECT_EQ(options.linkMethod, DatabaseOptionGroup::LinkMethod::byKey);
    // The setting 7 is held multiplied by a thousand, and 40000 is cut to the largest 16-bit
    // value, 32767, rather than wrapping to a negative number.
    EXPECT_EQ(options.browseTimeout, 7000);
    EXPECT_EQ(options.nRecordsThreshold, INT16_MAX);
}

TEST(OptionGroups, areKeptUntilFreed)
{
    ScratchSettings settings;
    EXPECT_EQ(getSavedDataOptionGroup().multiplyFontSize, 90);
    ASSERT_FALSE(plat::putProfileInt(u"SavedData", u"MultiplyFontSize", 80).failed());
    // The new value is already stored, but the group read earlier is still served. Only freeing
    // the groups makes the next call read 80.
    EXPECT_EQ(getSavedDataOptionGroup().multiplyFontSize, 90);
    freeAllOptionGroups();
    EXPECT_EQ(getSavedDataOptionGroup().multiplyFontSize, 80);
}

TEST(OptionGroups, magnificationIsLimited)
{
    struct {
        int numerator, denominator;
        // 25/2 is 12.5 and passes, while 13/1 is too large and 1/2 too small. A zero denominator
        // must be caught before any division. A rejected pair is replaced as a whole by 1/1, so
        // that no half of it survives.
        bool isKept;
    } const cases[] = {{1, 2, false}, {25, 2, true}, {13, 1, false}, {3, 0, false}, {INT32_MAX, 2, false}};
    for (const auto& [numerator, denominator, isKept] : cases) {
        // Made anew in each round, because its constructor also drops the options cached in the
        // round before.
        ScratchSettings settings("[Export]\nBitMapMagnifNumerator = " + std::to_string(numerator)
            + "\nBitMapMagnifDenominator = " + std::to_string(denominator) + "\n");
        EXPECT_EQ(getExportOptionGroup().bitMapMagnifNumerator, isKept ? numerator : 1);
        EXPECT_EQ(getExportOptionGroup().bitMapMagnifDenominator, isKept ? denominator : 1);
    }
}

static bool isPrivate(std::u16string_view path)
{
    plat::FileStatus status;
    // The mask 0077 covers all rights of the group and of others. A file whose status cannot be
    // read counts as not private.
    return !plat::getFileStatus(path, status).failed() && (status.permissions & 0077) == 0;
}

TEST(LogonText, onlyThisInstallationReadsIt)
{
    KTString stored;
    {
        ScratchSettings settings;
        stored = encodeLogonText(u"pä$$ 語");
        EXPECT_EQ(decodeLogonText(stored), u"pä$$ 語");
        // Encoding the same text twice gives different results, so stored texts cannot be compared
        // to find out whether the logon texts are equal.
        EXPECT_NE(encodeLogonText(u"pä$$ 語"), stored);
        EXPECT_TRUE(isPrivate(settings.folder / u"logon.key"));

        std::u16string changed = stored.string();
        // Picks a letter that surely differs from the present one. A changed text must decode to
        // nothing, not to a garbled logon text.
        changed[24] = changed[24] == u'A' ? u'B' : u'A';
        EXPECT_EQ(decodeLogonText(changed), u"");
    }
    // A second folder has a key of its own. Encoding works there, so the empty result below comes
    // from the wrong key and not from a missing one.
    ScratchSettings other;
    EXPECT_NE(encodeLogonText(u"x"), u"");
    EXPECT_EQ(decodeLogonText(stored), u"");
}

TEST(LogonText, isLeftOutWithoutAKey)
{
    // /dev/null is a device and not a folder, so no key file can be read or created below it,
    // whatever rights the test runs with. The text is then dropped instead of being stored
    // readable.
    ScratchSettings settings("[Enciphering]\nLogonKeyFile = /dev/null/key\n");
    EXPECT_EQ(encodeLogonText(u"secret"), u"");
}

TEST(LogonText, isNotLeftOutForLackOfMemory)
{
    const ScratchSettings settings;
    const KTString stored = encodeLogonText(u"secret");
    // Replaces the function that allocates a cipher context by one that returns null, until the
    // scope ends. The stored text has to be encoded before this. Lack of memory must throw, as an
    // empty result would look like a missing key and lose the text.
    const KTValueScope noMemory(const_cast<plat::CryptoLibrary&>(plat::getCrypto()).newCipher,
        [] { return static_cast<EVP_CIPHER_CTX*>(nullptr); });
    EXPECT_THROW(encodeLogonText(u"secret"), std::bad_alloc);
    EXPECT_THROW(decodeLogonText(stored), std::bad_alloc);
}

TEST(LogonText, plainAndScrambledTextsAreRead)
{
    for (const char16_t* text : {u"", u"a", u"zebra", u"zoo", u"語😀"}) {
        EXPECT_EQ(decodeLogonText(text), text);
        EXPECT_EQ(decodeLogonText(scrambleText(text)), text);
    }
}

TEST(MD5, matchesTheStandard)
{
    std::u16string digits;
    // The length 3 leaves out the literal's terminating zero, which would change the digest.
    for (std::byte byte : md5Digest(std::as_bytes(std::span("abc", 3))))
        plat::appendHex(digits, static_cast<std::uint8_t>(byte), 2);
    EXPECT_EQ(digits, u"900150983CD24FB0D6963F7D28E17F72");
}

TEST(TempFile, isPrivateAndRemoved)
{
    KTString path;
    {
        TempFile file;
        ASSERT_EQ(file.createInTempFolder(u"epf"), success);
        path = file.getPath();
        // Closing must not remove the file; that happens when the TempFile goes out of scope.
        ASSERT_EQ(file.getFile().close(), success);
        EXPECT_TRUE(isPrivate(path));
    }
    EXPECT_FALSE(plat::fileExists(path));
}

TEST(TempFile, failureNamesTheFolder)
{
    const char* before = std::getenv("TMPDIR");
    // Copied because setenv may invalidate the text that getenv returned. /proc accepts no new
    // files, even from root.
    const std::string kept = before ? before : "";
    setenv("TMPDIR", "/proc", 1);
    EXPECT_TRUE(TempFile().createInTempFolder(u"epf").failed());
    before ? setenv("TMPDIR", kept.c_str(), 1) : unsetenv("TMPDIR");
    KTCode code;
    KTString text;
    GetKTErrorChain().findErrorCode(code, text);
    EXPECT_THAT(text.toUtf8(), testing::HasSubstr("/proc/"));
}

TEST(MethodTrace, writesALineAtEachEndThatNamesCannotForge)
{
    ScratchSettings settings("[Logging]\nMethods = Yes\n");
    ASSERT_FALSE(plat::putProfileText(u"Logging", u"Folder", settings.folder.path).failed());
    CMMethodTrace::loadLoggingOptions();
    // The temporary writes its first line when constructed and its second when destroyed at the
    // end of this statement, so the code 7 appears only in the second. The tab and line break in
    // the name must become spaces, or they would add columns and lines to the log.
    CMMethodTrace(u"Open", u"a\tb\nc", nullptr).errorCode = KTCode(7);

    std::string log;
    const std::u16string name = plat::fromUtf8("mobelux-methods-" + std::to_string(getpid()) + ".log");
    ASSERT_FALSE(plat::readFile(settings.folder / name, log).failed());
    EXPECT_THAT(log,
        testing::MatchesRegex("Thread[^\n]*\n"
                              "0x[0-9a-f]+\t..:..:..\\....\t\t0\tOpen\\(a b c\\)\t\t\t0\t\t\t<==\n"
                              "0x[0-9a-f]+\t..:..:..\\....\t[0-9]+\t0\tOpen\\(a b c\\)\t\t\t7\t\t\t<==\n"));
}
