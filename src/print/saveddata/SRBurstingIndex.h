#pragma once

#include "print/records/DSFieldLayout.h"
#include "print/records/DSReportStreamPool.h"
#include "print/records/SRTempStorage.h"
#include "print/saveddata/SRBatchDivision.h"

class SRSavedRecords;

// The two streams that the bursting indexes of one part share. Their content is in the temporary storage or, until it
// is needed, in the report file.
struct SRBurstingStreams {
    struct Stream {
        KTCode expand();

        SRTempStream content;
        std::shared_ptr<SRStoredRange> stored = {};
    };

    // For a value and a batch: the batch, and the rows that hold the value, either as one run or as bits.
    Stream entries;
    // For a value: its length (u32), its bytes, the number of its entries (u16), and the offset of each (u32).
    Stream values;
};

// The distinct values of one field in ascending order, each with the rows that hold it. With it a selection on that
// field can rule rows out without expanding them. Texts that differ only in trailing blanks are one value.
class SRBurstingIndex {
public:
    SRBurstingIndex(std::shared_ptr<SRBurstingStreams> streams, const SRBatchDivision& division)
        : m_streams(std::move(streams))
        , m_division(&division)
    {
    }

    const SRFieldDescriptor& getColumn() const { return m_column; }

    // Returns false when the streams have outgrown their 32-bit offsets.
    KTResult<bool> build(const DSFieldPlace&, SRSavedRecords&, SRRecord&, KTCase, std::shared_ptr<SRTempStorage>);
    // Returns for each row whether its value passes. The test gets the bytes of a value, which are empty for a null.
    KTResult<std::vector<bool>> testRows(const std::function<bool(std::span<const std::byte>)>&);

    KTCode store(KTRecordArchive&) const; // records 112 to 114
    KTResult<bool> load(KTRecordArchive&, SRPart); // returns whether the index can be used

private:
    KTCode writeValue(const void* value, std::span<const SRRow>);
    KTCode writeEntry(std::uint32_t batch, std::span<const SRRow>);
    KTCode markRowsOfEntry(std::uint32_t offset, std::vector<bool>& rows);

    std::shared_ptr<SRBurstingStreams> m_streams;
    const SRBatchDivision* m_division;
    SRFieldDescriptor m_column;
    bool m_hasNull = false;
    std::vector<std::uint32_t> m_valueOffsets;
};

// The bursting indexes of the saved records. They only save time: if one fails, the rows are read without it.
class SRBurstingIndexSet {
public:
    // The division must outlive the set.
    SRBurstingIndexSet(std::shared_ptr<SRTempStorage>, const SRBatchDivision&);

    SRBurstingIndex* find(const RDFieldDefinition&);
    // Makes the indexes of one part those of these places. After a failure that part has none.
    KTCode update(SRPart, std::span<const DSFieldPlace* const>, SRSavedRecords&, SRRecord&);
    void release(SRPart);
    void releaseFieldsMissingFrom(const DSRecordLayout&);
    void setLetterCase(KTCase); // a change releases all indexes, since it changes which texts are one value

    KTCode store(KTRecordArchive&, DSReportStreamPool&); // records 110 and 111, with the indexes between them
    KTCode load(KTRecordArchive&, DSReportStreamPool&);

private:
    struct Side {
        std::shared_ptr<SRBurstingStreams> streams;
        std::vector<std::unique_ptr<SRBurstingIndex>> indexes;
    };

    Side createSide() const;

    std::shared_ptr<SRTempStorage> m_storage;
    const SRBatchDivision& m_division;
    std::array<Side, 2> m_sides; // by part
    std::optional<KTCase> m_letterCase;
};
