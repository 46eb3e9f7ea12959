#pragma once

#include "ktlib/files/KTFileBase.h"
#include "platform/files/File.h"

namespace plat {
struct VariantDate;
}

KTString getPlaceOfTemporaryFiles(); // as a line of a message
// Records what failed on a temporary file, and names their place.
KTCode recordTemporaryFileError(plat::FileError, std::source_location = std::source_location::current());

// A file on disk. Flags are the bits of platform/files/Access.h; paths may be those of another system.
class KTFile final : public KTFileBase {
public:
    KTCode open(const KTString& path, std::uint32_t flags);
    // Creates an empty file with a unique name, in the user's temporary folder unless one is given. The caller removes
    // it.
    KTCode makeTempFile(const KTString& folder, std::uint32_t flags, const KTString& prefix = {});

    using KTFileBase::read;
    KTCode read(void* buffer, std::size_t count, std::size_t& done) override;
    KTCode write(const void* bytes, std::size_t count) override;
    KTCode seek(std::uint64_t position) override;
    std::uint64_t getPosition() const override { return m_file.getPosition(); }
    std::uint64_t getLength() const override { return m_file.getLength(); }
    KTCode setLength(std::uint64_t) override;
    KTCode flush() override;
    KTCode close() override;
    void abort() override;
    KTString getFileName() const override { return m_file.getPath(); }

    static bool Exists(const KTString& path); // a folder is no file; throws if too many files are open to tell
    static KTCode Remove(const KTString& path);
    // In local time. A failure leaves the values unchanged.
    static KTCode GetTimes(
        const KTString& path, plat::VariantDate& created, plat::VariantDate& accessed, plat::VariantDate& modified);
    static KTString GetAbsolutePathFromRelativePath(const KTString& path, const KTString& folder);

private:
    plat::File m_file;
};
