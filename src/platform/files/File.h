#pragma once

#include "platform/files/FileError.h"

#include <chrono>

namespace plat {

// A file on disk. Modes are made of the bits in Access.h; share modes are enforced by the locks of ShareLocks.h.
class File {
public:
    File() = default;
    File(File&& other) noexcept
        : m_descriptor(std::exchange(other.m_descriptor, -1))
        , m_path(std::exchange(other.m_path, {}))
    {
    }
    File& operator=(File&& other) noexcept
    {
        std::swap(m_descriptor, other.m_descriptor);
        std::swap(m_path, other.m_path);
        return *this;
    }
    ~File() { (void)close(); }

    // The path may be one of another system, see Path.h. Returns sharingViolation when the mode conflicts with another
    // user's.
    FileError open(std::u16string_view path, std::uint32_t mode);
    // Creates an empty file with a unique name that only this user may open. Without a folder it is made in
    // tempFolder(). The caller must remove it.
    FileError openTemporary(std::u16string_view folder, std::u16string_view prefix, std::uint32_t mode);
    // Creates a temporary file without a name, which disappears when it is closed.
    FileError openScratch();

    bool isOpen() const { return m_descriptor >= 0; }
    int getDescriptor() const { return m_descriptor; }
    const std::u16string& getPath() const { return m_path; } // as this system writes it

    // A short read at the end of the data is not a failure. `done` is always set.
    FileError read(void* buffer, std::size_t count, std::size_t& done);
    FileError write(const void* bytes, std::size_t count);
    FileError seek(std::uint64_t position); // also behind the end
    std::uint64_t getPosition() const;

    // These take an explicit offset. They neither use nor move the position, so threads can share the file.
    FileError readAt(std::uint64_t position, void* buffer, std::size_t count, std::size_t& done) const;
    FileError writeAt(std::uint64_t position, const void* bytes, std::size_t count);

    std::uint64_t getLength() const;
    FileError setLength(std::uint64_t length);
    FileError flush(); // to the disk
    FileError close();

private:
    friend class FileReplacement;

    int m_descriptor = -1;
    std::u16string m_path;
};

using FileTime = std::chrono::sys_time<std::chrono::nanoseconds>;

struct FileStatus {
    std::uint64_t size = 0;
    bool isFolder = false;
    std::uint32_t permissions = 0; // the mode bits
    FileTime created; // the time of the last change where the file system doesn't keep it
    FileTime accessed;
    FileTime modified;
};

bool fileExists(std::u16string_view path); // a folder is no file
bool folderExists(std::u16string_view path);
FileError getFileStatus(std::u16string_view path, FileStatus& out);
FileError removeFile(std::u16string_view path);
FileError renameFile(std::u16string_view from, std::u16string_view to); // replaces an existing file
FileError copyFile(std::u16string_view from, std::u16string_view to);
FileError createFolders(std::u16string_view path); // with those above it; existing ones are fine

// Returns whether both paths name the same file. For missing files the normalised texts are compared.
bool sameFile(std::u16string_view a, std::u16string_view b);

// Replaces a file atomically: the new content is written to a file beside it, which takes
// over owner and permissions and then the name. Readers of the old file keep it. Without commit() nothing changes.
//
// Call begin(), write to `file`, then call commit().
class FileReplacement {
public:
    FileReplacement() = default;
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    ~FileReplacement();

    FileError begin(std::u16string_view path);
    // Flushes the file, and its folder unless the file can be made again: after a power failure the folder may then
    // still name the old one. Afterwards `file` is the file under its new name, still open.
    enum class Content { irreplaceable, canBeMadeAgain };
    FileError commit(Content = Content::irreplaceable);

    File file; // open for reading and writing

private:
    std::string m_target; // links followed
    std::string m_folder;
    std::string m_temporary; // empty while the new file has no name
};

// Gives a file that replaces another one the permissions of that one. Fails, with the reason in errno, if the new file
// would admit more people.
bool takePermissions(int descriptor, std::uint32_t old);

FileError replaceFile(std::u16string_view path, std::string_view content);
FileError readFile(std::u16string_view path, std::string& content);

} // namespace plat
