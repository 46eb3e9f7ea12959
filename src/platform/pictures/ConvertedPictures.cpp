/*
 * Keeps converted pictures in a list ordered by last use, so that the same source bytes with the
 * same options needn't be converted again. A lookup compares options and size before the bytes and
 * moves a hit to the front. An insertion drops entries from the back until the total fits. Both
 * hold the mutex while they touch the list.
 */
#include "platform/pictures/ConvertedPictures.h"

#include <algorithm>
#include <cstring>

namespace plat {

std::shared_ptr<const ConvertedPictures::Bytes> ConvertedPictures::find(
    std::span<const std::byte> picture, const Options& options)
{
    const std::lock_guard lock(m_mutex);
    auto found = std::ranges::find_if(m_entries, [&](const Entry& entry) {
        return entry.options == options && entry.picture.size() == picture.size()
            && std::memcmp(entry.picture.data(), picture.data(), picture.size()) == 0;
    });
    if (found == m_entries.end())
        return nullptr;
    m_entries.splice(m_entries.begin(), m_entries, found);
    return found->result;
}

std::shared_ptr<const ConvertedPictures::Bytes> ConvertedPictures::add(
    std::span<const std::byte> picture, const Options& options, Bytes&& result)
{
    constexpr std::size_t mostBytes = 16 << 20;
    auto shared = std::make_shared<const Bytes>(std::move(result));
    // A result that exceeds 4 MiB together with its source is handed back but not kept, as it
    // would push out too many others.
    if (picture.empty() || picture.size() + shared->size() > mostBytes / 4)
        return shared;
    const std::lock_guard lock(m_mutex);
    m_entries.push_front({{picture.begin(), picture.end()}, options, shared});
    for (m_size += m_entries.front().getSize(); m_size > mostBytes; m_entries.pop_back())
        m_size -= m_entries.back().getSize();
    return shared;
}

} // namespace plat
