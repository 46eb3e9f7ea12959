#pragma once

#include "platform/files/FileError.h"

// Paths of this system and of others. Reports and settings name files the way they were written, often on a system
// with drives and "\" between folders; every file operation finds the file here that such a path means.
namespace plat {

enum class PathUse {
    read, // the file should be there, so letter case may differ
    write,
};

// A path that exists exactly as given is used unchanged. Otherwise "\" becomes "/", "C:\…" is looked up in the settings
// section "Drives" (C = /srv/reports) and "\\server\share\…" in "Shares" (server/share = /mnt/share); without an entry
// the result is badPath.
FileError nativePath(std::u16string_view path, PathUse use, std::string& out);

// The folder ends with its separator, the extension begins with its point. Together they are the path again.
struct PathParts {
    std::u16string drive; // "C:"; empty for all others
    std::u16string folder;
    std::u16string name;
    std::u16string extension;

    std::u16string join() const;
};
PathParts splitPath(std::u16string_view path);

bool isSeparator(char16_t unit); // "/" or "\"
bool isAbsolutePath(std::u16string_view path); // begins with "/", "\\" or "C:\"
std::u16string appendToPath(std::u16string_view folder, std::u16string_view name); // one separator between them
// A relative path becomes one in that folder, without "." and ".." steps. An absolute one stays as it is.
std::u16string makeAbsolutePath(std::u16string_view path, std::u16string_view folder);
// Returns the path in absolute and native form, so that it is valid from any working folder.
std::u16string networkPath(std::u16string_view path, PathUse use = PathUse::read);

std::u16string tempFolder(); // ends with a separator, because callers append names to it
std::u16string homeFolder(); // empty when there is none
std::u16string configurationFolder(); // $XDG_CONFIG_HOME, else ~/.config; empty when there is neither
std::u16string documentsFolder(); // the user's, else the home folder, else empty

} // namespace plat
