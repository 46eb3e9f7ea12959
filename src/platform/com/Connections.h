#pragma once

#include "platform/com/Dispatch.h"
#include "platform/com/Object.h"

#include <vector>

namespace plat {

struct IConnectionPoint;

struct IConnectionPointContainer : IUnknown {
    static constexpr Guid iid {"{B196B284-BAB4-101A-B69C-00AA00341D07}"};

    // Returns CONNECT_E_NOCONNECTION if the object raises no such events.
    virtual HResult findConnectionPoint(const Guid& events, Ref<IConnectionPoint>& out) = 0;

protected:
    ~IConnectionPointContainer() = default;
};

// The point at which sinks (event receivers) connect for one event interface.
struct IConnectionPoint : IUnknown {
    static constexpr Guid iid {"{B196B286-BAB4-101A-B69C-00AA00341D07}"};

    virtual Guid getConnectionInterface() = 0;
    virtual HResult advise(IUnknown* sink, std::uint32_t& cookie) = 0;
    virtual HResult unadvise(std::uint32_t cookie) = 0;

protected:
    ~IConnectionPoint() = default;
};

// A sink that is notified when a property of the object has changed.
struct IPropertyNotifySink : IUnknown {
    static constexpr Guid iid {"{9BFBBC02-EFF1-101A-84ED-00AA00341D07}"};

    virtual HResult onChanged(std::int32_t member) = 0;

protected:
    ~IPropertyNotifySink() = default;
};

// A connection point, held as a member by the object that raises the events. Constructing it makes the owner support
// IConnectionPointContainer.
class ConnectionPoint : private IConnectionPoint {
public:
    enum class Sinks {
        typed, // a sink must implement the event interface
        dispatch, // a sink may implement just IDispatch
    };
    ConnectionPoint(Object& owner, const Guid& events, Sinks sinks = Sinks::typed);
    virtual ~ConnectionPoint() = default;
    ConnectionPoint(const ConnectionPoint&) = delete;
    ConnectionPoint& operator=(const ConnectionPoint&) = delete;

    bool hasSinks() const { return !m_connections.empty(); }
    // Rises whenever a sink connects to any connection point of this thread, or disconnects.
    static std::uint32_t getChangeCount();

    // Iterates over the sinks in the order in which they connected. Sinks that connect or disconnect during the
    // iteration are skipped.
    class Walk {
    public:
        explicit Walk(const ConnectionPoint& point)
            : m_point(point)
            , m_end(point.m_nextCookie)
        {
        }
        Ref<IUnknown> next(); // returns the sink's event interface or IDispatch, or null at the end
        std::uint32_t getCookie() const { return m_cookie; } // of the sink that next() returned

    private:
        const ConnectionPoint& m_point;
        std::uint32_t m_cookie = 0;
        std::uint32_t m_end;
    };

    // Calls a method of every dispatch sink, with the arguments in their natural order. A sink that fails or throws
    // doesn't stop the others from being called. Sinks return values through reference arguments.
    void fire(std::int32_t member, std::span<const Variant> arguments) const;

private:
    friend class Object;

    struct Container final : IConnectionPointContainer {
        explicit Container(Object& its)
            : owner(its)
        {
        }
        HResult queryInterface(const Guid& id, void** out) override { return owner.externalQueryInterface(id, out); }
        std::uint32_t addRef() override;
        std::uint32_t release() override;
        HResult findConnectionPoint(const Guid& events, Ref<IConnectionPoint>& out) override;

        Object& owner;
    };
    struct Connection {
        std::uint32_t cookie; // increases with each connection
        Ref<IUnknown> sink;
    };

    HResult queryInterface(const Guid& id, void** out) override;
    std::uint32_t addRef() override; // uses the owner's reference count
    std::uint32_t release() override;
    Guid getConnectionInterface() override { return m_events; }
    HResult advise(IUnknown* sink, std::uint32_t& cookie) override;
    HResult unadvise(std::uint32_t cookie) override;

    Container m_container;
    ConnectionPoint* m_next; // of the same owner
    Guid m_events;
    Sinks m_sinks;
    std::vector<Connection> m_connections;
    std::uint32_t m_nextCookie = 1;
};

} // namespace plat
