#include "plugins/html/DocumentFiles.h"

#include "platform/files/File.h"
#include "platform/files/Path.h"
#include "platform/files/Text.h"
#include "plugins/common/PluginJob.h"

#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

DocumentFiles::DocumentFiles(std::u16string_view mainPath)
{
    std::string native;
    if (plat::nativePath(mainPath, plat::PathUse::write, native).failed())
        throw PluginError {std::u16string(mainPath) + u" is not a valid path."};
    const fs::path path = fs::weakly_canonical(fs::absolute(native));
    m_folder = path.parent_path() / "";
    m_mainName = path.filename();
    m_staging = m_folder + ".~" + m_mainName + ".parts/";
    m_hadMainFile = access((m_folder + m_mainName).c_str(), F_OK) == 0;
    checkReplaceable(m_mainName);
    lockStagingFolder();
    if (!emptyStagingFolder()) { // What a killed export has left would become part of this document.
        close(m_lock);
        fail(m_mainName);
    }
}

DocumentFiles::~DocumentFiles()
{
    emptyStagingFolder();
    rmdir(m_staging.c_str());
    close(m_lock);
}

void DocumentFiles::fail(const std::string& name) const
{
    const std::string reason = strerrordesc_np(errno);
    throw PluginError {plat::fromUtf8(m_folder + name + " could not be written: " + reason + ".")};
}

// On a share, what this process makes may belong to somebody else.
static bool ownsNewFolders(uid_t user, const std::string& place)
{
    std::string path = place + ".~XXXXXX";
    struct stat status { };
    if (!mkdtemp(path.data()))
        return false;
    const bool isOwner = lstat(path.c_str(), &status) == 0 && status.st_uid == user;
    rmdir(path.c_str());
    return isOwner;
}

// The name of the folder can be guessed, so one that exists is used only if it is this user's own, and no link.
void DocumentFiles::lockStagingFolder()
{
    const std::string path = m_staging.substr(0, m_staging.size() - 1);
    if (mkdir(path.c_str(), S_IRWXU) < 0 && errno != EEXIST)
        fail(m_mainName);
    m_lock = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (m_lock < 0)
        fail(m_mainName);
    struct stat status { };
    if (flock(m_lock, LOCK_EX | LOCK_NB) < 0 || fstat(m_lock, &status) < 0 || status.st_nlink == 0
        || (status.st_uid != geteuid() && !ownsNewFolders(status.st_uid, m_folder))) {
        close(m_lock);
        throw PluginError {plat::fromUtf8(m_folder + m_mainName + " is being written by another export.")};
    }
}

// The destructor calls this, so it must not throw when memory runs out.
bool DocumentFiles::emptyStagingFolder() const
{
    DIR* const folder = opendir(m_staging.c_str());
    if (!folder)
        return false;
    while (const dirent* entry = readdir(folder))
        unlinkat(m_lock, entry->d_name, 0);
    closedir(folder);
    return true;
}

// Renaming would succeed on a file that may only be read, and would do away with a device.
void DocumentFiles::checkReplaceable(const std::string& name) const
{
    const std::string path = m_folder + name;
    struct stat status { };
    if (stat(path.c_str(), &status) < 0)
        return;
    errno = EACCES;
    if (!S_ISREG(status.st_mode) || faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) < 0)
        fail(name);
}

void DocumentFiles::append(const std::string& name, std::string_view content)
{
    const std::string path = m_staging + name;
    if (name != m_mainName && access(path.c_str(), F_OK) < 0) {
        checkReplaceable(name);
        m_otherNames.push_back(name);
    }
    std::FILE* file = std::fopen(path.c_str(), "abe");
    if (!file)
        fail(name);
    const bool isWritten = std::fwrite(content.data(), 1, content.size(), file) == content.size();
    if (std::fclose(file) != 0 || !isWritten)
        fail(name);
}

void DocumentFiles::commit()
{
    struct stat earlier { };
    const bool hasEarlier = stat((m_folder + m_mainName).c_str(), &earlier) == 0;
    m_otherNames.push_back(m_mainName); // last, because it refers to the others

    // A flush of the file system takes as long as one of a file, but also waits for what others have written.
    constexpr std::size_t fewFiles = 16;
    const bool flushesAll = m_otherNames.size() > fewFiles;
    // Whoever could not read the earlier document can't read any part of this one.
    for (const std::string& name : m_otherNames) {
        const int file = open((m_staging + name).c_str(), O_RDONLY | O_CLOEXEC);
        const bool isSafe = file >= 0 && (!hasEarlier || plat::takePermissions(file, earlier.st_mode))
            && (flushesAll || fsync(file) == 0);
        if (file >= 0)
            close(file);
        if (!isSafe)
            fail(name);
    }
    if (flushesAll && syncfs(m_lock) < 0)
        fail(m_mainName);
    for (const std::string& name : m_otherNames) {
        if (rename((m_staging + name).c_str(), (m_folder + name).c_str()) < 0)
            fail(name);
    }
}

std::vector<std::u16string> DocumentFiles::getOtherPaths() const
{
    std::vector<std::u16string> paths;
    for (const std::string& name : m_otherNames) {
        if (name != m_mainName)
            paths.push_back(plat::fromUtf8(m_folder + name));
    }
    return paths;
}

bool DocumentFiles::wasMainFileRemoved() const
{
    return m_hadMainFile && access((m_folder + m_mainName).c_str(), F_OK) < 0;
}

bool DocumentFiles::removeEarlier(const std::string& name) const { return unlink((m_folder + name).c_str()) == 0; }
