#pragma once

#include "ktlib/base/KTResult.h"
#include "ktlib/objects/Forward.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

// The run-time description of a class. Its name is stored in old files and is shown to hosts.
struct KTRuntimeClass {
    static constexpr std::uint16_t notArchived = 0xFFFF;

    const char* name;
    std::uint32_t size;
    std::uint16_t schema;
    const KTRuntimeClass* base;
    std::unique_ptr<KTObject> (*create)(); // null when the class can't be created by name

    bool isKindOf(const KTRuntimeClass& other) const
    {
        for (const KTRuntimeClass* candidate = this; candidate; candidate = candidate->base) {
            if (candidate == &other)
                return true;
        }
        return false;
    }
};

// The factory of a class with a default constructor, for its KTRuntimeClass::create.
template <typename T>
std::unique_ptr<KTObject> createObject()
{
    return std::make_unique<T>();
}

// Makes classes known by name. Each module calls this once at its start. A class that is already registered is not
// replaced.
void registerRuntimeClasses(std::span<const KTRuntimeClass* const>);
// Returns null when no module has registered the name.
const KTRuntimeClass* findRuntimeClass(std::string_view name);
// Fails with notSupported for a class that is unknown or has no factory.
KTResult<std::unique_ptr<KTObject>> createObjectByClassName(std::string_view name);
