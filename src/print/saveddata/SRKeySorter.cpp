#include "print/saveddata/SRKeySorter.h"

#include <queue>

namespace {

KTCode handOver(std::string_view key, const SRKeySorter::Visitor& visit)
{
    auto number = readValue<std::uint32_t>(std::as_bytes(std::span(key)).last(sizeof(std::uint32_t)));
    key.remove_suffix(sizeof number);
    return visit(key, {__builtin_bswap32(number)});
}

struct RunReader {
    SRTempStream* stream;
    std::uint64_t position = 0;
    std::string_view key = {};

    bool isAtEnd() const { return position == stream->getLength(); }
    KTCode readKey()
    {
        auto length = readValue<std::uint32_t>(TRY(stream->view(position, sizeof(std::uint32_t))));
        position += sizeof length;
        key = {reinterpret_cast<const char*>(TRY(stream->view(position, length)).data()), length};
        position += length;
        return success;
    }
};

} // namespace

KTCode SRKeySorter::add(std::string_view key, SRRow row)
{
    if (m_keys.size() + m_entries.size() * sizeof(Entry) >= m_runSize)
        TRY(writeRun());
    std::uint32_t number = __builtin_bswap32(row.index);
    m_entries.push_back(
        {static_cast<std::uint32_t>(m_keys.size()), static_cast<std::uint32_t>(key.size() + sizeof number)});
    m_keys.append(key).append(reinterpret_cast<const char*>(&number), sizeof number);
    ++m_count;
    return success;
}

void SRKeySorter::sortEntries()
{
    auto isLess = [this](Entry a, Entry b) { return getKey(a) < getKey(b); };
    if (!std::ranges::is_sorted(m_entries, isLess))
        std::ranges::sort(m_entries, isLess);
}

KTCode SRKeySorter::writeRun()
{
    sortEntries();
    SRTempStream& run = *m_runs.emplace_back(std::make_unique<SRTempStream>(m_storage));
    for (Entry entry : m_entries) {
        TRY(run.write(&entry.length, sizeof entry.length));
        TRY(run.write(getKey(entry).data(), entry.length));
    }
    m_entries.clear();
    m_keys.clear();
    return success;
}

KTCode SRKeySorter::mergeRuns(const Visitor& visit)
{
    auto comesLater = [](const RunReader& a, const RunReader& b) { return a.key > b.key; };
    std::priority_queue<RunReader, std::vector<RunReader>, decltype(comesLater)> readers;
    for (const auto& run : m_runs) {
        RunReader reader {run.get()};
        TRY(reader.readKey());
        readers.push(reader);
    }
    while (!readers.empty()) {
        RunReader reader = readers.top();
        readers.pop();
        // Neighbours in one run are often neighbours in the result, which spares the queue.
        while (true) {
            TRY(handOver(reader.key, visit));
            if (reader.isAtEnd())
                break;
            TRY(reader.readKey());
            if (!readers.empty() && comesLater(reader, readers.top())) {
                readers.push(reader);
                break;
            }
        }
    }
    return success;
}

KTCode SRKeySorter::finish(const Visitor& visit)
{
    if (!m_runs.empty()) {
        TRY(writeRun());
        return mergeRuns(visit);
    }
    sortEntries();
    for (const Entry entry : m_entries)
        TRY(handOver(getKey(entry), visit));
    return success;
}

KTResult<std::vector<SRRow>> SRKeySorter::finish()
{
    std::vector<SRRow> rows;
    rows.reserve(m_count);
    TRY(finish([&](std::string_view, SRRow row) {
        rows.push_back(row);
        return success;
    }));
    return rows;
}
