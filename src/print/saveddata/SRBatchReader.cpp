/*
 * Turns the stored batches of one part back into rows of cells. Opening checks the slots against
 * the record length and opens the streams; readBatch then expands one batch, fits the slots to its
 * narrowed records and hands over its rows. Long texts and memos come out as references holding a
 * block number, a length and an offset, and expandLongValues expands the block that such a
 * reference names. Memo batches lie in the same stream as the rows and are found through the
 * record number in each database record.
 */
#include "print/saveddata/SRBatchReader.h"

#include "ktlib/module/DiagnosticLogger.h"
#include "print/records/SRRecordType.h"
#include "reportdef/fieldmgr/values/RDValueTypes.h"

// A stream number of 0 gives a null range instead of a failure; expandLongValues refuses blocks
// whose range is null.
static KTResult<std::shared_ptr<SRStoredRange>> openIfThere(DSReportStreamPool& pool, const SRStreamInfo& info)
{
    return info.number != 0 ? pool.openRange(info) : std::shared_ptr<SRStoredRange>();
}

KTResult<std::unique_ptr<SRBatchReader>> SRBatchReader::open(
    SRStoredBatches stored, DSReportStreamPool& pool, SRPart kind, const SRStoredPart& part)
{
    auto reader = std::make_unique<SRBatchReader>();
    reader->m_part = kind;
    reader->m_recordLength = part.length;
    reader->m_memoCount = part.memoCount;
    reader->m_columnOfMemo.resize(part.memoCount);

    // Database records end with their record number, so no slot may reach into those last bytes.
    const std::uint32_t trailerSize = kind == SRPart::database ? SRStoredPart::recordNumberSize : 0;
    if (part.length < trailerSize)
        return refuseDamagedData();
    for (const SRStoredPart::Column& column : part.columns) {
        const SRFieldSlot& slot = column.slot;
        // The sum is made in 64 bits, so a huge offset can't wrap round and pass. The presence bit
        // must lie in a byte before the slot: bit 17 is in byte 2, so its slot has to start at
        // byte 3 or later.
        if (std::uint64_t {slot.offset} + slot.size > part.length - trailerSize || slot.presenceBit / 8u >= slot.offset
            || (slot.isMemo() && slot.memoIndex >= part.memoCount))
            return refuseDamagedData();
        if (slot.isMemo())
            reader->m_columnOfMemo[slot.memoIndex] = reader->m_slots.size();
        reader->m_slots.push_back(slot);
    }

    reader->m_rows = TRY(pool.openRange(stored.rows));
    reader->m_longValues = TRY(openIfThere(pool, stored.longValues));
    reader->m_memoValues = TRY(openIfThere(pool, stored.memoValues));
    reader->m_memoDivision = TRY(getBatchDivision(stored.memoBatches, SRBatchDivision::recordsPerBatch));
    reader->m_stored = std::move(stored);
    return reader;
}

static SRCell readText(std::span<const std::byte> bytes, const SRFieldSlot& fullSlot, std::uint32_t batch)
{
    // The size before narrowing decides whether a text may be a reference, as it does when the
    // text is written. The batch number serves as the block number, because the long texts of
    // batch n form block n.
    if (fullSlot.size >= largestSlotSize && bytes.size() >= sizeof(SRSpilledValueReference)) {
        auto reference = readValue<SRSpilledValueReference>(bytes);
        if (reference.emptyText == 0 && reference.mark == SRSpilledValueReference().mark)
            return {{}, SRLongValueReference {batch, reference.length, reference.offset}};
    }
    return {getTextInSlot(bytes), {}};
}

KTCode SRBatchReader::readBatch(std::uint32_t number, const std::function<KTCode(std::span<const SRCell>)>& take) const
{
    constexpr std::uint32_t equalKeyMark = 1u << 31; // in the record number
    const DiagnosticLogger log(u"Decompressing V80 batches to temp stream");
    const SRBatchDescriptor& descriptor = m_stored.batches[number];
    const SRManagerID id = m_part == SRPart::database ? SRManagerID::databaseRecords : SRManagerID::formulaRecords;
    SRBatch batch = TRY(SRBatch::expand(*m_rows, descriptor, id, m_recordLength));
    // A copy, because each batch has its own compaction map and readText still needs the full
    // sizes.
    std::vector<SRFieldSlot> slots = m_slots;
    const bool hasMemos = !m_stored.memoBatches.empty();
    // Narrowed texts move the record number too, so it goes through the compaction as an extra
    // last slot. The cells are counted by m_slots, which leaves it out of the row.
    if (hasMemos)
        slots.push_back({RDValueType::int32u, m_recordLength - SRStoredPart::recordNumberSize, sizeof(std::uint32_t)});
    TRY(batch.compactSlots(slots, descriptor.compactionMap));
    // Compaction changes the offsets, so the presence bits are checked again.
    if (std::ranges::any_of(slots, [](const SRFieldSlot& slot) { return slot.presenceBit / 8u >= slot.offset; }))
        return refuseDamagedData();

    std::vector<SRCell> cells(m_slots.size());
    MemoBatches memoBatches;
    for (std::uint32_t index = 0; index < descriptor.recordCount; ++index) {
        const std::span<const std::byte> record = batch.getRecord(index);
        for (std::size_t column = 0; column < cells.size(); ++column) {
            const SRFieldSlot& slot = slots[column];
            const std::span<const std::byte> bytes = record.subspan(slot.offset, slot.size);
            // Memo cells start out null here, and readMemos fills in those that have a value.
            if (slot.isMemo() || !isBitSet(record.data(), slot.presenceBit))
                cells[column] = {};
            else if (slot.type == RDValueType::string)
                cells[column] = readText(bytes, m_slots[column], number);
            else
                cells[column] = {bytes, {}};
        }
        if (hasMemos) {
            auto recordNumber = readValue<std::uint32_t>(record.subspan(slots.back().offset));
            TRY(readMemos(recordNumber & ~equalKeyMark, memoBatches, cells));
        }
        // The cells refer to the expanded batch and are overwritten by the next row, so the
        // callback must copy whatever it keeps.
        TRY(take(cells));
    }
    return success;
}

KTCode SRBatchReader::readMemos(std::uint32_t recordNumber, MemoBatches& batches, std::span<SRCell> cells) const
{
    if (recordNumber >= m_memoDivision.getRowCount())
        return refuseDamagedData();
    auto [number, index] = m_memoDivision.locate({recordNumber});
    // Expanded memo batches stay in the map while one row batch is read, so rows that share a memo
    // batch expand it once.
    auto batch = batches.find(number);
    if (batch == batches.end()) {
        auto size = static_cast<std::uint32_t>(m_memoCount * sizeof(SRMemoEntry));
        SRBatch expanded =
            TRY(SRBatch::expand(*m_rows, m_stored.memoBatches[number], SRManagerID::databaseMemos, size));
        batch = batches.emplace(number, std::move(expanded)).first;
    }

    // Memo blocks are numbered after the row batches: with 3 row batches, memo batch 1 has block
    // 4.
    auto block = static_cast<std::uint32_t>(m_stored.batches.size()) + number;
    std::span<const std::byte> record = batch->second.getRecord(index);
    for (; record.size() >= sizeof(SRMemoEntry); record = record.subspan(sizeof(SRMemoEntry))) {
        auto entry = readValue<SRMemoEntry>(record);
        if (entry.memoIndex >= m_memoCount)
            return refuseDamagedData();
        // An entry of length 0 leaves the cell null, and a memo without a column is passed over.
        // The offset points to the length stored in front of the value, so that length is skipped.
        if (std::optional<std::size_t> column = m_columnOfMemo[entry.memoIndex]; column && entry.length > 0)
            cells[*column].longValue = {block, entry.length, std::uint64_t {entry.offset} + sizeof entry.length};
    }
    return success;
}

KTCode SRBatchReader::expandLongValues(std::uint32_t block, KTFileBase& output) const
{
    // The block number must be below getBlockCount(), since it isn't compared with that here.
    const bool isOfMemos = block >= m_stored.batches.size();
    const std::shared_ptr<SRStoredRange>& range = isOfMemos ? m_memoValues : m_longValues;
    std::optional<SRStoredBlock> stored = isOfMemos ? m_stored.memoValueBlocks[block - m_stored.batches.size()].block
                                                    : m_stored.batches[block].longValues;
    return range && stored ? range->expand(*stored, output) : refuseDamagedData();
}

KTResult<SRStoredBatches> SRBatchReader::copy(DSReportStreamPool& pool) const
{
    const DiagnosticLogger log(u"Copying permanent saved records stream");
    // The batch descriptors are taken over unchanged; only the stream infos are replaced by those
    // of the copied ranges.
    SRStoredBatches copied = m_stored;
    copied.rows = TRY(pool.copyRange(m_rows));
    if (m_longValues)
        copied.longValues = TRY(pool.copyRange(m_longValues));
    if (m_memoValues)
        copied.memoValues = TRY(pool.copyRange(m_memoValues));
    return copied;
}
