#pragma once

#include "ktlib/objects/KTObject.h"

// A class whose objects older archives hold, and the name by which these know it.
struct KTArchivedClass {
    std::string_view name;
    std::unique_ptr<KTObject> (*create)();

    template <typename T>
    static constexpr KTArchivedClass of(std::string_view name)
    {
        return {name, []() -> std::unique_ptr<KTObject> { return std::make_unique<T>(); }};
    }
};

// Each module calls this once at its start, with classes that last. A name that is known already is kept.
void registerArchivedClasses(std::span<const KTArchivedClass>);
const KTArchivedClass* findArchivedClass(std::string_view name); // null for what no module has registered
