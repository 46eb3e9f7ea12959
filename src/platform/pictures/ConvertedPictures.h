#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace plat {

// The results of converting pictures, of which the recent ones are kept in bounded memory. The same logo stands on many
// pages and in many reports, and converting it takes far longer than comparing its bytes. All threads may share one.
class ConvertedPictures {
public:
    using Bytes = std::vector<std::byte>;
    using Options = std::array<std::int32_t, 5>; // what else the result depends on

    std::shared_ptr<const Bytes> find(std::span<const std::byte> picture, const Options& = {}); // null: not kept
    std::shared_ptr<const Bytes> add(std::span<const std::byte> picture, const Options&, Bytes&& result);

private:
    struct Entry {
        Bytes picture;
        Options options;
        std::shared_ptr<const Bytes> result;

        std::size_t getSize() const { return picture.size() + result->size(); }
    };

    std::mutex m_mutex;
    std::list<Entry> m_entries; // the most recently used is first
    std::size_t m_size = 0;
};

} // namespace plat
