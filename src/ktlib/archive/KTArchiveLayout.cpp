/*
 * Loads a class's part by walking its table in stream order, once the version word is accepted.
 */
#include "ktlib/archive/KTArchiveLayout.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

KTCode loadMembers(KTArchive& archive, const KTArchiveLayout& layout, void* object)
{
    if (!archive.isLoading())
        return KTRStoreError(codes::notSupported);
    std::uint16_t version = 0;
    TRY(archive.load(version));
    if (version < layout.oldest || version > layout.newest)
        return KTRStoreError(codes::versionMismatch);
    for (const KTArchiveField& field : layout.fields) {
        // An entry since 0x501 consumes nothing from a 0x500 part.
        if (version >= field.since)
            TRY(field.load(archive, object));
    }
    return success;
}
