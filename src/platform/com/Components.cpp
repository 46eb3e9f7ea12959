#include "platform/com/Components.h"

#include "platform/com/ModuleServices.h"
#include "platform/files/Settings.h"
#include "platform/system/Library.h"
#include "platform/system/System.h"

namespace plat {

namespace {

struct Registry {
    std::mutex lock; // guards the rest
    std::map<Guid, ComponentCreator> components;
    std::map<std::u16string, Library> libraries; // kept for good: objects of theirs may live anywhere
};

Registry& registry()
{
    static Registry made;
    return made;
}

ComponentCreator findComponent(const Guid& classId)
{
    const std::lock_guard guard(registry().lock);
    auto found = registry().components.find(classId);
    return found == registry().components.end() ? nullptr : found->second;
}

class ClassFactory final : public Implements<Object, IClassFactory> {
public:
    explicit ClassFactory(ComponentCreator create)
        : m_create(create)
    {
    }

    HResult createInstance(IUnknown* outer, const Guid& interfaceId, void** out) override
    {
        if (!out)
            return E_POINTER;
        *out = nullptr;
        return m_create(outer, interfaceId, out);
    }

    HResult lockServer(bool lock) override
    {
        lock ? lockModule() : unlockModule();
        return S_OK;
    }

private:
    ComponentCreator m_create;
};

// Null when the library can't be loaded or lacks the function.
template <typename Function>
Function findInLibrary(std::u16string_view path, const char* name)
{
    const std::lock_guard guard(registry().lock);
    Library& library = registry().libraries[std::u16string(path)];
    if (!library.isLoaded() && !library.load(path))
        return nullptr;
    return reinterpret_cast<Function>(library.symbol(name));
}

// The factory of a class for which another module was registered.
Ref<IClassFactory> findRegisteredFactory(const Guid& classId)
{
    const std::u16string key = u"CLSID\\" + classId.toText() + u"\\InprocServer32";
    auto path = readSetting(SettingsRoot::classes, key, u"");
    if (!path || path->empty() || *path == modulePath())
        return nullptr;
    using GetClassObject = HResult (*)(const Guid&, const Guid&, void**);
    auto getFrom = findInLibrary<GetClassObject>(*path, "DllGetClassObject");
    Ref<IClassFactory> factory;
    if (!getFrom || failed(getFrom(classId, IClassFactory::iid, factory.outUntyped())))
        return nullptr;
    return factory;
}

} // namespace

void registerComponents(std::span<const Component> components)
{
    const std::lock_guard guard(registry().lock);
    for (const Component& component : components)
        registry().components[component.classId] = component.create;
}

HResult getClassObject(const Guid& classId, const Guid& interfaceId, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (classId == IModuleServices::classId)
        return getModuleServices().queryInterface(interfaceId, out);
    ComponentCreator create = findComponent(classId);
    if (!create)
        return CLASS_E_CLASSNOTAVAILABLE;
    return makeObject<ClassFactory>(create)->queryInterface(interfaceId, out);
}

HResult canUnloadModule() { return isModuleInUse() ? S_FALSE : S_OK; }

HResult createInstance(const Guid& classId, IUnknown* outer, const Guid& interfaceId, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    if (ComponentCreator create = findComponent(classId))
        return create(outer, interfaceId, out);
    const Ref<IClassFactory> factory = findRegisteredFactory(classId);
    return factory ? factory->createInstance(outer, interfaceId, out) : REGDB_E_CLASSNOTREG;
}

} // namespace plat
