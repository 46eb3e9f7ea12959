/*
 * Converts batches of saved records between their images in memory and the compressed blocks and
 * descriptors of the report file. For writing, a batch is filled through getRecord and compressed,
 * which gives a descriptor that is stored with offsets from the start of the stream. For reading,
 * load turns these back into offsets within a range, expand checks the image against its
 * descriptor, and compactSlots moves the field slots to where narrowed records have them. Counts,
 * sizes and indexes that contradict each other are refused as damaged data.
 */
#include "print/saveddata/SRBatch.h"

#include "ktlib/files/KTMemFile.h"
#include "print/records/SRRecordType.h"

// Both are laid out as in the file, so padding or a changed member would shift what follows.
static_assert(sizeof(SRSpilledValueReference) == 14 && sizeof(SRMemoEntry) == 12);

SRStoredBatches SRStoredBatches::createEmpty(SRPart part)
{
    constexpr std::uint16_t batchesVersion = 0x0900;
    constexpr std::uint16_t longValuesVersion = 0x0800;
    const bool isDatabase = part == SRPart::database;
    // Both parts name the same memo stream; only the other two names differ.
    return {{0, isDatabase ? u"SavedRecordsStream" : u"FormulaRecordsStream", batchesVersion},
        {0, isDatabase ? u"DatabaseSpilledFields" : u"FormulaSpilledFields", longValuesVersion},
        {0, u"MemoValuesStream", batchesVersion}};
}

// --- Descriptors

static constexpr std::uint16_t plainVersion = 0x0800;
static constexpr std::uint16_t longValuesVersion = 0x0801;
static constexpr std::uint16_t wideVersion = 0x0802; // offsets and lengths have 64 bits

KTCode SRBatchDescriptor::store(KTRecordArchive& archive, std::uint64_t rangeStart, std::uint64_t longValuesStart) const
{
    const SRStoredBlock rows {rangeStart + block.offset, block.length};
    SRStoredBlock values;
    if (longValues)
        values = {longValuesStart + longValues->offset, longValues->length};
    // The ends decide, not the offsets: a block at 0xFFFFFFF0 with 0x20 bytes ends at 0x100000010
    // and needs the wide form. One width serves both blocks, so a far block of long values widens
    // the numbers of the rows too.
    const bool isWide = std::max(rows.offset + rows.length, values.offset + values.length) > UINT32_MAX;
    const SRWidth width = isWide ? SRWidth::bits64 : SRWidth::bits32;
    const std::uint16_t narrowVersion = longValues ? longValuesVersion : plainVersion;

    TRY(archive.startRecord(SRRecordType::batchDescriptor, isWide ? wideVersion : narrowVersion, 4));
    TRY(storeValues(archive, recordCount, compactSize));
    TRY(storeNumbers(archive, width, {rows.offset, rows.length}));
    TRY(storeValue<std::uint16_t>(archive, compactionMap));
    // Without long values two zeros are written. The flag behind them is what load goes by, since
    // the wide version doesn't tell whether there are any.
    TRY(storeNumbers(archive, width, {values.offset, values.length}));
    TRY(archive.store(longValues.has_value()));
    return archive.endRecord();
}

KTCode SRBatchDescriptor::load(KTRecordArchive& archive, std::uint64_t rangeStart)
{
    const bool isWide = TRY(openRecord(archive, SRRecordType::batchDescriptor, wideVersion)) == wideVersion;
    const SRWidth width = isWide ? SRWidth::bits64 : SRWidth::bits32;
    TRY(loadValues(archive, recordCount, compactSize));
    block.offset = TRY(loadNumber(archive, width)) - rangeStart; // what wraps around lies outside the range
    block.length = TRY(loadNumber(archive, width));
    TRY(loadValue<std::uint16_t>(archive, compactionMap));
    // The record may end after the map, and then there are no long values.
    if (archive.getNBytesLeftInRecord() > 0) {
        SRStoredBlock values;
        values.offset = TRY(loadNumber(archive, width));
        values.length = TRY(loadNumber(archive, width));
        if (TRY(loadNumber(archive, SRWidth::bits16)) != 0)
            longValues = values;
    }
    return archive.skipRestOfRecord();
}

KTCode storeDescriptors(KTRecordArchive& archive, const SRBatchDescriptor::List& descriptors, std::uint64_t rangeStart,
    std::uint64_t longValuesStart)
{
    for (const SRBatchDescriptor& descriptor : descriptors)
        TRY(descriptor.store(archive, rangeStart, longValuesStart));
    return success;
}

KTResult<SRBatchDescriptor::List> loadDescriptors(
    KTRecordArchive& archive, std::uint64_t count, std::uint64_t rangeStart)
{
    // No room is reserved for the count, which may come from a damaged file. The list grows only
    // as descriptors are loaded, and the first failure ends it.
    SRBatchDescriptor::List descriptors;
    for (; count > 0; --count)
        TRY(descriptors.emplace_back().load(archive, rangeStart));
    return descriptors;
}

KTResult<SRBatchDivision> getBatchDivision(std::span<const SRBatchDescriptor> batches, std::uint32_t largestSize)
{
    SRBatchDivision division;
    for (const SRBatchDescriptor& batch : batches) {
        // The second limit keeps the sum of all rows within 32 bits. An empty batch is refused
        // because SRBatchDivision::locate divides by the size of the first one.
        if (batch.recordCount == 0 || batch.recordCount > std::min(largestSize, UINT32_MAX - division.getRowCount()))
            return refuseDamagedData();
        division.addBatch(batch.recordCount);
    }
    return division;
}

// --- Images

SRBatch::SRBatch(
    SRManagerID id, std::uint32_t count, std::uint32_t capacity, std::uint32_t fullSize, std::uint32_t compactSize)
    : m_header {id, count, fullSize, capacity, 0}
    , m_compactSize(compactSize)
    , m_image(getRecordsStart() + std::size_t {count} * compactSize)
{
    // The image is sized with getRecordsStart, which reads m_header, so the header must stay
    // declared before the image. For 3 records of 10 bytes it has 18 + 6 + 30 = 54 bytes. The 6
    // bytes for an order are there even though indexCount is 0.
    static_assert(sizeof m_header == 18);
    std::memcpy(m_image.data(), &m_header, sizeof m_header);
}

std::uint32_t SRBatch::getPhysicalIndex(std::uint32_t index) const
{
    if (m_header.indexCount == 0)
        return index;
    return readValue<std::uint16_t>(std::span(m_image).subspan(sizeof m_header + index * sizeof(std::uint16_t)));
}

// The index must be below the count, which isn't checked here. The span points into the image and
// lives no longer than that.
std::span<std::byte> SRBatch::getRecord(std::uint32_t index)
{
    return std::span(m_image).subspan(
        getRecordsStart() + std::size_t {getPhysicalIndex(index)} * m_compactSize, m_compactSize);
}

// The descriptor has neither a compaction map nor long values yet; a caller that has them must add
// them.
KTResult<SRBatchDescriptor> SRBatch::compress(SRStreamCompressor& compressor) const
{
    const SRStoredBlock block = TRY(compressor.compress(m_image));
    return SRBatchDescriptor {m_header.count, m_compactSize, block};
}

KTResult<SRBatch> SRBatch::expand(
    const SRStoredRange& range, const SRBatchDescriptor& descriptor, SRManagerID id, std::uint32_t fullSize)
{
    KTMemFile file;
    TRY(range.expand(descriptor.block, file));
    SRBatch batch;
    batch.m_image = file.detach();
    batch.m_compactSize = descriptor.compactSize > 0 ? descriptor.compactSize : fullSize;
    if (batch.m_image.size() < sizeof(Header))
        return refuseDamagedData();

    // The header must be in the batch before the checks, as getRecordsStart counts with it.
    // Records may differ from the full size only if a map explains it. The last check compares in
    // 64 bits, so a huge count can't wrap around to a fitting size.
    const Header& header = batch.m_header = readValue<Header>(batch.m_image);
    if (header.id != id || header.count != descriptor.recordCount || header.fullSize != fullSize
        || (header.indexCount != 0 && header.indexCount != header.count)
        || (descriptor.compactionMap.empty() && batch.m_compactSize != fullSize)
        || batch.m_image.size() != batch.getRecordsStart() + std::uint64_t {header.count} * batch.m_compactSize)
        return refuseDamagedData();
    // This comes after the check of the size, which ensures that the table of indexes lies within
    // the image.
    for (std::uint32_t index = 0; index < header.indexCount; ++index) {
        if (batch.getPhysicalIndex(index) >= header.count)
            return refuseDamagedData();
    }
    return batch;
}

// The records stay narrow, since widening each of them would move most of its bytes once for every text.
KTCode SRBatch::compactSlots(std::span<SRFieldSlot> slots, std::span<const std::uint32_t> map) const
{
    // Example: in records of 40 bytes, a text at 4 with 20 bytes is narrowed to 8. The triple is
    // 24, 16, 12: the 16 bytes from 24 on move to 12. A slot at 24 then moves to 12, the text's
    // size becomes 8, and 12 removed bytes plus a compact size of 28 give 40 again.
    constexpr std::size_t tripleSize = 3;
    std::uint64_t removed = 0;
    std::uint32_t lastGap = 0;
    for (; map.size() >= tripleSize; map = map.subspan(tripleSize)) {
        const std::uint32_t gapEnd = map[0];
        const std::uint32_t gapStart = map[2];
        // The numbers of a triple count with the earlier gaps already taken out, so the removed
        // bytes are added to compare with the full size. Gaps must come in ascending order.
        if (gapStart < lastGap || gapEnd < gapStart || removed + gapEnd + map[1] != m_header.fullSize)
            return refuseDamagedData();
        for (SRFieldSlot& slot : slots) {
            // Only a text may reach into a gap, and it loses its end. The slots are changed in
            // place, so after a failure some may have been moved already.
            if (slot.offset >= gapEnd)
                slot.offset -= gapEnd - gapStart;
            else if (slot.offset + slot.size <= gapStart)
                continue;
            else if (slot.type == RDValueType::string && slot.offset <= gapStart)
                slot.size = gapStart - slot.offset;
            else
                return refuseDamagedData();
        }
        removed += gapEnd - gapStart;
        lastGap = gapStart;
    }
    return map.empty() && removed + m_compactSize == m_header.fullSize ? success : refuseDamagedData();
}

KTResult<SRBatchDescriptor> SRBatch::compressEntries(
    SRStreamCompressor& compressor, SRManagerID id, std::span<const std::uint32_t> entries, std::uint32_t capacity)
{
    SRBatch batch(id, static_cast<std::uint32_t>(entries.size()), capacity, sizeof entries[0], sizeof entries[0]);
    // There must be at least one entry. One copy fills all records, as they lie side by side in
    // their plain order.
    std::memcpy(batch.getRecord(0).data(), entries.data(), entries.size_bytes());
    return batch.compress(compressor);
}

KTCode SRBatch::expandEntries(const SRStoredRange& range, const SRBatchDescriptor::List& descriptors, SRManagerID id,
    const std::function<KTCode(std::uint32_t)>& take)
{
    for (const SRBatchDescriptor& descriptor : descriptors) {
        SRBatch batch = TRY(expand(range, descriptor, id, sizeof(std::uint32_t)));
        // expand also accepts narrowed records if there is a map, but each entry is read as four
        // whole bytes.
        if (batch.m_compactSize != sizeof(std::uint32_t))
            return refuseDamagedData();
        for (std::uint32_t index = 0; index < descriptor.recordCount; ++index)
            TRY(take(readValue<std::uint32_t>(batch.getRecord(index))));
    }
    return success;
}
