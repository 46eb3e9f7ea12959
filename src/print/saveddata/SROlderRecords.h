#pragma once

#include "print/saveddata/SRBatchManager.h"

// One part of the saved records of versions 5 to 8. Such data is converted whole when its report is opened.
struct SROlderRecords {
    enum class Form {
        imploded, // versions 5 and 6: each stream is imploded whole
        ranges, // version 7: each range is compressed whole
        batches, // version 8: each batch is compressed on its own
    };
    static constexpr std::uint16_t wholeMemoStreamVersion = 0x0700; // up to it, all memos were compressed as one

    // Adds the rows to the empty manager. Returns the batches that they were in, which views and indexes refer to.
    KTResult<SRBatchDivision> convert(
        SRBatchManager&, DSReportStreamPool&, const std::shared_ptr<SRTempStorage>&) const;

    Form form;
    SRTextForm texts;
    SRPart kind;
    SRStoredPart part; // with the sizes that its texts have today
    SRStoredBatches stored;
    // Memos that were compressed as one lie in a ring: their positions are moved by the first and wrap at the second.
    std::uint32_t memoShift = 0;
    std::uint32_t memoWrapLength = 0;
};
