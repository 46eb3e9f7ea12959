/*
 * Holds which rows are selected and in what order they are read, and turns the two into a list of
 * the selected rows by position. A filter is built by createFilter, then selectRecord for each
 * passing row, then markFilterComplete, which makes the list. A later change of the order makes
 * the list again.
 */
#include "print/state/DSDataView.h"

void DSDataView::reset() { *this = {}; }

// --- Order and filter

void DSDataView::setOrder(std::vector<SRRow> order)
{
    m_order = std::move(order);
    m_isOrderInFile = m_isOrderOfFilter = m_isAsStored = false;
    collectSelectedRows();
}

void DSDataView::discardOrder() { setOrder({}); }

void DSDataView::createFilter(std::uint32_t rowCount)
{
    discardFilter();
    m_filteredRows = rowCount;
    // The extra byte covers a last partial one: 10 rows need 2 bytes.
    m_filter.resize(rowCount / 8 + 1);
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
    assert(!m_isOrderOfFilter);
    m_filteredRows.reset();
    m_filter = std::vector<std::byte>();
    m_selectedRows = std::vector<SRRow>();
    m_selectedCount = 0;
    m_isFilterComplete = m_isFilterInFile = m_isAsStored = false;
}

void DSDataView::collectSelectedRows()
{
    // While a part is still in the file the list can't be made. prepareForReading calls this
    // again.
    if (!m_isFilterComplete || m_isFilterInFile || m_isOrderInFile)
        return;
    m_selectedRows.clear();
    // With the order 3, 0, 2 and rows 0 and 3 selected, the list becomes 3, 0.
    for (std::uint32_t position = 0; position < (hasOrder() ? m_order.size() : *m_filteredRows); ++position) {
        const SRRow row = hasOrder() ? m_order[position] : SRRow {position};
        if (isSelected(row))
            m_selectedRows.push_back(row);
    }
    m_selectedCount = static_cast<std::uint32_t>(m_selectedRows.size());
}

std::uint32_t DSDataView::getRecordCount(std::uint32_t savedRecordCount) const
{
    return m_isFilterComplete ? m_selectedCount : savedRecordCount;
}
