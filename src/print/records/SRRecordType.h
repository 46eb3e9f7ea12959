#pragma once

#include <cstdint>

// The records of saved data. They share their numbering with the other records of the data sources' stream.
enum class SRRecordType : std::uint16_t {
    endOfDataSource = 2, // searches for the others stop here
    fieldDescriptor = 38,
    savedRecords = 44,
    savedRecordsContent = 45,
    endOfSavedRecords = 46,
    batchDescriptor = 109,
    burstingIndex = 112,
    streamInfo = 115,
};
