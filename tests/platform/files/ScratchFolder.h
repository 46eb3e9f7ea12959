/*
 * Makes a uniquely named folder below the system's temporary directory and hands out paths in it
 * as UTF-8 or UTF-16.
 */
#pragma once

#include "platform/files/Text.h"

#include <cstdlib>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

// A new, empty folder that is removed with its content.
class ScratchFolder {
public:
    ScratchFolder()
    {
        std::string name = std::filesystem::temp_directory_path() / "mobelux-test-XXXXXX";
        // mkdtemp puts the real name into the buffer, so path is taken from it only afterwards.
        EXPECT_NE(mkdtemp(name.data()), nullptr);
        path = plat::fromUtf8(name);
    }
    // A copy would remove the same folder again.
    ScratchFolder(const ScratchFolder&) = delete;
    ~ScratchFolder() { std::filesystem::remove_all(path); }

    std::string getPath() const { return plat::toUtf8(path); }
    std::string operator/(std::string_view name) const { return getPath() + '/' + std::string(name); }
    std::u16string operator/(std::u16string_view name) const { return path + u'/' + std::u16string(name); }

    std::vector<std::u16string> getNames() const
    {
        std::set<std::u16string> names;
        // The iterator has no fixed order, so the set sorts the names.
        for (const auto& entry : std::filesystem::directory_iterator(path))
            names.insert(entry.path().filename().u16string());
        return {names.begin(), names.end()};
    }

    std::u16string path;
};
