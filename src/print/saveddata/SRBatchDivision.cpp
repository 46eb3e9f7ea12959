/*
 * Finds the batch of a row and the row of a position. Only the ends of the batches are kept: sizes
 * of 1000, 1000 and 500 give 1000, 2000 and 2500.
 */
#include "print/saveddata/SRBatchDivision.h"

#include "print/records/SRRecordType.h"

SRBatchDivision::SRBatchDivision(std::uint32_t rowCount, std::uint32_t batchSize)
{
    // A batch size of 0 would never end this loop.
    while (getRowCount() < rowCount)
        addBatch(std::min(batchSize, rowCount - getRowCount()));
}

std::uint32_t SRBatchDivision::getLargestSize() const
{
    std::uint32_t largest = 0;
    for (std::uint32_t batch = 0; batch < getBatchCount(); ++batch)
        largest = std::max(largest, getSize(batch));
    return largest;
}

std::uint32_t SRBatchDivision::search(SRRow row) const
{
    // The first end above the row marks its batch: row 1000 lies in batch 1.
    return static_cast<std::uint32_t>(std::ranges::upper_bound(m_ends, row.index) - m_ends.begin());
}

KTResult<SRRow> SRBatchDivision::findRow(Position position) const
{
    if (position.batch >= getBatchCount() || position.index >= getSize(position.batch))
        return refuseDamagedData();
    return SRRow {getStart(position.batch) + position.index};
}
