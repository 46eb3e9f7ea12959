/*
 * Finds the streams with later additions and checks the version words of archived parts, through a
 * field list in loadPart and by hand in loadVersion.
 */
#include "older/version5/Archived.h"

#include "ktlib/archive/KTMainArchive.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

namespace v5 {

KTArchive* getSlipStream(KTArchive& archive, Slip slip)
{
    // Other kinds of archive have no such streams and give null too.
    auto* main = dynamic_cast<KTMainArchive*>(&archive);
    return main ? main->getSlipStream(static_cast<std::uint16_t>(slip)) : nullptr;
}

KTCode loadPart(KTArchive& archive, void* object, std::initializer_list<KTArchiveField> fields, std::uint16_t newest)
{
    return loadMembers(archive, {.oldest = firstVersion, .newest = newest, .fields = fields}, object);
}

KTResult<std::uint16_t> loadVersion(KTArchive& archive, std::uint16_t newest)
{
    std::uint16_t version = 0;
    TRY(archive.load(version));
    if (version < firstVersion || version > newest)
        return KTRStoreError(codes::versionMismatch);
    return version;
}

} // namespace v5
