#pragma once

#include "print/records/SRStoredLayout.h"
#include "print/saveddata/SRBatchDivision.h"

namespace plat {
class ByteReader;
class ByteWriter;
} // namespace plat
class DSReportStreamPool;
class DSStatusSink;
class KTArchive;
class SRBatchManager;
class SRBurstingIndex;
class SRBurstingIndexSet;
class SRTempStorage;
struct SROlderRecords;
struct SRStoredBatches;

// The records that a run has read, so that the report can be printed, sorted, filtered and saved without reading the
// database again. The database parts and the formula parts are kept apart, since formulas may be computed anew.
//
// Each part knows the fields that it was saved with, so rows can be read into a record of any layout: a field that the
// layout lacks is skipped, and a field that wasn't saved, or had another type, is null.
class SRSavedRecords {
public:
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
    bool holdsAllOf(const DSRecordLayout&, SRPart) const;
    bool isDamaged() const; // something in the report file has turned out to be unreadable

    // --- Reading. A row beyond the last sets isEndOfData once reading is complete, and is an error before.
    KTCode readRecord(SRRow, SRRecord&, Parts = Parts::both);

    // Returns all rows in the order of the keys; rows with equal keys keep their order. The keys are sorted in bounded
    // memory. `goOn` is called after each batch with the number of rows done; if it returns false, the result is empty.
    KTResult<std::vector<SRRow>> sort(
        const DSFieldLayout&, SRRecordSource&, const std::function<bool(std::uint32_t)>& goOn = {});

    // --- Bursting indexes. They are stored with the rows, and those of formulas are dropped with the formula parts.
    // Makes the indexes that are missing for these fields, and drops all others.
    KTCode updateBurstingIndexes(std::span<RDFieldDefinition* const>, SRRecordSource&);
    SRBurstingIndex* findBurstingIndex(const RDFieldDefinition&) const; // null unless one covers all rows
    void setLetterCase(KTCase); // call it before indexes are made or used

    // --- Packing. The few records of a subreport fit into some bytes, apart from their columns.
    using PackedColumns = std::array<std::shared_ptr<const std::vector<SRFieldDescriptor>>, 2>; // by part
    bool canPack() const;
    PackedColumns getPackedColumns() const;
    void pack(plat::ByteWriter&) const; // without the bursting indexes
    void unpack(plat::ByteReader&, const PackedColumns&); // into a new object

    // --- Storage. Loading reads the description alone, and a batch is expanded when one of its rows is first read.
    // Storing changes nothing that can be read from this object.

    // The batches of the report file. Once made or loaded they stay the same, since views and indexes refer to them.
    const SRBatchDivision& getBatchDivision(const DSRecordLayout&);

    struct Description {
        const DSRecordLayout& layout;
        const DSFieldLayout& keys;
        bool isSorted = false; // the data view has an order
        DSStatusSink* sink = nullptr;
    };
    KTCode store(KTRecordArchive&, DSReportStreamPool&, const Description&);

    struct Loaded {
        std::unique_ptr<SRSavedRecords> records;
        bool isSorted = false; // the report doesn't read the rows in the order in which they are stored
        std::vector<SRRow> order = {}; // if the records have one of their own
    };
    // The layout is the one that the report state has loaded. Fails with versionMismatch for data of a newer version.
    static KTResult<Loaded> load(KTRecordArchive&, DSReportStreamPool&, const SRStoredLayout&,
        std::shared_ptr<SRTempStorage>, SRTextForm = SRTextForm::wide);

    // --- Older reports (SROlderRecords.cpp). Their rows are converted at once.
    // Reads the form of versions 5 and 6, without the formula values. Returns null if the reading was incomplete.
    static KTResult<std::unique_ptr<SRSavedRecords>> loadFromArchive(
        KTArchive&, DSReportStreamPool&, SRStoredPart database, std::shared_ptr<SRTempStorage>);
    SRBatchManager& getDatabaseRows() { return *m_database; } // for an SRRowConverter

private:
    SRBatchManager* findPart(SRPart part) const { return (part == SRPart::database ? m_database : m_formulas).get(); }
    std::uint32_t getFormulaPartCount() const;
    SRBurstingIndexSet& getBurstingIndexes();
    void releaseBurstingIndexes(SRPart);
    void loadFormulas(SRStoredBatches, DSReportStreamPool&, const SRStoredPart&);
    KTCode convertRows(const SROlderRecords&, DSReportStreamPool&, std::uint32_t recordCount);
    void convertFormulas(const SROlderRecords&, DSReportStreamPool&);

    std::shared_ptr<SRTempStorage> m_storage;
    // Records share these while they have long values that aren't read yet.
    std::shared_ptr<SRBatchManager> m_database;
    std::shared_ptr<SRBatchManager> m_formulas; // null while no formula part holds a value
    std::uint32_t m_emptyFormulaParts = 0; // their number in this case
    SRBatchDivision m_division; // out of date unless it covers all rows
    std::unique_ptr<SRBurstingIndexSet> m_burstingIndexes; // made on first use
    bool m_isReadingComplete = false;
};
