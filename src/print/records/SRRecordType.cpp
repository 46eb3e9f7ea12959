#include "print/records/SRRecordType.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

KTResult<std::uint16_t> openRecord(
    KTRecordArchive& archive, SRRecordType type, std::uint16_t newestVersion, SRRecordType stopType)
{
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
        if (size < sizeof number && number >> 8 * size != 0)
            return KTRStoreError(codes::notSupported);
        TRY(archive.storeBlock(&number, size));
    }
    return success;
}

KTResult<std::uint64_t> loadNumber(KTRecordArchive& archive, SRWidth width)
{
    std::uint64_t number = 0;
    TRY(archive.loadBlock(&number, static_cast<std::size_t>(width)));
    return number;
}

KTCode refuseDamagedData(std::source_location location)
{
    return KTRStoreError(codes::invalidTaggedRecord, {}, {}, location);
}

bool meansDamage(KTCode code)
{
    if (code.succeeded())
        return false;
    const KTErrorChain errors = GetKTErrorChain(code);
    return !errors.contains(codes::diskFull) && !errors.contains(codes::accessDenied)
        && !errors.contains(codes::tooManyOpenFiles);
}

KTResult<std::uint32_t> toStoredPosition(std::uint64_t position)
{
    if (position > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    return static_cast<std::uint32_t>(position);
}
