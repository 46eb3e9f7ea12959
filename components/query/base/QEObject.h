#pragma once

#include "platform/com/Object.h"
#include "platform/com/Variant.h"

// The base class of the engine's objects. They are reference-counted, and can be carried in a Variant as the value of a
// property, a parameter or a condition. They are created with plat::makeObject<T>() or by their owner, and are used by
// one thread at a time.
class QEObject : public plat::IUnknown {
public:
    static constexpr plat::Guid iid {"{6E1B0C52-3D0E-4B0A-9C0B-7A9F4B1D27E3}"};

    QEObject() = default;
    QEObject(const QEObject&) = delete;
    QEObject& operator=(const QEObject&) = delete;

    plat::HResult queryInterface(const plat::Guid& id, void** out) final;
    std::uint32_t addRef() override { return ++m_references; }
    std::uint32_t release() override;

protected:
    virtual ~QEObject() = default;

private:
    std::atomic<std::uint32_t> m_references = 0;
};

template <typename T>
using QERef = plat::Ref<T>;

// Returns the object in a Variant if it is a T, else null. The Variant keeps it alive.
QEObject* QEObjectIn(const plat::Variant&);
template <typename T>
T* QEObjectIn(const plat::Variant& value)
{
    return dynamic_cast<T*>(QEObjectIn(value));
}
inline plat::Variant QEVariantOf(QEObject& object) { return plat::Ref<plat::IUnknown>(&object); }
