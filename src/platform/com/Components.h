#pragma once

#include "platform/com/ClassFactory.h"
#include "platform/com/Object.h"

#include <new>
#include <span>
#include <string_view>

// Objects made by the id of their class: those of this module and those of components beside it.
namespace plat {

using ComponentCreator = HResult (*)(IUnknown* outer, const Guid& interfaceId, void** out);

struct Component {
    Guid classId;
    ComponentCreator create;
};

// Makes an object of class T, which derives from Object, and asks it for the interface.
enum class Aggregation { refused, allowed };
template <typename T, Aggregation aggregation = Aggregation::refused>
HResult createComponent(IUnknown* outer, const Guid& interfaceId, void** out)
{
    if (outer && (aggregation == Aggregation::refused || interfaceId != IUnknown::iid))
        return CLASS_E_NOAGGREGATION;
    try {
        T* object = new T();
        Ref<IUnknown> identity = outer ? object->joinOuter(*outer) : object->getIdentity();
        return identity->queryInterface(interfaceId, out);
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    }
}

// Once, at the start of a module. A class that is there already is replaced.
void registerComponents(std::span<const Component> components);

// A library of components exports this function by the name "registerComponents". False when it can't be loaded.
using RegisterComponentsFunction = void (*)(void (*add)(std::span<const Component>));
bool loadComponentLibrary(std::u16string_view path);

// What the module answers from its entry points DllGetClassObject and DllCanUnloadNow.
HResult getClassObject(const Guid& classId, const Guid& interfaceId, void** out);
HResult canUnloadModule();

// REGDB_E_CLASSNOTREG when no component has the class, and no other module was registered for it.
HResult createInstance(const Guid& classId, IUnknown* outer, const Guid& interfaceId, void** out);
template <typename Interface>
Ref<Interface> createInstance(const Guid& classId)
{
    Ref<Interface> object;
    (void)createInstance(classId, nullptr, Interface::iid, object.outUntyped());
    return object;
}

} // namespace plat
