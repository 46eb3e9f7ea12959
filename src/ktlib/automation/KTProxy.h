#pragma once

#include "ktlib/automation/KTDualObject.h"

class KTObjectWithProxy;

// Represents an object of the engine without owning it. When that object is destroyed, the proxy lives on until the
// host releases it, and its members return E_POINTER.
class KTProxy : public KTDualObject {
public:
    explicit KTProxy(KTObjectWithProxy& object);
    ~KTProxy() override;

    KTObjectWithProxy* getRealObject() const { return m_object; } // null once it is destroyed

    // Returns the engine's object behind any interface of a proxy; null when the object is destroyed or is not a T, or
    // when the interface is not a proxy's.
    static KTObjectWithProxy* RealObjectFromInterface(IUnknown*);
    template <typename T>
    static T* RealObjectFromInterface(IUnknown* interface)
    {
        return castTo<T>(RealObjectFromInterface(interface));
    }

protected:
    void* findInterface(const plat::Guid& id) override;
    void onFinalRelease() override;

private:
    friend class KTObjectWithProxy;

    void objectIsGone();

    KTObjectWithProxy* m_object;
};
