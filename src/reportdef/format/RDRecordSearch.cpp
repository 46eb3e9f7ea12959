/*
 * Walks through an archive header by header until the caller accepts a type, and leaves it just
 * after that header with the contents unread.
 */
#include "reportdef/format/RDRecordSearch.h"

#include "ktlib/archive/RecordType.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"

KTResult<KTRecordType> findNextRecord(KTRecordArchive& archive, const std::function<bool(KTRecordType)>& isWanted)
{
    for (;;) {
        KTRecordType type;
        std::uint16_t version = 0;
        std::uint32_t length = 0;
        TRY(archive.loadTSLVHeader(type, version, length));
        if (isWanted(type))
            return type;
        // Tested after isWanted, so a caller may also search for the end itself.
        if (type == RecordType::endOfDocument)
            return KTRStoreError(codes::recordNotFound);
        TRY(archive.skipRestOfRecord());
    }
}
