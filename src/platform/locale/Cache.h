#pragma once

#include <shared_mutex>

namespace plat {

// A map whose values are created on first use and never removed, so the references it returns need no lock.
template <typename Key, typename Value>
class Cache {
public:
    // Two threads may both create a value; the first one stored is kept.
    template <typename Make>
    const Value& get(const Key& key, Make make)
    {
        {
            const std::shared_lock reading(m_lock);
            if (auto found = m_values.find(key); found != m_values.end())
                return found->second;
        }
        Value value = make();
        const std::scoped_lock writing(m_lock);
        return m_values.emplace(key, std::move(value)).first->second;
    }

private:
    std::shared_mutex m_lock;
    std::map<Key, Value> m_values;
};

} // namespace plat
