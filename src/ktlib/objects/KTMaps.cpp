/*
 * Keeps m_sorted, a vector of pointers to keys and objects, in step with m_map, which owns the
 * keys and answers lookups.
 */
#include "ktlib/objects/KTMaps.h"

void KTIndexMapStringToOb::setOrder(ComesAfter comesAfter)
{
    m_comesAfter = comesAfter;
    m_sorted.clear();
    for (const auto& [key, object] : m_map)
        m_sorted.push_back({&key, object});
    if (m_comesAfter) {
        std::ranges::stable_sort(
            m_sorted, [this](const Entry& a, const Entry& b) { return m_comesAfter(b.object, a.object); });
    }
}

KTObject* KTIndexMapStringToOb::find(std::u16string_view key) const
{
    KTObject* const* found = m_map.find(key);
    return found ? *found : nullptr;
}

void KTIndexMapStringToOb::set(std::u16string_view key, KTObject* object)
{
    // A known key would keep its old place in the map. It is removed first, so the new entry
    // stands last, where std::prev finds it, and counts as the latest insertion among equals.
    if (m_map.find(key))
        remove(key);
    m_map.set(key, object);
    insertSorted({&std::prev(m_map.end())->first, object});
}

void KTIndexMapStringToOb::insertSorted(const Entry& entry)
{
    auto place = m_sorted.end();
    if (m_comesAfter) {
        place = std::ranges::upper_bound(
            m_sorted, entry, [this](const Entry& a, const Entry& b) { return m_comesAfter(b.object, a.object); });
    }
    m_sorted.insert(place, entry);
}

bool KTIndexMapStringToOb::remove(std::u16string_view key)
{
    // Comes before the removal from the map, because the sorted entries point to keys inside it.
    std::erase_if(m_sorted, [=](const Entry& entry) { return entry.key->view() == key; });
    return m_map.remove(key);
}

void KTIndexMapStringToOb::removeAll()
{
    m_sorted.clear();
    m_map.removeAll();
}
