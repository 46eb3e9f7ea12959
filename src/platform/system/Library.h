#pragma once

#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Libraries loaded while the engine runs. Reports and settings name them as other systems do ("vxdb_odbc.dll");
// here the file is vxdb_odbc.so.
namespace plat {

class Library {
public:
    Library() = default;
    Library(Library&& other) noexcept
        : m_handle(std::exchange(other.m_handle, nullptr))
    {
    }
    Library& operator=(Library&& other) noexcept
    {
        std::swap(m_handle, other.m_handle);
        return *this;
    }
    ~Library() { unload(); }

    // The path needs a folder: a bare name would find whatever lies in the folders of the system.
    bool load(std::u16string_view path);
    // By a name that stands in our code, from the folders of the system: "libcurl.so.4".
    bool loadFromSystem(const char* name);
    void unload();

    bool isLoaded() const { return m_handle != nullptr; }
    void* symbol(const char* name) const; // null when it isn't there

private:
    void* m_handle = nullptr;
};

// The library that a stored name means: the first file of that name in the folders, whatever the letter case and
// whichever folder and extension the stored name has. Empty when there is none.
std::u16string findLibrary(std::u16string_view storedName, std::span<const std::u16string> folders);

// All libraries that match a stored pattern ("vxxf_*.dll"), folder by folder, by name within a folder.
std::vector<std::u16string> findLibraries(std::u16string_view pattern, std::span<const std::u16string> folders);

std::u16string commonFilesFolder(); // of shared components; empty when the installation has none

// Where plug-ins and helpers lie: "bin" in that folder, then beside the engine.
std::vector<std::u16string> libraryFolders();

} // namespace plat
