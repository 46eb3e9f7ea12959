/*
 * Lists folders through the C interface and removes a document behind its links.
 */
#include "platform/files/Folder.h"

#include "platform/files/Path.h"

#include <cerrno>
#include <dirent.h>
#include <filesystem>

namespace plat {

FileError listFolder(const std::string& nativePath, std::vector<std::string>& names)
{
    const auto close = [](DIR* open) { closedir(open); };
    // The folder is closed on each way out, also when adding a name throws.
    const std::unique_ptr<DIR, decltype(close)> folder(opendir(nativePath.c_str()));
    // Running out of memory says nothing about the folder, so it isn't reported as a file error.
    if (!folder && errno == ENOMEM)
        throw std::bad_alloc();
    if (!folder)
        return FileError::fromSystem(errno);
    while (const dirent* entry = readdir(folder.get())) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..")
            names.emplace_back(name);
    }
    return {};
}

void removeEarlierDocument(std::u16string_view path)
{
    std::string native;
    if (nativePath(path, PathUse::write, native).failed())
        return;
    std::error_code error;
    // canonical resolves all links, so that the removal hits the document and not the link.
    const std::filesystem::path document = std::filesystem::canonical(native, error);
    if (!error && std::filesystem::is_regular_file(document, error))
        std::filesystem::remove(document, error);
}

} // namespace plat
