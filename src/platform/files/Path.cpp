/*
 * Finds the native file that a path means, and joins and splits paths as text. nativePath goes
 * from the cheapest attempt to the dearest: the path as given, then with its drive or share
 * replaced from the settings, then, for reading, a search of the folders for other letter case.
 * The settings files are in turn located with configurationFolder and appendToPath. Splitting and
 * joining never look at the disk, whereas the functions for the user's folders depend on the
 * environment.
 */
#include "platform/files/Path.h"

#include "platform/files/File.h"
#include "platform/files/Folder.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"

#include <climits>
#include <cstdlib>
#include <filesystem>

namespace fs = std::filesystem;

namespace plat {

bool isSeparator(char16_t unit) { return unit == u'/' || unit == u'\\'; }

// Setting bit 0x20 turns "A" to "Z" into small letters, so one range covers both. "C:x" without a
// separator doesn't count and stays an ordinary name.
static bool beginsWithDrive(std::u16string_view path)
{
    return path.size() >= 3 && ((path[0] | 0x20) >= u'a' && (path[0] | 0x20) <= u'z') && path[1] == u':'
        && isSeparator(path[2]);
}

bool isAbsolutePath(std::u16string_view path)
{
    return path.starts_with(u'/') || path.starts_with(u"\\\\") || beginsWithDrive(path);
}

// The length of "C:" or "\\server\share" at the start of a path of another system.
static std::size_t getForeignRootLength(std::u16string_view path)
{
    if (beginsWithDrive(path))
        return 2;
    if (!path.starts_with(u"\\\\"))
        return 0;
    // A missing part ends where the path ends: "\\server\share\a" gives 14, "\\server" alone gives
    // 8.
    const std::size_t server = std::min(path.find_first_of(u"/\\", 2), path.size());
    return std::min(path.find_first_of(u"/\\", server + 1), path.size());
}

// Replaces the drive or the server of another system by the folder that the settings name for it.
static FileError mapForeignRoot(std::u16string& path)
{
    const std::size_t length = getForeignRootLength(path);
    if (length == 0)
        return {};
    const bool isDrive = beginsWithDrive(path);
    // "C:\data\a" gives "C", and "\\server\share\a" gives "server\share", which needs "/" to match
    // the name in the settings.
    std::u16string name = isDrive ? path.substr(0, 1) : path.substr(2, length - 2);
    std::ranges::replace(name, u'\\', u'/');
    std::optional<std::u16string> folder = readUserThenMachine(isDrive ? u"Drives" : u"Shares", name);
    if (!folder)
        return {FileCause::badPath};
    // With C = /srv/reports, "C:\data\a" becomes "/srv/reports/data\a"; nativePath replaces the
    // remaining "\" afterwards.
    path = appendToPath(*folder, path.substr(length));
    return {};
}

// With the error code nothing is thrown for a failed look; what can't be examined counts as
// missing.
static bool exists(const std::string& path)
{
    std::error_code ignored;
    return fs::exists(path, ignored);
}

// Finds the name in the folder that differs from this one in letter case alone; of several the first by code.
static FileError findNameIgnoringCase(
    const std::string& folder, const std::string& name, std::optional<std::string>& found)
{
    std::vector<std::string> names;
    const FileError error = listFolder(folder.empty() ? "." : folder, names);
    const std::u16string wanted = fromUtf8(name);
    for (std::string& candidate : names) {
        if (equalsIgnoreCase(fromUtf8(candidate), wanted) && (!found || candidate < *found))
            found = std::move(candidate);
    }
    // A folder that can't be listed just yields no match. Too many open files is passed on,
    // because the name may well be there.
    return error.cause == FileCause::tooManyOpenFiles ? error : FileError();
}

// Resolves the path folder by folder. Letter case is ignored only where no exact match exists.
static FileError findIgnoringCase(std::string& path)
{
    std::size_t start = std::min(path.find_first_not_of('/'), path.size());
    std::string found = path.substr(0, start);
    while (start < path.size()) {
        const std::size_t end = std::min(path.find('/', start), path.size());
        std::string name = path.substr(start, end - start);
        // For "/Data/a.txt" beside a folder "/data", "/Data" fails here, "data" takes its place,
        // and the next step looks for "/data/a.txt".
        if (!exists(found + name)) {
            std::optional<std::string> other;
            // Without a match this returns no failure and leaves the path as it was, so nativePath
            // succeeds with a path where nothing exists.
            if (FileError error = findNameIgnoringCase(found, name, other); error.failed() || !other)
                return error;
            name = *other;
        }
        found += name;
        start = std::min(path.find_first_not_of('/', end), path.size());
        found += path.substr(end, start - end);
    }
    path = std::move(found);
    return {};
}

FileError nativePath(std::u16string_view path, PathUse use, std::string& out)
{
    if (path.empty() || !isReadAlike(path)) // Otherwise it would lead to another file.
        return {FileCause::badPath};
    out = toUtf8(path);
    if (out.size() >= PATH_MAX) // The system refuses it, too, but what looks at each folder would take long before.
        return {FileCause::badPath};
    if (exists(out))
        return {};

    std::u16string mapped(path);
    if (FileError error = mapForeignRoot(mapped); error.failed())
        return error;
    std::ranges::replace(mapped, u'\\', u'/');
    out = toUtf8(mapped);
    // For writing, the spelling is kept, so that a new file gets the name asked for even beside
    // one that differs in letter case.
    return use == PathUse::read && !exists(out) ? findIgnoringCase(out) : FileError();
}

std::u16string PathParts::join() const { return drive + folder + name + extension; }

// "C:\a.b\report.rpt" gives "C:", "\a.b\", "report" and ".rpt". The folder is cut off before the
// point is looked for, so a point in a folder's name can't begin the extension.
PathParts splitPath(std::u16string_view path)
{
    PathParts parts;
    if (beginsWithDrive(path)) {
        parts.drive = path.substr(0, 2);
        path.remove_prefix(2);
    }
    const std::size_t nameStart = path.find_last_of(u"/\\") + 1; // 0 when there is none
    parts.folder = path.substr(0, nameStart);
    path.remove_prefix(nameStart);
    std::size_t point = path.rfind(u'.');
    if (point == 0 || point == path.npos) // ".profile" is a name
        point = path.size();
    parts.name = path.substr(0, point);
    parts.extension = path.substr(point);
    return parts;
}

// Paths of another system keep their kind of separator.
static char16_t separatorOf(std::u16string_view path)
{
    return path.find(u'/') == path.npos && path.find(u'\\') != path.npos ? u'\\' : u'/';
}

std::u16string appendToPath(std::u16string_view folder, std::u16string_view name)
{
    std::u16string result(folder);
    if (!folder.empty() && !isSeparator(folder.back()))
        result += separatorOf(folder);
    // A name that begins with separators still ends up inside the folder. An empty name just gives
    // the folder its closing separator.
    name.remove_prefix(std::min(name.find_first_not_of(u"/\\"), name.size()));
    return result += name;
}

std::u16string makeAbsolutePath(std::u16string_view path, std::u16string_view folder)
{
    if (isAbsolutePath(path))
        return std::u16string(path);

    // The result ends with a separator before each step, which ".." relies on: from "C:\a\b\",
    // "..\c.rpt" first cuts back to "C:\a\" and then gives "C:\a\c.rpt".
    std::u16string result = appendToPath(folder, u"");
    const char16_t separator = separatorOf(folder);
    // For "C:\" the root is 2 and the size 3, so ".." leaves it alone. A native path has root 0,
    // which keeps its "/".
    const std::size_t root = getForeignRootLength(result);
    while (!path.empty()) {
        const std::size_t end = std::min(path.find_first_of(u"/\\"), path.size());
        const std::u16string_view step = path.substr(0, end);
        path.remove_prefix(end);
        if (step == u"..") {
            // The root has nothing above it.
            if (result.size() > root + 1)
                result.resize(result.find_last_of(u"/\\", result.size() - 2) + 1);
        } else if (step != u".") {
            result += step;
            if (!path.empty())
                result += separator;
        }
        path.remove_prefix(std::min(path.find_first_not_of(u"/\\"), path.size()));
    }
    return result;
}

std::u16string networkPath(std::u16string_view path, PathUse use)
{
    std::string native;
    std::error_code error;
    // Other failures leave the mapped path in `native`, which is still made absolute.
    if (nativePath(path, use, native).cause == FileCause::badPath)
        return std::u16string(path);
    const fs::path absolute = fs::absolute(native, error);
    return error ? std::u16string(path) : fromUtf8(absolute.lexically_normal().native());
}

// A relative value is ignored, because its meaning would change with the working folder.
static std::u16string environmentFolder(const char* variable)
{
    const char* value = std::getenv(variable);
    return value && *value == '/' ? fromUtf8(value) : std::u16string();
}

std::u16string tempFolder()
{
    const std::u16string folder = environmentFolder("TMPDIR");
    return appendToPath(folderExists(folder) ? folder : u"/tmp", u"");
}

std::u16string homeFolder() { return environmentFolder("HOME"); }

std::u16string configurationFolder()
{
    const std::u16string folder = environmentFolder("XDG_CONFIG_HOME");
    const std::u16string home = homeFolder();
    // Without a home folder the result stays empty instead of becoming a ".config" in the working
    // folder.
    return !folder.empty() || home.empty() ? folder : appendToPath(home, u".config");
}

std::u16string documentsFolder()
{
    std::u16string home = homeFolder();

    // XDG_DOCUMENTS_DIR="$HOME/Documents"
    std::string folders;
    constexpr std::string_view key = "\nXDG_DOCUMENTS_DIR=\"";
    if (readFile(appendToPath(configurationFolder(), u"user-dirs.dirs"), folders).failed())
        return home;
    // The added line break lets the key match on the first line, too, while a line that begins
    // with "#" doesn't match.
    folders = '\n' + folders;
    std::size_t start = folders.find(key);
    if (start == folders.npos)
        return home;
    start += key.size();
    // If the closing quote is missing, the length is so large that the rest of the file is taken.
    std::u16string folder = fromUtf8(std::string_view(folders).substr(start, folders.find('"', start) - start));
    if (folder.starts_with(u"$HOME"))
        folder.replace(0, 5, home);
    return folderExists(folder) ? folder : home;
}

} // namespace plat
