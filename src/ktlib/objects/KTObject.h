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

// Returns the object as T if it is one, else null.
template <typename T, typename Object>
auto castTo(Object* object)
{
    using Result = std::conditional_t<std::is_const_v<Object>, const T, T>;
    if constexpr (std::is_final_v<T>) // A dynamic_cast that fails looks at all bases of the object, by name.
        return object && typeid(*object) == typeid(T) ? static_cast<Result*>(object) : nullptr;
    else
        return dynamic_cast<Result*>(object);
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
