#include "platform/files/File.h"

#include "platform/files/Access.h"
#include "platform/files/Path.h"
#include "platform/files/ShareLocks.h"
#include "platform/files/Text.h"

#include <fcntl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <map>

namespace fs = std::filesystem;

namespace plat {

static FileError lastSystemError() { return FileError::fromSystem(errno); }

static FileError errorOf(const std::error_code& code) { return FileError::fromSystem(code.value()); }

static FileError openExisting(const std::string& path, std::uint32_t mode, int& descriptor)
{
    // Pipes and devices must not keep the caller waiting.
    const int flags = O_CLOEXEC | O_NOCTTY | O_NONBLOCK | ((mode & access::create) != 0 ? O_CREAT : 0);
    const bool writes = (mode & (access::write | access::readWrite | access::create)) != 0;
    // Share locks need a descriptor that may read.
    descriptor = ::open(path.c_str(), flags | (writes ? O_RDWR : O_RDONLY), 0666);
    if (descriptor < 0 && errno == EACCES && (mode & access::write) != 0)
        descriptor = ::open(path.c_str(), flags | O_WRONLY, 0666);
    return descriptor < 0 ? lastSystemError() : FileError();
}

namespace {

// SQLite's locks belong to the process, and the system releases them when the process closes any descriptor of their
// file. A report may name a database as a picture, also by a link. So it is refused, and its descriptor stays open for
// as long as anybody has a lock.
class DatabaseFiles {
public:
    static DatabaseFiles& get()
    {
        static DatabaseFiles& files = *new DatabaseFiles; // for threads that still run at the end of the process
        return files;
    }

    bool isKnown(const char* path)
    {
        struct stat status { };
        if (!m_hasAny || stat(path, &status) != 0)
            return false;
        const std::scoped_lock lock(m_lock);
        return m_known.contains({status.st_dev, status.st_ino});
    }

    // Takes the descriptor over if this is a database, or the index of a write-ahead log.
    bool keep(int& descriptor, const struct stat& status)
    {
        using namespace std::string_view_literals;
        std::array<char, 16> start {};
        if (pread(descriptor, start.data(), start.size(), 0) != std::ssize(start))
            return false;
        const std::string_view text(start.data(), start.size());
        if (text != "SQLite format 3\0"sv && !text.starts_with("\x18\xE2\x2D\0\0\0\0\0"sv))
            return false;
        const std::scoped_lock lock(m_lock);
        m_known.emplace(std::pair(status.st_dev, status.st_ino), std::exchange(descriptor, -1));
        std::erase_if(m_known, [](const auto& entry) {
            const bool isDone = !isLocked(entry.second);
            if (isDone)
                ::close(entry.second);
            return isDone;
        });
        m_hasAny = !m_known.empty();
        return true;
    }

private:
    // Asks with the locks of an open file, which also notice those of this process. The first keeps writers away until
    // the file is closed.
    static bool isLocked(int descriptor)
    {
        struct flock whole { };
        whole.l_type = F_RDLCK;
        if (fcntl(descriptor, F_OFD_SETLK, &whole) != 0)
            return true;
        struct flock other { };
        other.l_type = F_WRLCK;
        if (fcntl(descriptor, F_OFD_GETLK, &other) == 0 && other.l_type == F_UNLCK)
            return false;
        whole.l_type = F_UNLCK;
        fcntl(descriptor, F_OFD_SETLK, &whole);
        return true;
    }

    std::atomic<bool> m_hasAny = false;
    std::mutex m_lock;
    std::multimap<std::pair<dev_t, ino_t>, int> m_known; // with their descriptors
};

} // namespace

FileError File::open(std::u16string_view path, std::uint32_t mode)
{
    File file;
    std::string native;
    const bool writes = (mode & (access::write | access::readWrite | access::create)) != 0;
    if (FileError error = nativePath(path, writes ? PathUse::write : PathUse::read, native); error.failed())
        return error;
    if (DatabaseFiles::get().isKnown(native.c_str()))
        return {FileCause::accessDenied};
    if (FileError error = openExisting(native, mode, file.m_descriptor); error.failed())
        return error;
    struct stat status { };
    if (fstat(file.m_descriptor, &status) == 0 && S_ISDIR(status.st_mode))
        return {FileCause::accessDenied};
    if (DatabaseFiles::get().keep(file.m_descriptor, status))
        return {FileCause::accessDenied};
    if (FileError error = takeShareLocks(file.m_descriptor, mode); error.failed())
        return error;
    // Only now is it sure that nobody objects.
    if ((mode & access::create) != 0 && (mode & access::keepContent) == 0 && status.st_size > 0) {
        if (FileError error = file.setLength(0); error.failed())
            return error;
    }
    file.m_path = fromUtf8(native);
    *this = std::move(file);
    return {};
}

// Puts random letters between the two parts of a path until `create` finds the name free. Returns its result.
template <typename Create>
static int createUnique(const std::string& start, std::string_view end, std::string& path, Create create)
{
    static constexpr char letters[] = "0123456789abcdefghijklmnopqrstuv";
    int result = -1;
    do {
        std::array<unsigned char, 10> random {};
        if (getrandom(random.data(), random.size(), 0) < 0)
            return -1;
        path = start;
        for (const unsigned char byte : random)
            path += letters[byte % 32];
        path += end;
        result = create(path.c_str());
    } while (result < 0 && errno == EEXIST);
    return result;
}

static FileError createTemporaryFile(
    std::u16string_view folder, std::u16string_view prefix, int& descriptor, std::string& path)
{
    std::string nativeFolder;
    if (FileError error = nativePath(folder.empty() ? tempFolder() : folder, PathUse::read, nativeFolder);
        error.failed())
        return error;
    descriptor = createUnique(nativeFolder + '/' + toUtf8(prefix), ".tmp", path,
        [](const char* name) { return ::open(name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600); });
    return descriptor < 0 ? lastSystemError() : FileError();
}

FileError File::openTemporary(std::u16string_view folder, std::u16string_view prefix, std::uint32_t mode)
{
    File file;
    std::string path;
    if (FileError error = createTemporaryFile(folder, prefix, file.m_descriptor, path); error.failed())
        return error;
    try {
        file.m_path = fromUtf8(fs::path(path).lexically_normal().native());
    } catch (const std::bad_alloc&) {
        unlink(path.c_str());
        throw;
    }
    *this = std::move(file);
    return takeShareLocks(m_descriptor, mode);
}

FileError File::openScratch()
{
    File file;
    std::string path;
    if (FileError error = createTemporaryFile({}, {}, file.m_descriptor, path); error.failed())
        return error;
    if (unlink(path.c_str()) < 0)
        return lastSystemError();
    *this = std::move(file);
    return {};
}

// Continues after interruptions and short transfers, until a step transfers nothing.
template <typename Step>
static FileError transfer(std::size_t count, std::size_t& done, Step step)
{
    done = 0;
    while (done < count) {
        const ssize_t moved = step(done);
        if (moved < 0 && errno == EINTR)
            continue;
        if (moved < 0)
            return lastSystemError();
        if (moved == 0)
            break;
        done += static_cast<std::size_t>(moved);
    }
    return {};
}

FileError File::read(void* buffer, std::size_t count, std::size_t& done)
{
    return transfer(count, done,
        [&](std::size_t from) { return ::read(m_descriptor, static_cast<char*>(buffer) + from, count - from); });
}

FileError File::readAt(std::uint64_t position, void* buffer, std::size_t count, std::size_t& done) const
{
    return transfer(count, done, [&](std::size_t from) {
        return pread(
            m_descriptor, static_cast<char*>(buffer) + from, count - from, static_cast<off_t>(position + from));
    });
}

template <typename Step>
static FileError transferAll(std::size_t count, Step step)
{
    std::size_t done = 0;
    const FileError error = transfer(count, done, step);
    return error.failed() || done == count ? error : FileError {FileCause::diskFull};
}

FileError File::write(const void* bytes, std::size_t count)
{
    return transferAll(count,
        [&](std::size_t from) { return ::write(m_descriptor, static_cast<const char*>(bytes) + from, count - from); });
}

FileError File::writeAt(std::uint64_t position, const void* bytes, std::size_t count)
{
    return transferAll(count, [&](std::size_t from) {
        return pwrite(
            m_descriptor, static_cast<const char*>(bytes) + from, count - from, static_cast<off_t>(position + from));
    });
}

FileError File::seek(std::uint64_t position)
{
    return lseek(m_descriptor, static_cast<off_t>(position), SEEK_SET) < 0 ? lastSystemError() : FileError();
}

std::uint64_t File::getPosition() const
{
    const off_t position = lseek(m_descriptor, 0, SEEK_CUR);
    return position < 0 ? 0 : static_cast<std::uint64_t>(position);
}

std::uint64_t File::getLength() const
{
    struct stat status { };
    return fstat(m_descriptor, &status) == 0 ? static_cast<std::uint64_t>(status.st_size) : 0;
}

FileError File::setLength(std::uint64_t length)
{
    return ftruncate(m_descriptor, static_cast<off_t>(length)) < 0 ? lastSystemError() : FileError();
}

FileError File::flush() { return fsync(m_descriptor) < 0 ? lastSystemError() : FileError(); }

FileError File::close()
{
    m_path.clear();
    const int descriptor = std::exchange(m_descriptor, -1);
    // An interrupted close has closed the file.
    return descriptor >= 0 && ::close(descriptor) < 0 && errno != EINTR ? lastSystemError() : FileError();
}

static FileTime timeOf(const struct statx_timestamp& time)
{
    return FileTime(std::chrono::seconds(time.tv_sec) + std::chrono::nanoseconds(time.tv_nsec));
}

FileError getFileStatus(std::u16string_view path, FileStatus& out)
{
    std::string native;
    if (FileError error = nativePath(path, PathUse::read, native); error.failed())
        return error;
    struct statx status { };
    if (statx(AT_FDCWD, native.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status) < 0)
        return lastSystemError();
    out.size = status.stx_size;
    out.isFolder = S_ISDIR(status.stx_mode);
    out.permissions = status.stx_mode & 07777;
    out.accessed = timeOf(status.stx_atime);
    out.modified = timeOf(status.stx_mtime);
    out.created = (status.stx_mask & STATX_BTIME) != 0 ? timeOf(status.stx_btime) : out.modified;
    return {};
}

bool fileExists(std::u16string_view path)
{
    FileStatus status;
    return !getFileStatus(path, status).failed() && !status.isFolder;
}

bool folderExists(std::u16string_view path)
{
    FileStatus status;
    return !getFileStatus(path, status).failed() && status.isFolder;
}

// Tries a path as it stands. That needs no memory, so temporary files are removed also when there is none.
static bool removeExactly(std::u16string_view path)
{
    std::array<char, 1024> native {};
    if (path.size() >= native.size()
        || std::ranges::any_of(path, [](char16_t unit) { return unit == 0 || unit >= 0x80; }))
        return false;
    std::ranges::copy(path, native.begin());
    return unlink(native.data()) == 0;
}

FileError removeFile(std::u16string_view path)
{
    if (removeExactly(path))
        return {};
    std::string native;
    if (FileError error = nativePath(path, PathUse::write, native); error.failed())
        return error;
    return unlink(native.c_str()) < 0 ? lastSystemError() : FileError();
}

FileError renameFile(std::u16string_view from, std::u16string_view to)
{
    std::string source;
    std::string target;
    if (FileError error = nativePath(from, PathUse::write, source); error.failed())
        return error;
    if (FileError error = nativePath(to, PathUse::write, target); error.failed())
        return error;
    if (rename(source.c_str(), target.c_str()) == 0)
        return {};
    if (errno != EXDEV)
        return lastSystemError();
    const FileError error = copyFile(from, to);
    return error.failed() ? error : removeFile(from);
}

FileError copyFile(std::u16string_view from, std::u16string_view to)
{
    std::string source;
    std::string target;
    if (FileError error = nativePath(from, PathUse::read, source); error.failed())
        return error;
    if (FileError error = nativePath(to, PathUse::write, target); error.failed())
        return error;
    std::error_code code;
    fs::copy_file(source, target, fs::copy_options::overwrite_existing, code);
    return errorOf(code);
}

FileError createFolders(std::u16string_view path)
{
    std::string native;
    if (FileError error = nativePath(path, PathUse::write, native); error.failed())
        return error;
    std::error_code code;
    fs::create_directories(native, code);
    return errorOf(code);
}

bool sameFile(std::u16string_view a, std::u16string_view b)
{
    const std::u16string first = networkPath(a, PathUse::write);
    const std::u16string second = networkPath(b, PathUse::write);
    std::error_code code;
    return first == second || (fs::equivalent(toUtf8(first), toUtf8(second), code) && !code);
}

// The name under which the system lets an open file be linked.
static std::string getOpenName(const File& file) { return "/proc/self/fd/" + std::to_string(file.getDescriptor()); }

// The replacements of a file use a few fixed hidden names, so that what a killed process left behind is found without
// listing the folder. A replacement claims its file for as long as it lives.
static constexpr int temporaryNameCount = 4;

static std::string getTemporaryName(const std::string& target, int number)
{
    const std::size_t start = target.rfind('/') + 1; // 0 without a folder
    const std::size_t hash = std::hash<std::string>()(target.substr(start)); // the name itself may be too long
    return target.substr(0, start) + ".~" + std::to_string(hash) + '-' + std::to_string(number);
}

static bool isFileAt(int descriptor, const char* path)
{
    struct stat opened { };
    struct stat named { };
    return fstat(descriptor, &opened) == 0 && lstat(path, &named) == 0 && opened.st_dev == named.st_dev
        && opened.st_ino == named.st_ino;
}

static void removeAbandonedTemporaries(const std::string& target)
{
    for (int number = 0; number < temporaryNameCount; ++number) {
        const std::string name = getTemporaryName(target, number);
        const int descriptor = ::open(name.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
        if (descriptor < 0)
            continue;
        if (claimTemporary(descriptor) == Claim::taken && isFileAt(descriptor, name.c_str()))
            unlink(name.c_str());
        ::close(descriptor);
    }
}

// Calls `create` with the first free name, or with a random one when all are taken. `path` is set only on success.
template <typename Create>
static int createTemporary(const std::string& target, std::string& path, Create create)
{
    std::string name;
    int result = -1;
    int number = 0;
    do {
        name = getTemporaryName(target, number);
        result = number < temporaryNameCount ? create(name.c_str()) : createUnique(name + '-', "", name, create);
    } while (result < 0 && errno == EEXIST && number++ < temporaryNameCount);
    if (result >= 0)
        path = std::move(name);
    return result;
}

static int createClaimed(const char* name)
{
    const int descriptor = ::open(name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    if (descriptor < 0)
        return descriptor;
    const Claim claim = claimTemporary(descriptor);
    if (claim == Claim::notSupported || (claim == Claim::taken && isFileAt(descriptor, name)))
        return descriptor;
    ::close(descriptor); // another replacement took it for abandoned before it was claimed
    errno = EEXIST;
    return -1;
}

FileReplacement::~FileReplacement()
{
    if (!m_temporary.empty())
        unlink(m_temporary.c_str());
}

FileError FileReplacement::begin(std::u16string_view path)
{
    if (FileError error = nativePath(path, PathUse::write, m_target); error.failed())
        return error;
    std::error_code code;
    // A link to a file that isn't there yet: the file is made where it leads.
    constexpr int mostLinks = 40;
    for (int i = 0; i < mostLinks && !fs::exists(m_target, code) && fs::is_symlink(m_target, code); ++i)
        m_target = (fs::path(m_target).parent_path() / fs::read_symlink(m_target, code)).native();
    if (const fs::path target = fs::canonical(m_target, code); !code) {
        // Renaming would succeed on a file that may only be read, and would do away with a device.
        if (!fs::is_regular_file(target, code))
            return {FileCause::accessDenied};
        if (faccessat(AT_FDCWD, target.c_str(), W_OK, AT_EACCESS) < 0)
            return lastSystemError();
        m_target = target.native();
    }
    m_folder = fs::path(m_target).parent_path().native();
    if (m_folder.empty())
        m_folder = ".";
    removeAbandonedTemporaries(m_target);

    // Without a name the file vanishes with a process that dies. Not all file systems have such files.
    file.m_descriptor = ::open(m_folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0666);
    if (file.isOpen() && ::access(getOpenName(file).c_str(), F_OK) == 0) {
        claimTemporary(file.m_descriptor);
        return {};
    }
    (void)file.close();
    file.m_descriptor = createTemporary(m_target, m_temporary, createClaimed);
    return file.isOpen() ? FileError() : lastSystemError();
}

// Gives a new file the owner and group of the old one, and its list of further users, such as a web server's.
static void takeOwners(const std::string& oldPath, const struct stat& old, int descriptor)
{
    // Only the super user may give files to other users, but everybody may give them to the own groups.
    if (fchown(descriptor, old.st_uid, old.st_gid) < 0) {
        [[maybe_unused]] const int ignored = fchown(descriptor, static_cast<uid_t>(-1), old.st_gid);
    }
    static constexpr char accessList[] = "system.posix_acl_access";
    std::array<std::byte, 4096> list {}; // has room for 500 users
    if (const ssize_t size = getxattr(oldPath.c_str(), accessList, list.data(), list.size()); size > 0)
        fsetxattr(descriptor, accessList, list.data(), static_cast<std::size_t>(size), 0);
}

// Only a file's owner may change its permissions. On a share, the new file may belong to somebody else, too. Those that
// it has there will do, unless they admit more people.
bool takePermissions(int descriptor, std::uint32_t old)
{
    if (fchmod(descriptor, old & ACCESSPERMS) == 0)
        return true;
    const int error = errno;
    struct stat now { };
    const bool isEnough = fstat(descriptor, &now) == 0 && (now.st_mode & ACCESSPERMS & ~old) == 0;
    errno = error;
    return isEnough;
}

FileError FileReplacement::commit(Content content)
{
    struct stat old { };
    if (stat(m_target.c_str(), &old) == 0) {
        // Permissions come last, because a change of owner cuts them.
        takeOwners(m_target, old, file.m_descriptor);
        if (!takePermissions(file.m_descriptor, old.st_mode))
            return lastSystemError();
    }
    if (FileError error = file.flush(); error.failed())
        return error;
    if (m_temporary.empty()) {
        const int result = createTemporary(m_target, m_temporary, [&](const char* name) {
            return linkat(AT_FDCWD, getOpenName(file).c_str(), AT_FDCWD, name, AT_SYMLINK_FOLLOW);
        });
        if (result < 0)
            return lastSystemError();
    }
    std::u16string path = fromUtf8(m_target); // Allocated here, since nothing may throw after the file is renamed.
    if (rename(m_temporary.c_str(), m_target.c_str()) < 0)
        return lastSystemError();
    m_temporary.clear();
    file.m_path = std::move(path);

    if (content == Content::canBeMadeAgain)
        return {};
    // The new name itself is safe when the folder is on the disk. Some file systems can't flush folders.
    const int descriptor = ::open(m_folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor >= 0) {
        fsync(descriptor);
        ::close(descriptor);
    }
    return {};
}

FileError replaceFile(std::u16string_view path, std::string_view content)
{
    FileReplacement replacement;
    if (FileError error = replacement.begin(path); error.failed())
        return error;
    if (FileError error = replacement.file.write(content.data(), content.size()); error.failed())
        return error;
    return replacement.commit();
}

FileError readFile(std::u16string_view path, std::string& content)
{
    File file;
    content.clear();
    if (FileError error = file.open(path, access::read); error.failed())
        return error;
    std::vector<char> chunk(64 * 1024);
    std::size_t done = 0;
    do {
        if (FileError error = file.read(chunk.data(), chunk.size(), done); error.failed())
            return error;
        content.append(chunk.data(), done);
    } while (done == chunk.size());
    return {};
}

} // namespace plat
