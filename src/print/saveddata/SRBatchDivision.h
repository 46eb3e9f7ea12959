#pragma once

#include "print/records/SRRecord.h"

// How the rows are divided into batches. The report file names a row by its batch and its index in that batch.
class SRBatchDivision {
public:
    static constexpr std::uint32_t recordsPerBatch = 1000; // at most
    static constexpr std::uint32_t mostNamedBatches = UINT16_MAX; // indexes and views have 16 bits for the batch

    struct Position {
        std::uint32_t batch;
        std::uint32_t index;
    };

    SRBatchDivision() = default;
    SRBatchDivision(std::uint32_t rowCount, std::uint32_t batchSize); // all batches but the last have that size

    void addBatch(std::uint32_t size) { m_ends.push_back(getRowCount() + size); }
    void addRow() { ++m_ends.back(); } // to the last batch

    std::uint32_t getRowCount() const { return m_ends.empty() ? 0 : m_ends.back(); }
    std::uint32_t getBatchCount() const { return static_cast<std::uint32_t>(m_ends.size()); }
    std::uint32_t getStart(std::uint32_t batch) const { return batch > 0 ? m_ends[batch - 1] : 0; }
    std::uint32_t getSize(std::uint32_t batch) const { return m_ends[batch] - getStart(batch); }
    std::uint32_t getLargestSize() const;

    Position locate(SRRow row) const // which must exist
    {
        std::uint32_t batch = row.index / m_ends.front();
        if (batch >= m_ends.size() || row.index < getStart(batch) || row.index >= m_ends[batch]) [[unlikely]]
            batch = search(row);
        return {batch, row.index - getStart(batch)};
    }
    KTResult<SRRow> findRow(Position) const; // for a position from a file; fails when there is no such row

    bool operator==(const SRBatchDivision&) const = default;

private:
    std::uint32_t search(SRRow) const;

    std::vector<std::uint32_t> m_ends;
};
