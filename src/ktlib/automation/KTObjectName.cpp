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
            internalSetName(manager->makeDefaultName(prefix));
            enlist(manager);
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
    internalSetName(text);
    enlist(manager);
    return true;
}

void KTObjectName::internalSetName(KTString name)
{
    KTObjectNameManager* manager = m_manager;
    enlist(nullptr);
    m_name = std::move(name);
    enlist(manager);
}

void KTObjectName::enlist(KTObjectNameManager* manager)
{
    if (m_manager)
        m_manager->remove(*this);
    m_manager = nullptr;
    if (manager && !m_name.isEmpty()) {
        manager->add(*this); // for which there may be no memory
        m_manager = manager;
    }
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

void KTObjectNameManager::add(KTObjectName& name) { name.m_place = m_names.emplace(keyOf(name.m_name), &name); }

void KTObjectNameManager::remove(const KTObjectName& name)
{
    m_names.erase(name.m_place);
    m_takenNumbers.clear();
}
