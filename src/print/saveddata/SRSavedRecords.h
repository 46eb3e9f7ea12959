#pragma once

#include "print/records/DSFieldLayout.h"
#include "print/records/SRRecord.h"

#include <functional>

class DSReportStreamPool;
class DSStatusSink;
class SRBatchManager;
class SRBurstingIndex;
class SRTempStorage;

// The records that a run has read, so that the report can be printed, sorted, filtered and saved without reading the
// database again. The database parts and the formula parts are kept apart, since formulas may be computed anew.
//
// Each part knows the fields that it was saved with, so rows can be read into a record of any layout: a field that the
// layout lacks is skipped, and a field that wasn't saved, or had another type, is null.
class SRSavedRecords {
public:
    static constexpr std::uint32_t recordsPerBatch = 1000;
    enum class Parts { database, both };

    explicit SRSavedRecords(std::shared_ptr<SRTempStorage>);
    ~SRSavedRecords();

    // --- Adding. The first record decides which fields are saved. After a failure all further additions fail.
    KTCode addRecord(SRRecord&); // both parts; memos that repeat those of the record before are kept once
    void finishReading() { m_isReadingComplete = true; }
    bool isReadingComplete() const { return m_isReadingComplete; }
    std::uint32_t getRecordCount() const;
    // The bytes that both parts take; those of loaded records are compressed.
    std::uint64_t getRowsSize() const;
    std::uint64_t getLongValuesSize() const;

    void resetFormulaRecords(); // drops all formula parts
    KTCode addFormulaRecord(SRRecord&); // for each row again, in order
    bool hasFormulaRecords() const; // for every row

    // Releases the saved fields that the layout lacks. Their values can't be read afterwards.
    void setRecordLayout(const DSRecordLayout&);
    bool holds(const RDFieldDefinition&) const; // in the field's present type

    // --- Reading. A row beyond the last sets isEndOfData once reading is complete, and is an error before.
    KTCode readRecord(SRRow, SRRecord&, Parts = Parts::both);

    // Returns all rows in the order of the keys; rows with equal keys keep their order. The keys are sorted in bounded
    // memory. `goOn` is called after each batch with the number of rows done; if it returns false, the result is empty.
    KTResult<std::vector<SRRow>> sort(
        const DSFieldLayout&, SRRecordSource&, const std::function<bool(std::uint32_t)>& goOn = {});

    // --- Bursting indexes. They are stored with the rows, and those of formulas are dropped with the formula parts.
    // Makes the indexes that are missing for these fields, and drops all others. After a failure none is added.
    KTCode updateBurstingIndexes(std::span<RDFieldDefinition* const>, SRRecordSource&);
    SRBurstingIndex* findBurstingIndex(const RDFieldDefinition&) const; // null unless one covers all rows

    // --- Storage. Loading reads the description alone, and a batch is expanded when one of its rows is first read.
    // Storing changes nothing in this object.
    KTCode store(KTRecordArchive&, DSReportStreamPool&, DSStatusSink* = nullptr);
    // Fails with versionMismatch for saved data of a newer version.
    static KTResult<std::unique_ptr<SRSavedRecords>> load(
        KTRecordArchive&, DSReportStreamPool&, std::shared_ptr<SRTempStorage>);

private:
    std::shared_ptr<SRTempStorage> m_storage;
    // Records share these while they have long values that aren't read yet.
    std::shared_ptr<SRBatchManager> m_database;
    std::shared_ptr<SRBatchManager> m_formulas;
    std::vector<std::unique_ptr<SRBurstingIndex>> m_burstingIndexes;
    bool m_isReadingComplete = false;
};
