#pragma once

#include "ktlib/base/KTCode.h"

#include <cstdint>
#include <memory>

class KTArchive;
class KTObject;
class KTRecordArchive;

// What is known of a class while the program runs. Its name stands in old files and is shown to hosts.
struct KTRuntimeClass {
    static constexpr std::uint16_t notArchived = 0xFFFF;

    const char* name;
    std::uint32_t size;
    std::uint16_t schema;
    const KTRuntimeClass* base;
    std::unique_ptr<KTObject> (*create)(); // null: can't be made by name

    bool isKindOf(const KTRuntimeClass& other) const
    {
        for (const KTRuntimeClass* candidate = this; candidate; candidate = candidate->base) {
            if (candidate == &other)
                return true;
        }
        return false;
    }
};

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
    virtual KTCode store(KTRecordArchive&) const;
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
