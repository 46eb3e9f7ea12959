// The data view in the report file. There it has an order for each batch of rows, the merged order of the selected
// rows, and one row of filter bits for each batch.

#include "print/records/SRRecordType.h"
#include "print/saveddata/SRBatch.h"
#include "print/state/DSDataView.h"

namespace {

constexpr std::uint16_t recordVersion = 0x0801;
// For more batches than 16 bits can name: there are no batch indexes, and an entry of the order is a row's number.
constexpr std::uint16_t manyBatchesVersion = 0x0802;
constexpr std::uint16_t batchIndexVersion = 0x0800;
constexpr std::uint16_t streamVersion = 0x0800;
constexpr std::uint32_t entriesPerBatch = 16000;

} // namespace

// Record 94
struct DSBatchSortIndex {
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);

    std::uint16_t batch = 0;
    std::uint32_t firstRow = 0;
    std::int16_t position = -1; // of the merge
    std::uint16_t rowCount = 0;
    std::int16_t selectedCount = -1; // without a filter
    std::vector<std::uint16_t> order = {}; // empty when the rows are in order
};

KTCode DSBatchSortIndex::store(KTRecordArchive& archive) const
{
    constexpr bool hasEqualKeyBits = false; // they only spare the merge some comparisons
    TRY(archive.startRecord(SRRecordType::batchSortIndex, batchIndexVersion, 4));
    TRY(storeValues(archive, batch, firstRow, position, rowCount, selectedCount, !order.empty()));
    // The length isn't written, because loading takes rowCount for it. The order must therefore be
    // empty or list each row of the batch.
    for (const std::uint16_t index : order)
        TRY(archive.store(index));
    TRY(archive.store(hasEqualKeyBits));
    return archive.endRecord();
}

KTCode DSBatchSortIndex::load(KTRecordArchive& archive)
{
    bool hasOrder = false;
    TRY(openRecord(archive, SRRecordType::batchSortIndex, batchIndexVersion));
    TRY(loadValues(archive, batch, firstRow, position, rowCount, selectedCount, hasOrder));
    while (hasOrder && order.size() < rowCount)
        TRY(archive.load(order.emplace_back()));
    return archive.skipRestOfRecord();
}

// Record 96. The bits are divided into chunks, which follow each other in their stream.
struct DSRecordFilter {
    static DSRecordFilter of(const SRBatchDivision&, std::uint32_t selectedCount);

    std::uint32_t rowCount = 0;
    std::uint32_t selectedCount = 0;
    std::uint32_t chunkSize = 0;
    std::uint32_t batchesPerChunk = 0;
    std::uint32_t bytesPerBatch = 0;
    std::uint32_t lastChunkSize = 0;
    std::uint16_t chunkCount = 0;

    static KTRecordLayout layout()
    {
        static constexpr KTRecordField fields[] = {
            stored<&DSRecordFilter::rowCount>("rowCount"),
            stored<&DSRecordFilter::selectedCount>("selectedCount"),
            stored<&DSRecordFilter::chunkSize>("chunkSize"),
            stored<&DSRecordFilter::batchesPerChunk>("batchesPerChunk"),
            stored<&DSRecordFilter::bytesPerBatch>("bytesPerBatch"),
            stored<&DSRecordFilter::lastChunkSize>("lastChunkSize"),
            stored<&DSRecordFilter::chunkCount>("chunkCount"),
        };
        return {SRRecordType::recordFilter, recordVersion, 4, fields};
    }
};

DSRecordFilter DSRecordFilter::of(const SRBatchDivision& division, std::uint32_t selectedCount)
{
    // Chunks hold whole batches only. With a largest batch of 1000 rows a batch takes 125 bytes,
    // 524 batches fit into 65536 bytes, and the chunk size is 65500.
    constexpr std::uint32_t mostChunkBytes = 65536;
    DSRecordFilter record {division.getRowCount(), selectedCount};
    // Without rows the sizes stay 0, and the division by bytesPerBatch below must not be reached.
    if (record.rowCount == 0)
        return record;
    record.bytesPerBatch = (division.getLargestSize() + 7) / 8;
    record.batchesPerChunk = mostChunkBytes / record.bytesPerBatch;
    record.chunkSize = record.bytesPerBatch * record.batchesPerChunk;
    // Taking 1 off keeps the last chunk from being empty: 524 batches of 125 bytes make one chunk
    // of 65500 bytes, not a full one and an empty one. For 1000 batches there is one full chunk,
    // and the last one holds 476 batches or 59500 bytes.
    const std::uint32_t fullChunks = (division.getBatchCount() - 1) / record.batchesPerChunk;
    record.chunkCount = static_cast<std::uint16_t>(fullChunks + 1);
    record.lastChunkSize = (division.getBatchCount() - fullChunks * record.batchesPerChunk) * record.bytesPerBatch;
    return record;
}

static KTCode storeStreamInfo(KTRecordArchive& archive, const SRStreamInfo& info)
{
    // The name of the stream isn't stored, so a loaded info keeps the name it was created with.
    TRY(storeNumbers(archive, SRWidth::bits32, {info.number, info.start, info.length}));
    return archive.store(info.version);
}

static KTCode loadStreamInfo(KTRecordArchive& archive, SRStreamInfo& info)
{
    TRY(archive.load(info.number));
    info.start = TRY(loadNumber(archive, SRWidth::bits32));
    info.length = TRY(loadNumber(archive, SRWidth::bits32));
    return archive.load(info.version);
}

// Number 0 means that no stream was written.
static bool isReadable(const SRStreamInfo& info) { return info.number != 0 && info.version <= streamVersion; }

// Record 95
struct DSStoredView {
    KTCode store(KTRecordArchive&) const;
    KTCode load(KTRecordArchive&);
    KTCode loadFilter(KTRecordArchive&);

    std::uint16_t version = recordVersion;
    std::vector<DSBatchSortIndex> indexes;
    SRStreamInfo orderStream {0, u"DataViewSortIndex", streamVersion};
    bool hasFilter = false;
    std::optional<DSRecordFilter> filter; // none when it is of an older form
    bool hasMergedOrder = false;
    bool isMergeFinished = false;
    SRBatchDescriptor::List orderBatches;
    SRStreamInfo filterStream {0, u"DataViewRecordFilter", streamVersion};

    // Both ranges are opened by DSDataView::load and let store copy the streams without expanding
    // them. They stay null in a view that write has made.
    std::shared_ptr<SRStoredRange> orderRange;
    std::shared_ptr<SRStoredRange> filterRange;
};

KTCode DSStoredView::store(KTRecordArchive& archive) const
{
    constexpr std::uint16_t cursorCount = 0; // only an unfinished merge has any
    const bool isInitialised = !indexes.empty();
    TRY(archive.startRecord(SRRecordType::dataView, version, 4));
    TRY(storeCount(archive, indexes.size(), UINT16_MAX));
    // The stream's start has to precede the descriptors, which are stored and loaded with it.
    TRY(storeStreamInfo(archive, orderStream));
    for (const DSBatchSortIndex& index : indexes)
        TRY(index.store(archive));
    TRY(storeValues(archive, cursorCount, hasFilter, filter, hasMergedOrder, isMergeFinished, isInitialised));
    if (hasMergedOrder) {
        TRY(storeCount(archive, orderBatches.size(), UINT16_MAX));
        TRY(storeDescriptors(archive, orderBatches, orderStream.start));
    }
    if (hasFilter)
        TRY(storeStreamInfo(archive, filterStream));
    return archive.endRecord();
}

KTCode DSStoredView::loadFilter(KTRecordArchive& archive)
{
    if (!archive.isTSLVRecordOfType(SRRecordType::recordFilter))
        return success;
    // A filter of another version is skipped whole. Then filter stays empty while hasFilter is
    // true, from which DSDataView::load sees that a filter was left out.
    if (TRY(openRecord(archive, SRRecordType::recordFilter)) == recordVersion) {
        DSRecordFilter& record = filter.emplace();
        TRY(loadValues(archive, record.rowCount, record.selectedCount, record.chunkSize, record.batchesPerChunk,
            record.bytesPerBatch, record.lastChunkSize, record.chunkCount));
    }
    return archive.skipRestOfRecord();
}

KTCode DSStoredView::load(KTRecordArchive& archive)
{
    version = TRY(openRecord(archive, SRRecordType::dataView, manyBatchesVersion));
    const std::uint64_t indexCount = TRY(loadNumber(archive, SRWidth::bits16));
    TRY(loadStreamInfo(archive, orderStream));
    while (indexes.size() < indexCount)
        TRY(indexes.emplace_back().load(archive));
    // The cursors are read only to get past them and aren't kept.
    std::vector<std::uint16_t> cursors;
    TRY(loadValue<std::uint16_t>(archive, cursors));
    TRY(archive.load(hasFilter));
    if (hasFilter)
        TRY(loadFilter(archive));
    TRY(loadValues(archive, hasMergedOrder, isMergeFinished));

    // A record may end after isMergeFinished or after one of the later steps, so each step asks
    // first and otherwise leaves the default.
    auto hasMore = [&] { return archive.getNBytesLeftInRecord() > 0; };
    if (hasMore())
        TRY(loadNumber(archive, SRWidth::bits16)); // whether the view was initialised
    if (hasMergedOrder && hasMore())
        orderBatches = TRY(loadDescriptors(archive, TRY(loadNumber(archive, SRWidth::bits16)), orderStream.start));
    if (hasFilter && hasMore())
        TRY(loadStreamInfo(archive, filterStream));
    return archive.skipRestOfRecord();
}

// --- Storing

static std::vector<DSBatchSortIndex> makeIndexes(const SRBatchDivision& division, std::span<const SRRow> order)
{
    // Rows of one batch keep the relative order they have in the full order. If batch 1 starts at
    // row 100, the run 101, 3, 100 gives batch 1 the indexes 1, 0 and batch 0 the index 3. An
    // empty order leaves each batch without one, which stands for rows in order.
    std::vector<DSBatchSortIndex> indexes;
    for (std::uint32_t batch = 0; batch < division.getBatchCount(); ++batch) {
        indexes.push_back({.batch = static_cast<std::uint16_t>(batch),
            .firstRow = division.getStart(batch),
            .rowCount = static_cast<std::uint16_t>(division.getSize(batch))});
    }
    for (const SRRow row : order) {
        auto [batch, index] = division.locate(row);
        indexes[batch].order.push_back(static_cast<std::uint16_t>(index));
    }
    return indexes;
}

// An entry has the batch of a row in its high half, and the row's index in that batch in its low half.
static KTCode writeOrder(
    DSStoredView& stored, DSReportStreamPool& pool, const SRBatchDivision& division, std::span<const SRRow> rows)
{
    stored.hasMergedOrder = stored.isMergeFinished = true;
    // A finished merge has taken all rows of each batch.
    for (DSBatchSortIndex& index : stored.indexes)
        index.position = static_cast<std::int16_t>(index.rowCount);
    auto write = [&](SRStreamCompressor& compressor) {
        std::vector<std::uint32_t> entries;
        // 40000 rows are written as batches of 16000, 16000 and 8000. The loop moves rows itself
        // forward, so write can do its work only once.
        for (; !rows.empty(); rows = rows.subspan(entries.size())) {
            entries.clear();
            for (const SRRow row : rows.first(std::min<std::size_t>(rows.size(), entriesPerBatch))) {
                auto [batch, index] = division.locate(row);
                // Index 5 of batch 2 becomes 2 * 65536 + 5 = 131077, which expandOrder takes apart
                // again.
                entries.push_back(stored.version == manyBatchesVersion ? row.index : batch << 16 | index);
            }
            stored.orderBatches.push_back(
                TRY(SRBatch::compressEntries(compressor, SRManagerID::viewOrder, entries, entriesPerBatch)));
        }
        return success;
    };
    // Without rows to list there is no stream, and its number stays 0. Loading accepts that when
    // the count is 0.
    if (!rows.empty())
        stored.orderStream = TRY(pool.writeRange(stored.orderStream.name, streamVersion, write));
    return success;
}

static KTCode writeFilter(
    DSStoredView& stored, DSReportStreamPool& pool, const SRBatchDivision& division, std::span<const SRRow> selected)
{
    stored.hasFilter = true;
    stored.filter = DSRecordFilter::of(division, static_cast<std::uint32_t>(selected.size()));
    const std::size_t bytesPerBatch = stored.filter->bytesPerBatch;
    // Each batch gets the same number of bytes, enough for the largest one, so its bits start at
    // batch * bytesPerBatch. The bits past the end of a smaller batch stay 0.
    std::vector<std::byte> bits(bytesPerBatch * division.getBatchCount());
    for (DSBatchSortIndex& index : stored.indexes)
        index.selectedCount = 0;
    for (const SRRow row : selected) {
        auto [batch, index] = division.locate(row);
        setBit(bits.data() + batch * bytesPerBatch, index);
        // With manyBatchesVersion there are no indexes to count in.
        if (batch < stored.indexes.size())
            ++stored.indexes[batch].selectedCount;
    }
    if (!bits.empty())
        stored.filterStream = TRY(pool.writeRange(stored.filterStream.name, streamVersion, bits));
    return success;
}

KTResult<DSStoredView> DSDataView::write(DSReportStreamPool& pool, const SRBatchDivision& division) const
{
    // Works from m_order and m_selectedRows alone, so whatever is still in the file must have been
    // expanded before.
    DSStoredView stored;
    if (division.getBatchCount() > SRBatchDivision::mostNamedBatches)
        stored.version = manyBatchesVersion;
    else
        stored.indexes = makeIndexes(division, m_order);
    // The order of a single batch needs no merging.
    if (hasOrder() && (m_isFilterComplete || division.getBatchCount() > 1))
        TRY(writeOrder(stored, pool, division, m_isFilterComplete ? m_selectedRows : m_order));
    if (m_isFilterComplete)
        TRY(writeFilter(stored, pool, division, m_selectedRows));
    return stored;
}

KTCode DSDataView::store(KTRecordArchive& archive, DSReportStreamPool& pool, const SRBatchDivision& division)
{
    if (!m_isAsStored) {
        TRY(prepareForReading(division));
        return TRY(write(pool, division)).store(archive);
    }
    // The copy gets the new places of the streams, while m_stored goes on describing the file that
    // was loaded, so the view can be stored again.
    DSStoredView copy = *m_stored;
    if (copy.orderRange)
        copy.orderStream = TRY(pool.copyRange(copy.orderRange));
    if (copy.filterRange)
        copy.filterStream = TRY(pool.copyRange(copy.filterRange));
    return copy.store(archive);
}

// --- Loading

static KTResult<std::vector<SRRow>> readOrderOfOnlyBatch(const DSBatchSortIndex& index, std::uint32_t rowCount)
{
    std::vector<SRRow> order;
    std::vector<bool> isListed(rowCount);
    for (const std::uint16_t row : index.order) {
        // The order has to be a permutation of the rows. For three rows 2, 0, 1 passes, 2, 0, 0
        // repeats a row, and 2, 0 is too short. An empty order passes too and means that the rows
        // are in order.
        if (index.order.size() != rowCount || row >= rowCount || isListed[row])
            return refuseDamagedData();
        isListed[row] = true;
        order.push_back({row});
    }
    return order;
}

KTResult<bool> DSDataView::load(KTRecordArchive& archive, DSReportStreamPool& pool, const SRBatchDivision& division)
{
    auto stored = std::make_shared<DSStoredView>();
    TRY(stored->load(archive));
    // Everything is put into a new view that replaces this one at the end, so a failed load leaves
    // this one as it was.
    DSDataView view;
    const std::optional<DSRecordFilter>& filter = stored->filter;
    if (filter && (isReadable(stored->filterStream) || filter->rowCount == 0)) {
        if (filter->rowCount != division.getRowCount() || filter->selectedCount > filter->rowCount
            || filter->bytesPerBatch != DSRecordFilter::of(division, 0).bytesPerBatch)
            return refuseDamagedData();
        view.m_filteredRows = filter->rowCount;
        view.m_selectedCount = filter->selectedCount;
        view.m_isFilterComplete = true;
        view.m_isFilterInFile = filter->rowCount > 0;
        if (view.m_isFilterInFile)
            stored->filterRange = TRY(pool.openRange(stored->filterStream));
    }
    // False when the file has a filter that can't be used. Then the merged order is dropped too,
    // as it lists only rows that this filter selected.
    bool isFilterKept = view.hasFilter() == stored->hasFilter;

    const std::uint32_t count = view.getRecordCount(division.getRowCount());
    // The entries must add up to the rows that are to be read: with 10 of 50 rows selected, the
    // order has to hold 10.
    const bool isMerged = stored->hasMergedOrder && isFilterKept && (count == 0 || isReadable(stored->orderStream))
        && TRY(getBatchDivision(stored->orderBatches, entriesPerBatch)).getRowCount() == count;
    if (isMerged && count > 0)
        stored->orderRange = TRY(pool.openRange(stored->orderStream));
    // The index of a single batch has the order of all its rows. Once that is in memory the merged
    // order isn't needed, since collectSelectedRows can apply the filter to it.
    if (division.getBatchCount() == 1 && stored->indexes.size() == 1)
        view.m_order = TRY(readOrderOfOnlyBatch(stored->indexes.front(), division.getRowCount()));
    if (isMerged && view.m_order.empty()) {
        view.m_isOrderInFile = count > 0;
        view.m_isOrderOfFilter = count < division.getRowCount();
    }

    // Copying the streams is right only if nothing was left out above. Otherwise store writes the
    // view anew.
    view.m_isAsStored = isFilterKept && (stored->hasMergedOrder ? isMerged : stored->orderStream.number == 0);
    view.m_stored = std::move(stored);
    *this = std::move(view);
    return isFilterKept;
}

KTCode DSDataView::expandOrder(const SRBatchDivision& division)
{
    std::vector<SRRow> order;
    std::vector<bool> isListed(division.getRowCount());
    // An entry is refused if it points past the rows, repeats a row or, in an order of the filter,
    // names an unselected one. m_order changes only after all entries have passed.
    auto take = [&](std::uint32_t entry) {
        SRRow row {entry};
        if (m_stored->version != manyBatchesVersion)
            row = TRY(division.findRow({entry >> 16, entry & UINT16_MAX}));
        if (row.index >= isListed.size() || isListed[row.index] || (m_isOrderOfFilter && !isSelected(row)))
            return refuseDamagedData();
        isListed[row.index] = true;
        order.push_back(row);
        return success;
    };
    TRY(SRBatch::expandEntries(*m_stored->orderRange, m_stored->orderBatches, SRManagerID::viewOrder, take));
    m_order = std::move(order);
    m_isOrderInFile = false;
    return success;
}

KTCode DSDataView::expandFilter(const SRBatchDivision& division)
{
    std::vector<std::byte> bits = TRY(m_stored->filterRange->expand());
    const std::size_t bytesPerBatch = m_stored->filter->bytesPerBatch;
    if (bits.size() != bytesPerBatch * division.getBatchCount())
        return refuseDamagedData();
    m_filter.assign(division.getRowCount() / 8 + 1, std::byte {});
    std::uint32_t selectedCount = 0;
    // The file starts each batch at a new byte, while m_filter runs on. With batches of 100 rows
    // and 13 bytes, row 100 is read from byte 13 and set in byte 12.
    for (SRRow row; row.index < division.getRowCount(); ++row.index) {
        if (auto [batch, index] = division.locate(row); isBitSet(bits.data() + batch * bytesPerBatch, index)) {
            setBit(m_filter.data(), row.index);
            ++selectedCount;
        }
    }
    // getRecordCount has been giving out the stored count since load, so the bits must agree with
    // it.
    if (selectedCount != m_selectedCount)
        return refuseDamagedData();
    m_isFilterInFile = false;
    return success;
}

KTCode DSDataView::prepareForReading(const SRBatchDivision& division)
{
    if (!m_isFilterInFile && !m_isOrderInFile)
        return success;
    // The filter goes first because expandOrder tests its rows with isSelected.
    if (m_isFilterInFile)
        TRY(expandFilter(division));
    if (m_isOrderInFile)
        TRY(expandOrder(division));
    // Only with both parts in memory can the list of selected rows be made. m_isAsStored stays
    // set, so a later store still copies the streams.
    collectSelectedRows();
    return success;
}
