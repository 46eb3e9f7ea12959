#pragma once

#include "ktlib/base/KTCode.h"
#include "ktlib/objects/Forward.h"
#include "ktlib/objects/KTRuntimeClass.h"

#include <cstdint>
#include <memory>

// The senders that an object has been registered with, so that it leaves their lists when it dies.
// They belong to the one object: a copy of it listens to nobody.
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

    std::unique_ptr<Registrations, LeaveAll> m_registrations; // made for the first sender, as most objects have none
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

    // An object that this one depends on has changed. `data` is valid only during the call.
    virtual void dependeeChanged(KTObject& sender, std::uint16_t code, void* data);
    virtual bool isSortable() const { return false; }
    virtual bool isEqual(const KTObject& other) const { return this == &other; }
    virtual KTCode serialize(KTArchive&);
    virtual KTCode store(KTRecordArchive&); // may draw stream numbers and take over storages on the way

private:
    friend class KTObjectWithDependencies;

    KTSenders m_senders;
};

// The object as T when its run-time class says so, else null.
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
