/*
 * Converts rows into compressed batches whose text slots are only as wide as the batch needs. A
 * batch with texts is read twice, first to measure them and then to fill the records. Meanwhile
 * long texts, memo entries and memo values gather in temporary streams. The memo batches follow
 * the rows in the same stream, and afterwards the long texts and the memo values get streams of
 * their own. Each later step uses the block ends or batch lists left by the earlier ones, so the
 * order in write matters.
 */
#include "print/saveddata/SRBatchWriter.h"

#include "ktlib/base/KTError.h"
#include "ktlib/module/DiagnosticLogger.h"
#include "messages/ktlib.h"
#include "print/records/SRRecordType.h"
#include "print/status/DSStatusSink.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

template <typename T>
static std::span<const std::byte> bytesOf(const T& value)
{
    return std::as_bytes(std::span(&value, 1));
}

// The block must have been ended, because its length comes from the list of ends: with ends 100
// and 250, block 1 is the 150 bytes from 100.
KTResult<SRStoredBlock> SRBatchWriter::Blocks::compress(SRStreamCompressor& compressor, std::size_t block)
{
    return compressor.compress(bytes, getStart(block), ends[block] - getStart(block));
}

SRBatchWriter::SRBatchWriter(
    SRBatchManager& rows, SRPart kind, const SRStoredPart& part, const std::shared_ptr<SRTempStorage>& storage)
    : m_rows(rows)
    , m_kind(kind)
    , m_part(part)
    , m_stored(SRStoredBatches::createEmpty(kind))
    , m_cells(rows.getPacker().getColumns().size() + 1)
    , m_longValues {SRTempStream(storage)}
    , m_memoRecords {SRTempStream(storage)}
    , m_memoValues {SRTempStream(storage)}
    , m_lastMemos(part.memoCount)
{
    // A column that the rows don't have is mapped to the extra last cell, so it is written as null
    // in each record.
    for (const auto& [field, level, slot] : part.columns)
        m_cellOfColumn.push_back(
            rows.getPacker().findColumn(field.get(), level, slot.type).value_or(m_cells.size() - 1));
}

KTResult<SRStoredBatches> SRBatchWriter::write(
    DSReportStreamPool& pool, const SRBatchDivision& division, DSStatusSink* sink)
{
    // Without rows or record bytes the result stays the empty one from the constructor, and no
    // range is written.
    if (division.getRowCount() == 0 || m_part.length == 0)
        return m_stored;
    DiagnosticLogger log(u"Compressing saved records to V80");
    // The name and version come from the empty result; the info of the finished range then
    // replaces them.
    auto writeStream = [&](SRStreamInfo& info, const DSReportStreamPool::Writer& writer) {
        info = TRY(pool.writeRange(info.name, info.version, writer));
        return success;
    };
    TRY(writeStream(m_stored.rows, [&](SRStreamCompressor& compressor) {
        log.addInformation(u"Compressing batches to V80 stream");
        for (std::uint32_t batch = 0; batch < division.getBatchCount(); ++batch)
            TRY(writeBatch(compressor, division.getStart(batch), division.getSize(batch)));
        return writeMemoBatches(compressor);
    }));
    if (m_longValues.bytes.getLength() > 0)
        TRY(writeStream(m_stored.longValues, std::bind_front(&SRBatchWriter::writeLongValues, this)));
    if (m_part.memoCount > 0 && sink)
        sink->showSavingMemoValues();
    if (m_part.memoCount > 0)
        TRY(writeStream(m_stored.memoValues, std::bind_front(&SRBatchWriter::writeMemoValues, this)));
    // The result is moved out, so write can be called only once.
    return std::move(m_stored);
}

// --- Records

KTCode SRBatchWriter::readRow(std::uint32_t row)
{
    // The last cell is left out of the span and therefore stays null.
    return m_rows.readCells({row}, std::span(m_cells).first(m_cells.size() - 1));
}

const SRCell& SRBatchWriter::getCell(std::size_t column) const { return m_cells[m_cellOfColumn[column]]; }

// Returns the slots, with each text as wide as its widest value among the rows.
KTResult<std::vector<SRFieldSlot>> SRBatchWriter::measureTexts(std::uint32_t firstRow, std::uint32_t count)
{
    std::vector<SRFieldSlot> slots;
    std::vector<std::size_t> texts;
    for (const SRStoredPart::Column& column : m_part.columns) {
        if (slots.emplace_back(column.slot).type == RDValueType::string) {
            // The width starts with room for the terminator alone, which is enough for a batch
            // where the text is null throughout.
            slots.back().size = sizeof(char16_t);
            texts.push_back(slots.size() - 1);
        }
    }
    for (std::uint32_t row = firstRow; row < firstRow + count && !texts.empty(); ++row) {
        TRY(readRow(row));
        for (const std::size_t column : texts) {
            const SRCell& cell = getCell(column);
            // The width includes the terminator: five characters need 10 + 2 = 12 bytes. The clamp
            // lets a slot grow from row to row, but not beyond its full size.
            const std::size_t width =
                (cell.longValue ? sizeof(SRSpilledValueReference) : cell.bytes.size()) + sizeof(char16_t);
            const std::uint32_t fullSize = m_part.columns[column].slot.size;
            slots[column].size =
                static_cast<std::uint32_t>(std::clamp<std::size_t>(width, slots[column].size, fullSize));
        }
    }
    return slots;
}

KTCode SRBatchWriter::writeBatch(SRStreamCompressor& compressor, std::uint32_t firstRow, std::uint32_t count)
{
    std::vector<SRFieldSlot> slots = TRY(measureTexts(firstRow, count));
    std::vector<std::uint32_t> map;
    std::uint32_t removed = 0;
    // Columns must come in order of their offsets, as each cut shifts the slots behind it. The map
    // gets three numbers for a cut: where the bytes after the text begin, how many they are, and
    // where they move. In a record of 100 bytes, a text at 10 cut from 40 to 12 bytes gives 50,
    // 50, 22, and a slot at 50 moves to 22.
    for (std::size_t column = 0; column < slots.size(); ++column) {
        const SRFieldSlot& full = m_part.columns[column].slot;
        SRFieldSlot& slot = slots[column];
        slot.offset -= removed;
        if (slot.size < full.size)
            map.insert(
                map.end(), {slot.offset + full.size, m_part.length - full.offset - full.size, slot.offset + slot.size});
        removed += full.size - slot.size;
    }

    const bool isDatabase = m_kind == SRPart::database;
    SRBatch batch(isDatabase ? SRManagerID::databaseRecords : SRManagerID::formulaRecords, count,
        SRBatchDivision::recordsPerBatch, m_part.length, m_part.length - removed);
    for (std::uint32_t row = firstRow; row < firstRow + count; ++row) {
        const std::span<std::byte> record = batch.getRecord(row - firstRow);
        TRY(readRow(row));
        TRY(writeRecord(record, slots));
        // The reader finds a row's memos by this number. That works because writeRecord adds one
        // memo record for each row, so row n has memo record n.
        if (isDatabase)
            std::ranges::copy(bytesOf(row), record.last(sizeof row).begin());
    }
    // The block is ended even when the batch spilled nothing, which keeps block numbers equal to
    // batch numbers.
    m_longValues.endBlock();
    m_stored.batches.emplace_back(TRY(batch.compress(compressor))).compactionMap = std::move(map);
    return success;
}

KTCode SRBatchWriter::writeRecord(std::span<std::byte> record, std::span<const SRFieldSlot> slots)
{
    for (std::size_t column = 0; column < slots.size(); ++column) {
        const SRFieldSlot& slot = slots[column];
        const SRCell& cell = getCell(column);
        // Memos come before the test for null, because a null needs its entry too: memo records
        // have a fixed number of entries.
        if (slot.isMemo())
            TRY(writeMemo(cell, slot.memoIndex));
        if (!cell.isPresent())
            continue;
        setBit(record.data(), slot.presenceBit);
        if (slot.isMemo())
            continue;

        const std::span<const std::byte> bytes = cell.bytes;
        // The full size is tested, not the narrowed one, because readText recognises references by
        // the same test. measureTexts has already made the slot wide enough for one.
        if (cell.longValue && m_part.columns[column].slot.size >= largestSlotSize) {
            TRY(writeLongText(record.data() + slot.offset, *cell.longValue));
        } else if (!cell.longValue) {
            // A text leaves two bytes for its terminator and is cut if it's longer: a slot of 12
            // bytes takes 10 bytes of text.
            const std::size_t room = slot.type == RDValueType::string ? slot.size - sizeof(char16_t) : slot.size;
            std::memcpy(record.data() + slot.offset, bytes.data(), std::min(bytes.size(), room));
        } else {
            return KTRStoreError(codes::notSupported); // the field would have to be narrower than its own value
        }
    }

    // A batch that ends early keeps its offsets within 32 bits.
    constexpr std::uint64_t mostMemoBytes = 1 << 30;
    // The quotient is the number of rows in the open memo batch. It can be compared for equality
    // because each call adds one row and tests at once. Testing after the loop also keeps a row's
    // entries in one batch.
    if (m_part.memoCount > 0
        && (m_memoRecords.getOpenLength() / sizeof(SRMemoEntry) / m_part.memoCount
                == getMemoBatchCapacity(m_part.memoCount)
            || m_memoValues.getOpenLength() > mostMemoBytes))
        endMemoBatch();
    return success;
}

// --- Long texts

KTCode SRBatchWriter::writeLongText(std::byte* slot, const SRLongValueReference& value)
{
    TRY(m_rows.readLongValue(value, m_value));
    // The offset counts from the start of this batch's block and is taken before the text is
    // appended. Clearing the lowest bit leaves whole characters: a length of 7 becomes 6.
    SRSpilledValueReference reference {
        .offset = TRY(toStoredPosition(m_longValues.getOpenLength())), .length = value.length & ~1u};
    std::memcpy(slot, &reference, sizeof reference);
    return m_longValues.bytes.append(std::span(m_value).first(reference.length));
}

KTCode SRBatchWriter::writeLongValues(SRStreamCompressor& compressor)
{
    const DiagnosticLogger log(u"Compressing spilled fields to V80 stream");
    for (std::size_t batch = 0; batch < m_stored.batches.size(); ++batch) {
        // A batch without long texts keeps no block, and the reader refuses to expand one for it.
        if (m_longValues.ends[batch] > m_longValues.getStart(batch))
            m_stored.batches[batch].longValues = TRY(m_longValues.compress(compressor, batch));
    }
    return success;
}

// --- Memos and pictures

std::uint32_t SRBatchWriter::getMemoBatchCapacity(std::uint16_t memoCount)
{
    constexpr std::size_t batchSize = 10240; // bytes
    // A row with very many memos still gets a batch of its own. The count must not be zero, as it
    // is divided by.
    return static_cast<std::uint32_t>(std::max<std::size_t>(batchSize / (memoCount * sizeof(SRMemoEntry)), 1));
}

KTCode SRBatchWriter::writeMemo(const SRCell& cell, std::uint16_t memoIndex)
{
    if (cell.longValue) {
        TRY(m_rows.readLongValue(*cell.longValue, m_value));
    } else {
        m_value.assign(cell.bytes.begin(), cell.bytes.end());
        // The two added bytes tell an empty text from a null: the text has length 2, the null
        // length 0.
        m_value.resize(cell.isPresent() ? m_value.size() + sizeof(char16_t) : 0);
    }

    LastMemo& last = m_lastMemos[memoIndex];
    // A value equal to that of the previous row reuses its entry, so a picture repeated in 50 rows
    // of one memo batch is stored once. Empty values are written anew each time.
    if (!last.entry || m_value.empty() || m_value != last.bytes) {
        auto length = static_cast<std::uint32_t>(m_value.size());
        last.entry = {
            .memoIndex = memoIndex, .offset = TRY(toStoredPosition(m_memoValues.getOpenLength())), .length = length};
        // The entry's offset points to this length and not to the value, which is why the reader
        // adds the size of the length.
        TRY(m_memoValues.bytes.append(bytesOf(length)));
        TRY(m_memoValues.bytes.append(m_value));
        // Swapping keeps the value for the next comparison without a copy; m_value is refilled
        // before it is used again.
        std::swap(last.bytes, m_value);
    }
    return m_memoRecords.bytes.append(bytesOf(*last.entry));
}

// Both blocks end together, so memo batch n has its values in block n. The last entries are
// dropped because their offsets count from the start of the old block and would point to the wrong
// place in the new one.
void SRBatchWriter::endMemoBatch()
{
    m_memoRecords.endBlock();
    m_memoValues.endBlock();
    for (LastMemo& last : m_lastMemos)
        last.entry.reset();
}

KTCode SRBatchWriter::writeMemoBatches(SRStreamCompressor& compressor)
{
    // The last memo batch is usually not full, so nothing has ended it yet.
    if (m_memoRecords.getOpenLength() > 0)
        endMemoBatch();
    auto size = static_cast<std::uint32_t>(m_part.memoCount * sizeof(SRMemoEntry));
    for (std::size_t number = 0; number < m_memoRecords.ends.size(); ++number) {
        const std::uint64_t start = m_memoRecords.getStart(number);
        const std::span<const std::byte> records =
            TRY(m_memoRecords.bytes.view(start, m_memoRecords.ends[number] - start));
        SRBatch batch(SRManagerID::databaseMemos, static_cast<std::uint32_t>(records.size() / size),
            getMemoBatchCapacity(m_part.memoCount), size, size);
        std::memcpy(batch.getRecord(0).data(), records.data(), records.size());
        m_stored.memoBatches.push_back(TRY(batch.compress(compressor)));
    }
    return success;
}

KTCode SRBatchWriter::writeMemoValues(SRStreamCompressor& compressor)
{
    const DiagnosticLogger log(u"Compressing memos to V80 stream");
    std::uint32_t firstRecord = 0;
    for (std::size_t number = 0; number < m_stored.memoBatches.size(); ++number) {
        const SRStoredBlock block = TRY(m_memoValues.compress(compressor, number));
        // Here recordCount holds the number of memo records before the block: batches of 300, 300
        // and 50 records give 0, 300 and 600.
        m_stored.memoValueBlocks.push_back({.recordCount = firstRecord, .block = block});
        firstRecord += m_stored.memoBatches[number].recordCount;
    }
    return success;
}
