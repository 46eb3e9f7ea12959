#pragma once

#include "print/saveddata/SRBatch.h"
#include "print/saveddata/SRRowPacker.h"

// Reads one part of the saved records from the report file, a batch at a time.
//
// Long texts, memos and pictures are only referred to. Their blocks are numbered: first comes one for the long texts of
// each batch, then one for the values of each memo batch.
class SRBatchReader {
public:
    // Fails when a stream is missing or a slot lies outside its record.
    static KTResult<std::unique_ptr<SRBatchReader>> open(
        SRStoredBatches, DSReportStreamPool&, SRPart, const SRStoredPart&);

    const SRStoredBatches& getStored() const { return m_stored; }
    std::span<const SRFieldSlot> getSlots() const { return m_slots; }
    std::uint32_t getRecordLength() const { return m_recordLength; }
    std::uint16_t getMemoCount() const { return m_memoCount; }
    std::size_t getBlockCount() const { return m_stored.batches.size() + m_stored.memoValueBlocks.size(); }

    // Hands over each row of the batch, as one cell for each slot.
    KTCode readBatch(std::uint32_t batch, const std::function<KTCode(std::span<const SRCell>)>&) const;
    KTCode expandLongValues(std::uint32_t block, KTFileBase& output) const;
    KTResult<SRStoredBatches> copy(DSReportStreamPool&) const; // into the file that is being written

private:
    using MemoBatches = std::map<std::uint32_t, SRBatch>; // those that the rows of one batch have needed

    KTCode readMemos(std::uint32_t recordNumber, MemoBatches&, std::span<SRCell>) const;

    SRPart m_part = SRPart::database;
    SRStoredBatches m_stored;
    std::shared_ptr<SRStoredRange> m_rows;
    std::shared_ptr<SRStoredRange> m_longValues;
    std::shared_ptr<SRStoredRange> m_memoValues;
    std::vector<SRFieldSlot> m_slots;
    std::uint32_t m_recordLength = 0;
    std::uint16_t m_memoCount = 0;
    std::vector<std::optional<std::size_t>> m_columnOfMemo; // by memo index
    SRBatchDivision m_memoDivision;
};
