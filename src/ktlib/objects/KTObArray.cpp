/*
 * Stores object pointers in a vector that add, insert and setSize keep within maxCount, so that
 * getCount fits in 16 bits. setSize, remove and removeAll drop elements through the virtual
 * removeAt, so that an override sees each one go, while detach bypasses it. The sorted array finds
 * places by binary search, so its elements must stay in order and must not change their sort key
 * while they are inside.
 */
#include "ktlib/objects/KTObArray.h"

std::int32_t KTObArray::indexOf(const KTObject* element) const
{
    auto found = std::ranges::find(m_elements, element);
    return found == m_elements.end() ? -1 : static_cast<std::int32_t>(found - m_elements.begin());
}

bool KTObArray::add(KTObject* element)
{
    if (m_elements.size() >= maxCount)
        return false;
    m_elements.push_back(element);
    return true;
}

bool KTObArray::insert(std::size_t index, KTObject* element)
{
    if (m_elements.size() >= maxCount || index > m_elements.size())
        return false;
    m_elements.insert(m_elements.begin() + static_cast<std::ptrdiff_t>(index), element);
    return true;
}

bool KTObArray::setAt(std::size_t index, KTObject* element)
{
    if (index >= m_elements.size())
        return false;
    m_elements[index] = element;
    return true;
}

bool KTObArray::setSize(std::size_t count)
{
    if (count > maxCount)
        return false;
    // Surplus elements leave one by one from the end through removeAt, which lets an override give
    // up its use of each. That leaves only growth to resize.
    while (m_elements.size() > count)
        removeAt(m_elements.size() - 1);
    m_elements.resize(count);
    return true;
}

void KTObArray::removeAt(std::size_t index)
{
    if (index < m_elements.size())
        m_elements.erase(m_elements.begin() + static_cast<std::ptrdiff_t>(index));
}

bool KTObArray::remove(const KTObject* element)
{
    const std::int32_t index = indexOf(element);
    if (index < 0)
        return false;
    removeAt(static_cast<std::size_t>(index));
    return true;
}

void KTObArray::removeAll()
{
    while (!m_elements.empty())
        removeAt(m_elements.size() - 1);
}

KTObject* KTObArray::detach(std::size_t index)
{
    // The qualified call below skips overrides of removeAt, so a counted use passes to the caller
    // instead of being given up. An index out of range returns null and removes nothing.
    KTObject* element = getAt(index);
    KTObArray::removeAt(index);
    return element;
}

void KTObArray::deleteAt(std::size_t index) { delete detach(index); }

void KTObArray::deleteAll()
{
    // An element may ask for the array while it is destroyed, and then finds it without itself.
    while (!m_elements.empty())
        deleteAt(m_elements.size() - 1);
}

bool KTSortedObArray::insertSorted(KTSortableObject& element)
{
    // compare serves as "sorts before". Among 3, 5, 5, 8 a new 5 goes to index 3, behind its
    // equals.
    auto behindEquals = std::ranges::upper_bound(getElements(), &element, [](const KTObject* a, const KTObject* b) {
        return static_cast<const KTSortableObject*>(a)->compare(*static_cast<const KTSortableObject*>(b));
    });
    return insert(static_cast<std::size_t>(behindEquals - getElements().begin()), &element);
}

KTSortableObject* KTSortedObArray::insertUnique(KTSortableObject& element)
{
    std::size_t position = 0;
    if (KTSortableObject* existing = find(element, position))
        return existing;
    return insert(position, &element) ? &element : nullptr;
}

KTSortableObject* KTSortedObArray::find(const KTSortableObject& probe, std::size_t& position) const
{
    auto all = getElements();
    auto first = std::ranges::partition_point(
        all, [&](const KTObject* one) { return static_cast<const KTSortableObject*>(one)->compare(probe); });
    // Elements that sort alike need not be isEqual, so the whole run of them is scanned. Without a
    // match, position ends behind the run, where insertUnique keeps the order of insertion.
    for (position = static_cast<std::size_t>(first - all.begin()); position < all.size(); ++position) {
        KTSortableObject* candidate = getAt(position);
        if (candidate->isEqual(probe))
            return candidate;
        if (probe.compare(*candidate))
            break;
    }
    return nullptr;
}

KTSortableObject* KTSortedObArray::findByKey(std::uint32_t key, std::size_t& position) const
{
    auto all = getElements();
    auto first = std::ranges::partition_point(
        all, [=](const KTObject* one) { return static_cast<const KTSortableObject*>(one)->getKey() < key; });
    // With the keys 2, 5, 9, key 6 gives position 2, whose key differs. Key 10 gives position 3,
    // where getAt returns null.
    position = static_cast<std::size_t>(first - all.begin());
    KTSortableObject* candidate = getAt(position);
    return candidate && candidate->getKey() == key ? candidate : nullptr;
}
