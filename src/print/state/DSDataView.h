#pragma once

#include "print/records/SRRecord.h"

#include <optional>

class DSReportStreamPool;
class SRStoredRange;

// Says which saved records pass the record selection, and in which order the report reads them. A position counts the
// selected records in that order. Without a filter and an order, position n is row n.
class DSDataView {
public:
    void reset();

    // --- The order covers all rows, selected or not, so it outlasts a change of the filter.
    void setOrder(std::vector<SRRow>);
    void discardOrder();
    bool hasOrder() const { return !m_order.empty() || m_storedOrder; }

    // --- The filter. It applies to positions only once it is complete.
    void createFilter(std::uint32_t rowCount); // no row is selected
    void selectRecord(SRRow);
    void markFilterComplete();
    void discardFilter();
    bool hasFilter() const { return m_filteredRows.has_value(); }
    bool isSelected(SRRow) const; // true without a filter

    // --- Reading. Call prepareForReading once before a loaded view is read.
    KTCode prepareForReading(std::uint32_t savedRecordCount); // fails with versionMismatch if the two don't agree
    std::uint32_t getRecordCount(std::uint32_t savedRecordCount) const;
    std::optional<SRRow> mapPosition(std::uint32_t position) const // nothing past the end of an order or a filter
    {
        if (!m_isFilterComplete && m_order.empty())
            return SRRow {position};
        const std::vector<SRRow>& rows = m_isFilterComplete ? m_selectedRows : m_order;
        return position < rows.size() ? std::optional(rows[position]) : std::nullopt;
    }

    // --- Storage. Loading reads the description alone, and storing changes nothing in this object.
    KTCode store(KTRecordArchive&, DSReportStreamPool&) const; // an incomplete filter is left out
    KTCode load(KTRecordArchive&, DSReportStreamPool&);

private:
    void collectSelectedRows();
    KTCode expandOrder(std::uint32_t savedRecordCount);
    KTCode expandFilter(std::uint32_t savedRecordCount);
    KTCode storeFilterRecord(KTRecordArchive&) const;
    KTCode loadFilterRecord(KTRecordArchive&);

    std::vector<SRRow> m_order;
    std::optional<std::uint32_t> m_filteredRows; // how many rows the filter covers
    std::vector<std::byte> m_filter; // one bit for each of them
    std::uint32_t m_selectedCount = 0;
    bool m_isFilterComplete = false;
    std::vector<SRRow> m_selectedRows; // by position, while the filter is complete
    // In the report file, until prepareForReading has expanded them.
    std::shared_ptr<SRStoredRange> m_storedOrder;
    std::shared_ptr<SRStoredRange> m_storedFilter;
};
