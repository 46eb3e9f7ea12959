#pragma once

#include "platform/files/FileError.h"

namespace plat {

// Lists the names in a folder, in no order. std::filesystem ends the process when memory runs out in the middle of a
// folder.
FileError listFolder(const std::string& nativePath, std::vector<std::string>& names);

} // namespace plat
