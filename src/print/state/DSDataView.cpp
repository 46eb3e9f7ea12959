#include "print/state/DSDataView.h"

#include "ktlib/archive/KTRecordLayout.h"
#include "ktlib/base/KTError.h"
#include "messages/ktlib.h"
#include "print/records/DSReportStreamPool.h"
#include "print/saveddata/SRSavedRecords.h"
#include "reportdef/fieldmgr/RDTypedValue.h"

static constexpr std::uint32_t batchSize = SRSavedRecords::recordsPerBatch;
static constexpr std::uint32_t bytesPerBatch = batchSize / 8;

static std::size_t getFilterSize(std::uint32_t rowCount)
{
    return rowCount < batchSize ? (rowCount + 7) / 8
                                : (std::size_t {rowCount} + batchSize - 1) / batchSize * bytesPerBatch;
}

void DSDataView::reset() { *this = {}; }

// --- Order and filter

void DSDataView::setOrder(std::vector<SRRow> order)
{
    m_order = std::move(order);
    m_storedOrder.reset();
    collectSelectedRows();
}

void DSDataView::discardOrder() { setOrder({}); }

void DSDataView::createFilter(std::uint32_t rowCount)
{
    discardFilter();
    m_filteredRows = rowCount;
    m_filter.resize(getFilterSize(rowCount));
}

void DSDataView::selectRecord(SRRow row)
{
    assert(hasFilter() && row.index < *m_filteredRows && !m_isFilterComplete);
    m_filter[row.index / 8] |= std::byte {1} << row.index % 8;
}

bool DSDataView::isSelected(SRRow row) const
{
    if (!hasFilter())
        return true;
    return row.index / 8 < m_filter.size()
        && std::to_integer<bool>(m_filter[row.index / 8] >> row.index % 8 & std::byte {1});
}

void DSDataView::markFilterComplete()
{
    m_isFilterComplete = hasFilter();
    collectSelectedRows();
}

void DSDataView::discardFilter()
{
    m_filteredRows.reset();
    m_filter = std::vector<std::byte>();
    m_selectedRows = std::vector<SRRow>();
    m_selectedCount = 0;
    m_isFilterComplete = false;
    m_storedFilter.reset();
}

void DSDataView::collectSelectedRows()
{
    if (!m_isFilterComplete || m_storedFilter)
        return;
    m_selectedRows.clear();
    for (std::uint32_t position = 0; position < *m_filteredRows; ++position) {
        SRRow row = position < m_order.size() ? m_order[position] : SRRow {position};
        if (isSelected(row))
            m_selectedRows.push_back(row);
    }
    m_selectedCount = static_cast<std::uint32_t>(m_selectedRows.size());
}

std::uint32_t DSDataView::getRecordCount(std::uint32_t savedRecordCount) const
{
    return m_isFilterComplete ? m_selectedCount : savedRecordCount;
}

// --- Storage. An entry of the order has the batch of a row in its high half, and the place in that batch in the low.

namespace {

enum class ViewRecord : std::uint16_t { endOfStream = 2, view = 95, filter = 96 };
constexpr std::uint16_t recordVersion = 0x0801;
constexpr std::uint16_t streamVersion = 0x0800;
constexpr std::uint32_t mostChunkBytes = 65536;
constexpr const char16_t* orderStreamName = u"DataViewSortIndex";
constexpr const char16_t* filterStreamName = u"DataViewRecordFilter";

KTCode storeStreamInfo(KTRecordArchive& archive, const SRStreamInfo& info)
{
    if (info.start + info.length > UINT32_MAX)
        return KTRStoreError(codes::notSupported);
    for (std::uint64_t number : {std::uint64_t {info.number}, info.start, info.length})
        TRY(archive.store(static_cast<std::uint32_t>(number)));
    return archive.store(streamVersion);
}

// Returns null when the view has no such stream.
KTResult<std::shared_ptr<SRStoredRange>> loadRange(
    KTRecordArchive& archive, DSReportStreamPool& pool, const KTString& name)
{
    SRStreamInfo info {.name = name};
    TRY(archive.load(info.number));
    TRY(loadValue<std::uint32_t>(archive, info.start));
    TRY(loadValue<std::uint32_t>(archive, info.length));
    TRY(archive.load(info.version));
    if (info.number == 0)
        return std::shared_ptr<SRStoredRange>();
    if (info.version > streamVersion)
        return KTRStoreError(codes::versionMismatch);
    return pool.openRange(info);
}

KTResult<SRStreamInfo> writeOrder(DSReportStreamPool& pool, std::span<const SRRow> order)
{
    if (order.empty())
        return SRStreamInfo {};
    if (order.size() / batchSize > UINT16_MAX)
        return KTRStoreError(codes::notSupported);
    std::vector<std::uint32_t> entries;
    entries.reserve(order.size());
    for (SRRow row : order)
        entries.push_back(row.index / batchSize << 16 | row.index % batchSize);
    return pool.writeRange(orderStreamName, streamVersion, std::as_bytes(std::span(entries)));
}

} // namespace

KTCode DSDataView::storeFilterRecord(KTRecordArchive& archive) const
{
    auto size = static_cast<std::uint32_t>(getFilterSize(*m_filteredRows));
    std::uint32_t bytesPerRow = std::min(size, bytesPerBatch);
    std::uint32_t rowsPerChunk = bytesPerRow > 0 ? mostChunkBytes / bytesPerRow : 0;
    std::uint32_t chunkSize = bytesPerRow * rowsPerChunk;
    std::uint32_t chunkCount = size > 0 ? (size - 1) / chunkSize + 1 : 0;
    std::uint32_t lastChunkSize = size > 0 ? size - (chunkCount - 1) * chunkSize : 0;
    TRY(archive.startRecord(ViewRecord::filter, recordVersion, 4));
    for (std::uint32_t number : {*m_filteredRows, m_selectedCount, chunkSize, rowsPerChunk, bytesPerRow, lastChunkSize})
        TRY(archive.store(number));
    TRY(storeCount(archive, chunkCount, UINT16_MAX));
    return archive.endRecord();
}

KTCode DSDataView::store(KTRecordArchive& archive, DSReportStreamPool& pool) const
{
    constexpr std::uint16_t none = 0; // the order is complete, so there are no batch indexes, cursors or descriptors
    SRStreamInfo order = TRY(m_storedOrder ? pool.copyRange(m_storedOrder) : writeOrder(pool, m_order));
    SRStreamInfo filter;
    if (m_isFilterComplete && *m_filteredRows > 0)
        filter = TRY(m_storedFilter ? pool.copyRange(m_storedFilter)
                                    : pool.writeRange(filterStreamName, streamVersion, m_filter));

    TRY(archive.startRecord(ViewRecord::view, recordVersion, 4));
    TRY(archive.store(none));
    TRY(storeStreamInfo(archive, order));
    TRY(archive.store(none));
    TRY(archive.store(m_isFilterComplete));
    if (m_isFilterComplete)
        TRY(storeFilterRecord(archive));
    for (bool flag : {hasOrder(), hasOrder(), true}) // it has an order, that is finished, and the view is initialised
        TRY(archive.store(flag));
    if (hasOrder())
        TRY(archive.store(none));
    if (m_isFilterComplete)
        TRY(storeStreamInfo(archive, filter));
    return archive.endRecord();
}

KTCode DSDataView::loadFilterRecord(KTRecordArchive& archive)
{
    std::uint16_t version = recordVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(ViewRecord::filter, version, {}, length));
    if (version < recordVersion)
        return KTRStoreError(codes::versionMismatch);
    TRY(archive.load(m_filteredRows.emplace()));
    TRY(archive.load(m_selectedCount));
    m_isFilterComplete = true;
    return m_selectedCount > *m_filteredRows ? KTRStoreError(codes::versionMismatch) : archive.skipRestOfRecord();
}

// Reads the count of a list that only views with an unfinished order have.
static KTCode loadEmptyList(KTRecordArchive& archive)
{
    std::uint16_t count = 0;
    TRY(archive.load(count));
    return count == 0 ? success : KTRStoreError(codes::notSupported);
}

KTCode DSDataView::load(KTRecordArchive& archive, DSReportStreamPool& pool)
{
    DSDataView view;
    std::uint16_t version = recordVersion;
    std::uint32_t length = 0;
    TRY(archive.loadNextRecordHeader(ViewRecord::view, version, ViewRecord::endOfStream, length));
    TRY(loadEmptyList(archive));
    view.m_storedOrder = TRY(loadRange(archive, pool, orderStreamName));
    TRY(loadEmptyList(archive));
    bool hasFilterRecord = false;
    TRY(archive.load(hasFilterRecord));
    if (hasFilterRecord)
        TRY(view.loadFilterRecord(archive));
    bool flags[3] {};
    for (bool& flag : flags)
        TRY(archive.load(flag));
    if (flags[0] != view.hasOrder())
        return KTRStoreError(codes::versionMismatch);
    if (view.hasOrder())
        TRY(loadEmptyList(archive));
    if (hasFilterRecord)
        view.m_storedFilter = TRY(loadRange(archive, pool, filterStreamName));
    if (view.m_filteredRows > 0u && !view.m_storedFilter)
        return KTRStoreError(codes::versionMismatch);
    *this = std::move(view);
    return archive.skipRestOfRecord();
}

KTCode DSDataView::expandOrder(std::uint32_t savedRecordCount)
{
    std::vector<std::byte> bytes = TRY(m_storedOrder->expand());
    if (bytes.size() != savedRecordCount * sizeof(std::uint32_t))
        return KTRStoreError(codes::versionMismatch);
    std::vector<SRRow> order(savedRecordCount);
    std::vector<bool> isListed(savedRecordCount);
    for (std::size_t i = 0; i < order.size(); ++i) {
        auto entry = readValue<std::uint32_t>(std::span(bytes).subspan(i * sizeof(std::uint32_t)));
        std::uint32_t index = (entry >> 16) * batchSize + (entry & UINT16_MAX);
        if (index >= savedRecordCount || isListed[index])
            return KTRStoreError(codes::versionMismatch);
        isListed[index] = true;
        order[i] = {index};
    }
    setOrder(std::move(order));
    return success;
}

KTCode DSDataView::expandFilter(std::uint32_t savedRecordCount)
{
    std::vector<std::byte> bytes = TRY(m_storedFilter->expand());
    if (bytes.size() != getFilterSize(savedRecordCount))
        return KTRStoreError(codes::versionMismatch);
    m_filter = std::move(bytes);
    m_storedFilter.reset();
    collectSelectedRows();
    return success;
}

KTCode DSDataView::prepareForReading(std::uint32_t savedRecordCount)
{
    if (m_filteredRows.value_or(savedRecordCount) != savedRecordCount)
        return KTRStoreError(codes::versionMismatch);
    if (m_storedOrder)
        TRY(expandOrder(savedRecordCount));
    return m_storedFilter ? expandFilter(savedRecordCount) : success;
}
