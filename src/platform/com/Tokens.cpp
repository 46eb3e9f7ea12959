/*
 * Hands out 32-bit numbers for pointers and turns them back. One table, shared by the whole
 * process and guarded by its lock, maps in both directions, so each change must keep the two maps
 * in step. of() adds a pair on first use, find() reads it, and forget() removes it.
 */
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
    const Entry entry {pointer, kind};
    if (const auto known = all.numbers.find(entry); known != all.numbers.end())
        return known->second;
    // When the counter wraps around, this skips 0, which stands for null, and the numbers still in
    // use.
    do
        ++all.last;
    while (all.last == 0 || all.entries.contains(all.last));
    all.entries.emplace(all.last, entry); // comes first: a number that leads nowhere would be given out again
    return all.numbers.emplace(entry, all.last).first->second;
}

void* find(std::uint32_t number, Kind kind)
{
    Table& all = table();
    const std::lock_guard guard(all.lock);
    auto found = all.entries.find(number);
    // A number passed with the wrong kind counts as unknown, so the caller can't cast the pointer
    // to a wrong type.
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
