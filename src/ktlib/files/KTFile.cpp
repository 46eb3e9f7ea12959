/*
 * Wraps a platform file as a stream and turns platform errors into recorded ones. Nearly every
 * operation passes its result through one helper, which adds the path and the place of the call.
 * Errors on files in the user's temporary folder name that place instead. Reaching the end of a
 * file, and whatever goes wrong in an abort, is not recorded.
 */
#include "ktlib/files/KTFile.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/VariantDate.h"
#include "platform/files/Path.h"
#include "platform/locale/Clock.h"

// The default argument is evaluated where this is called, so the record points at the method that
// failed and not at this helper.
static KTCode recorded(
    plat::FileError error, const KTString& path, std::source_location location = std::source_location::current())
{
    return error.failed() ? KTRStoreError(FileErrorFromCause(error.cause), {}, path, location) : success;
}

KTString getPlaceOfTemporaryFiles()
{
    return KTString::fromMessage(codes::placeOfTemporaryFiles, {plat::tempFolder()});
}

KTCode recordTemporaryFileError(plat::FileError error, std::source_location location)
{
    if (!error.failed())
        return success;
    return KTRStoreErrorAt(getPlaceOfTemporaryFiles(), FileErrorFromCause(error.cause), {}, location);
}

KTCode KTFile::open(const KTString& path, std::uint32_t flags) { return recorded(m_file.open(path, flags), path); }

KTCode KTFile::makeTempFile(const KTString& folder, std::uint32_t flags, const KTString& prefix)
{
    const plat::FileError error = m_file.openTemporary(folder, prefix, flags);
    // Without a folder the file goes to the user's temporary folder, so the message names that
    // place; an empty path would tell the user nothing.
    return folder.isEmpty() ? recordTemporaryFileError(error) : recorded(error, folder);
}

KTCode KTFile::read(void* buffer, std::size_t count, std::size_t& done)
{
    // Real failures return here. A short read is then only reported by its code: with 10 bytes
    // left and 16 wanted, `done` is 10 and the result is endOfFile.
    TRY(recorded(m_file.read(buffer, count, done), getFileName()));
    return done < count ? codes::endOfFile : success;
}

KTCode KTFile::write(const void* bytes, std::size_t count)
{
    return recorded(m_file.write(bytes, count), getFileName());
}

KTCode KTFile::seek(std::uint64_t position) { return recorded(m_file.seek(position), getFileName()); }

KTCode KTFile::setLength(std::uint64_t length) { return recorded(m_file.setLength(length), getFileName()); }

KTCode KTFile::flush() { return recorded(m_file.flush(), getFileName()); }

KTCode KTFile::close()
{
    // Taken before closing, so that the message doesn't depend on what m_file still knows
    // afterwards.
    const KTString path = getFileName();
    return recorded(m_file.close(), path);
}

void KTFile::abort() { (void)m_file.close(); }

bool KTFile::Exists(const KTString& path)
{
    plat::FileStatus status;
    const plat::FileError error = plat::getFileStatus(path, status);
    error.throwIfTooManyOpenFiles(path); // It may be there, in other letter case.
    return !error.failed() && !status.isFolder;
}

KTCode KTFile::Remove(const KTString& path) { return recorded(plat::removeFile(path), path); }

KTCode KTFile::GetTimes(
    const KTString& path, plat::VariantDate& created, plat::VariantDate& accessed, plat::VariantDate& modified)
{
    plat::FileStatus status;
    TRY(recorded(plat::getFileStatus(path, status), path));
    auto toDate = [](plat::FileTime time) {
        // Rounds down to whole milliseconds, so a time never moves into the next second: 1.9996 s
        // becomes 1.999 s.
        const plat::LocalTime local = plat::toLocalTime(std::chrono::floor<std::chrono::milliseconds>(time));
        // A time that has no VariantDate gives the default value, and the call still succeeds.
        return plat::fromCalendar(local.date, local.time).value_or(plat::VariantDate());
    };
    created = toDate(status.created);
    accessed = toDate(status.accessed);
    modified = toDate(status.modified);
    return success;
}

KTString KTFile::GetAbsolutePathFromRelativePath(const KTString& path, const KTString& folder)
{
    return plat::makeAbsolutePath(path, folder);
}
