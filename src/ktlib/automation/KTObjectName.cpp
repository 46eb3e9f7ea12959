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
    const auto place = isListed ? manager->add(name, *this) : KTObjectNames::iterator(); // first, as memory may run out
    if (m_manager)
        m_manager->remove(*this);
    std::swap(m_name, name);
    m_manager = isListed ? manager : nullptr;
    m_place = place;
}

KTObjectNameManager::~KTObjectNameManager()
{
    for (const auto& [key, name] : m_names)
        name->m_manager = nullptr;
}

KTNamedObjectWithProxy* KTObjectNameManager::lookupNamedObject(std::u16string_view name) const
{
    auto [first, last] = m_names.equal_range(keyOf(name));
    return first == last ? nullptr : &first->second->m_object;
}

KTString KTObjectNameManager::makeDefaultName(std::u16string_view prefix)
{
    const std::u16string key = keyOf(prefix);
    for (std::int32_t& taken = m_takenNumbers[key];; ++taken) {
        KTString digits;
        digits.formatInt32s(taken + 1);
        if (!m_names.contains(key + digits.string()))
            return KTString(prefix) + digits;
    }
}

KTObjectNames::iterator KTObjectNameManager::add(std::u16string_view name, KTObjectName& owner)
{
    return m_names.emplace(keyOf(name), &owner);
}

void KTObjectNameManager::remove(const KTObjectName& name)
{
    m_names.erase(name.m_place);
    m_takenNumbers.clear();
}
