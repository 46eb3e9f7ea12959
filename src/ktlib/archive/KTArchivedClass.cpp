/*
 * Holds one process-wide map from names to class descriptions, filled by modules and asked by
 * archives.
 */
#include "ktlib/archive/KTArchivedClass.h"

#include <shared_mutex>

namespace {

struct Registry {
    std::shared_mutex lock; // guards the classes: any thread may ask while a module starts
    std::map<std::string_view, const KTArchivedClass*> classes;
};

Registry& registry()
{
    // Made on first use, so registering doesn't depend on the order of static initialization.
    static Registry made;
    return made;
}

} // namespace

void registerArchivedClasses(std::span<const KTArchivedClass> classes)
{
    const std::unique_lock guard(registry().lock);
    // Only addresses are kept, not copies.
    for (const KTArchivedClass& one : classes)
        registry().classes.emplace(one.name, &one);
}

const KTArchivedClass* findArchivedClass(std::string_view name)
{
    const std::shared_lock guard(registry().lock);
    auto found = registry().classes.find(name);
    return found == registry().classes.end() ? nullptr : found->second;
}
