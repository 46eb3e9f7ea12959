/*
 * Keeps the packed rows of one part of the saved data, which are either added one by one or loaded
 * from a report. Added rows go to m_rows and their long values to m_longValues. After load,
 * m_reader is set, nothing more can be added, and batches and blocks of long values are expanded
 * into the same two streams when first asked for. To find a row, m_division gives its batch and
 * the ends kept for that batch give its bytes. Storing copies the loaded batches as they are if
 * the wanted layout and division match, and otherwise writes them anew.
 */
#include "print/saveddata/SRBatchManager.h"

#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "messages/totals.h"
#include "platform/files/Bytes.h"
#include "print/records/SRRecordType.h"
#include "print/saveddata/SRBatchReader.h"
#include "print/saveddata/SRBatchWriter.h"
#include "print/saveddata/SRSortedRows.h"

// The one block that exists from the start takes all long values that are added, so readLongValue
// needs the reader only after load.
SRBatchManager::SRBatchManager(SRPart part, const std::shared_ptr<SRTempStorage>& storage)
    : m_part(part)
    , m_storage(storage)
    , m_packer(part)
    , m_rows(storage)
    , m_longValues(storage)
    , m_blocks {Extent {}}
{
}

SRBatchManager::~SRBatchManager() = default;

std::uint64_t SRBatchManager::getRowsSize() const
{
    // For loaded rows the stored length counts, as m_rows has only the batches expanded so far.
    return m_reader ? m_reader->getStored().rows.length : m_rows.getLength();
}

std::uint64_t SRBatchManager::getLongValuesSize() const
{
    if (!m_reader)
        return m_longValues.getLength();
    return m_reader->getStored().longValues.length + m_reader->getStored().memoValues.length;
}

// --- Adding

KTCode SRBatchManager::addRecord(SRRecord& record)
{
    // The first failure sticks: later records are refused and store fails too, so a row that is
    // missing in between can't go unnoticed.
    if (m_failure.succeeded())
        m_failure = appendRecord(record);
    return m_failure;
}

KTCode SRBatchManager::appendRecord(SRRecord& record)
{
    const std::uint32_t count = getRecordCount();
    // The second condition refuses to add to an unpacked batch of more than 1000 rows, say 1500,
    // since appendPackedRow takes each multiple of 1000 as the start of a batch. The third keeps
    // the count below SRRecord::noNumber.
    if (m_reader || count > m_batches.size() * SRBatchDivision::recordsPerBatch || count == SRRecord::noNumber - 1)
        return KTRStoreError(codes::notSupported);
    if (count == 0)
        m_packer.takeColumnsFrom(record.getLayout());
    auto write = [this](std::size_t column, std::span<const std::byte> bytes) { return writeLongValue(column, bytes); };
    return appendPackedRow(TRY(m_packer.pack(record, write)));
}

KTCode SRBatchManager::appendPackedRow(std::span<const std::byte> row)
{
    const std::uint32_t count = getRecordCount();
    const bool isNewBatch = count % SRBatchDivision::recordsPerBatch == 0;
    if (isNewBatch)
        m_batches.emplace_back().ends.reserve(count > 0 ? SRBatchDivision::recordsPerBatch : 0);
    // The division is changed only after the row has been written, so it doesn't count a row that
    // failed. A new batch enters it with size 0 and gets its first row at once.
    TRY(appendRow(m_batches.back(), row));
    if (isNewBatch)
        m_division.addBatch(0);
    m_division.addRow();
    return success;
}

KTCode SRBatchManager::appendRow(Rows& rows, std::span<const std::byte> row)
{
    // Ends count from the start of their batch to fit into 32 bits: rows of 30 and 50 bytes give
    // 30 and 80. The rows of a batch must therefore be appended without others in between.
    if (rows.ends.empty())
        rows.start = m_rows.getLength();
    TRY(m_rows.append(row));
    if (m_rows.getLength() - rows.start > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    rows.ends.push_back(static_cast<std::uint32_t>(m_rows.getLength() - rows.start));
    return success;
}

KTResult<SRLongValueReference> SRBatchManager::writeLongValue(std::size_t column, std::span<const std::byte> bytes)
{
    if (bytes.size() > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    m_lastLongValues.resize(m_packer.getColumns().size());
    LongValue& last = m_lastLongValues[column];
    // A value that repeats the last one of its column is stored once and shares the reference. The
    // reference is tested too, since an empty first value would otherwise equal the empty initial
    // bytes.
    if (last.reference && std::ranges::equal(last.bytes, bytes))
        return *last.reference;

    Extent& extent = *m_blocks.front();
    TRY(m_longValues.append(bytes));
    last.bytes.assign(bytes.begin(), bytes.end());
    last.reference = SRLongValueReference {.length = static_cast<std::uint32_t>(bytes.size()), .offset = extent.length};
    extent.length += bytes.size();
    return *last.reference;
}

// --- Reading

KTResult<std::span<const std::byte>> SRBatchManager::findRow(SRRow row)
{
    if (row.index >= getRecordCount())
        return KTRStoreError(codes::recordIndexOutOfRange);
    if (m_packer.getColumns().empty())
        return std::span<const std::byte>();
    auto [batch, index] = m_division.locate(row);
    const Rows& rows = m_batches[batch];
    // No ends means that the batch is still to be expanded. The reference stays valid meanwhile,
    // as expandRows replaces the element in place.
    if (rows.ends.empty()) [[unlikely]]
        TRY(noteDamage(expandRows(batch)));
    const std::uint32_t start = index > 0 ? rows.ends[index - 1] : 0;
    return m_rows.view(rows.start + start, rows.ends[index] - start);
}

KTCode SRBatchManager::readRecord(SRRow row, SRRecord& record)
{
    // Sorted rows are only a faster way: when they don't have the row, it is read from its batch.
    const std::byte* bytes = m_sortedRows ? TRY(m_sortedRows->find(record.getViewPosition(), row)) : nullptr;
    m_packer.unpack(bytes ? bytes : TRY(findRow(row)).data(), record, *this);
    return success;
}

KTCode SRBatchManager::prepareOrder(std::span<const SRRow> order)
{
    m_sortedRows.reset();
    // Rows are copied into the order of the view only when they exceed the memory budget. They are
    // added in their stored order, so batches are expanded one after the other. The copy is kept
    // only once it is complete; after a failure readRecord works without it.
    if (m_rows.getLength() > m_storage->getMemoryBudget() && !m_packer.getColumns().empty()) {
        auto sortedRows = std::make_unique<SRSortedRows>(m_storage, order, m_rows.getLength());
        for (SRRow row; row.index < order.size(); ++row.index)
            TRY(sortedRows->add(row, TRY(findRow(row))));
        m_sortedRows = std::move(sortedRows);
    }
    return success;
}

KTCode SRBatchManager::readCells(SRRow row, std::span<SRCell> cells)
{
    m_packer.unpack(TRY(findRow(row)).data(), cells);
    return success;
}

KTCode SRBatchManager::readLongValue(const SRLongValueReference& reference, RDValueBytes& bytes)
{
    std::optional<Extent>& extent = m_blocks[reference.block];
    // A block is expanded as a whole to the end of the stream. Its extent is noted only on
    // success, so a failed block is tried again.
    if (!extent) {
        const std::uint64_t start = m_longValues.getLength();
        TRY(noteDamage(m_reader->expandLongValues(reference.block, m_longValues.get())));
        extent = Extent {start, m_longValues.getLength() - start};
    }
    // Subtracting avoids an overflow of the sum: in a block of 100 bytes, a value at 90 with 20
    // bytes fails, as 20 exceeds the remaining 10.
    if (reference.offset > extent->length || reference.length > extent->length - reference.offset)
        return noteDamage(refuseDamagedData());
    bytes.resize(reference.length);
    SRTempStream& values = m_longValues.get();
    TRY(values.seek(extent->start + reference.offset));
    return values.read(bytes.data(), bytes.size());
}

KTCode SRBatchManager::expandRows(std::uint32_t batch)
{
    // The rows are collected apart, so that a batch that fails halfway stays empty and isn't taken
    // for an expanded one.
    Rows rows;
    TRY(m_reader->readBatch(
        batch, [&](std::span<const SRCell> cells) { return appendRow(rows, m_packer.pack(cells)); }));
    m_batches[batch] = std::move(rows);
    return success;
}

KTCode SRBatchManager::noteDamage(KTCode code)
{
    // The mark stays once set. Returning the code lets callers wrap any step in this.
    m_isDamaged |= meansDamage(code);
    return code;
}

// --- Packing

bool SRBatchManager::canPack() const
{
    // pack writes the ends of the first batch only and takes the rows from the buffer in memory;
    // it has no place for long values.
    return !m_reader && m_failure.succeeded() && m_batches.size() <= 1 && m_rows.getBuffer()
        && m_longValues.getLength() == 0;
}

void SRBatchManager::pack(plat::ByteWriter& bytes) const
{
    // The columns aren't written, so unpack must be given the ones with which the rows were
    // packed.
    bytes.write(static_cast<std::uint16_t>(getRecordCount()));
    if (m_batches.empty())
        return;
    for (const std::uint32_t end : m_batches.front().ends)
        bytes.write(static_cast<std::uint16_t>(end));
    bytes.writeBytes(*m_rows.getBuffer());
}

void SRBatchManager::unpack(plat::ByteReader& bytes, std::shared_ptr<const SRRowPacker::Columns> columns)
{
    m_packer.setColumns(std::move(columns));
    const auto count = bytes.read<std::uint16_t>();
    if (count == 0)
        return;
    // All rows form one batch, even above the usual 1000. It starts at 0, so the last end is also
    // the length of all rows: ends of 30 and 80 mean 80 bytes.
    m_division = SRBatchDivision(count, count);
    std::vector<std::uint32_t>& ends = m_batches.emplace_back().ends;
    ends.reserve(count);
    for (std::uint16_t i = 0; i < count; ++i)
        ends.push_back(bytes.read<std::uint16_t>());
    const std::span<const std::byte> rows = bytes.readBytes(ends.back());
    m_rows = SROptionalStream(m_storage, {rows.begin(), rows.end()});
}

// --- Storage

bool SRBatchManager::isStoredAs(const SRStoredPart& part, const SRBatchDivision& division) const
{
    if (!m_reader || m_reader->getRecordLength() != part.length || m_reader->getMemoCount() != part.memoCount
        || division != m_division)
        return false;
    // The columns are matched by field, level and type, as their order may differ. Each must have
    // the very slot that the stored records have, or else the copied bytes would be misread.
    return std::ranges::all_of(part.columns, [&](const SRStoredPart::Column& column) {
        std::optional<std::size_t> own =
            m_packer.findColumn(column.field.get(), column.originalOrderLevel, column.slot.type);
        return own && m_reader->getSlots()[*own] == column.slot;
    });
}

KTResult<SRStoredBatches> SRBatchManager::store(
    DSReportStreamPool& pool, const SRStoredPart& part, const SRBatchDivision& division, DSStatusSink* sink)
{
    TRY(m_failure);
    if (isStoredAs(part, division))
        return m_reader->copy(pool);
    return SRBatchWriter(*this, m_part, part, m_storage).write(pool, division, sink);
}

KTCode SRBatchManager::load(SRStoredBatches stored, DSReportStreamPool& pool, SRStoredPart part)
{
    TRY(part.fitSlots(m_part == SRPart::database ? SRStoredPart::recordNumberSize : 0));
    // The descriptors must be read before the next line moves them away. The members change only
    // after open has succeeded, so a failed load leaves them as they were.
    SRBatchDivision division = TRY(getBatchDivision(stored.batches, SRBatchDivision::recordsPerBatch));
    m_reader = TRY(SRBatchReader::open(std::move(stored), pool, m_part, part));
    m_division = std::move(division);
    // Batches without ends and blocks without an extent are what makes findRow and readLongValue
    // expand them later.
    m_batches.resize(m_division.getBatchCount());
    m_blocks.assign(m_reader->getBlockCount(), std::nullopt);
    setColumns(part);
    return success;
}

void SRBatchManager::setColumns(const SRStoredPart& part)
{
    std::vector<SRFieldDescriptor> columns;
    columns.reserve(part.columns.size());
    // The order of the columns must be kept, since isStoredAs uses the packer's index for the
    // reader's slots.
    for (const auto& [field, level, slot] : part.columns)
        columns.push_back({.field = field, .originalOrderLevel = level, .valueType = slot.type, .part = m_part});
    m_packer.setColumns(std::move(columns));
}
