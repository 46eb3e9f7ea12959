#pragma once

#include "ktlib/base/KTString.h"
#include "ktlib/objects/KTObject.h"

#include <functional>
#include <list>
#include <unordered_map>

// A map that iterates in the order of insertion. Maps are written to files in that order, and the same report must give
// the same file.
//
//   for (const auto& [name, table] : tablesByName)
//
// Texts are looked up by a view and compared by code unit.
template <typename Key, typename Value>
class KTOrderedMap {
public:
    using Entry = std::pair<const Key, Value>;
    using KeyView = std::conditional_t<std::is_same_v<Key, KTString>, std::u16string_view, Key>;
    using Iterator = typename std::list<Entry>::iterator;
    using ConstIterator = typename std::list<Entry>::const_iterator;

    KTOrderedMap() = default;
    KTOrderedMap(const KTOrderedMap& other)
    {
        for (const auto& [key, value] : other)
            set(key, value);
    }
    KTOrderedMap(KTOrderedMap&& other) noexcept { swap(other); }
    KTOrderedMap& operator=(KTOrderedMap other) noexcept
    {
        swap(other);
        return *this;
    }
    void swap(KTOrderedMap& other) noexcept
    {
        m_entries.swap(other.m_entries);
        m_places.swap(other.m_places);
    }

    std::size_t getCount() const { return m_entries.size(); }
    bool isEmpty() const { return m_entries.empty(); }

    // Returns the key's value, or null. The pointer is valid until the key is removed.
    Value* find(KeyView key)
    {
        auto found = m_places.find(key);
        return found == m_places.end() ? nullptr : &found->second->second;
    }
    const Value* find(KeyView key) const { return const_cast<KTOrderedMap*>(this)->find(key); }
    // Returns the key's value, which is created if it is missing.
    Value& operator[](KeyView key)
    {
        if (Value* known = find(key))
            return *known;
        m_entries.emplace_back(std::piecewise_construct, std::forward_as_tuple(key), std::tuple<>());
        auto place = std::prev(m_entries.end());
        m_places.emplace(place->first, place);
        return place->second;
    }
    // A key that is known keeps its place in the order.
    void set(KeyView key, Value value) { (*this)[key] = std::move(value); }

    bool remove(KeyView key)
    {
        auto found = m_places.find(key);
        if (found == m_places.end())
            return false;
        auto place = found->second;
        m_places.erase(found); // first, as it may look into the entry
        m_entries.erase(place);
        return true;
    }
    Iterator remove(Iterator place) // returns the next entry
    {
        m_places.erase(place->first);
        return m_entries.erase(place);
    }
    void removeAll()
    {
        m_places.clear();
        m_entries.clear();
    }

    Iterator begin() { return m_entries.begin(); }
    Iterator end() { return m_entries.end(); }
    ConstIterator begin() const { return m_entries.begin(); }
    ConstIterator end() const { return m_entries.end(); }

private:
    std::list<Entry> m_entries;
    std::unordered_map<KeyView, Iterator> m_places; // texts are views of the entries' own keys
};

using KTMapStringToOb = KTOrderedMap<KTString, KTObject*>;
using KTMapStringToPtr = KTOrderedMap<KTString, void*>;
using KTMapWordToOb = KTOrderedMap<std::uint16_t, KTObject*>;
using KTMapPtrToPtr = KTOrderedMap<void*, void*>;
using KTMapPtrToWord = KTOrderedMap<void*, std::uint16_t>;

// A map from text to object that also keeps the objects sorted.
class KTIndexMapStringToOb {
public:
    // Returns true when the first sorts after the second. Null keeps the order of insertion.
    using ComesAfter = bool (*)(const KTObject* first, const KTObject* second);

    explicit KTIndexMapStringToOb(ComesAfter comesAfter = nullptr)
        : m_comesAfter(comesAfter)
    {
    }
    KTIndexMapStringToOb(const KTIndexMapStringToOb&) = delete;
    KTIndexMapStringToOb& operator=(const KTIndexMapStringToOb&) = delete;

    void setOrder(ComesAfter); // sorts again

    std::size_t getCount() const { return m_sorted.size(); }
    KTObject* find(std::u16string_view key) const;
    void set(std::u16string_view key, KTObject*); // replaces an object with the same key
    bool remove(std::u16string_view key);
    void removeAll();

    struct Entry {
        const KTString* key;
        KTObject* object;
    };
    // Returns the entries in sort order; equal ones are in the order of insertion.
    std::span<const Entry> getSorted() const { return m_sorted; }

private:
    void insertSorted(const Entry&);

    ComesAfter m_comesAfter;
    KTMapStringToOb m_map;
    std::vector<Entry> m_sorted;
};
