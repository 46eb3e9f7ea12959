/*
 * Provides the targets an export can be written to: a bare name, a file that replaces an earlier
 * one, a temporary file and a stream of a destination plug-in. The create functions open the
 * target where it needs opening, so a caller gets either a usable object or an error. The caller
 * then writes and seeks, and calls commit() at the end, which is where closing errors show up. The
 * functions at the end translate results between the plug-ins' status values and the engine's
 * codes.
 */
#include "export/ExportOutputFile.h"

#include "export/libraries/ExportDestinationLibrary.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTScope.h"
#include "ktlib/files/KTFile.h"
#include "messages/ktlib.h"
#include "messages/output.h"
#include "platform/files/Access.h"
#include "platform/files/File.h"

namespace {

// A failure is stored together with the path, so that the error can name the file.
KTCode record(plat::FileError error, const KTString& path)
{
    return error.failed() ? KTRStoreErrorAt(path, FileErrorFromCause(error.cause)) : success;
}

// Carries only a path. Writing and seeking are refused, while commit() succeeds, so a caller can
// finish it like the other targets.
class NamedFile : public ExportOutputFile {
public:
    explicit NamedFile(KTString path = {})
        : m_path(std::move(path))
    {
    }

    const char16_t* getPath() const override { return m_path.c_str(); }
    KTCode write(std::span<const std::byte>) override { return codes::notSupported; }
    KTResult<std::uint32_t> seek(QPSeekOrigin, std::int32_t) override { return codes::notSupported; }
    KTCode commit() override { return success; }

protected:
    KTString m_path;
};

// Writes and seeks for both kinds of real file. getFile() lets each of them keep its plat::File
// where it needs it.
class DiskFile : public NamedFile {
public:
    using NamedFile::NamedFile;

    KTCode write(std::span<const std::byte> bytes) override
    {
        return record(getFile().write(bytes.data(), bytes.size()), m_path);
    }

    KTResult<std::uint32_t> seek(QPSeekOrigin origin, std::int32_t offset) override
    {
        plat::File& file = getFile();
        const std::uint64_t base = origin == QPSeekOrigin::start ? 0
            : origin == QPSeekOrigin::current                    ? file.getPosition()
                                                                 : file.getLength();
        // The sum is made in signed 64 bits and checked before the file moves. From position 100,
        // an offset of -150 gives -50 and fails with badSeek; so does 4294967290 + 10, which
        // exceeds the 32 bits that the caller gets back.
        std::int64_t position = static_cast<std::int64_t>(base) + offset;
        if (!std::in_range<std::uint32_t>(position))
            return KTRStoreError(codes::badSeek);
        TRY(record(file.seek(static_cast<std::uint64_t>(position)), m_path));
        return static_cast<std::uint32_t>(position);
    }

private:
    virtual plat::File& getFile() = 0;
};

class ReplacingFile final : public DiskFile {
public:
    using DiskFile::DiskFile;

    KTCode open() { return record(m_replacement.begin(m_path), m_path); }
    KTCode commit() override
    {
        // The replacement is committed while its file is still open, and the file is closed
        // afterwards. If the commit fails, the close here isn't reached.
        TRY(record(m_replacement.commit(plat::FileReplacement::Content::canBeMadeAgain), m_path));
        return record(m_replacement.file.close(), m_path);
    }

private:
    plat::File& getFile() override { return m_replacement.file; }

    plat::FileReplacement m_replacement;
};

// The file exists only as long as this object: commit() closes it, and the destructor deletes it
// even after a commit. Whoever reads the file must be done by then.
class TemporaryFile final : public DiskFile {
public:
    ~TemporaryFile() override
    {
        KTDoIfPossible([this] {
            // Memory may have run out before the path was copied.
            if (const std::u16string_view path = m_path.isEmpty() ? m_file.getPath() : m_path.view(); !path.empty())
                (void)plat::removeFile(path);
        });
    }

    KTCode open()
    {
        TRY(recordTemporaryFileError(m_file.openTemporary({}, u"exp", plat::access::readWrite)));
        // The name is known only after opening, so the path starts out empty.
        m_path = m_file.getPath();
        return success;
    }
    KTCode commit() override { return record(m_file.close(), m_path); }

private:
    plat::File& getFile() override { return m_file; }

    plat::File m_file;
};

// Passes the output to a destination plug-in. Its open function is required, but the others may be
// null: without write or seek the call fails as not implemented, and without close the commit
// succeeds.
class Stream final : public ExportOutputFile {
public:
    Stream(ExportDestinationLibrary& library, QPDJob* job, const QPDStreamFunctions& functions, std::uint16_t number)
        : m_library(library)
        , m_job(job)
        , m_functions(functions)
        , m_number(number)
    {
    }
    ~Stream() override
    {
        // m_isOpen is true only between a successful open and commit(), so abort reaches just the
        // streams that were given up halfway.
        if (m_isOpen && m_functions.abort)
            m_functions.abort(m_job, 0);
    }

    KTCode open()
    {
        TRY(check(m_functions.open(m_job, 0)));
        m_isOpen = true;
        return success;
    }

    KTCode write(std::span<const std::byte> bytes) override
    {
        while (!bytes.empty()) {
            // The plug-in's length has 16 bits, so 150,000 bytes go out as 65535, 65535 and 18930.
            // If it takes fewer than offered, the next round starts with the rest. An empty span
            // makes no call.
            auto length = static_cast<std::uint16_t>(std::min<std::size_t>(bytes.size(), UINT16_MAX));
            std::uint16_t written = 0;
            TRY(check(m_functions.write ? m_functions.write(m_job, m_number, length, &written, bytes.data())
                                        : QPStatus::notImplemented));
            // Zero bytes would repeat the loop forever, and more than were offered would take
            // subspan past the end.
            if (written == 0 || written > length)
                return KTRStoreError(codes::diskFull);
            bytes = bytes.subspan(written);
        }
        return success;
    }

    KTResult<std::uint32_t> seek(QPSeekOrigin origin, std::int32_t offset) override
    {
        std::uint32_t position = 0;
        TRY(check(m_functions.seek ? m_functions.seek(m_job, m_number, origin, offset, &position)
                                   : QPStatus::notImplemented));
        return position;
    }

    KTCode commit() override
    {
        // Cleared before closing, so that a failed close isn't followed by an abort.
        m_isOpen = false;
        return m_functions.close ? check(m_functions.close(m_job, 0)) : success;
    }

private:
    KTCode check(QPStatus status)
    {
        return status == QPStatus::ok ? success : pluginCodeToEngineCode(status, m_library.getErrorText(m_job));
    }

    ExportDestinationLibrary& m_library;
    QPDJob* const m_job;
    // A copy, so the caller's table needn't outlive the stream. The library and the job must.
    const QPDStreamFunctions m_functions;
    const std::uint16_t m_number;
    bool m_isOpen = false;
};

template <typename File, typename... Arguments>
KTResult<std::unique_ptr<ExportOutputFile>> createOpen(Arguments&&... arguments)
{
    // If open() fails, the object is destroyed on the way out: a temporary file is then removed,
    // and a stream isn't aborted, as it never opened.
    auto file = std::make_unique<File>(std::forward<Arguments>(arguments)...);
    TRY(file->open());
    return file;
}

} // namespace

std::unique_ptr<ExportOutputFile> ExportOutputFile::createNamed(KTString path)
{
    return std::make_unique<NamedFile>(std::move(path));
}

KTResult<std::unique_ptr<ExportOutputFile>> ExportOutputFile::createReplacing(const KTString& path)
{
    return createOpen<ReplacingFile>(path);
}

KTResult<std::unique_ptr<ExportOutputFile>> ExportOutputFile::createTemporary() { return createOpen<TemporaryFile>(); }

KTResult<std::unique_ptr<ExportOutputFile>> ExportOutputFile::createStream(
    ExportDestinationLibrary& library, QPDJob* job, const QPDStreamFunctions& functions, std::uint16_t number)
{
    return createOpen<Stream>(library, job, functions, number);
}

QPStatus engineCodeToPluginCode(KTCode code)
{
    // Many codes become few, and whatever has no counterpart becomes failed. The way back is
    // therefore not exact: systemResourcesLow turns into outOfMemory, which pluginCodeToEngineCode
    // makes memoryFull.
    if (code.succeeded())
        return QPStatus::ok;
    if (code == codes::notImplemented)
        return QPStatus::notImplemented;
    if (code == codes::memoryFull || code == codes::systemResourcesLow)
        return QPStatus::outOfMemory;
    return code == codes::userCancelled ? QPStatus::cancelled : QPStatus::failed;
}

KTCode pluginCodeToEngineCode(QPStatus status, const KTString& text)
{
    switch (status) {
    case QPStatus::ok:
        return success;
    case QPStatus::failed:
        // Only this case uses the plug-in's text. Success and cancelling store no error.
        return KTRStoreError(codes::exportPluginFailed, {}, text);
    case QPStatus::notImplemented:
    case QPStatus::unavailable:
        return KTRStoreError(codes::notImplemented);
    case QPStatus::outOfMemory:
        return KTRStoreError(codes::memoryFull);
    case QPStatus::fileError:
        return KTRStoreError(codes::diskFull);
    case QPStatus::cancelled:
        return codes::userCancelled;
    // These leave the switch for the common ending, which also takes any number from a plug-in
    // that the enumeration doesn't have.
    case QPStatus::noHyperlink:
    case QPStatus::badArgument:
        break;
    }
    return KTRStoreError(codes::notSupported);
}

KTCode recordExportError(KTCode cause)
{
    // A cancel isn't an error to report, and an exportFailed is already wrapped, so calling this
    // twice adds no second layer.
    if (cause.succeeded() || cause == codes::userCancelled || cause == codes::exportFailed)
        return cause;
    KTCode reported;
    KTString text;
    GetKTErrorChain(cause).findErrorCode(reported, text);
    // The new error keeps the cause in its chain and repeats the text found there.
    return KTRStoreError(codes::exportFailed, cause, text);
}
