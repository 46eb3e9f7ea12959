#pragma once

#include "platform/files/FileError.h"

namespace plat {

// Lists the names in a folder, in no order. std::filesystem ends the process when memory runs out in the middle of a
// folder.
FileError listFolder(const std::string& nativePath, std::vector<std::string>& names);

// Removes the document that an earlier run has written there, if any. A link to it stays, as it does when the document
// is replaced.
void removeEarlierDocument(std::u16string_view path);

} // namespace plat
