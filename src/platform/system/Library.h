#pragma once

// Shared libraries that are loaded at run time. Reports and settings name them as other systems do ("vxdb_odbc.dll"),
// while the file here is vxdb_odbc.so.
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

    // The path must include a folder, since a bare name would be searched for in the system's folders.
    bool load(std::u16string_view path);
    // Loads from the system's folders. Use this only for names that are constants in our code, such as "libcurl.so.4".
    bool loadFromSystem(const char* name);
    void unload();

    bool isLoaded() const { return m_handle != nullptr; }
    void* symbol(const char* name) const; // null when it isn't there
    template <typename Function>
    bool bind(Function*& function, const char* name) const // returns false when it isn't there
    {
        function = reinterpret_cast<Function*>(symbol(name));
        return function != nullptr;
    }

private:
    void* m_handle = nullptr;
};

// Returns the path of the first library in the folders that matches a stored name, ignoring the name's letter case,
// folder and extension. The result is empty if there is none.
std::u16string findLibrary(std::u16string_view storedName, std::span<const std::u16string> folders);

// Returns all libraries that match a stored pattern ("vxxf_*.dll"), ordered by folder and then by name.
std::vector<std::u16string> findLibraries(std::u16string_view pattern, std::span<const std::u16string> folders);

std::u16string commonFilesFolder(); // of shared components; empty when the installation has none

// Returns the folders for plug-ins and helpers: "bin" in the common files folder, then the engine's own folder.
std::vector<std::u16string> libraryFolders();

} // namespace plat
