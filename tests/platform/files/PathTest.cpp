/*
 * Checks how stored paths, many of them in Windows form, are turned into native ones, split,
 * joined and made absolute. The lookup depends on two things the test sets up first: entries for
 * drives and shares in the settings, and real files whose letters differ in case from the paths
 * asked for. Splitting and making absolute are tested with tables of text and need no files.
 */
#include "platform/files/Path.h"

#include "platform/files/File.h"
#include "platform/files/NoMoreFiles.h"
#include "platform/files/ScratchFolder.h"
#include "platform/files/Settings.h"

#include <fstream>

using namespace plat;

// The path as this system has it, with the scratch folder left out.
static std::string native(const ScratchFolder& folder, std::u16string_view path, PathUse use)
{
    std::string result;
    if (nativePath(path, use, result).failed())
        return "bad path";
    std::string start = toUtf8(folder.path) + '/';
    // Leaves tables with fixed text though the scratch folder varies; a path outside it comes back
    // whole, as "//server/share/logo.bmp" does.
    return result.starts_with(start) ? result.substr(start.size()) : result;
}

TEST(Path, findsWhatStoredPathsMean)
{
    ScratchFolder folder;
    // Comes before the entries are written, so that they land in the scratch folder.
    setenv("MOBELUX_SETTINGS", toUtf8(folder / u"settings").c_str(), 1);
    setSettingsLocation(u"", u"");
    ASSERT_FALSE(putProfileText(u"Drives", u"C", folder / u"drive").failed());
    ASSERT_FALSE(putProfileText(u"Shares", u"Server/Share", folder / u"share").failed());
    ASSERT_FALSE(createFolders(folder / u"drive/images").failed());
    ASSERT_FALSE(createFolders(folder / u"share").failed());
    // The last of these is a single name with a backslash in it, not a folder with a file.
    for (auto path : {u"drive/images/logo.bmp", u"share/LOGO.bmp", u"a\\b"})
        std::ofstream(std::filesystem::path(folder / path)).put('x');

    auto at = [&](std::u16string_view path) { return folder / path; };
    // Reading finds a file whatever the case of its letters, while writing keeps the letters as
    // given: "C:\Images\Logo.BMP" reads drive/images/logo.bmp but writes drive/Images/Logo.BMP. A
    // drive or share without an entry is refused. A missing file is no error here; its path comes
    // back for the opening to fail.
    struct {
        std::u16string path;
        const char* read;
        const char* write;
    } const cases[] = {
        {at(u"a\\b"), "a\\b", "a\\b"}, // a name that exists as it stands
        {at(u"drive\\new.bmp"), "drive/new.bmp", "drive/new.bmp"},
        {at(u"DRIVE\\Images\\Logo.BMP"), "drive/images/logo.bmp", "DRIVE/Images/Logo.BMP"},
        {u"C:\\Images\\Logo.BMP", "drive/images/logo.bmp", "drive/Images/Logo.BMP"},
        {u"c:/images/logo.bmp", "drive/images/logo.bmp", "drive/images/logo.bmp"},
        {u"D:\\Images\\Logo.BMP", "bad path", "bad path"},
        {u"\\\\server\\share\\logo.BMP", "share/LOGO.bmp", "share/logo.BMP"},
        {u"\\\\server\\other\\logo.BMP", "bad path", "bad path"},
        {u"\\\\server", "bad path", "bad path"},
        {u"//server/share/logo.bmp", "//server/share/logo.bmp", "//server/share/logo.bmp"},
        {at(u"missing.bmp"), "missing.bmp", "missing.bmp"},
    };
    for (const auto& [path, read, write] : cases) {
        EXPECT_EQ(native(folder, path, PathUse::read), read) << toUtf8(path);
        EXPECT_EQ(native(folder, path, PathUse::write), write) << toUtf8(path);
    }
}

TEST(Path, isNotMissingBecauseTooManyFilesAreOpen)
{
    const ScratchFolder folder;
    std::ofstream(folder / "Logo.bmp").put('x');
    // Set after the file is made, since making it takes a descriptor.
    const NoMoreFiles limit;
    std::string found;
    // The letters differ from "Logo.bmp", so the folder has to be searched, and that needs a
    // descriptor. The failure must be reported as such and not pass for a missing file.
    EXPECT_EQ(nativePath(folder / u"logo.bmp", PathUse::read, found).cause, FileCause::tooManyOpenFiles);
}

TEST(Path, splitsAndJoins)
{
    // The folder keeps its last separator and the extension its dot. Only the last dot of the name
    // counts, and not one at its start, so ".profile" has no extension; nor has "sales" in the
    // folder "a.b".
    struct {
        const char16_t* path;
        const char16_t* drive;
        const char16_t* folder;
        const char16_t* name;
        const char16_t* extension;
    } const cases[] = {
        {u"/srv/reports/sales.2024.rpt", u"", u"/srv/reports/", u"sales.2024", u".rpt"},
        {u"C:\\reports\\sales.rpt", u"C:", u"\\reports\\", u"sales", u".rpt"},
        {u"\\\\server\\share\\a.b\\sales", u"", u"\\\\server\\share\\a.b\\", u"sales", u""},
        {u"sales.rpt", u"", u"", u"sales", u".rpt"},
        {u"/srv/.profile", u"", u"/srv/", u".profile", u""},
        {u"/srv/", u"", u"/srv/", u"", u""},
        {u"", u"", u"", u"", u""},
    };
    for (const auto& [path, drive, folder, name, extension] : cases) {
        PathParts parts = splitPath(path);
        EXPECT_EQ(parts.drive, drive);
        EXPECT_EQ(parts.folder, folder);
        EXPECT_EQ(parts.name, name);
        EXPECT_EQ(parts.extension, extension);
        // Joining must give back the very same text, separators included.
        EXPECT_EQ(parts.join(), path);
    }
}

TEST(Path, becomesAbsolute)
{
    // The result takes the separators of the folder. Steps upwards stop at the root: three of them
    // from "/srv" still give "/a", and a share's root includes server and share. A path that is
    // absolute already ignores the folder.
    struct {
        const char16_t* path;
        const char16_t* folder;
        const char16_t* result;
    } const cases[] = {
        {u"a.html", u"/srv/reports", u"/srv/reports/a.html"},
        {u"..\\images\\.\\a.bmp", u"/srv/reports/", u"/srv/images/a.bmp"},
        {u"../../../a", u"/srv", u"/a"},
        {u"..\\a\\b", u"C:\\reports\\2024\\", u"C:\\reports\\a\\b"},
        {u"..\\..\\..\\..\\a", u"\\\\server\\share\\x", u"\\\\server\\share\\a"},
        {u"/a", u"/srv", u"/a"},
        {u"D:\\a", u"/srv", u"D:\\a"},
    };
    for (const auto& [path, folder, result] : cases)
        EXPECT_EQ(makeAbsolutePath(path, folder), result) << toUtf8(path);
}
