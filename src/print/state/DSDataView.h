#pragma once

#include "print/records/SRRecord.h"

class DSReportStreamPool;
class SRBatchDivision;
struct DSStoredView;

// Says which saved records pass the record selection, and in which order the report reads them. A position counts the
// selected records in that order. Without a filter and an order, position n is row n.
class DSDataView {
public:
    void reset();

    // --- An order that is set covers all rows, selected or not, so it outlasts a change of the filter.
    void setOrder(std::vector<SRRow>);
    void discardOrder();
    bool hasOrder() const { return !m_order.empty() || m_isOrderInFile || m_isOrderOfFilter; }
    // A loaded order may list the selected rows only. It must then be discarded with the filter.
    bool isOrderOfFilter() const { return m_isOrderOfFilter; }

    // --- The filter. It applies to positions only once it is complete.
    void createFilter(std::uint32_t rowCount); // no row is selected
    void selectRecord(SRRow);
    void markFilterComplete();
    void discardFilter();
    bool hasFilter() const { return m_filteredRows.has_value(); }
    bool isSelected(SRRow) const; // true without a filter

    // --- Reading. Call prepareForReading before a loaded view is read; it fails when the view doesn't fit the rows.
    bool isInFile() const { return m_isOrderInFile || m_isFilterInFile; } // until then
    KTCode prepareForReading(const SRBatchDivision&);
    std::uint32_t getRecordCount(std::uint32_t savedRecordCount) const;
    std::optional<SRRow> mapPosition(std::uint32_t position) const // nothing past the end of an order or a filter
    {
        if (!m_isFilterComplete && m_order.empty())
            return SRRow {position};
        const std::vector<SRRow>& rows = m_isFilterComplete ? m_selectedRows : m_order;
        return position < rows.size() ? std::optional(rows[position]) : std::nullopt;
    }

    // --- Storage (DSDataViewStorage.cpp). Loading reads the description alone. It leaves out an order that is
    // unfinished or of a newer version, and returns false when it had to leave out a filter.
    KTCode store(KTRecordArchive&, DSReportStreamPool&, const SRBatchDivision&); // without an incomplete filter
    KTResult<bool> load(KTRecordArchive&, DSReportStreamPool&, const SRBatchDivision&);

private:
    void collectSelectedRows();
    KTResult<DSStoredView> write(DSReportStreamPool&, const SRBatchDivision&) const;
    KTCode expandOrder(const SRBatchDivision&);
    KTCode expandFilter(const SRBatchDivision&);

    std::vector<SRRow> m_order;
    bool m_isOrderOfFilter = false;
    std::optional<std::uint32_t> m_filteredRows; // how many rows the filter covers
    std::vector<std::byte> m_filter; // one bit for each of them
    std::uint32_t m_selectedCount = 0;
    bool m_isFilterComplete = false;
    std::vector<SRRow> m_selectedRows; // by position, while the filter is complete

    // Of a loaded view
    std::shared_ptr<const DSStoredView> m_stored;
    bool m_isAsStored = false; // it is saved again by copying
    bool m_isOrderInFile = false; // these two until prepareForReading
    bool m_isFilterInFile = false;
};
