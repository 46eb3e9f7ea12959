/*
 * Sorts the system's error numbers into the causes that callers decide by, and keeps the number
 * itself beside the cause.
 */
#include "platform/files/FileError.h"

#include <cerrno>

namespace plat {

static FileCause causeOf(int error)
{
    switch (error) {
    case 0:
        return FileCause::none;
    case ENOENT:
    case ENODEV:
    case ENXIO:
        return FileCause::notFound;
    case ENOTDIR:
    case ENAMETOOLONG:
    case ELOOP:
        return FileCause::badPath;
    case EMFILE:
    case ENFILE:
        return FileCause::tooManyOpenFiles;
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:
    case EEXIST:
        return FileCause::accessDenied;
    case EBADF:
        return FileCause::invalidFile;
    case EINVAL:
    case ESPIPE:
        return FileCause::badSeek;
    case EIO:
        return FileCause::hardware;
    case ETXTBSY:
    case EBUSY:
        return FileCause::sharingViolation;
    case EAGAIN:
    case EDEADLK:
    case ENOLCK:
        return FileCause::lockViolation;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
        return FileCause::diskFull;
    // Any number not listed still counts as a failure, since 0 alone gives none.
    default:
        return FileCause::general;
    }
}

FileError FileError::fromSystem(int error) { return {causeOf(error), error}; }

// Does nothing for other causes, so a caller can go on to handle a missing file itself. The
// exception carries its own copy of the path and outlives the view.
void FileError::throwIfTooManyOpenFiles(std::u16string_view path) const
{
    if (cause == FileCause::tooManyOpenFiles)
        throw FileException(cause, systemError, std::u16string(path));
}

} // namespace plat
