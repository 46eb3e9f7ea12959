#include "platform/files/Folder.h"

#include <dirent.h>

namespace plat {

std::vector<std::string> listFolder(const std::string& nativePath)
{
    std::vector<std::string> names;
    const auto close = [](DIR* open) { closedir(open); };
    const std::unique_ptr<DIR, decltype(close)> folder(opendir(nativePath.c_str()));
    while (const dirent* entry = folder ? readdir(folder.get()) : nullptr) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..")
            names.emplace_back(name);
    }
    return names;
}

} // namespace plat
