#pragma once

namespace plat {

// Returns the names in a folder, in no order; none if it can't be read, and errno then says why. std::filesystem ends
// the process when memory runs out in the middle of a folder.
std::vector<std::string> listFolder(const std::string& nativePath);

} // namespace plat
