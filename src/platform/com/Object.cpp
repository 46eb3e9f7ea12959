/*
 * Implements reference counting, identity and aggregation for objects, and the counts of module
 * uses and apartment entries. Calls through interfaces reach the external methods, which pass them
 * to the outer object if there is one, and otherwise to the object's own count and lookup. Once an
 * outer object exists, only the identity still works on the own count.
 */
#include "platform/com/Object.h"

#include "platform/com/Connections.h"
#include "platform/com/ErrorInfo.h"

namespace plat {

// Live objects and explicit locks share this count, so either kind alone keeps the module in use.
static std::atomic<std::int32_t> moduleUses = 0;

void lockModule() { ++moduleUses; }
void unlockModule() { --moduleUses; }
bool isModuleInUse() { return moduleUses != 0; }

static thread_local std::uint32_t apartments = 0;

void enterApartment() { ++apartments; }

void leaveApartment()
{
    assert(apartments != 0);
    // Only the outermost leave drops the thread's error object: after two enters, the first leave
    // just lowers the count to 1.
    if (--apartments == 0)
        setErrorInfo(nullptr);
}

Object::Object() { lockModule(); }

Object::~Object() { unlockModule(); }

std::uint32_t Object::externalAddRef() { return m_outer ? m_outer->addRef() : addOwnRef(); }

std::uint32_t Object::externalRelease() { return m_outer ? m_outer->release() : releaseOwnRef(); }

HResult Object::externalQueryInterface(const Guid& id, void** out)
{
    return m_outer ? m_outer->queryInterface(id, out) : queryOwnInterface(id, out);
}

Ref<IUnknown> Object::joinOuter(IUnknown& outer)
{
    assert(!m_outer);
    m_outer = &outer;
    return &m_identity;
}

std::uint32_t Object::addOwnRef() { return ++m_references; }

std::uint32_t Object::releaseOwnRef()
{
    // Use the value of the decrement itself. Reading the member again could see another thread's
    // change, or an object that is already gone.
    const std::uint32_t left = --m_references;
    if (left == 0)
        onFinalRelease();
    return left;
}

HResult Object::queryOwnInterface(const Guid& id, void** out)
{
    if (!out)
        return E_POINTER;
    *out = id == IUnknown::iid ? &m_identity : findInterface(id);
    if (!*out)
        return E_NOINTERFACE;
    checkThread();
    // The reference must go on the count that the returned pointer will later release. In an
    // aggregated object that is the inner count for the identity and the outer object's for other
    // interfaces.
    if (id == IUnknown::iid)
        m_identity.addRef();
    else
        externalAddRef();
    return S_OK;
}

void Object::checkThread() const
{
    // An object is exempt from the thread check if it answers to FreeThreaded. findInterface adds
    // no reference, so there is nothing to release.
    assert(m_thread == std::this_thread::get_id() || const_cast<Object*>(this)->findInterface(FreeThreaded::iid));
}

void* Object::findInterface(const Guid& id)
{
    return id == IConnectionPointContainer::iid && m_firstPoint ? &m_firstPoint->m_container : nullptr;
}

void Object::onFinalRelease()
{
    // What the destructor calls may take and give back references; they must not destroy the object again.
    m_references = 1;
    // From 1, an addRef and release pair goes to 2 and back to 1. From 0 it would reach 0 again
    // and delete twice.
    delete this;
}

// An object that is part of another keeps its own identity for that one alone.
HResult Object::Identity::queryInterface(const Guid& id, void** out)
{
    // An aggregated object must answer here itself. Asking the outer object, which may be querying
    // through this identity, could send the call round in circles.
    return object.m_outer ? object.queryOwnInterface(id, out) : object.externalQueryInterface(id, out);
}

std::uint32_t Object::Identity::addRef() { return object.m_outer ? object.addOwnRef() : object.externalAddRef(); }

std::uint32_t Object::Identity::release() { return object.m_outer ? object.releaseOwnRef() : object.externalRelease(); }

} // namespace plat
