/*
 * Maps class names to descriptions for the whole process and creates objects from them. The map
 * holds views of the names and plain pointers, and nothing removes them, so a registered
 * description and its name must outlive every lookup.
 */
#include "ktlib/objects/KTRuntimeClass.h"

#include "ktlib/base/KTError.h"
#include "ktlib/objects/KTObject.h"
#include "messages/ktlib.h"

#include <shared_mutex>

namespace {

struct Registry {
    std::shared_mutex lock; // guards the classes: any thread may ask while a module starts
    std::unordered_map<std::string_view, const KTRuntimeClass*> classes;
};

Registry& registry()
{
    // Made at the first call, so registration works even during static initialization.
    static Registry made;
    return made;
}

} // namespace

void registerRuntimeClasses(std::span<const KTRuntimeClass* const> classes)
{
    std::unique_lock guard(registry().lock);
    for (const KTRuntimeClass* one : classes)
        registry().classes.emplace(one->name, one);
}

const KTRuntimeClass* findRuntimeClass(std::string_view name)
{
    std::shared_lock guard(registry().lock);
    auto found = registry().classes.find(name);
    return found == registry().classes.end() ? nullptr : found->second;
}

KTResult<std::unique_ptr<KTObject>> createObjectByClassName(std::string_view name)
{
    const KTRuntimeClass* found = findRuntimeClass(name);
    if (!found || !found->create)
        return KTRStoreError(codes::notSupported, {}, KTString::fromUtf8(name));
    // findRuntimeClass has released the lock by now, so a factory may itself look up or register
    // classes.
    return found->create();
}
