#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/objects/Forward.h"
#include "ktlib/objects/KTChange.h"
#include "ktlib/objects/KTRuntimeClass.h"

#include <cstdint>
#include <memory>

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
    static const KTRuntimeClass runtimeClass;

    KTObject() = default;
    KTObject(const KTObject&) = default;
    KTObject& operator=(const KTObject&) = default;
    virtual ~KTObject() = default;

    virtual const KTRuntimeClass& GetRuntimeClass() const { return runtimeClass; }

    // An object that this one depends on has changed.
    virtual void dependeeChanged(KTObject& sender, const KTChange&);
    virtual bool isSortable() const { return false; }
    virtual bool isEqual(const KTObject& other) const { return this == &other; }
    virtual KTCode serialize(KTArchive&);
    virtual KTCode store(KTRecordArchive&); // may allocate stream numbers and take over storages

private:
    friend class KTObjectWithDependencies;

    KTSenders m_senders;
};

// Returns the object as T if it is of that run-time class, else null.
template <typename T>
T* castTo(KTObject* object)
{
    return object && object->GetRuntimeClass().isKindOf(T::runtimeClass) ? static_cast<T*>(object) : nullptr;
}
template <typename T>
const T* castTo(const KTObject* object)
{
    return object && object->GetRuntimeClass().isKindOf(T::runtimeClass) ? static_cast<const T*>(object) : nullptr;
}
