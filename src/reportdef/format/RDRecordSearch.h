#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTError.h"
#include "ktlib/base/KTResult.h"
#include "messages/ktlib.h"

// The type of the next record that is wanted; others are passed over. Loading it by its layout comes next.
template <std::predicate<std::uint16_t> IsWanted>
KTResult<std::uint16_t> findNextRecord(KTRecordArchive& archive, IsWanted isWanted)
{
    for (;;) {
        std::uint16_t type = 0;
        std::uint16_t version = 0;
        std::uint32_t length = 0;
        TRY(archive.loadTSLVHeader(type, version, length));
        if (isWanted(type))
            return type;
        if (type == KTRecordLayout::endOfDocument)
            return KTRStoreError(codes::recordNotFound);
        TRY(archive.skipRestOfRecord());
    }
}
