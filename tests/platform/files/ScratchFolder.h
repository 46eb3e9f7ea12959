#pragma once

#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"

#include <cstdlib>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

// An empty folder that vanishes with the test.
class ScratchFolder {
public:
    ScratchFolder()
    {
        std::string name = plat::toUtf8(plat::tempFolder()) + "test-XXXXXX";
        path = plat::fromUtf8(mkdtemp(name.data()));
    }
    ScratchFolder(const ScratchFolder&) = delete;
    ~ScratchFolder() { std::filesystem::remove_all(path); }

    std::u16string operator/(std::u16string_view name) const { return path + u'/' + std::u16string(name); }

    std::vector<std::u16string> getNames() const
    {
        std::set<std::u16string> names;
        for (const auto& entry : std::filesystem::directory_iterator(path))
            names.insert(entry.path().filename().u16string());
        return {names.begin(), names.end()};
    }

    std::u16string path;
};
