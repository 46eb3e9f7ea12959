/*
 * Sorts rows into the order in which they will be read without holding them all in memory. The
 * constructor inverts that order, add() appends each row behind a small header to the stream of
 * its section, and find() answers from the one section in memory, which load() replaces. All rows
 * must be added first, since a section loaded earlier would lack those that come later.
 */
#include "print/saveddata/SRSortedRows.h"

#include <cmath>

// While the rows are added, each section has a chunk in memory, and later a whole section is. With this number of
// sections both take the same.
static std::size_t countSections(std::uint64_t size)
{
    const double chunkCount = static_cast<double>(size) / SRTempStorage::chunkSize;
    // A size of 100 chunks gives 11 sections, and one below a single chunk still gives 1, so the
    // constructor never divides by zero.
    return static_cast<std::size_t>(std::sqrt(chunkCount)) + 1;
}

SRSortedRows::SRSortedRows(
    const std::shared_ptr<SRTempStorage>& storage, std::span<const SRRow> order, std::uint64_t size)
    : m_positions(order.size())
    , m_sectionSize(static_cast<std::uint32_t>(order.size() / countSections(size) + 1))
{
    for (std::uint32_t position = 0; position < order.size(); ++position)
        m_positions[order[position].index] = position;
    for (std::size_t first = 0; first < order.size(); first += m_sectionSize)
        m_sections.push_back(std::make_unique<SRTempStream>(storage));
}

KTCode SRSortedRows::add(SRRow row, std::span<const std::byte> bytes)
{
    const Entry entry {m_positions[row.index], row.index, static_cast<std::uint32_t>(bytes.size())};
    SRTempStream& section = *m_sections[entry.position / m_sectionSize];
    TRY(section.append(std::as_bytes(std::span(&entry, 1))));
    TRY(section.append(bytes));
    // Only add() needs this table, so the last row frees it. Calling clear() would keep the
    // memory.
    if (row.index + 1 == m_positions.size())
        m_positions = std::vector<std::uint32_t>();
    return success;
}

KTResult<const std::byte*> SRSortedRows::find(std::uint32_t position, SRRow row)
{
    constexpr std::uint32_t rowsWorthLoading = 16; // one in so many
    const std::size_t section = position / m_sectionSize;
    if (section >= m_sections.size())
        return static_cast<const std::byte*>(nullptr);
    if (section != m_loadedSection) {
        // Counts successive misses in the same section. With 160 rows in a section, nine return
        // null and the tenth loads it.
        if (std::exchange(m_missedSection, section) != section)
            m_missCount = 0;
        // A reader that goes on, or begins again, gets its section at once, and one that jumps only if it stays there.
        if (section != (m_loadedSection + 1) % m_sections.size() && ++m_missCount < m_sectionSize / rowsWorthLoading)
            return static_cast<const std::byte*>(nullptr);
        TRY(load(section));
    }
    const std::byte* found = m_loaded.data() + m_offsets[position % m_sectionSize];
    return readValue<Entry>({found, sizeof(Entry)}).row == row.index ? found + sizeof(Entry) : nullptr;
}

KTCode SRSortedRows::load(std::size_t section)
{
    SRTempStream& stream = *m_sections[section];
    // While the buffer is refilled no section counts as loaded, so a failed read can't leave a
    // broken one in use. As SIZE_MAX + 1 wraps to 0, section 0 is then loaded at once.
    m_loadedSection = m_missedSection = SIZE_MAX;
    m_loaded.resize(stream.getLength());
    m_offsets.assign(m_sectionSize, 0);
    TRY(stream.seek(0));
    TRY(stream.read(m_loaded.data(), m_loaded.size()));
    for (std::size_t offset = 0; offset < m_loaded.size();) {
        const auto entry = readValue<Entry>(std::span(m_loaded).subspan(offset, sizeof(Entry)));
        m_offsets[entry.position % m_sectionSize] = static_cast<std::uint32_t>(offset);
        offset += sizeof entry + entry.length;
    }
    m_loadedSection = section;
    return success;
}
