#pragma once

#include <list>

namespace plat {

// What was made of pictures, compressed streams and the like, of which the recent results are kept in bounded memory.
// The same logo stands on many pages and in many reports, and working on it takes far longer than comparing its bytes.
// All threads may share one.
template <typename Result>
class RecentResults {
public:
    using Options = std::array<std::int32_t, 5>; // what else the result depends on

    std::shared_ptr<const Result> find(std::span<const std::byte> source, const Options& options = {}) // null: not kept
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_places.find(makeKey(source, options));
        if (found == m_places.end())
            return nullptr;
        m_entries.splice(m_entries.begin(), m_entries, found->second);
        return found->second->result;
    }
    // `resultSize` is the memory that the result takes, in bytes.
    void add(std::span<const std::byte> source, const Options& options, std::shared_ptr<const Result> result,
        std::size_t resultSize)
    {
        constexpr std::size_t mostBytes = 16 << 20;
        constexpr std::size_t ofObjects = 1 << 10; // about what even a picture of one pixel takes
        const std::size_t size = source.size() + resultSize + ofObjects;
        if (source.empty() || size > mostBytes / 4)
            return;
        std::list<Entry> entry;
        entry.push_front({{source.begin(), source.end()}, options, std::move(result), size});
        const std::lock_guard lock(m_mutex);
        if (!m_places.try_emplace(makeKey(entry.front().source, options), entry.begin()).second)
            return; // Another thread was faster.
        m_entries.splice(m_entries.begin(), entry);
        for (m_size += size; m_size > mostBytes; m_entries.pop_back()) {
            const Entry& oldest = m_entries.back();
            m_size -= oldest.size;
            m_places.erase(makeKey(oldest.source, oldest.options));
        }
    }

private:
    using Key = std::pair<std::string_view, Options>;

    struct Entry {
        std::vector<std::byte> source;
        Options options;
        std::shared_ptr<const Result> result;
        std::size_t size;
    };

    static Key makeKey(std::span<const std::byte> source, const Options& options)
    {
        return {{reinterpret_cast<const char*>(source.data()), source.size()}, options};
    }

    std::mutex m_mutex;
    std::list<Entry> m_entries; // the most recently used is first
    // With texts of the entries. A map and no hash table, for which a report could choose its pictures.
    std::map<Key, typename std::list<Entry>::iterator> m_places;
    std::size_t m_size = 0;
};

} // namespace plat
