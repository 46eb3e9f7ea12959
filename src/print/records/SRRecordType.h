#pragma once

#include "ktlib/archive/KTRecordLayout.h"

// The records of saved data. They share their numbering with the other records of the data sources' stream.
enum class SRRecordType : std::uint16_t {
    endOfDataSource = 2, // searches for the others stop here
    fieldDescriptor = 38,
    savedRecords = 44,
    savedRecordsContent = 45,
    endOfSavedRecords = 46,
    batchSortIndex = 94,
    dataView = 95,
    recordFilter = 96,
    batchDescriptor = 109,
    burstingIndexSet = 110,
    endOfBurstingIndexSet = 111,
    burstingIndex = 112,
    endOfBurstingIndex = 113,
    burstingValues = 114,
    streamInfo = 115,
};

// --- For the records whose fields depend on their version, which no KTRecordLayout can describe.

template <typename... Values>
KTCode storeValues(KTRecordArchive& archive, const Values&... values)
{
    KTCode code; // the archive repeats its first failure
    ((code = storeValue<Values>(archive, values)), ...);
    return code;
}

template <typename... Values>
KTCode loadValues(KTRecordArchive& archive, Values&... values)
{
    KTCode code;
    ((code = code.failed() ? code : loadValue<Values>(archive, values)), ...);
    return code;
}

template <typename... Values>
KTCode storeRecordOf(
    KTRecordArchive& archive, SRRecordType type, std::uint16_t version, std::uint16_t level, const Values&... values)
{
    TRY(archive.startRecord(type, version, level));
    TRY(storeValues(archive, values...));
    return archive.endRecord();
}

// Finds the next record of the type and returns its version.
KTResult<std::uint16_t> openRecord(KTRecordArchive&, SRRecordType,
    std::uint16_t newestVersion = KTRecordArchive::anyVersion, SRRecordType stopType = SRRecordType::endOfDataSource);
KTCode skipRecord(KTRecordArchive&, SRRecordType);

// A count, length or position in as many bytes as the record's version gives it. Storing fails if it doesn't fit.
enum class SRWidth : std::uint8_t { bits16 = 2, bits32 = 4, bits64 = 8 };
KTCode storeNumbers(KTRecordArchive&, SRWidth, std::initializer_list<std::uint64_t>);
KTResult<std::uint64_t> loadNumber(KTRecordArchive&, SRWidth);

KTCode refuseDamagedData(std::source_location = std::source_location::current());
// Returns whether saved data that can't be read is damaged. It isn't if only the temporary files could not be written:
// then it must be kept, as its database may no longer exist.
bool meansDamage(KTCode);
// Throws if the data isn't damaged, for callers that would otherwise discard it.
void requireDamage(KTCode);

// Positions and lengths in streams are stored in 32 bits. Fails for one that doesn't fit.
KTResult<std::uint32_t> toStoredPosition(std::uint64_t);
