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
        auto found = std::ranges::find_if(m_entries, [&](const Entry& entry) {
            return entry.options == options && entry.source.size() == source.size()
                && std::memcmp(entry.source.data(), source.data(), source.size()) == 0;
        });
        if (found == m_entries.end())
            return nullptr;
        m_entries.splice(m_entries.begin(), m_entries, found);
        return found->result;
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
        const std::lock_guard lock(m_mutex);
        m_entries.push_front({{source.begin(), source.end()}, options, std::move(result), size});
        for (m_size += size; m_size > mostBytes; m_entries.pop_back())
            m_size -= m_entries.back().size;
    }

private:
    struct Entry {
        std::vector<std::byte> source;
        Options options;
        std::shared_ptr<const Result> result;
        std::size_t size;
    };

    std::mutex m_mutex;
    std::list<Entry> m_entries; // the most recently used is first
    std::size_t m_size = 0;
};

} // namespace plat
