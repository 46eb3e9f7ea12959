#include "print/totaller/DSSpilledTotaller.h"

#include "ktlib/base/KTError.h"
#include "messages/totals.h"

// The stored form is a header, the runs, and for each level: what it was totalled for, its nodes, its hierarchy nodes
// and its packed totals. Each list follows its length in bytes (u64). Structs are stored as they lie in memory.

namespace {

struct Header {
    std::uint16_t version = 0x0902;
    std::uint16_t levelCount = 0;
    std::uint32_t recordCount = 0;
};

// Totals are stored by their position in the level's list, so a list that has changed since makes them useless.
struct SummarySignature {
    RDSummaryOperation operation;
    RDValueType resultType;
    std::uint32_t parameter;
    bool operator==(const SummarySignature&) const = default;
};

std::vector<SummarySignature> getSignatures(const DSSummaryInfoList& list)
{
    std::vector<SummarySignature> signatures;
    for (const DSSummaryInfo& info : list)
        signatures.push_back({info.operation, info.resultType, info.parameter});
    return signatures;
}

KTCode refuse() { return KTRStoreError(codes::damagedTotaller); }

KTCode storeLength(KTFileBase& file, std::uint64_t length) { return file.write(&length, sizeof length); }

KTResult<std::uint64_t> loadLength(KTFileBase& file)
{
    std::uint64_t length = 0;
    if (file.read(&length, sizeof length).failed() || length > file.getLength() - file.getPosition())
        return refuse();
    return length;
}

template <typename T>
KTCode storeList(KTFileBase& file, const std::vector<T>& list)
{
    static_assert(std::has_unique_object_representations_v<T>);
    TRY(storeLength(file, list.size() * sizeof(T)));
    return file.write(list.data(), list.size() * sizeof(T));
}

template <typename T>
KTCode loadList(KTFileBase& file, std::vector<T>& list)
{
    std::uint64_t length = TRY(loadLength(file));
    if (length % sizeof(T) != 0)
        return refuse();
    list.resize(length / sizeof(T));
    return file.read(list.data(), length);
}

// Returns whether the entries divide the records among them, leaving none of them empty.
template <typename Entry>
bool dividesRecords(const std::vector<Entry>& entries, std::uint32_t recordCount)
{
    if (entries.empty())
        return recordCount == 0;
    return entries.front().firstRecord == 0 && entries.back().firstRecord < recordCount
        && std::ranges::adjacent_find(entries, std::greater_equal(), &Entry::firstRecord) == entries.end();
}

} // namespace

KTCode DSSpillLevel::store(KTFileBase& file)
{
    TRY(storeList(file, getSignatures(m_info.summaries)));
    TRY(storeList(file, m_nodes));
    TRY(storeList(file, m_hierarchy));
    TRY(storeLength(file, m_values.getLength()));
    TRY(m_values.seek(0));
    return m_values.copyTo(file, m_values.getLength());
}

KTCode DSSpillLevel::load(KTFileBase& file, std::uint32_t recordCount)
{
    std::vector<SummarySignature> signatures;
    TRY(loadList(file, signatures));
    TRY(loadList(file, m_nodes));
    TRY(loadList(file, m_hierarchy));
    TRY(file.copyTo(m_values, TRY(loadLength(file))));
    if (signatures != getSignatures(m_info.summaries) || !dividesRecords(m_nodes, recordCount)
        || m_hierarchy.size() != (m_info.isHierarchical() ? m_nodes.size() : 0)
        || !std::ranges::is_sorted(m_nodes, {}, &Node::valuesEnd)
        || (!m_nodes.empty() && m_nodes.back().valuesEnd != m_values.getLength()))
        return refuse();
    std::uint32_t deepestAllowed = 0;
    for (const HierarchyNode& node : m_hierarchy) {
        if (node.level > deepestAllowed)
            return refuse();
        deepestAllowed = node.level + 1;
    }
    m_completeCount = static_cast<std::uint32_t>(m_nodes.size());
    return success;
}

KTCode DSSpilledTotaller::store(KTFileBase& file)
{
    Header header {.levelCount = static_cast<std::uint16_t>(m_levels.size()), .recordCount = m_recordCount};
    TRY(file.write(&header, sizeof header));
    TRY(storeList(file, m_runs));
    for (const auto& level : m_levels)
        TRY(level->store(file));
    return success;
}

KTCode DSSpilledTotaller::load(KTFileBase& file)
{
    Header header;
    if (file.read(&header, sizeof header).failed())
        return refuse();
    if (header.version != Header().version)
        return KTRStoreError(codes::unknownTotallerVersion);
    m_recordCount = header.recordCount;
    TRY(loadList(file, m_runs));
    if (header.levelCount != m_levels.size() || !dividesRecords(m_runs, m_recordCount))
        return refuse();
    for (const auto& level : m_levels)
        TRY(level->load(file, m_recordCount));

    // There is one report, and where a group begins, a group of the next level begins too.
    if (m_levels.front()->m_nodes.size() > 1)
        return refuse();
    for (std::size_t level = 1; level < m_levels.size(); ++level) {
        auto start = &DSSpillLevel::Node::firstRecord;
        if (!std::ranges::includes(m_levels[level]->m_nodes, m_levels[level - 1]->m_nodes, {}, start, start))
            return refuse();
    }
    finish();
    return success;
}
