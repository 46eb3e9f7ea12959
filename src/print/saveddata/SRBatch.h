#pragma once

#include "print/records/DSReportStreamPool.h"
#include "print/records/SRStoredLayout.h"
#include "print/saveddata/SRBatchDivision.h"

// Batches as the report file has them. Each is an image of records of one size, compressed on its own.

// What the records of a batch are.
enum class SRManagerID : std::uint16_t {
    recordIndex = 1,
    databaseRecords = 2,
    databaseMemos = 3,
    formulaRecords = 5,
    viewOrder = 8,
};

// Where a batch lies in the report file. In memory the offsets count from the start of their range; in the record they
// count from the start of the stream.
struct SRBatchDescriptor {
    using List = std::vector<SRBatchDescriptor>;

    std::uint32_t recordCount = 0; // for the values of a memo batch: the number of its first record
    std::uint32_t compactSize = 0;
    SRStoredBlock block = {};
    // Triples that each take a gap out of a record: where the bytes behind it begin, their length, where they go.
    std::vector<std::uint32_t> compactionMap = {};
    std::optional<SRStoredBlock> longValues = {};

    KTCode store(KTRecordArchive&, std::uint64_t rangeStart, std::uint64_t longValuesStart = 0) const; // record 109
    KTCode load(KTRecordArchive&, std::uint64_t rangeStart); // the caller corrects the offset of the long values
};

KTCode storeDescriptors(
    KTRecordArchive&, const SRBatchDescriptor::List&, std::uint64_t rangeStart, std::uint64_t longValuesStart = 0);
KTResult<SRBatchDescriptor::List> loadDescriptors(KTRecordArchive&, std::uint64_t count, std::uint64_t rangeStart);
// Fails when a batch is empty or larger than that.
KTResult<SRBatchDivision> getBatchDivision(std::span<const SRBatchDescriptor>, std::uint32_t largestSize);

// The image of one batch: a header, an optional order of the records, and the records. In these, each text may have
// been narrowed to the widest value that it has in the batch.
class SRBatch {
public:
    // --- Writing. The records are zeros at first.
    SRBatch(
        SRManagerID, std::uint32_t count, std::uint32_t capacity, std::uint32_t fullSize, std::uint32_t compactSize);
    std::span<std::byte> getRecord(std::uint32_t index);
    KTResult<SRBatchDescriptor> compress(SRStreamCompressor&) const;

    // --- Reading. Fails unless the image is what the descriptor and the arguments say.
    static KTResult<SRBatch> expand(
        const SRStoredRange&, const SRBatchDescriptor&, SRManagerID, std::uint32_t fullSize);
    // Reads the next of several images with full records, as versions before 8 have them (SROlderRecords.cpp).
    static KTResult<SRBatch> read(KTFileBase& images);
    SRManagerID getID() const { return m_header.id; }
    std::uint32_t getCount() const { return m_header.count; }
    std::uint32_t getFullSize() const { return m_header.fullSize; }
    // Moves the slots from their places in a full record to those in this batch's records.
    KTCode compactSlots(std::span<SRFieldSlot>, std::span<const std::uint32_t> compactionMap) const;

    // Batches of plain 32-bit entries.
    static KTResult<SRBatchDescriptor> compressEntries(
        SRStreamCompressor&, SRManagerID, std::span<const std::uint32_t>, std::uint32_t capacity);
    static KTCode expandEntries(const SRStoredRange&, const SRBatchDescriptor::List&, SRManagerID,
        const std::function<KTCode(std::uint32_t entry)>&);

private:
    struct [[gnu::packed]] Header {
        SRManagerID id;
        std::uint32_t count;
        std::uint32_t fullSize;
        std::uint32_t capacity;
        std::uint32_t indexCount; // the count when the records have an order, else 0
    };

    SRBatch() = default;
    std::size_t getRecordsStart() const
    {
        return sizeof(Header) + std::size_t {m_header.count} * sizeof(std::uint16_t);
    }
    std::uint32_t getPhysicalIndex(std::uint32_t index) const;

    Header m_header {};
    std::uint32_t m_compactSize = 0;
    std::vector<std::byte> m_image;
};

// In the slot of a text that exceeds it.
struct [[gnu::packed]] SRSpilledValueReference {
    char16_t emptyText = 0;
    std::uint32_t mark = UINT32_MAX;
    std::uint32_t offset = 0; // among the long values of the batch
    std::uint32_t length = 0;
};

// A memo record has one entry for each memo or picture of a row. Memo records have batches of their own.
struct SRMemoEntry {
    std::uint16_t memoIndex = 0;
    std::uint16_t reserved = 0;
    std::uint32_t offset = 0; // among the values of the memo batch, where the value follows its length (u32)
    std::uint32_t length = 0; // 0: there is no value
};

// What the report file has of one part of all rows.
struct SRStoredBatches {
    SRStreamInfo rows; // the batches, and then the memo batches
    SRStreamInfo longValues;
    SRStreamInfo memoValues;
    SRBatchDescriptor::List batches = {};
    SRBatchDescriptor::List memoBatches = {};
    SRBatchDescriptor::List memoValueBlocks = {}; // one for each memo batch

    static SRStoredBatches createEmpty(SRPart); // with the names and versions of the streams
};
