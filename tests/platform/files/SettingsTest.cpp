/*
 * Tests the settings store against real files, user.ini and machine.ini, in a scratch folder. The
 * fixture points the environment to a new folder and then sets the location, so a test begins
 * without settings. Some tests write a file directly and read it through the profile functions,
 * others go the opposite way, and further ones cover threads, a locked file and a missing home
 * folder.
 */
#include "platform/files/Settings.h"

#include "platform/files/Access.h"
#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/ScratchFolder.h"

#include <thread>

using namespace plat;

class SettingsTest : public testing::Test {
protected:
    SettingsTest()
    {
        // The environment is set before the call of setSettingsLocation; noHomeFolderIsNoError
        // keeps the same order when it changes the variables.
        setenv("MOBELUX_SETTINGS", toUtf8(folder.path).c_str(), 1);
        setSettingsLocation(u"", u"");
    }

    // As a member it exists before the constructor's body, which needs its path, and goes with its
    // files after each test.
    ScratchFolder folder;
};

TEST_F(SettingsTest, userComesBeforeMachineAndCaseDoesNotCount)
{
    // Blanks around a name or value don't belong to it, and only the first equals sign separates,
    // so A=b=c has the value b=c.
    ASSERT_FALSE(
        replaceFile(folder / u"machine.ini", "[Export]\r\nPlaces=7\r\nFolder = /srv \r\n[Other]\r\nA=b=c").failed());
    EXPECT_EQ(getProfileInt(u"EXPORT", u"places", 1), 7);
    ASSERT_FALSE(putProfileInt(u"export", u"PLACES", -3).failed());
    EXPECT_EQ(getProfileInt(u"Export", u"Places", 1), -3);
    EXPECT_EQ(getProfileText(u"Export", u"Folder", u"none"), u"/srv");
    EXPECT_EQ(getProfileInt(u"Export", u"Folder", 5), 5); // no number
    EXPECT_EQ(readSetting(SettingsRoot::machine, u"Other", u"a"), u"b=c");
    EXPECT_EQ(readSetting(SettingsRoot::user, u"Other", u"a"), std::nullopt);

    // A value that doesn't fit counts as absent, the end mark included.
    ASSERT_FALSE(putProfileText(u"Export", u"Folder", u"/home/me").failed());
    // The size counts the end mark: /home/me has 8 characters and needs 9. With 8 the user's value
    // is passed over and the machine's /srv, which needs 5, is found; with 4 neither fits.
    EXPECT_EQ(readUserThenMachine(u"Export", u"Folder", 9), u"/home/me");
    EXPECT_EQ(readUserThenMachine(u"Export", u"Folder", 8), u"/srv");
    EXPECT_EQ(readUserThenMachine(u"Export", u"Folder", 4), std::nullopt);
}

TEST_F(SettingsTest, textsComeBackExactly)
{
    // Texts that a line of an ini file can't hold as they are, or that look like escapes, quotes
    // or comments. Also an unpaired surrogate, and a null within the text, which needs the
    // explicit length of 2.
    const std::u16string texts[] = {u"", u" blanks ", u"\"quoted\"", u"\"", u"a=b;c#d", u"line\r\nbreak\t", u"\\u0041",
        u" \\u0041", u"C:\\users\\new", u"0x10", u"1,2,3,4", u"Größe \u2028 😀", u"\xD800", std::u16string(u"\0x", 2),
        std::u16string(70000, u'x')};
    for (const std::u16string& text : texts) {
        ASSERT_FALSE(putProfileText(u"Texts", u"value", text).failed());
        EXPECT_EQ(getProfileText(u"Texts", u"value", u"default"), text) << toUtf8(text.substr(0, 40));
        if (text.size() < 70000) {
            // The same text serves as part of the key and as the name, so brackets, equals signs
            // and line breaks must survive there too.
            ASSERT_FALSE(writeSetting(SettingsRoot::user, u"[Key]" + text, text, u"here").failed());
            EXPECT_EQ(readSetting(SettingsRoot::user, u"[Key]" + text, text), u"here") << toUtf8(text);
        }
    }
}

TEST_F(SettingsTest, writingKeepsTheFileOfAPerson)
{
    ASSERT_FALSE(replaceFile(folder / u"user.ini", "; mine\n[A]\nx = 1\n\n# more\n[B]\ny = 2\n").failed());
    // The existing line is changed in place and keeps the spelling of the file. The new z goes
    // behind the last entry of its section, before the blank line, and the new section C to the
    // end.
    ASSERT_FALSE(putProfileText(u"a", u"X", u"3").failed());
    ASSERT_FALSE(putProfileText(u"a", u"z", u"4").failed());
    ASSERT_FALSE(putProfileText(u"C", u"w", u"5").failed());
    std::string content;
    ASSERT_FALSE(readFile(folder / u"user.ini", content).failed());
    EXPECT_EQ(content, "; mine\n[A]\nx = 3\nz = 4\n\n# more\n[B]\ny = 2\n\n[C]\nw = 5\n");
}

TEST_F(SettingsTest, classesFormATree)
{
    auto write = [](std::u16string_view key, std::u16string_view name, std::u16string_view text) {
        ASSERT_FALSE(writeSetting(SettingsRoot::classes, key, name, text).failed());
    };
    write(u"CLSID\\{1}", u"", u"Report Object");
    write(u"CLSID\\{1}\\InprocServer32", u"", u"/usr/lib/a.so");
    write(u"CLSID\\{1}\\InprocServer32", u"ThreadingModel", u"Apartment");
    write(u"CLSID\\{12}\\ProgID", u"", u"x");
    EXPECT_EQ(readSetting(SettingsRoot::classes, u"clsid\\{1}", u""), u"Report Object");
    // Nothing was written to this key itself; it exists because ProgID lies below it.
    EXPECT_TRUE(settingsKeyExists(SettingsRoot::classes, u"CLSID\\{12}"));

    ASSERT_FALSE(removeSettingsTree(SettingsRoot::classes, u"CLSID\\{1}").failed());
    EXPECT_FALSE(settingsKeyExists(SettingsRoot::classes, u"CLSID\\{1}"));
    EXPECT_TRUE(settingsKeyExists(SettingsRoot::classes, u"CLSID\\{12}"));
}

TEST_F(SettingsTest, concurrentWritersLoseNothing)
{
    std::vector<std::thread> writers;
    for (int writer = 0; writer < 4; ++writer) {
        writers.emplace_back([writer] {
            // Each thread has its own names, 0 to 14, 100 to 114 and so on. A writer that put back
            // a file it had read before another's change would drop one of the 60.
            for (int i = 0; i < 15; ++i)
                EXPECT_FALSE(putProfileInt(u"S", fromUtf8(std::to_string(writer * 100 + i)), i).failed());
        });
    }
    for (std::thread& writer : writers)
        writer.join();
    for (int writer = 0; writer < 4; ++writer) {
        for (int i = 0; i < 15; ++i)
            EXPECT_EQ(getProfileInt(u"S", fromUtf8(std::to_string(writer * 100 + i)), -1), i);
    }
}

TEST_F(SettingsTest, quickWritesAreSeen)
{
    // All values have four digits, so the size of the file stays the same, and two quick writes
    // may share a timestamp. A reader that went by these alone would return i instead of i + 1.
    for (int i = 1000; i < 1200; i += 2) {
        ASSERT_FALSE(putProfileInt(u"A", u"x", i).failed());
        ASSERT_FALSE(putProfileInt(u"A", u"x", i + 1).failed());
        ASSERT_EQ(getProfileInt(u"A", u"x", 0), i + 1);
    }
}

TEST_F(SettingsTest, aFileThatCantBeReadIsNotReplaced)
{
    ASSERT_FALSE(replaceFile(folder / u"user.ini", "[A]\nx = 1\n").failed());
    File other;
    // While this is open, others can't read the file. A read then gives the default, but a write
    // must fail: starting from an empty content would lose x.
    ASSERT_FALSE(other.open(folder / u"user.ini", access::read | access::denyRead).failed());
    EXPECT_EQ(getProfileText(u"A", u"x", u"unknown"), u"unknown");
    EXPECT_EQ(putProfileText(u"A", u"y", u"2").cause, FileCause::sharingViolation);

    ASSERT_FALSE(other.close().failed());
    EXPECT_EQ(getProfileText(u"A", u"x", u"unknown"), u"1");
}

TEST_F(SettingsTest, noHomeFolderIsNoError)
{
    unsetenv("MOBELUX_SETTINGS");
    // Copied, since the pointer from getenv may not outlive the change. HOME belongs to the whole
    // process and is put back at the end.
    std::string home = getenv("HOME") ? getenv("HOME") : "/";
    unsetenv("HOME");
    unsetenv("XDG_CONFIG_HOME");
    setSettingsLocation(u"mobelux-test", u"none");
    EXPECT_EQ(getProfileText(u"A", u"b", u"default"), u"default");
    EXPECT_TRUE(putProfileText(u"A", u"b", u"c").failed());
    EXPECT_EQ(documentsFolder(), u"");

    setenv("HOME", "/does/not/exist", 1);
    setSettingsLocation(u"mobelux-test", u"none");
    EXPECT_EQ(getProfileText(u"A", u"b", u"default"), u"default");
    setenv("HOME", home.c_str(), 1);
}
