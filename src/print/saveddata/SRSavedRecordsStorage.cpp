// The records that describe the saved records in the report file.

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRBatchWriter.h"
#include "print/saveddata/SRBurstingIndex.h"
#include "print/saveddata/SROlderRecords.h"
#include "print/saveddata/SRSavedRecords.h"
#include "print/status/DSStatusSink.h"

namespace {

constexpr std::uint16_t narrowVersion = 0x0701;
constexpr std::uint16_t longRecordsVersion = 0x0702; // the lengths of records have 32 bits
constexpr std::uint16_t largeDataVersion = 0x0703; // so have the counts of batches, and positions have 64
// This is a version of streams, not of records: loadStreams compares it with the version stored
// beside each stream number.
constexpr std::uint16_t batchStreamVersion = 0x0900;

// Record 45
struct Content {
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);

    // The length of one record's database part, not of a stream. A formulaLength of 0 means that
    // the records have no formula values.
    std::uint32_t databaseLength = 0;
    std::uint16_t memoCount = 0;
    std::uint32_t formulaLength = 0;
    std::uint32_t recordCount = 0;
    bool isUnsorted = true;
    bool isReadingComplete = false;
    bool hasIndex = false;
    SRStoredBatches database = SRStoredBatches::createEmpty(SRPart::database);
    SRStoredBatches formulas = SRStoredBatches::createEmpty(SRPart::formula);
    // The order of the rows. It is only read: what is written has its order in the data view.
    SRStreamInfo index {0, u"IndexStream", batchStreamVersion};
    SRBatchDescriptor::List indexBatches = {};
    // Of older data
    SROlderRecords::Form form = SROlderRecords::Form::imploded;
    std::uint32_t memoShift = 0;
    std::uint32_t memoWrapLength = 0;

    // Such a stream has no descriptors for blocks of its own, so loadBatches doesn't look for
    // them, and load converts the rows instead of taking over the batches.
    bool hasWholeMemoStream() const
    {
        return database.memoValues.number != 0 && database.memoValues.version <= SROlderRecords::wholeMemoStreamVersion;
    }

private:
    std::uint16_t chooseVersion() const;
    KTCode loadStreams(KTRecordArchive&, std::uint16_t version);
    KTCode loadBatches(KTRecordArchive&, SRWidth countWidth);
};

// The three widths grow at different versions. Version 0x0702 has lengths of 32 bits, but still
// counts of 16 and positions of 32; 0x0703 has 32, 32 and 64.
SRWidth getLengthWidth(std::uint16_t version) { return version > narrowVersion ? SRWidth::bits32 : SRWidth::bits16; }
SRWidth getCountWidth(std::uint16_t version) { return version == largeDataVersion ? SRWidth::bits32 : SRWidth::bits16; }
SRWidth getRangeWidth(std::uint16_t version) { return version == largeDataVersion ? SRWidth::bits64 : SRWidth::bits32; }

bool hasPartialBatch(std::span<const SRBatchDescriptor> batches, std::uint32_t capacity)
{
    return std::ranges::any_of(batches, [&](const SRBatchDescriptor& batch) { return batch.recordCount < capacity; });
}

std::uint16_t Content::chooseVersion() const
{
    const std::span<const SRBatchDescriptor> memos = database.memoBatches;
    // The stored database count includes the memo batches, so their sum must fit into 16 bits. A
    // memo batch that isn't full also calls for the large form, unless it is the last. The test
    // for empty comes first, since size() - 1 would wrap around at 0.
    bool isLarge = database.batches.size() + memos.size() > UINT16_MAX
        || (!memos.empty()
            && hasPartialBatch(memos.first(memos.size() - 1), SRBatchWriter::getMemoBatchCapacity(memoCount)));
    for (const SRStoredBatches* part : {&database, &formulas}) {
        // The end of a range counts, not just its start: 0xFFFFFF00 with a length of 0x200 ends at
        // 0x100000100, beyond 32 bits.
        for (const SRStreamInfo* stream : {&part->rows, &part->longValues, &part->memoValues})
            isLarge |= stream->start + stream->length > UINT32_MAX;
    }
    if (isLarge)
        return largeDataVersion;
    // A length of 65535 still fits the narrow version, 65536 doesn't. The large version has been
    // tried first, as it covers long records too.
    return std::max(databaseLength, formulaLength) > UINT16_MAX ? longRecordsVersion : narrowVersion;
}

KTCode Content::store(KTRecordArchive& archive) const
{
    constexpr std::uint16_t unusedWord = 0;
    constexpr bool keepsMemos = true;
    const std::uint16_t version = chooseVersion();
    TRY(archive.startRecord(SRRecordType::savedRecordsContent, version, 2));
    TRY(storeNumbers(archive, getLengthWidth(version), {databaseLength}));
    TRY(archive.store(memoCount));
    TRY(storeNumbers(archive, getLengthWidth(version), {formulaLength}));
    TRY(storeValues(archive, recordCount, isUnsorted, unusedWord, keepsMemos, isReadingComplete,
        hasPartialBatch(database.batches, SRBatchDivision::recordsPerBatch), unusedWord));

    // The numbers have the memo values second, the ranges below have them last. loadStreams
    // follows both orders, so a change to either must be made on both sides.
    for (const SRStreamInfo* stream : {&database.rows, &database.memoValues, &formulas.rows, &index})
        TRY(storeValues(archive, stream->number, stream->version));
    TRY(archive.store(hasIndex));
    for (const SRStreamInfo* stream : {&database.rows, &formulas.rows, &index, &database.memoValues})
        TRY(storeNumbers(archive, getRangeWidth(version), {stream->start, stream->length}));
    // Loading takes these two zeros as memoShift and memoWrapLength. They can't be left out, since
    // the counts are expected right after them.
    TRY(storeNumbers(archive, SRWidth::bits32, {0, 0})); // the range in a memo stream of the older form

    const std::size_t memoBatchCount = database.memoBatches.size();
    // With 5 row batches and 2 memo batches the first count is 7 and the last is 2. The memo value
    // blocks have no count of their own: loading expects as many as there are memo batches.
    TRY(storeNumbers(archive, getCountWidth(version),
        {database.batches.size() + memoBatchCount, formulas.batches.size(), indexBatches.size(), memoBatchCount}));
    TRY(storeDescriptors(archive, database.batches, database.rows.start, database.longValues.start));
    TRY(storeDescriptors(archive, database.memoBatches, database.rows.start));
    TRY(storeDescriptors(archive, formulas.batches, formulas.rows.start, formulas.longValues.start));
    TRY(storeDescriptors(archive, database.memoValueBlocks, database.memoValues.start));
    // These come last because loadStreams accepts a record that ends before them.
    for (const SRStreamInfo* stream : {&database.longValues, &formulas.longValues}) {
        TRY(storeValues(archive, stream->number, stream->version));
        TRY(storeNumbers(archive, getRangeWidth(version), {stream->start, stream->length}));
    }
    return archive.endRecord();
}

KTCode Content::load(KTRecordArchive& archive)
{
    const std::uint16_t version = TRY(openRecord(archive, SRRecordType::savedRecordsContent, largeDataVersion));
    std::uint16_t ignored = 0;
    databaseLength = static_cast<std::uint32_t>(TRY(loadNumber(archive, getLengthWidth(version))));
    TRY(archive.load(memoCount));
    formulaLength = static_cast<std::uint32_t>(TRY(loadNumber(archive, getLengthWidth(version))));
    // The discarded values are, in order, the first unused word, keepsMemos, the mark for a
    // partial batch and the second unused word.
    TRY(loadValues(archive, recordCount, isUnsorted, ignored, ignored, isReadingComplete, ignored, ignored));
    TRY(loadStreams(archive, version));
    return archive.skipRestOfRecord();
}

KTCode Content::loadStreams(KTRecordArchive& archive, std::uint16_t version)
{
    auto loadNumberAndVersion = [&](SRStreamInfo& stream) {
        TRY(loadValues(archive, stream.number, stream.version));
        // A newer stream may have a form that can't be read here, so loading stops before its
        // ranges or batches are used.
        return stream.version > batchStreamVersion ? KTRStoreError(codes::versionMismatch) : success;
    };
    auto loadRange = [&](SRStreamInfo& stream) {
        stream.start = TRY(loadNumber(archive, getRangeWidth(version)));
        stream.length = TRY(loadNumber(archive, getRangeWidth(version)));
        return success;
    };
    for (SRStreamInfo* stream : {&database.rows, &database.memoValues, &formulas.rows, &index})
        TRY(loadNumberAndVersion(*stream));
    TRY(archive.load(hasIndex));

    // The older forms, whose streams were compressed as a whole, end before the ranges or before the descriptors.
    if (archive.getNBytesLeftInRecord() == 0)
        return success;
    // The form follows from how far the record reaches, not from its version number. It is raised
    // step by step as more bytes turn out to be left.
    form = SROlderRecords::Form::ranges;
    for (SRStreamInfo* stream : {&database.rows, &formulas.rows, &index, &database.memoValues})
        TRY(loadRange(*stream));
    if (archive.getNBytesLeftInRecord() > 0)
        TRY(loadValues(archive, memoShift, memoWrapLength));
    if (archive.getNBytesLeftInRecord() == 0)
        return success;
    form = SROlderRecords::Form::batches;
    TRY(loadBatches(archive, getCountWidth(version)));

    for (SRStoredBatches* part : {&database, &formulas}) {
        // The long values of the formulas may be missing while those of the database are there, so
        // the end is tested for each part.
        if (archive.getNBytesLeftInRecord() == 0)
            break;
        TRY(loadNumberAndVersion(part->longValues));
        TRY(loadRange(part->longValues));
        for (SRBatchDescriptor& batch : part->batches) {
            // The batch descriptors come before this range in the record, so its start wasn't
            // known when they were read. Only now can the offsets be made relative to it: 1500
            // with a start of 1000 becomes 500.
            if (batch.longValues)
                batch.longValues->offset -= part->longValues.start;
        }
    }
    return success;
}

KTCode Content::loadBatches(KTRecordArchive& archive, SRWidth countWidth)
{
    std::array<std::uint64_t, 4> counts {};
    for (std::uint64_t& count : counts)
        count = TRY(loadNumber(archive, countWidth));
    auto [databaseCount, formulaCount, indexCount, memoBatchCount] = counts;
    // Without this test the subtraction below would wrap around: 3 batches with 5 memo batches
    // would give a huge count of descriptors to load.
    if (memoBatchCount > databaseCount)
        return refuseDamagedData();
    database.batches = TRY(loadDescriptors(archive, databaseCount - memoBatchCount, database.rows.start));
    database.memoBatches = TRY(loadDescriptors(archive, memoBatchCount, database.rows.start));
    formulas.batches = TRY(loadDescriptors(archive, formulaCount, formulas.rows.start));
    indexBatches = TRY(loadDescriptors(archive, indexCount, index.start));
    // The number and version of the memo stream, on which this depends, were loaded before the
    // counts.
    if (!hasWholeMemoStream())
        database.memoValueBlocks = TRY(loadDescriptors(archive, memoBatchCount, database.memoValues.start));
    return success;
}

// An entry has the batch of a row in its low half, and the row's index in that batch in its high half.
KTResult<std::vector<SRRow>> readIndex(
    const Content& content, DSReportStreamPool& pool, const SRBatchDivision& division)
{
    std::vector<SRRow> rows;
    std::vector<bool> isListed(division.getRowCount());
    auto take = [&](std::uint32_t entry) {
        // The entry 0x00050002 means the row with index 5 in batch 2. A pair that the division
        // doesn't have makes the reading fail.
        const SRRow row = rows.emplace_back(TRY(division.findRow({entry & UINT16_MAX, entry >> 16})));
        if (isListed[row.index])
            return refuseDamagedData();
        isListed[row.index] = true;
        return success;
    };
    const std::shared_ptr<SRStoredRange> range = TRY(pool.openRange(content.index));
    TRY(SRBatch::expandEntries(*range, content.indexBatches, SRManagerID::recordIndex, take));
    // No row was listed twice, so an equal count means that all rows are listed. A shorter index
    // would drop records from the report without notice.
    if (rows.size() != division.getRowCount())
        return refuseDamagedData();
    return rows;
}

} // namespace

const SRBatchDivision& SRSavedRecords::getBatchDivision(const DSRecordLayout& layout)
{
    // A division that covers all rows is kept even if the layout now has other lengths, since
    // indexes name rows by it.
    if (m_division.getRowCount() == getRecordCount())
        return m_division;
    constexpr std::uint32_t mostBatchBytes = 0x80000;
    // Both parts are divided alike, so the longer one sets the limit.
    const std::uint32_t length =
        std::max(SRStoredPart::of(layout, SRPart::database).length, SRStoredPart::of(layout, SRPart::formula).length);
    // A length of 1000 bytes gives 524288 / 1000 = 524 rows. The second value makes batches larger
    // when there would be too many of them, and since it is at least 1, a record longer than the
    // limit still gets a batch. The cap of recordsPerBatch below has the last word.
    const std::uint32_t size =
        std::max(mostBatchBytes / length, getRecordCount() / SRBatchDivision::mostNamedBatches + 1);
    // Indexes made for the former division would point to the wrong rows, so they go before it is
    // replaced.
    releaseBurstingIndexes(SRPart::database);
    releaseBurstingIndexes(SRPart::formula);
    return m_division = {getRecordCount(), std::min(size, SRBatchDivision::recordsPerBatch)};
}

KTCode SRSavedRecords::store(KTRecordArchive& archive, DSReportStreamPool& pool, const Description& description)
{
    const DiagnosticLogger log(u"Saving saved records to stream");
    auto [recordLayout, keys, isSorted, sink] = description;
    const SRStoredLayout layout {
        SRStoredPart::of(recordLayout, SRPart::database), SRStoredPart::of(recordLayout, SRPart::formula)};
    // The division is settled before anything is written, since both parts are stored by it and
    // loadFormulas later compares the two.
    const SRBatchDivision& division = getBatchDivision(recordLayout);
    Content content {layout.database.length, layout.database.memoCount, layout.formulas.length, getRecordCount(),
        !isSorted, m_isReadingComplete};

    if (sink)
        sink->showSavingDataRecords();
    content.database = TRY(m_database->store(pool, layout.database, division, sink));
    // A failed addition of formulas makes the save fail. Formulas that are merely incomplete
    // don't: they are left out, and content.formulas stays empty.
    if (m_formulas)
        TRY(m_formulas->getFailure());
    if (m_formulas && hasFormulaRecords() && layout.formulas.length > 0) {
        if (sink)
            sink->showSavingFormulaRecords();
        content.formulas = TRY(m_formulas->store(pool, layout.formulas, division, sink));
    }
    if (sink)
        sink->clearStatusSink();

    TRY(storeRecordOf(
        archive, SRRecordType::savedRecords, narrowVersion, 1, static_cast<std::uint16_t>(keys.descriptors.size())));
    // The content describes the batches and their ranges, so it can be written only after both
    // parts are in their streams. The keys, the indexes and the end record follow in the order in
    // which they are read back.
    TRY(content.store(archive));
    for (const SRFieldDescriptor& key : keys.descriptors)
        TRY(layout.storeDescriptor(archive, key));
    TRY(getBurstingIndexes().store(archive, pool));
    return storeRecordOf(archive, SRRecordType::endOfSavedRecords, narrowVersion, 0);
}

// The stored sort keys are passed over, since the report state makes them from the report.
KTResult<SRSavedRecords::Loaded> SRSavedRecords::load(KTRecordArchive& archive, DSReportStreamPool& pool,
    const SRStoredLayout& layout, std::shared_ptr<SRTempStorage> storage, SRTextForm texts)
{
    const DiagnosticLogger log(u"Loading saved records");
    TRY(openRecord(archive, SRRecordType::savedRecords, narrowVersion));
    TRY(archive.skipRestOfRecord());
    Content content;
    TRY(content.load(archive));

    Loaded loaded {std::make_unique<SRSavedRecords>(std::move(storage)), !content.isUnsorted};
    SRSavedRecords& records = *loaded.records;
    records.m_isReadingComplete = content.isReadingComplete;
    // The columns come from the loaded layout, but the lengths from the content record, which
    // tells how long the stored rows really are.
    const SRStoredPart part {layout.database.columns, content.databaseLength, content.memoCount};
    const SRStoredPart formulaPart {layout.formulas.columns, content.formulaLength};
    const bool hasBatches = content.form == SROlderRecords::Form::batches;
    // Rows are converted at once for any of three reasons: they aren't in batches, their texts are
    // narrow, or their memos are in one whole stream. Otherwise the batches are taken over as they
    // are.
    if (content.recordCount > 0 && (!hasBatches || texts == SRTextForm::narrow || content.hasWholeMemoStream())) {
        TRY(records.convertRows(
            {content.form, texts, SRPart::database, part, content.database, content.memoShift, content.memoWrapLength},
            pool, content.recordCount));
        records.convertFormulas({content.form, texts, SRPart::formula, formulaPart, content.formulas}, pool);
    } else if (content.recordCount > 0) {
        TRY(records.m_database->load(std::move(content.database), pool, part));
        // The content record and the batch descriptors count the records separately. If they
        // disagree, row numbers can't be relied on, and loading fails.
        if (records.getRecordCount() != content.recordCount)
            return refuseDamagedData();
        // This must come before loadFormulas, which accepts formula batches only if they are
        // divided in the same way.
        records.m_division = records.m_database->getDivision();
        records.loadFormulas(std::move(content.formulas), pool, formulaPart);
    }
    // An index is of use only if the report reads the rows in another order than the stored one.
    // The older forms end before the descriptors that readIndex needs. If it fails, the order
    // stays empty and loading goes on.
    if (content.hasIndex && loaded.isSorted && hasBatches) {
        if (KTResult<std::vector<SRRow>> order = readIndex(content, pool, records.m_division); order.succeeded())
            loaded.order = order.take();
        else
            KTRIgnoreError(); // the rows are sorted again
    }

    // A report without bursting indexes is accepted; other failures end the loading.
    if (KTCode code = records.getBurstingIndexes().load(archive, pool); code.failed() && code != codes::recordNotFound)
        return code;
    if (texts == SRTextForm::narrow) { // so are the texts of its indexes, which the next save makes anew
        records.releaseBurstingIndexes(SRPart::database);
        records.releaseBurstingIndexes(SRPart::formula);
    }
    // Formula parts for just some of the rows are dropped, so that addFormulaRecord can begin with
    // the first row again.
    if (!records.hasFormulaRecords())
        records.resetFormulaRecords();
    TRY(skipRecord(archive, SRRecordType::endOfSavedRecords));
    return loaded;
}

// Formula values that don't match the rows are computed again.
void SRSavedRecords::loadFormulas(SRStoredBatches stored, DSReportStreamPool& pool, const SRStoredPart& part)
{
    // There are no formula values to store in this case, so all parts count as present and empty,
    // and nothing has to be computed.
    if (part.length == 0)
        m_emptyFormulaParts = getRecordCount();
    // If there is a length but no stream, the count stays 0. For a report with records this makes
    // hasFormulaRecords false, and load then leaves the formulas to be computed.
    if (part.length == 0 || stored.rows.number == 0)
        return;
    m_formulas = std::make_shared<SRBatchManager>(SRPart::formula, m_storage);
    const KTCode code = m_formulas->load(std::move(stored), pool, part);
    // Equal counts of rows aren't enough. The division must be the same too, as both parts of a
    // record are found by one batch and one index in it.
    if (code.succeeded() && m_formulas->getDivision() == m_division)
        return;
    DiagnosticLogger log(u"Building batches for V80");
    log.addInformation(u"Number of batch items different from number of records", u"Will invalidate formulas");
    if (code.failed())
        KTRIgnoreError();
    // The rejected manager is dropped as a whole, whether it failed to load or was divided
    // differently. The database rows stay usable, so loading doesn't fail.
    resetFormulaRecords();
}
