#pragma once

#include <clocale>
#include <filesystem>

// Makes this program a host that uses a German locale, as programs with windows do. The system needn't have it: it is
// made from its sources. Returns false where these aren't installed either.
inline bool useGermanLocale(int category = LC_ALL)
{
    static const bool isMade = [] {
        const std::string folder = std::string(std::getenv("TMPDIR")) + "/locales";
        std::filesystem::create_directories(folder);
        setenv("LOCPATH", folder.c_str(), 1);
        return std::system(("localedef -i de_DE -f UTF-8 " + folder + "/de_DE.UTF-8 >/dev/null 2>&1").c_str()) == 0;
    }();
    return isMade && std::setlocale(category, "de_DE.UTF-8");
}
