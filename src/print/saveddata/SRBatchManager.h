#pragma once

#include "print/records/SRTempStorage.h"
#include "print/saveddata/SRBatch.h"
#include "print/saveddata/SRRowPacker.h"

namespace plat {
class ByteReader;
class ByteWriter;
} // namespace plat
class DSStatusSink;
class SRBatchReader;
class SRSortedRows;

// Keeps one stored part of all saved records, as batches of packed rows. It is filled either by adding rows or by
// loading. In memory it needs four bytes for each row; the rest is in the temporary storage or in the report file.
class SRBatchManager final : public SRLongValueStore {
public:
    SRBatchManager(SRPart, const std::shared_ptr<SRTempStorage>&);
    ~SRBatchManager();

    std::uint32_t getRecordCount() const { return m_division.getRowCount(); }
    const SRBatchDivision& getDivision() const { return m_division; }
    std::uint64_t getRowsSize() const;
    std::uint64_t getLongValuesSize() const;
    KTCode getFailure() const { return m_failure; }
    bool isDamaged() const { return m_isDamaged; } // something in the report file couldn't be expanded
    SRRowPacker& getPacker() { return m_packer; }

    KTCode addRecord(SRRecord&); // after a failure all further calls fail
    KTCode readRecord(SRRow, SRRecord&); // the record's part must be clear
    // Makes it quick to read many rows in that order, at these positions in the data view.
    KTCode prepareOrder(std::span<const SRRow>);
    KTCode readCells(SRRow, std::span<SRCell>); // one for each column; they are valid until the next row is read
    KTCode readLongValue(const SRLongValueReference&, RDValueBytes&) override;

    // These add rows that come from no record, but from the data of an older report.
    void setColumns(const SRStoredPart&);
    KTResult<SRLongValueReference> writeLongValue(std::size_t column, std::span<const std::byte>);
    KTCode addCells(std::span<const SRCell> cells) { return appendPackedRow(m_packer.pack(cells)); }

    // Few rows without long values can be packed with others' bytes, and unpacked into a new manager.
    bool canPack() const;
    void pack(plat::ByteWriter&) const;
    void unpack(plat::ByteReader&, std::shared_ptr<const SRRowPacker::Columns>);

    // Loaded batches are copied as they are when they have that layout and division, and converted otherwise.
    KTResult<SRStoredBatches> store(DSReportStreamPool&, const SRStoredPart&, const SRBatchDivision&, DSStatusSink*);
    KTCode load(SRStoredBatches, DSReportStreamPool&, SRStoredPart);

private:
    struct Rows {
        std::uint64_t start = 0; // in m_rows
        std::vector<std::uint32_t> ends; // from the start; empty while the rows are in the report file only
    };
    struct Extent {
        std::uint64_t start = 0;
        std::uint64_t length = 0;
    };
    struct LongValue {
        RDValueBytes bytes;
        std::optional<SRLongValueReference> reference;
    };

    KTCode appendRecord(SRRecord&);
    KTCode appendRow(Rows&, std::span<const std::byte>);
    KTCode appendPackedRow(std::span<const std::byte>);
    KTResult<std::span<const std::byte>> findRow(SRRow);
    KTCode expandRows(std::uint32_t batch);
    KTCode noteDamage(KTCode);
    bool isStoredAs(const SRStoredPart&, const SRBatchDivision&) const;

    SRPart m_part;
    std::shared_ptr<SRTempStorage> m_storage;
    SRRowPacker m_packer;
    SROptionalStream m_rows;
    SROptionalStream m_longValues;
    std::unique_ptr<SRSortedRows> m_sortedRows; // for the last order, if there are many
    SRBatchDivision m_division;
    std::vector<Rows> m_batches;
    // Where the blocks of long values lie in their stream, once they are expanded. Rows that were added have one block.
    std::vector<std::optional<Extent>> m_blocks;
    std::vector<LongValue> m_lastLongValues; // by column, to recognise a value that repeats
    std::unique_ptr<SRBatchReader> m_reader; // of a loaded manager
    KTCode m_failure;
    bool m_isDamaged = false;
};
