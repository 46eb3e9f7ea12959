#pragma once

#include "platform/com/ClassFactory.h"
#include "platform/com/Object.h"

#include <new>

// Creation of objects by class id, for the classes of this module and of the component libraries installed with it.
namespace plat {

using ComponentCreator = HResult (*)(IUnknown* outer, const Guid& interfaceId, void** out);

struct Component {
    Guid classId;
    ComponentCreator create;
};

// Creates an object of class T, which derives from Object, and queries it for the interface.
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

// Call this once when the module starts. A class that is already registered is replaced.
void registerComponents(std::span<const Component> components);

// These implement the module's entry points DllGetClassObject and DllCanUnloadNow.
HResult getClassObject(const Guid& classId, const Guid& interfaceId, void** out);
HResult canUnloadModule();

// Returns REGDB_E_CLASSNOTREG if no component has the class and no other module is registered for it.
HResult createInstance(const Guid& classId, IUnknown* outer, const Guid& interfaceId, void** out);
template <typename Interface>
Ref<Interface> createInstance(const Guid& classId)
{
    Ref<Interface> object;
    (void)createInstance(classId, nullptr, Interface::iid, object.outUntyped());
    return object;
}

} // namespace plat
