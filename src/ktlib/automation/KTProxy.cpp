#include "ktlib/automation/KTObjectWithProxy.h"

// The two halves of the link between an object and its proxy.

// Only proxies know this id. Asking for it returns the KTProxy itself.
static constexpr plat::Guid proxyId {"{B1A6C0F4-2D57-4E83-A9C6-70E4D83B15F2}"};

KTProxy::KTProxy(KTObjectWithProxy& object)
    : KTDualObject(object.getDocument())
    , m_object(&object)
{
}

KTProxy::~KTProxy()
{
    if (m_object && m_object->m_proxy == this)
        m_object->m_proxy = nullptr;
}

KTObjectWithProxy* KTProxy::RealObjectFromInterface(IUnknown* interface)
{
    void* proxy = nullptr;
    if (!interface || failed(interface->queryInterface(proxyId, &proxy)))
        return nullptr;
    interface->release(); // the caller's own reference keeps it
    return static_cast<KTProxy*>(proxy)->m_object;
}

void* KTProxy::findInterface(const plat::Guid& id) { return id == proxyId ? this : KTDualObject::findInterface(id); }

void KTProxy::onFinalRelease()
{
    // From here on a request gets a new proxy, even from within the destructor of this one.
    if (m_object)
        m_object->m_proxy = nullptr;
    KTDualObject::onFinalRelease();
}

void KTProxy::objectIsGone()
{
    m_object = nullptr;
    forgetDocument(); // it may be destroyed next
}

KTObjectWithProxy::~KTObjectWithProxy()
{
    if (m_proxy)
        m_proxy->objectIsGone();
}

Ref<KTProxy> KTObjectWithProxy::getProxy()
{
    if (m_proxy)
        return m_proxy;
    Ref<KTProxy> proxy = createProxy();
    m_proxy = proxy.get();
    return proxy;
}

HResult KTObjectWithProxy::externalQueryInterface(const plat::Guid& id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = nullptr;
    const Ref<KTProxy> proxy = getProxy();
    return proxy ? proxy->externalQueryInterface(id, out) : plat::E_NOINTERFACE;
}
