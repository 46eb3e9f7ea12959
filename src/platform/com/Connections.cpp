#include "platform/com/Connections.h"

#include "platform/com/Object.h"

namespace plat {

static thread_local std::uint32_t changeCount = 0;

std::uint32_t ConnectionPoint::getChangeCount() { return changeCount; }

ConnectionPoint::ConnectionPoint(Object& owner, const Guid& events, Sinks sinks)
    : m_container(owner)
    , m_next(std::exchange(owner.m_firstPoint, this))
    , m_events(events)
    , m_sinks(sinks)
{
}

std::uint32_t ConnectionPoint::Container::addRef() { return owner.externalAddRef(); }

std::uint32_t ConnectionPoint::Container::release() { return owner.externalRelease(); }

HResult ConnectionPoint::Container::findConnectionPoint(const Guid& events, Ref<IConnectionPoint>& out)
{
    for (ConnectionPoint* point = owner.m_firstPoint; point; point = point->m_next) {
        if (point->m_events == events) {
            out = static_cast<IConnectionPoint*>(point);
            return S_OK;
        }
    }
    out = nullptr;
    return CONNECT_E_NOCONNECTION;
}

// A connection point is an object of its own that lives in its owner.
HResult ConnectionPoint::queryInterface(const Guid& id, void** out)
{
    if (!out)
        return E_POINTER;
    const bool known = id == IUnknown::iid || id == IConnectionPoint::iid;
    *out = known ? static_cast<IConnectionPoint*>(this) : nullptr;
    if (!known)
        return E_NOINTERFACE;
    addRef();
    return S_OK;
}

std::uint32_t ConnectionPoint::addRef() { return m_container.addRef(); }

std::uint32_t ConnectionPoint::release() { return m_container.release(); }

HResult ConnectionPoint::advise(IUnknown* sink, std::uint32_t& cookie)
{
    cookie = 0;
    if (!sink)
        return E_POINTER;
    Ref<IUnknown> found;
    if (failed(sink->queryInterface(m_events, found.outUntyped())) && m_sinks == Sinks::dispatch)
        found = Ref<IUnknown>(query<IDispatch>(sink).get());
    if (!found)
        return CONNECT_E_CANNOTCONNECT;
    ++changeCount;
    cookie = m_nextCookie++;
    m_connections.push_back({cookie, std::move(found)});
    return S_OK;
}

HResult ConnectionPoint::unadvise(std::uint32_t cookie)
{
    auto found = std::ranges::find(m_connections, cookie, &Connection::cookie);
    if (found == m_connections.end())
        return CONNECT_E_NOCONNECTION;
    ++changeCount;
    const Ref<IUnknown> sink = std::move(found->sink); // its release may call back
    m_connections.erase(found);
    return S_OK;
}

Ref<IUnknown> ConnectionPoint::Walk::next()
{
    auto found = std::ranges::upper_bound(m_point.m_connections, m_cookie, {}, &Connection::cookie);
    if (found == m_point.m_connections.end() || found->cookie >= m_end)
        return nullptr;
    m_cookie = found->cookie;
    return found->sink;
}

void ConnectionPoint::fire(std::int32_t member, std::span<const Variant> arguments) const
{
    Walk walk(*this);
    while (const Ref<IUnknown> sink = walk.next()) {
        HResult result = S_OK;
        try {
            // Dispatch events have no typed form, so the interface that a sink returned is an IDispatch.
            result = callMember(static_cast<IDispatch&>(*sink), member, CallKind::method, arguments);
        } catch (const std::bad_alloc&) {
            result = E_OUTOFMEMORY;
        } catch (...) {
        }
        if (result == E_OUTOFMEMORY) // The page would lack what the handler does.
            throw std::bad_alloc();
    }
}

} // namespace plat
