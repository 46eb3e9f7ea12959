#pragma once

#include "ktlib/objects/KTObject.h"
#include "ktlib/objects/KTSortableObject.h"

#include <span>
#include <vector>

// Pointers to objects in order, at most 65535 of them. The array owns none by itself: deleteAll and deleteAt destroy
// elements, removeAll and removeAt forget them. A list that owns its elements for good is better a vector of
// std::unique_ptr. Older archives hold such arrays as parts of their owners: KTArchive::loadArray and storeArray.
//
// Arrays that count uses of their elements override add, insert, setAt and removeAt.
class KTObArray : public KTObject {
public:
    static constexpr std::size_t maxCount = 65535;

    KTObArray() = default;
    KTObArray(std::uint16_t expectedCount, std::uint16_t /*growth*/) { m_elements.reserve(expectedCount); }

    std::uint16_t getCount() const { return static_cast<std::uint16_t>(m_elements.size()); }
    bool isEmpty() const { return m_elements.empty(); }
    KTObject* getAt(std::size_t index) const { return index < m_elements.size() ? m_elements[index] : nullptr; }
    std::span<KTObject* const> getElements() const { return m_elements; }
    std::int32_t indexOf(const KTObject*) const; // -1 when absent
    bool hasMember(const KTObject* element) const { return indexOf(element) >= 0; }

    // These return false when the array is full or the index is out of range.
    virtual bool add(KTObject*);
    virtual bool insert(std::size_t index, KTObject*);
    virtual bool setAt(std::size_t index, KTObject*); // the old element is forgotten
    bool setSize(std::size_t); // new places hold null

    virtual void removeAt(std::size_t index);
    bool remove(const KTObject*); // the first occurrence
    void removeAll();
    KTObject* detach(std::size_t index); // returns the element together with the array's use of it
    void deleteAt(std::size_t index);
    void deleteAll();

private:
    std::vector<KTObject*> m_elements;
};

// The same with elements of one class.
template <typename T>
class KTObjectArray : public KTObArray {
public:
    using KTObArray::KTObArray;

    T* getAt(std::size_t index) const { return static_cast<T*>(KTObArray::getAt(index)); }
    T* operator[](std::size_t index) const { return getAt(index); }
    T* detach(std::size_t index) { return static_cast<T*>(KTObArray::detach(index)); }

    class Iterator {
    public:
        explicit Iterator(KTObject* const* place)
            : m_place(place)
        {
        }
        T* operator*() const { return static_cast<T*>(*m_place); }
        Iterator& operator++()
        {
            ++m_place;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

    private:
        KTObject* const* m_place;
    };
    Iterator begin() const { return Iterator(getElements().data()); }
    Iterator end() const { return Iterator(getElements().data() + getElements().size()); }
};

// An array in ascending order by KTSortableObject::compare. Equal elements stay in the order of insertion.
class KTSortedObArray : public KTObArray {
public:
    using KTObArray::KTObArray;

    KTSortableObject* getAt(std::size_t index) const { return static_cast<KTSortableObject*>(KTObArray::getAt(index)); }

    bool insertSorted(KTSortableObject&); // false when the array is full
    // Returns an equal element if there is one, else inserts and returns the new one. Null when the array is full.
    KTSortableObject* insertUnique(KTSortableObject&);

    // Returns the element that isEqual to the probe, or null. `position` is where it is, or would be inserted.
    KTSortableObject* find(const KTSortableObject& probe, std::size_t& position) const;
    // The same for arrays whose order is that of getKey.
    KTSortableObject* findByKey(std::uint32_t key, std::size_t& position) const;
};
