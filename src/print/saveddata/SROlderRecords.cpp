#include "print/saveddata/SROlderRecords.h"

#include "ktlib/archive/KTArchive.h"
#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRRowConverter.h"
#include "print/saveddata/SRSavedRecords.h"

KTResult<SRBatch> SRBatch::read(KTFileBase& images)
{
    SRBatch batch;
    const std::uint64_t start = images.getPosition();
    TRY(images.read(&batch.m_header, sizeof batch.m_header));
    const Header& header = batch.m_header;
    batch.m_compactSize = header.fullSize;
    const std::uint64_t left = images.getLength() - start;
    if (header.count > UINT16_MAX || (header.indexCount != 0 && header.indexCount != header.count)
        || batch.getRecordsStart() + std::uint64_t {header.count} * header.fullSize > left)
        return refuseDamagedData();

    batch.m_image.resize(batch.getRecordsStart() + std::size_t {header.count} * header.fullSize);
    TRY(images.seek(start));
    TRY(images.read(batch.m_image.data(), batch.m_image.size()));
    for (std::uint32_t index = 0; index < header.indexCount; ++index) {
        if (batch.getPhysicalIndex(index) >= header.count)
            return refuseDamagedData();
    }
    return batch;
}

namespace {

class OlderRecordsReader {
public:
    OlderRecordsReader(
        const SROlderRecords& older, DSReportStreamPool& pool, const std::shared_ptr<SRTempStorage>& storage)
        : m_older(older)
        , m_pool(pool)
        , m_images(storage)
        , m_memoRecords(storage)
        , m_memoValues(storage)
    {
    }
    KTResult<SRBatchDivision> convert(SRBatchManager&);

private:
    using Form = SROlderRecords::Form;
    using BatchVisitor = std::function<KTCode(SRBatch&, const SRBatchDescriptor&)>;

    KTCode expandWhole(const SRStreamInfo&, KTFileBase& output);
    KTCode forEachBatch(SRManagerID, std::uint32_t recordSize, const BatchVisitor&);
    KTCode loadMemos();
    KTResult<RDValueBytes> readMemo(std::span<const std::byte> record, const SRFieldSlot&);
    KTCode convertBatch(SRRowConverter&, SRBatch&, const SRBatchDescriptor&);

    std::uint32_t getMemoRecordSize() const { return m_older.part.memoCount * std::uint32_t {sizeof(SRMemoEntry)}; }
    bool hasMemoBlocks() const { return !m_older.stored.memoValueBlocks.empty(); }

    const SROlderRecords& m_older;
    DSReportStreamPool& m_pool;
    std::vector<SRFieldSlot> m_slots;
    SRTempStream m_images; // of the batches, unless each is compressed on its own
    SRTempStream m_memoRecords;
    SRTempStream m_memoValues;
    SRBatchDivision m_memoDivision;
    std::vector<std::uint64_t> m_memoBases; // where the positions of each memo batch count from
};

KTCode OlderRecordsReader::expandWhole(const SRStreamInfo& info, KTFileBase& output)
{
    if (m_older.form == Form::imploded)
        return TRY(m_pool.openWholeStream(info))->explode(output);
    return TRY(m_pool.openRange(info))->expand({.length = info.length}, output);
}

// The batches of rows and those of their memos share a stream.
KTCode OlderRecordsReader::forEachBatch(SRManagerID id, std::uint32_t recordSize, const BatchVisitor& visit)
{
    const SRStoredBatches& stored = m_older.stored;
    if (m_older.form == Form::batches) {
        const std::shared_ptr<SRStoredRange> range = TRY(m_pool.openRange(stored.rows));
        for (const SRBatchDescriptor& descriptor :
            id == SRManagerID::databaseMemos ? stored.memoBatches : stored.batches) {
            SRBatch batch = TRY(SRBatch::expand(*range, descriptor, id, recordSize));
            TRY(visit(batch, descriptor));
        }
        return success;
    }
    for (TRY(m_images.seek(0)); m_images.getPosition() < m_images.getLength();) {
        SRBatch batch = TRY(SRBatch::read(m_images));
        if (batch.getID() != id)
            continue;
        if (batch.getFullSize() != recordSize)
            return refuseDamagedData();
        TRY(visit(batch, {batch.getCount(), recordSize}));
    }
    return success;
}

KTCode OlderRecordsReader::loadMemos()
{
    const SRStoredBatches& stored = m_older.stored;
    if (!hasMemoBlocks())
        TRY(expandWhole(stored.memoValues, m_memoValues));
    return forEachBatch(SRManagerID::databaseMemos, getMemoRecordSize(), [&](SRBatch& batch, const SRBatchDescriptor&) {
        if (batch.getCount() == 0 || batch.getRecord(0).size() != getMemoRecordSize())
            return refuseDamagedData();
        const std::size_t number = m_memoBases.size();
        m_memoBases.push_back(hasMemoBlocks() ? m_memoValues.getLength() : m_older.memoShift);
        if (hasMemoBlocks())
            TRY(TRY(m_pool.openRange(stored.memoValues))->expand(stored.memoValueBlocks[number].block, m_memoValues));
        m_memoDivision.addBatch(batch.getCount());
        for (std::uint32_t index = 0; index < batch.getCount(); ++index)
            TRY(m_memoRecords.append(batch.getRecord(index)));
        return success;
    });
}

// A record ends with its own number, which is also that of its memo record.
KTResult<RDValueBytes> OlderRecordsReader::readMemo(std::span<const std::byte> record, const SRFieldSlot& slot)
{
    constexpr std::uint32_t equalKeyMark = 1u << 31;
    if (m_memoBases.empty())
        return RDValueBytes(); // the report was saved without its memos
    if (record.size() < SRStoredPart::recordNumberSize)
        return refuseDamagedData();
    const SRRow row {readValue<std::uint32_t>(record.last(SRStoredPart::recordNumberSize)) & ~equalKeyMark};
    if (row.index >= m_memoDivision.getRowCount())
        return refuseDamagedData();

    std::span<const std::byte> entries =
        TRY(m_memoRecords.view(std::uint64_t {row.index} * getMemoRecordSize(), getMemoRecordSize()));
    for (; !entries.empty(); entries = entries.subspan(sizeof(SRMemoEntry))) {
        const auto entry = readValue<SRMemoEntry>(entries);
        if (entry.memoIndex != slot.memoIndex || entry.length == 0)
            continue;
        std::uint64_t position = m_memoBases[m_memoDivision.locate(row).batch] + entry.offset;
        if (!hasMemoBlocks() && position >= m_older.memoWrapLength)
            position -= m_older.memoWrapLength;
        return readBytesAt(m_memoValues, position + sizeof entry.length, entry.length);
    }
    return RDValueBytes();
}

KTCode OlderRecordsReader::convertBatch(SRRowConverter& converter, SRBatch& batch, const SRBatchDescriptor& descriptor)
{
    std::vector<SRFieldSlot> slots = m_slots;
    TRY(batch.compactSlots(slots, descriptor.compactionMap));
    KTMemFile longTexts;
    if (descriptor.longValues)
        TRY(TRY(m_pool.openRange(m_older.stored.longValues))->expand(*descriptor.longValues, longTexts));
    const SRRowConverter::LongValueReader readLongValue = [&](auto record, const SRFieldSlot& slot) {
        if (slot.isMemo())
            return readMemo(record, slot);
        const auto reference = readValue<SRSpilledValueReference>(record.subspan(slot.offset));
        return readBytesAt(longTexts, reference.offset, reference.length);
    };
    for (std::uint32_t index = 0; index < descriptor.recordCount; ++index)
        TRY(converter.add(batch.getRecord(index), slots, readLongValue));
    return success;
}

KTResult<SRBatchDivision> OlderRecordsReader::convert(SRBatchManager& rows)
{
    SRStoredPart part = m_older.texts == SRTextForm::narrow ? withNarrowTexts(m_older.part) : m_older.part;
    TRY(part.fitSlots());
    for (const SRStoredPart::Column& column : part.columns)
        m_slots.push_back(column.slot);
    if (m_older.form != Form::batches)
        TRY(expandWhole(m_older.stored.rows, m_images));
    if (part.memoCount > 0 && m_older.stored.memoValues.number != 0)
        TRY(loadMemos());

    SRRowConverter converter(rows, part, m_older.texts);
    SRBatchDivision division;
    const SRManagerID id =
        m_older.kind == SRPart::database ? SRManagerID::databaseRecords : SRManagerID::formulaRecords;
    TRY(forEachBatch(id, part.length, [&](SRBatch& batch, const SRBatchDescriptor& descriptor) {
        if (descriptor.recordCount == 0 || descriptor.recordCount > SRBatchDivision::recordsPerBatch)
            return refuseDamagedData();
        division.addBatch(descriptor.recordCount);
        return convertBatch(converter, batch, descriptor);
    }));
    return division;
}

} // namespace

KTResult<SRBatchDivision> SROlderRecords::convert(
    SRBatchManager& rows, DSReportStreamPool& pool, const std::shared_ptr<SRTempStorage>& storage) const
{
    return OlderRecordsReader(*this, pool, storage).convert(rows);
}

// --- The saved records

KTCode SRSavedRecords::convertRows(const SROlderRecords& older, DSReportStreamPool& pool, std::uint32_t recordCount)
{
    const DiagnosticLogger log(u"Loading saved data for pre-8.0");
    m_division = TRY(older.convert(*m_database, pool, m_storage));
    return getRecordCount() == recordCount ? success : refuseDamagedData();
}

// Formula values that are missing or don't match the rows are computed again.
void SRSavedRecords::convertFormulas(const SROlderRecords& older, DSReportStreamPool& pool)
{
    if (older.part.length == 0) {
        m_emptyFormulaParts = getRecordCount();
        return;
    }
    m_formulas = std::make_shared<SRBatchManager>(SRPart::formula, m_storage);
    KTResult<SRBatchDivision> division = older.convert(*m_formulas, pool, m_storage);
    if (division.failed())
        KTRIgnoreError();
    if (division.failed() || *division != m_division)
        resetFormulaRecords();
}

KTResult<std::unique_ptr<SRSavedRecords>> SRSavedRecords::loadFromArchive(
    KTArchive& archive, DSReportStreamPool& pool, SRStoredPart part, std::shared_ptr<SRTempStorage> storage)
{
    constexpr std::uint16_t archiveVersion = 0x0500;
    struct [[gnu::packed]] {
        std::uint16_t version, databaseLength, formulaLength, memoCount, formulaMemoCount;
        std::uint32_t recordCount;
        std::uint16_t isUnsorted, states[2], keepsMemos, isReadingComplete, hasPartialBatches, unused;
        std::uint32_t rowStream, memoStream, formulaStream, unusedStream, indexStream;
        std::uint16_t hasIndex;
    } stored {};
    TRY(archive.loadBlock(&stored, sizeof stored));
    if (stored.version != archiveVersion)
        return KTRStoreError(codes::versionMismatch);
    if (stored.isReadingComplete == 0) // its rows must not pass for all of them
        return std::unique_ptr<SRSavedRecords>();

    part.length = stored.databaseLength;
    part.memoCount = stored.memoCount;
    SROlderRecords older {SROlderRecords::Form::imploded, SRTextForm::narrow, SRPart::database, std::move(part),
        SRStoredBatches::createEmpty(SRPart::database)};
    older.stored.rows.number = stored.rowStream;
    older.stored.memoValues.number = stored.memoStream;
    auto records = std::make_unique<SRSavedRecords>(std::move(storage));
    if (stored.recordCount > 0)
        TRY(records->convertRows(older, pool, stored.recordCount));
    records->finishReading();
    return records;
}
