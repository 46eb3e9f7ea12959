#pragma once

#include "print/records/SRTempStorage.h"
#include "print/saveddata/SRBatch.h"
#include "print/saveddata/SRRowPacker.h"

// Keeps one stored part of all saved records, as batches of packed rows. It is filled either by adding rows or by
// loading. In memory it needs four bytes for each row; the rest is in the temporary storage or in the report file.
class SRBatchManager final : public SRLongValueStore {
public:
    SRBatchManager(SRPart, const std::shared_ptr<SRTempStorage>&);

    std::uint32_t getRecordCount() const { return m_recordCount; }
    std::uint64_t getRowsSize() const { return m_storedRows ? m_storedRows->getInfo().length : m_rows.getLength(); }
    std::uint64_t getLongValuesSize() const
    {
        return m_storedLongValues ? m_storedLongValues->getInfo().length : m_longValues.getLength();
    }
    KTCode getFailure() const { return m_failure; }
    SRRowPacker& getPacker() { return m_packer; }

    KTCode addRecord(SRRecord&); // after a failure all further calls fail
    KTCode readRecord(SRRow, SRRecord&); // the record's part must be clear
    KTCode readLongValue(const SRLongValueReference&, RDValueBytes&) override;

    KTCode store(KTRecordArchive&, DSReportStreamPool&);
    KTCode load(KTRecordArchive&, DSReportStreamPool&);

private:
    struct Stored;
    struct LongValue {
        RDValueBytes bytes;
        std::optional<SRLongValueReference> reference;
    };

    KTCode appendRow(SRRecord&);
    KTResult<SRLongValueReference> writeLongValue(std::size_t column, std::span<const std::byte>);
    KTCode expandRows(std::size_t batch);
    KTCode expandLongValues(std::size_t batch);
    KTCode writeBatches(Stored&, DSReportStreamPool&);
    KTResult<SRStoredBlock> compressRows(const SRBatch&, SRStreamCompressor&);

    SRPart m_part;
    SRRowPacker m_packer;
    SRTempStream m_rows;
    SRTempStream m_longValues;
    std::vector<SRBatch> m_batches;
    std::uint32_t m_recordCount = 0;
    std::vector<LongValue> m_lastLongValues; // by column, to recognise a value that repeats
    KTCode m_failure;

    // Of a loaded manager
    std::vector<SRBatchDescriptor> m_descriptors;
    std::shared_ptr<SRStoredRange> m_storedRows;
    std::shared_ptr<SRStoredRange> m_storedLongValues;
};
