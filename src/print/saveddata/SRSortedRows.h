#pragma once

#include "print/records/SRRecord.h"
#include "print/records/SRTempStorage.h"

// A second copy of packed rows, in the order in which a report reads them, so that reading them needn't jump through
// the scratch file. It consists of sections of consecutive positions. Their rows are written as they come, and put in
// order when the section is read.
class SRSortedRows {
public:
    SRSortedRows(const std::shared_ptr<SRTempStorage>&, std::span<const SRRow> order, std::uint64_t size);

    KTCode add(SRRow, std::span<const std::byte>); // from the first row to the last
    // Returns null if another row has that position, or if it would take too long. The bytes are valid until the next
    // call.
    KTResult<const std::byte*> find(std::uint32_t position, SRRow);

private:
    struct Entry {
        std::uint32_t position;
        std::uint32_t row;
        std::uint32_t length;
    };

    KTCode load(std::size_t section);

    std::vector<std::uint32_t> m_positions; // by row, until all are added
    std::vector<std::unique_ptr<SRTempStream>> m_sections;
    std::uint32_t m_sectionSize; // in rows
    std::vector<std::byte> m_loaded;
    std::vector<std::uint32_t> m_offsets; // by position in the loaded section
    std::size_t m_loadedSection = SIZE_MAX;
    std::size_t m_missedSection = SIZE_MAX;
    std::uint32_t m_missCount = 0;
};
