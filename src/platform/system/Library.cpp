/*
 * Loads shared libraries and finds them in given folders under names stored for other systems. A
 * search reduces the stored name to its stem and compares that with the stems of the .so files in
 * each folder.
 */
#include "platform/system/Library.h"

#include "platform/files/Folder.h"
#include "platform/files/Path.h"
#include "platform/files/Settings.h"
#include "platform/files/Text.h"
#include "platform/system/System.h"

#include <filesystem>

#include <dlfcn.h>
#include <fnmatch.h>

namespace plat {

static constexpr std::string_view libraryExtension = ".so";

bool Library::load(std::u16string_view path)
{
    std::string native;
    // The slash is looked for in the converted path, since that is the text dlopen receives.
    if (nativePath(path, PathUse::read, native).failed() || native.find('/') == std::string::npos)
        return false;
    return loadFromSystem(native.c_str());
}

bool Library::loadFromSystem(const char* name)
{
    // The old library goes first, so after a failed load nothing is loaded. RTLD_LOCAL keeps its
    // symbols from serving libraries that are loaded later.
    unload();
    m_handle = dlopen(name, RTLD_LAZY | RTLD_LOCAL);
    return isLoaded();
}

void Library::unload()
{
    if (m_handle)
        dlclose(std::exchange(m_handle, nullptr));
}

void* Library::symbol(const char* name) const { return m_handle ? dlsym(m_handle, name) : nullptr; }

// The name alone: what folder or extension a report gives must not lead anywhere.
static std::string stemOf(std::u16string_view storedName) { return toUtf8(splitPath(storedName).name); }

template <typename Matches>
static std::vector<std::u16string> searchFolders(std::span<const std::u16string> folders, Matches matches)
{
    std::vector<std::u16string> found;
    for (const std::u16string& folder : folders) {
        std::string native;
        std::vector<std::string> names;
        FileError error = nativePath(folder, PathUse::read, native);
        if (!error.failed())
            error = listFolder(native, names);
        // An error for which this doesn't throw is passed over, and the search goes on with the
        // next folder.
        error.throwIfTooManyOpenFiles(folder);
        auto firstOfFolder = static_cast<std::ptrdiff_t>(found.size());
        for (const std::string& name : names) {
            const std::filesystem::path path = native + '/' + name;
            if (path.extension() == libraryExtension && matches(path.stem().string()))
                found.push_back(fromUtf8(path.string()));
        }
        // Sorts only this folder's part, so the order of the folders outranks that of the names
        // and doesn't depend on how the folder is listed.
        std::sort(found.begin() + firstOfFolder, found.end());
    }
    return found;
}

std::u16string findLibrary(std::u16string_view storedName, std::span<const std::u16string> folders)
{
    const std::u16string wanted = fromUtf8(stemOf(storedName));
    // "vxdb_odbc.dll" becomes "vxdb_odbc" and also finds VXDB_ODBC.so.
    auto found =
        searchFolders(folders, [&](const std::string& name) { return equalsIgnoreCase(fromUtf8(name), wanted); });
    return found.empty() ? std::u16string() : found.front();
}

std::vector<std::u16string> findLibraries(std::u16string_view pattern, std::span<const std::u16string> folders)
{
    const std::string wanted = stemOf(pattern);
    return searchFolders(folders, [&](const std::string& name) {
        // fnmatch returns 0 for a match. FNM_NOESCAPE makes a backslash an ordinary character.
        return fnmatch(wanted.c_str(), name.c_str(), FNM_CASEFOLD | FNM_NOESCAPE) == 0;
    });
}

std::u16string commonFilesFolder()
{
    return readSetting(SettingsRoot::machine, u"Components", u"CommonFiles").value_or(u"");
}

std::vector<std::u16string> libraryFolders()
{
    std::vector<std::u16string> folders;
    // Comes first, so findLibrary prefers a shared component to one of the same name beside the
    // engine.
    if (const std::u16string common = commonFilesFolder(); !common.empty())
        folders.push_back(appendToPath(common, u"bin"));
    folders.push_back(moduleFolder());
    return folders;
}

} // namespace plat
