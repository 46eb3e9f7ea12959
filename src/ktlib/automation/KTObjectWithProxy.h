#pragma once

#include "ktlib/automation/KTProxy.h"
#include "ktlib/objects/KTObjectWithDependencies.h"

// An object of the engine that hosts may see. Its proxy is made when somebody first asks for it and is the same one as
// long as anybody holds it.
class KTObjectWithProxy : public KTObjectWithDependencies {
public:
    KTObjectWithProxy() = default;
    KTObjectWithProxy(const KTObjectWithProxy& other) // a copy gets a proxy of its own
        : KTObjectWithDependencies(other)
    {
    }
    KTObjectWithProxy& operator=(const KTObjectWithProxy& other)
    {
        KTObjectWithDependencies::operator=(other);
        return *this;
    }
    ~KTObjectWithProxy() override;

    virtual KTDoc* getDocument() const = 0; // null until the object is added to a document
    virtual plat::Guid getCoclassID() const { return {}; } // null: the object model has no class for it

    Ref<KTProxy> getProxy(); // none when the object has no automation
    HResult externalQueryInterface(const plat::Guid& id, void** out);
    template <typename Interface>
    Ref<Interface> getInterface()
    {
        const Ref<KTProxy> proxy = getProxy();
        return proxy ? proxy->getInterface<Interface>() : nullptr;
    }
    Ref<IDispatch> getIDispatch() { return getInterface<IDispatch>(); }

protected:
    virtual Ref<KTProxy> createProxy() = 0; // usually plat::makeObject<…Proxy>(*this)

private:
    friend class KTProxy;

    KTProxy* m_proxy = nullptr;
};
