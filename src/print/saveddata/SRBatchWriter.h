#pragma once

#include "print/saveddata/SRBatchManager.h"

// Converts the packed rows of one part into the batches of the report file. It serves one save.
class SRBatchWriter {
public:
    SRBatchWriter(SRBatchManager&, SRPart, const SRStoredPart&, const std::shared_ptr<SRTempStorage>&);

    KTResult<SRStoredBatches> write(DSReportStreamPool&, const SRBatchDivision&, DSStatusSink*);

    static std::uint32_t getMemoBatchCapacity(std::uint16_t memoCount);

private:
    // Blocks that wait for their stream, because one range is written at a time.
    struct Blocks {
        void endBlock() { ends.push_back(bytes.getLength()); }
        std::uint64_t getStart(std::size_t block) const { return block > 0 ? ends[block - 1] : 0; }
        std::uint64_t getOpenLength() const { return bytes.getLength() - getStart(ends.size()); }
        KTResult<SRStoredBlock> compress(SRStreamCompressor&, std::size_t block);

        SRTempStream bytes;
        std::vector<std::uint64_t> ends = {};
    };
    struct LastMemo {
        RDValueBytes bytes;
        std::optional<SRMemoEntry> entry; // none at the start of a memo batch
    };

    KTCode readRow(std::uint32_t row);
    const SRCell& getCell(std::size_t column) const;
    KTResult<std::vector<SRFieldSlot>> measureTexts(std::uint32_t firstRow, std::uint32_t count);
    KTCode writeBatch(SRStreamCompressor&, std::uint32_t firstRow, std::uint32_t count);
    KTCode writeRecord(std::span<std::byte> record, std::span<const SRFieldSlot>);
    KTCode writeLongText(std::byte* slot, const SRLongValueReference&);
    KTCode writeMemo(const SRCell&, std::uint16_t memoIndex);
    KTCode writeMemoBatches(SRStreamCompressor&);
    KTCode writeLongValues(SRStreamCompressor&);
    KTCode writeMemoValues(SRStreamCompressor&);
    void endMemoBatch();

    SRBatchManager& m_rows;
    SRPart m_kind;
    const SRStoredPart& m_part;
    SRStoredBatches m_stored;
    std::vector<SRCell> m_cells; // of the row that was read last, and one more that is always null
    std::vector<std::size_t> m_cellOfColumn;
    RDValueBytes m_value;
    Blocks m_longValues; // one for each batch
    Blocks m_memoRecords; // these two have one for each memo batch
    Blocks m_memoValues;
    std::vector<LastMemo> m_lastMemos; // by memo index
};
