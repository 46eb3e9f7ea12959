#pragma once

#include "ktlib/objects/KTObject.h"
#include "reportdef/Forward.h"

// A counted reference to a field. A field has two counts. A use means that its value is needed: formulas have code, and
// columns are read, only while they are used. A hold only keeps the field alive.
//
//   RDFieldUse<> m_field {*this}; // this object is also notified of the field's changes
//   RDFieldHold<RDFormulaFieldDefinition> m_formula;
//
// An owner that receives KTChange::goingAway must empty the slot. Releasing a field may destroy it and the objects that
// depend on it, which can include the owner of the slot.
class RDFieldSlot {
public:
    enum class Count : bool { use, hold };

    RDFieldSlot(const RDFieldSlot&) = delete;
    RDFieldSlot& operator=(const RDFieldSlot&) = delete;

    explicit operator bool() const { return m_field != nullptr; }
    RDFieldDefinition* getField() const { return m_field; }
    // The old field is released before the new one is counted, but the new one is kept alive meanwhile.
    void setField(RDFieldDefinition*);
    void setCount(Count); // the present field stays; the slot must not be moved afterwards

protected:
    RDFieldSlot(Count count, KTObject* owner, RDFieldDefinition* field)
        : m_owner(owner)
        , m_count(count)
    {
        if (field)
            setField(field);
    }
    RDFieldSlot(RDFieldSlot&& other) noexcept // within one owner
        : m_field(std::exchange(other.m_field, nullptr))
        , m_owner(other.m_owner)
        , m_count(other.m_count)
    {
    }
    void exchange(RDFieldSlot& other) noexcept { std::swap(m_field, other.m_field); }
    ~RDFieldSlot()
    {
        if (m_field)
            setField(nullptr);
    }

private:
    void take(RDFieldDefinition&);
    void letGo(RDFieldDefinition&);
    void releaseCount(RDFieldDefinition&);

    RDFieldDefinition* m_field = nullptr;
    KTObject* m_owner; // registered as a dependent of the field; may be null
    Count m_count;
};

template <typename T, RDFieldSlot::Count count>
class RDFieldHandle : public RDFieldSlot {
public:
    using Field = T;

    RDFieldHandle()
        : RDFieldSlot(count, nullptr, nullptr)
    {
    }
    explicit RDFieldHandle(T* field)
        : RDFieldSlot(count, nullptr, field)
    {
    }
    explicit RDFieldHandle(KTObject& owner)
        : RDFieldSlot(count, &owner, nullptr)
    {
    }
    RDFieldHandle(KTObject& owner, T* field)
        : RDFieldSlot(count, &owner, field)
    {
    }
    RDFieldHandle(RDFieldHandle&&) noexcept = default;
    RDFieldHandle& operator=(RDFieldHandle&& other) noexcept
    {
        exchange(other);
        return *this;
    }

    T* get() const { return static_cast<T*>(getField()); }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }
    void set(T* field) { setField(field); }
};

template <typename T = RDFieldDefinition>
using RDFieldUse = RDFieldHandle<T, RDFieldSlot::Count::use>;
template <typename T = RDFieldDefinition>
using RDFieldHold = RDFieldHandle<T, RDFieldSlot::Count::hold>;
