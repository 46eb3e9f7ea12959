#include "main/designers/ObjectSerialiser.h"

#include "platform/com/Components.h"

template <typename Interface>
static plat::HResult create(plat::Ref<Interface>& component)
{
    const plat::HResult result =
        plat::createInstance(Interface::classId, nullptr, Interface::iid, component.outUntyped());
    return failed(result) || component ? result : plat::E_UNEXPECTED;
}

plat::HResult serialiseObject(plat::IUnknown& object, std::int32_t target)
{
    plat::Ref<IObjectSerialiser> serialiser;
    plat::Ref<ISerialiserFactory> factory;
    plat::HResult result = create(serialiser);
    if (!failed(result))
        result = create(factory);
    if (!failed(result))
        result = serialiser->setFactory(*factory);
    if (failed(result))
        return result;
    const plat::Ref<ISerialisable> serialisable = plat::query<ISerialisable>(&object);
    return serialisable ? serialiser->write(*serialisable, /*options*/ 0, target) : plat::E_UNEXPECTED;
}
