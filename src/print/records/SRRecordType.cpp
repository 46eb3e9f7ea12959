/*
 * Opens and skips records of an archive, stores numbers in the width that a record's version asks
 * for, and tells damaged data from a lack of disk space, access or file handles. Both meansDamage
 * and requireDamage rest on findLack, which searches the error chain of a code.
 */
#include "print/records/SRRecordType.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "platform/com/Exceptions.h"
#include "platform/files/Path.h"

KTResult<std::uint16_t> openRecord(
    KTRecordArchive& archive, SRRecordType type, std::uint16_t newestVersion, SRRecordType stopType)
{
    // Goes in as the newest version and comes back as that of the record found.
    std::uint16_t version = newestVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(type, version, stopType, length));
    return version;
}

KTCode skipRecord(KTRecordArchive& archive, SRRecordType type)
{
    TRY(openRecord(archive, type));
    return archive.skipRestOfRecord();
}

KTCode storeNumbers(KTRecordArchive& archive, SRWidth width, std::initializer_list<std::uint64_t> numbers)
{
    auto size = static_cast<std::size_t>(width);
    for (std::uint64_t number : numbers) {
        // The full width is exempt, as a shift by 64 bits is undefined. In 16 bits, 65535 passes,
        // while 65536 >> 16 is 1 and is refused; the numbers before it are stored already.
        if (size < sizeof number && number >> 8 * size != 0)
            return KTRStoreError(codes::notSupported);
        TRY(archive.storeBlock(&number, size));
    }
    return success;
}

KTResult<std::uint64_t> loadNumber(KTRecordArchive& archive, SRWidth width)
{
    // Must start at 0, as a narrow load fills only the first bytes, which are the low ones in
    // little-endian order.
    std::uint64_t number = 0;
    TRY(archive.loadBlock(&number, static_cast<std::size_t>(width)));
    return number;
}

// The default location is evaluated at the call, so the error points to the caller.
KTCode refuseDamagedData(std::source_location location)
{
    return KTRStoreError(codes::invalidTaggedRecord, {}, {}, location);
}

// Returns why temporary files could not be written, or nothing if the failure has another cause.
static std::optional<plat::FileCause> findLack(KTCode code)
{
    using enum plat::FileCause;
    const KTErrorChain errors = GetKTErrorChain(code);
    for (const plat::FileCause cause : {diskFull, accessDenied, tooManyOpenFiles}) {
        if (errors.contains(FileErrorFromCause(cause)))
            return cause;
    }
    return {};
}

bool meansDamage(KTCode code) { return code.failed() && !findLack(code); }

void requireDamage(KTCode code)
{
    if (const std::optional<plat::FileCause> lack = findLack(code))
        throw plat::FileException(*lack, 0, plat::tempFolder());
}

KTResult<std::uint32_t> toStoredPosition(std::uint64_t position)
{
    if (position > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    return static_cast<std::uint32_t>(position);
}
