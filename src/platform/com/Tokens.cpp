#include "platform/com/Tokens.h"

namespace plat::tokens {

namespace {

using Entry = std::pair<void*, Kind>;

struct Table {
    std::mutex lock; // guards the rest
    std::map<Entry, std::uint32_t> numbers;
    std::unordered_map<std::uint32_t, Entry> entries;
    std::uint32_t last = 0;
};

Table& table()
{
    static Table made;
    return made;
}

} // namespace

std::uint32_t of(void* pointer, Kind kind)
{
    if (!pointer)
        return 0;
    Table& all = table();
    const std::lock_guard guard(all.lock);
    auto [place, isNew] = all.numbers.try_emplace({pointer, kind});
    if (isNew) {
        do
            ++all.last;
        while (all.last == 0 || all.entries.contains(all.last));
        place->second = all.last;
        all.entries.emplace(all.last, place->first);
    }
    return place->second;
}

void* find(std::uint32_t number, Kind kind)
{
    Table& all = table();
    const std::lock_guard guard(all.lock);
    auto found = all.entries.find(number);
    return found != all.entries.end() && found->second.second == kind ? found->second.first : nullptr;
}

void forget(void* pointer, Kind kind)
{
    Table& all = table();
    const std::lock_guard guard(all.lock);
    auto found = all.numbers.find({pointer, kind});
    if (found == all.numbers.end())
        return;
    all.entries.erase(found->second);
    all.numbers.erase(found);
}

} // namespace plat::tokens
