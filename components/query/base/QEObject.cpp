#include "query/base/QEObject.h"

#include "platform/com/Dispatch.h"

plat::HResult QEObject::queryInterface(const plat::Guid& id, void** out)
{
    if (!out)
        return plat::E_POINTER;
    if (id != plat::IUnknown::iid && id != iid) {
        *out = nullptr;
        return plat::E_NOINTERFACE;
    }
    *out = this;
    addRef();
    return plat::S_OK;
}

std::uint32_t QEObject::release()
{
    const std::uint32_t left = --m_references;
    if (left == 0)
        delete this;
    return left;
}

QEObject* QEObjectIn(const plat::Variant& value)
{
    plat::IUnknown* object = nullptr;
    if (const auto* unknown = value.getIf<plat::Ref<plat::IUnknown>>())
        object = unknown->get();
    else if (const auto* dispatch = value.getIf<plat::Ref<plat::IDispatch>>())
        object = dispatch->get();
    return plat::query<QEObject>(object).get(); // the Variant keeps it alive
}
