#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/base/KTString.h"
#include "ktlib/objects/Forward.h"
#include "ktlib/objects/KTChange.h"

#include <typeinfo>

// The senders that an object is registered with, so that it leaves their lists when it is destroyed. A copy of the
// object has no registrations.
class KTSenders {
public:
    KTSenders() = default;
    KTSenders(const KTSenders&) { }
    KTSenders& operator=(const KTSenders&) { return *this; }

private:
    friend class KTObjectWithDependencies;
    struct Registrations;
    struct LeaveAll {
        void operator()(Registrations*) const;
    };

    std::unique_ptr<Registrations, LeaveAll> m_registrations; // created for the first sender, as most objects have none
};

// The base of nearly everything.
class KTObject {
public:
    KTObject() = default;
    KTObject(const KTObject&) = default;
    KTObject& operator=(const KTObject&) = default;
    virtual ~KTObject() = default;

    // An object that this one depends on has changed.
    virtual void dependeeChanged(KTObject& sender, const KTChange&);
    virtual bool isEqual(const KTObject& other) const { return this == &other; }
    virtual KTCode serialize(KTArchive&);
    virtual KTCode store(KTRecordArchive&); // may allocate stream numbers and take over storages

private:
    friend class KTObjectWithDependencies;

    KTSenders m_senders;
};

// Remembers classes that aren't derived from T. To find that out, a dynamic_cast compares the names of all their bases,
// and most casts of report objects fail.
template <typename T>
class KTOtherClasses {
public:
    static std::atomic<const std::type_info*>& getSlot(const std::type_info& type)
    {
        return m_slots[reinterpret_cast<std::uintptr_t>(&type) / alignof(std::type_info) % m_slots.size()];
    }

private:
    static inline std::array<std::atomic<const std::type_info*>, 31> m_slots;
};

// Returns the object as T if it is one, else null. Objects never pass between libraries that each have their own copy
// of a class, so one address stands for the class. Comparing type_info itself would compare the names.
template <typename T, typename Object>
auto castTo(Object* object)
{
    using Result = std::conditional_t<std::is_const_v<Object>, const T, T>;
    if constexpr (std::is_convertible_v<Object*, Result*>) {
        return static_cast<Result*>(object);
    } else if constexpr (std::is_final_v<T>) {
        return object && &typeid(*object) == &typeid(T) ? static_cast<Result*>(object) : nullptr;
    } else {
        Result* result = nullptr;
        if (!object)
            return result;
        const std::type_info& type = typeid(*object);
        std::atomic<const std::type_info*>& known = KTOtherClasses<T>::getSlot(type);
        if (known.load(std::memory_order_relaxed) == &type)
            return result;
        result = dynamic_cast<Result*>(object);
        if (!result)
            known.store(&type, std::memory_order_relaxed);
        return result;
    }
}

// For functions that are told at run time which class is wanted.
using KTClassTest = bool (*)(const KTObject&);
template <typename T>
bool isA(const KTObject& object)
{
    return castTo<T>(&object) != nullptr;
}

// The name of its class, for dumps.
KTString nameOfClass(const KTObject&);
