#pragma once

#include "ktlib/archive/KTRecordLayout.h"
#include "print/records/DSReportStreamPool.h"

// Where a batch lies in the report file.
struct SRBatchDescriptor {
    std::uint32_t recordCount = 0;
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
    std::uint64_t longValueOffset = 0;
    std::uint64_t longValueLength = 0; // 0 when it has none

    static const KTRecordLayout& layout(); // record 109
};

// Up to 1000 rows that follow each other in a temporary stream, with their long values in another. A batch is the unit
// of compression in the report file. Its image there is the number of rows, where each ends (both u32), and the rows.
struct SRBatch {
    struct Extent {
        std::uint64_t start = 0;
        std::uint64_t length = 0;
    };

    std::uint64_t start = 0;
    std::vector<std::uint32_t> rowEnds; // from the start; empty while the rows are in the report file only
    std::optional<Extent> longValues; // none while they are in the report file only
};
