/*
 * Keeps the names of a document's objects in a linked list, with an index by lower-case name that
 * is built at the first lookup and maintained from then on. Every change of name or manager goes
 * through enlistAs(), which keeps list, index and back pointers in step.
 */
#include "ktlib/automation/KTObjectName.h"

#include "ktlib/automation/KTNamedObjectWithProxy.h"

static std::u16string keyOf(std::u16string_view name)
{
    KTString key(name);
    key.makeLower();
    return key.string();
}

const KTString& KTObjectName::getName()
{
    if (m_name.isEmpty()) {
        KTObjectNameManager* manager = m_manager ? m_manager : getNameManager();
        const KTString prefix = getKindName();
        if (manager && !prefix.isEmpty()) {
            KTString name = manager->makeDefaultName(prefix);
            enlistAs(name, manager);
        }
    }
    return m_name;
}

bool KTObjectName::setName(std::u16string_view text)
{
    KTObjectNameManager* manager = m_manager ? m_manager : getNameManager();
    KTNamedObjectWithProxy* owner = manager ? manager->lookupNamedObject(text) : nullptr;
    // An object may take its own name again, for instance to turn "line1" into "Line1".
    if (owner && owner != &m_object)
        return false;
    KTString name(text);
    enlistAs(name, manager);
    return true;
}

void KTObjectName::internalSetName(KTString name) { enlistAs(name, m_manager); }

void KTObjectName::enlist(KTObjectNameManager* manager) { enlistAs(m_name, manager); }

void KTObjectName::enlistAs(KTString& name, KTObjectNameManager* manager)
{
    const bool isListed = manager && !name.isEmpty();
    KTObjectNames::iterator place;
    if (isListed && manager->m_index)
        place = manager->m_index->emplace(keyOf(name), this); // first, as memory may run out
    if (m_manager)
        m_manager->remove(*this);
    // The old name goes back to the caller; enlist() passes m_name itself, which stays as it is.
    std::swap(m_name, name);
    m_manager = isListed ? manager : nullptr;
    m_place = place;
    if (m_manager)
        m_manager->add(*this);
}

KTObjectNameManager::~KTObjectNameManager()
{
    // Names that outlive the manager must not call remove() on it later.
    for (KTObjectName* name = m_first; name; name = name->m_next)
        name->m_manager = nullptr;
}

KTObjectNames& KTObjectNameManager::getIndex()
{
    if (!m_index) {
        // Filled aside, so that running out of memory leaves no partial index. Equal keys keep the
        // order of the list, which makes the earliest name the first match.
        KTObjectNames index;
        for (KTObjectName* name = m_first; name; name = name->m_next)
            name->m_place = index.emplace(keyOf(name->m_name), name);
        m_index = std::move(index); // which keeps the places
    }
    return *m_index;
}

KTNamedObjectWithProxy* KTObjectNameManager::lookupNamedObject(std::u16string_view name)
{
    auto [first, last] = getIndex().equal_range(keyOf(name));
    return first == last ? nullptr : &first->second->m_object;
}

KTString KTObjectNameManager::makeDefaultName(std::u16string_view prefix)
{
    const std::u16string key = keyOf(prefix);
    // With "line1" and "line2" listed, `taken` stops at 2 and "Line3" is returned. The number is
    // not marked as taken, since the caller may not use it; the next search starts at 3 again.
    for (std::int32_t& taken = m_takenNumbers[key];; ++taken) {
        KTString digits;
        digits.formatInt32s(taken + 1);
        if (!getIndex().contains(key + digits.string()))
            return KTString(prefix) + digits;
    }
}

void KTObjectNameManager::add(KTObjectName& name)
{
    name.m_previous = std::exchange(m_last, &name);
    name.m_next = nullptr;
    (name.m_previous ? name.m_previous->m_next : m_first) = &name;
}

void KTObjectNameManager::remove(KTObjectName& name)
{
    (name.m_previous ? name.m_previous->m_next : m_first) = name.m_next;
    (name.m_next ? name.m_next->m_previous : m_last) = name.m_previous;
    if (m_index)
        m_index->erase(name.m_place);
    // The removed name may have freed a lower number, so searches must start from 1 again.
    m_takenNumbers.clear();
}
