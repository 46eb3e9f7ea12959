#include "print/saveddata/SRBatchManager.h"

#include "ktlib/base/KTError.h"
#include "ktlib/files/KTMemFile.h"
#include "messages/ktlib.h"
#include "messages/totals.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRSavedRecords.h"

static constexpr std::uint32_t recordsPerBatch = SRSavedRecords::recordsPerBatch;
static constexpr std::uint16_t streamVersion = 0x0900;

SRBatchManager::SRBatchManager(SRPart part, const std::shared_ptr<SRTempStorage>& storage)
    : m_part(part)
    , m_packer(part)
    , m_rows(storage)
    , m_longValues(storage)
{
}

// --- Adding

KTCode SRBatchManager::addRecord(SRRecord& record)
{
    if (m_failure.succeeded())
        m_failure = appendRow(record);
    return m_failure;
}

KTCode SRBatchManager::appendRow(SRRecord& record)
{
    if (m_storedRows || m_recordCount == UINT32_MAX - 1)
        return KTRStoreError(codes::notSupported);
    if (m_recordCount == 0)
        m_packer.takeColumnsFrom(record.getLayout());
    if (m_recordCount % recordsPerBatch == 0) {
        m_batches.push_back({.start = m_rows.getLength(), .longValues = SRBatch::Extent {m_longValues.getLength()}});
        if (m_recordCount > 0)
            m_batches.back().rowEnds.reserve(recordsPerBatch);
    }
    auto write = [this](std::size_t column, std::span<const std::byte> bytes) { return writeLongValue(column, bytes); };
    TRY(m_rows.append(TRY(m_packer.pack(record, write))));

    SRBatch& batch = m_batches.back();
    if (m_rows.getLength() - batch.start > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    batch.rowEnds.push_back(static_cast<std::uint32_t>(m_rows.getLength() - batch.start));
    ++m_recordCount;
    return success;
}

KTResult<SRLongValueReference> SRBatchManager::writeLongValue(std::size_t column, std::span<const std::byte> bytes)
{
    if (bytes.size() > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    auto batch = static_cast<std::uint32_t>(m_batches.size() - 1);
    m_lastLongValues.resize(m_packer.getColumns().size());
    LongValue& last = m_lastLongValues[column];
    if (last.reference && last.reference->batch == batch && std::ranges::equal(last.bytes, bytes))
        return *last.reference;

    SRBatch::Extent& extent = *m_batches.back().longValues;
    TRY(m_longValues.append(bytes));
    last.bytes.assign(bytes.begin(), bytes.end());
    last.reference = SRLongValueReference {batch, extent.length, static_cast<std::uint32_t>(bytes.size())};
    extent.length += bytes.size();
    return *last.reference;
}

// --- Reading

KTCode SRBatchManager::readRecord(SRRow row, SRRecord& record)
{
    if (row.index >= m_recordCount)
        return KTRStoreError(codes::recordIndexOutOfRange);
    if (m_packer.getColumns().empty())
        return success;
    std::uint32_t batchNumber = row.index / recordsPerBatch;
    std::uint32_t index = row.index % recordsPerBatch;
    const SRBatch& batch = m_batches[batchNumber];
    if (batch.rowEnds.empty()) [[unlikely]]
        TRY(expandRows(batchNumber));
    std::uint32_t start = index > 0 ? batch.rowEnds[index - 1] : 0;
    return m_packer.unpack(
        TRY(m_rows.view(batch.start + start, batch.rowEnds[index] - start)), record, *this, batchNumber);
}

KTCode SRBatchManager::readLongValue(const SRLongValueReference& reference, RDValueBytes& bytes)
{
    const std::optional<SRBatch::Extent>& extent = m_batches[reference.batch].longValues;
    if (!extent)
        TRY(expandLongValues(reference.batch));
    if (reference.offset > extent->length || reference.length > extent->length - reference.offset)
        return KTRStoreError(codes::invalidTaggedRecord);
    bytes.resize(reference.length);
    TRY(m_longValues.seek(extent->start + reference.offset));
    return m_longValues.read(bytes.data(), bytes.size());
}

KTCode SRBatchManager::expandRows(std::size_t batch)
{
    const SRBatchDescriptor& descriptor = m_descriptors[batch];
    KTMemFile image;
    TRY(m_storedRows->expand({descriptor.offset, descriptor.length}, image));

    std::span<const std::byte> bytes = image.getContent();
    std::vector<std::uint32_t> rowEnds(descriptor.recordCount);
    std::size_t headerLength = (1 + rowEnds.size()) * sizeof(std::uint32_t);
    if (bytes.size() < headerLength || readValue<std::uint32_t>(bytes) != rowEnds.size())
        return KTRStoreError(codes::invalidTaggedRecord);
    std::memcpy(rowEnds.data(), bytes.data() + sizeof(std::uint32_t), rowEnds.size() * sizeof(std::uint32_t));
    if (!std::ranges::is_sorted(rowEnds) || rowEnds.back() != bytes.size() - headerLength)
        return KTRStoreError(codes::invalidTaggedRecord);

    m_batches[batch].start = m_rows.getLength();
    TRY(m_rows.append(bytes.subspan(headerLength)));
    m_batches[batch].rowEnds = std::move(rowEnds);
    return success;
}

KTCode SRBatchManager::expandLongValues(std::size_t batch)
{
    const SRBatchDescriptor& descriptor = m_descriptors[batch];
    std::uint64_t start = m_longValues.getLength();
    if (m_storedLongValues)
        TRY(m_storedLongValues->expand({descriptor.longValueOffset, descriptor.longValueLength}, m_longValues));
    m_batches[batch].longValues = SRBatch::Extent {start, m_longValues.getLength() - start};
    return success;
}

// --- Storage

static constexpr KTRecordKind wideNumberKind {
    [](KTRecordArchive& archive, const void* value) { return archive.storeBlock(value, sizeof(std::uint64_t)); },
    [](KTRecordArchive& archive, void* value) { return archive.loadBlock(value, sizeof(std::uint64_t)); },
    &dumpAny<std::uint64_t>,
};

template <auto member>
static constexpr KTRecordField wideNumber(const char* name)
{
    return {name, &wideNumberKind, &findMember<member>};
}

const KTRecordLayout& SRBatchDescriptor::layout()
{
    static constexpr KTRecordField fields[] = {
        stored<&SRBatchDescriptor::recordCount>("recordCount"),
        wideNumber<&SRBatchDescriptor::offset>("offset"),
        wideNumber<&SRBatchDescriptor::length>("length"),
        wideNumber<&SRBatchDescriptor::longValueOffset>("longValueOffset"),
        wideNumber<&SRBatchDescriptor::longValueLength>("longValueLength"),
    };
    static constexpr KTRecordLayout layout {
        .type = SRRecordType::batchDescriptor, .version = 0x0802, .level = 1, .fields = fields};
    return layout;
}

struct SRBatchManager::Stored {
    std::vector<SRFieldDescriptor> columns;
    SRStreamInfo rows;
    SRStreamInfo longValues;
    std::vector<SRBatchDescriptor> batches;

    static const KTRecordLayout& layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&Stored::columns, std::uint32_t>("columns"),
            stored<&Stored::rows>("rows"),
            stored<&Stored::longValues>("longValues"),
            stored<&Stored::batches, std::uint32_t>("batches"),
        };
        static constexpr KTRecordLayout layout {.type = SRRecordType::savedRecordsContent,
            .version = 0x0703,
            .level = 2,
            .fields = fields,
            .stopType = SRRecordType::endOfSavedRecords};
        return layout;
    }
};

KTResult<SRStoredBlock> SRBatchManager::compressRows(const SRBatch& batch, SRStreamCompressor& compressor)
{
    auto count = static_cast<std::uint32_t>(batch.rowEnds.size());
    KTMemFile image;
    TRY(image.write(&count, sizeof count));
    TRY(image.write(batch.rowEnds.data(), count * sizeof(std::uint32_t)));
    TRY(m_rows.seek(batch.start));
    TRY(m_rows.copyTo(image, batch.rowEnds.back()));
    return compressor.compress(image, 0, image.getLength());
}

KTCode SRBatchManager::writeBatches(Stored& stored, DSReportStreamPool& pool)
{
    bool isDatabase = m_part == SRPart::database;
    auto writeRows = [&](SRStreamCompressor& compressor) {
        for (const SRBatch& batch : m_batches) {
            SRStoredBlock block = TRY(compressRows(batch, compressor));
            stored.batches.push_back({static_cast<std::uint32_t>(batch.rowEnds.size()), block.offset, block.length});
        }
        return success;
    };
    stored.rows =
        TRY(pool.writeRange(isDatabase ? u"SavedRecordsStream" : u"FormulaRecordsStream", streamVersion, writeRows));
    if (m_longValues.getLength() == 0)
        return success;

    auto writeLongValues = [&](SRStreamCompressor& compressor) {
        for (std::size_t i = 0; i < m_batches.size(); ++i) {
            if (auto [start, length] = *m_batches[i].longValues; length > 0) {
                SRStoredBlock block = TRY(compressor.compress(m_longValues, start, length));
                stored.batches[i].longValueOffset = block.offset;
                stored.batches[i].longValueLength = block.length;
            }
        }
        return success;
    };
    stored.longValues = TRY(
        pool.writeRange(isDatabase ? u"MemoValuesStream" : u"FormulaSpilledFields", streamVersion, writeLongValues));
    return success;
}

KTCode SRBatchManager::store(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    TRY(m_failure);
    Stored stored {.columns = m_packer.getColumns(), .batches = m_descriptors};
    if (m_storedRows)
        stored.rows = TRY(pool.copyRange(m_storedRows));
    else if (m_recordCount > 0)
        TRY(writeBatches(stored, pool));
    if (m_storedLongValues)
        stored.longValues = TRY(pool.copyRange(m_storedLongValues));
    return storeRecord(archive, stored);
}

KTCode SRBatchManager::load(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    Stored stored;
    TRY(loadRecord(archive, stored));
    if (stored.rows.version > streamVersion || stored.longValues.version > streamVersion)
        return KTRStoreError(codes::versionMismatch);
    if (stored.batches.empty())
        return success;

    // A row is found by dividing its number, so every batch but the last must be full.
    std::uint32_t lastCount = stored.batches.back().recordCount;
    auto fullBatches = std::span(stored.batches).first(stored.batches.size() - 1);
    auto isFull = [](const SRBatchDescriptor& batch) { return batch.recordCount == recordsPerBatch; };
    if (!std::ranges::all_of(fullBatches, isFull) || lastCount == 0 || lastCount > recordsPerBatch
        || stored.batches.size() > UINT32_MAX / recordsPerBatch)
        return KTRStoreError(codes::invalidTaggedRecord);

    m_storedRows = TRY(pool.openRange(stored.rows));
    if (stored.longValues.number != 0)
        m_storedLongValues = TRY(pool.openRange(stored.longValues));
    m_recordCount = static_cast<std::uint32_t>(fullBatches.size()) * recordsPerBatch + lastCount;
    m_packer.setColumns(std::move(stored.columns));
    m_batches.resize(stored.batches.size());
    m_descriptors = std::move(stored.batches);
    return success;
}
